/*
 * Loads the window anew or kills the application while a reply, a question, an edit or a summary
 * is under way, and checks that the conversation loses nothing. The scripted turns run in the
 * test's own process, so they outlive the page; several are steered from outside through a
 * function variable that the turn fills in, or stay open until the application leaves. The tests
 * wait for a text to be shown before they reload, so that the reload falls into the middle of the
 * work.
 */
import { expect, test } from 'vitest';
import { appForTest, sharedApp } from '../appForTest.ts';
import type { RunningApp } from '../driver.ts';
import { folderForTest } from '../folderForTest.ts';
import { openProject, sendMessage } from '../openProject.ts';
import { serviceForTest } from '../service/forTests.ts';
import type { Turn } from '../service/turn.ts';

test('a reply that is stopped after the window was loaded anew keeps all that it had said', async () => {
  const { app, service } = await openHarbour();
  // Does nothing until the turn has begun and puts its own function here; waiting for `One, two,`
  // below makes sure of that before the first call.
  let speak = (_words: string) => {};
  service.turn(async turn => {
    speak = words => turn.token(words);
    await turn.say('First I look.');
    await turn.tool('list_dir', { path: '.' });
    turn.token('One, two,');
    await untilLeft(turn);
  });
  await sendMessage(app, 'Count');
  await expect.poll(() => transcript(app)).toContain('One, two,');
  await app.evaluate(() => location.reload());
  // These words fall into the time of the reload, the next ones come when the new page already
  // offers to stop.
  speak(' three,');
  await app.waitFor('button', 'Stop response');
  speak(' four');
  await expect.poll(() => transcript(app)).toContain('four');
  // `[^]*` also spans line breaks. The counting has to be in one piece, so a part that got lost or
  // was told twice around the reload breaks the match.
  const whole = /Count[^]*First I look\.[^]*Listed\s+harbour[^]*One, two, three, four/;
  expect(await transcript(app)).toMatch(whole);
  await app.click('button', 'Stop response');
  await app.waitFor('button', 'Send message');
  expect(await transcript(app)).toMatch(whole);
  await app.evaluate(() => location.reload());
  await expect.poll(() => transcript(app)).toMatch(whole);
});

test('a flood of words goes on while the window is loaded anew, and is stopped at once', async () => {
  const { app, service } = await openHarbour();
  let sent = 0;
  service.turn(async turn => {
    // The line has 24 characters, and 125 of them make the 3000 that are added for each round.
    for (; ; sent += 3000) {
      turn.token('- *a* `b` of many words\n'.repeat(125));
      await turn.pause(10);
    }
  });
  await sendMessage(app, 'Flood');
  // The browser's list of roles and names would take longer than all else.
  const isStoppable = () => document.querySelector('[aria-label="Stop response"]') !== null;
  const isFlooded = () => (document.querySelector('[role=log]')?.textContent?.length ?? 0) > 100_000;
  await app.waitUntil(isFlooded);
  await app.evaluate(() => location.reload());
  await app.waitUntil(isFlooded);
  const sentBefore = sent;
  // More than 300,000 characters are over 100 rounds with a pause of 10 ms each, so the flood has
  // to go on for at least a second behind the new page.
  await expect.poll(() => sent, { timeout: 60_000 }).toBeGreaterThan(sentBefore + 300_000);
  await app.waitUntil(isStoppable);
  const clicked = performance.now();
  await app.evaluate(() => document.querySelector<HTMLElement>('[aria-label="Stop response"]')!.click());
  await app.waitUntil(() => !document.querySelector('[aria-label="Stop response"]'));
  // On a busy computer; the page has drawn what it got, so there is nothing to catch up with.
  expect(performance.now() - clicked).toBeLessThan(10_000);
});

test('an answer that is being written outlives a window that is loaded anew', async () => {
  const { app, service } = await openHarbour();
  service.turn(async turn => {
    const options = [{ id: 'pier', label: 'Pier' }];
    await turn.tool('AskQuestions', { questions: [{ id: 'place', prompt: 'Where?', options }] });
    turn.reply('Noted.');
  });
  await sendMessage(app, 'Moor');
  await app.click('button', 'Other (please specify)');
  await app.type('textbox', 'Type your answer…', 'Behind the mole');
  await app.evaluate(() => location.reload());
  // Nothing is typed or chosen again after the reload: both the choice of the other answer and its
  // text must have come back.
  await app.click('button', 'Continue ↩');
  await expect.poll(() => transcript(app)).toMatch(/Where\?\s*Behind the mole[^]*Noted\./);
});

test('a change that fails after the window was loaded anew comes back, and what it had replaced too', async () => {
  const { app, service } = await openHarbour();
  service.turn(turn => turn.reply('Ahoy.'));
  await sendMessage(app, 'Hello');
  await expect.poll(() => transcript(app)).toContain('Ahoy.');
  await app.waitFor('button', 'Send message');

  let fail = () => {};
  service.turn(async turn => {
    await new Promise<void>(resolve => (fail = resolve));
    turn.event('error', { message: 'Not today.', retryable: false, statusCode: 400 });
  });
  await app.evaluate(() => {
    document.querySelector<HTMLElement>('main [aria-label="Edit message"]')!.click();
  });
  await app.fill('textbox', /^Edit message/, 'Good day');
  await app.press('Enter');
  await expect.poll(() => transcript(app)).not.toContain('Ahoy.');
  // The greeting made the first request and the edited message makes the second, so the reload
  // comes after the service has been asked.
  await expect.poll(() => service.requests.filter(({ path }) => path === '/api/chat/stream').length).toBe(2);
  await app.evaluate(() => location.reload());
  await app.waitFor('button', 'Stop response');
  expect(await transcript(app)).toContain('Good day');
  fail();
  // The failed edit returns to its field with the new words, and cancelling it brings back the old
  // message together with its reply.
  await expect.poll(() => app.text('textbox', /^Edit message/)).toContain('Good day');
  await app.click('button', 'Cancel edit');
  await expect.poll(() => transcript(app)).toMatch(/Hello[^]*Ahoy\./);
});

test('steps that a summary takes out of the history are still shown when the application is killed after it', async () => {
  const home = await folderForTest();
  const { app, service } = await openHarbour(home);
  service.turn(async turn => {
    await turn.say('First I look.');
    await turn.tool('list_dir', { path: '.' });
    // The summary stands between two steps, so the first step is no longer part of what the model
    // gets, yet has to stay visible.
    turn.event('summary', { text: 'All so far', loading: false, reason: 'auto', model: 'auto' });
    await turn.say('Then I go on.');
    await turn.tool('list_dir', { path: '.' });
    turn.token('Still at it.');
    await untilLeft(turn);
  });
  await sendMessage(app, 'Look');
  await expect.poll(() => transcript(app)).toContain('Still at it.');
  await app.killAll();
  // The same home makes this start find what the killed application had stored up to then.
  const next = await appForTest({ home, backendUrl: service.url });
  await expect
    .poll(() => transcript(next))
    .toMatch(/Look[^]*First I look\.[^]*Listed\s+harbour[^]*Then I go on\.[^]*interrupted/);
});

test('what waits for a summary waits also after the window was loaded anew, and is sent then', async () => {
  const { app, service } = await openHarbour();
  service.turn(turn => turn.reply('Ahoy.'));
  await sendMessage(app, 'Hello');
  await app.waitFor('button', 'Copy reply');
  const summarize = service.hold('/api/chat/summarize');
  await sendMessage(app, '/summarize');
  await expect.poll(() => transcript(app)).toContain('Summarizing chat context');
  await app.evaluate(() => location.reload());
  await expect.poll(() => transcript(app)).toContain('Summarizing chat context');
  service.turn(turn => turn.reply('Here I am.'));
  await sendMessage(app, 'Who is there?');
  // While the summary is pending, no message may be changed; null means that no enabled button was
  // found.
  expect(
    await app.evaluate(() => document.querySelector('main [aria-label="Edit message"]:enabled')),
  ).toBeNull();
  // Lets the held answer go. The notice, the waiting question and its reply then have to follow in
  // this order.
  summarize();
  await expect
    .poll(() => transcript(app))
    .toMatch(/Chat context summarized[^]*Who is there\?[^]*Here I am\./);
});

/**
 * A test that starts the application a second time passes its own home and gets an application of
 * its own; the others share one, pointed at their own service.
 */
async function openHarbour(home?: string) {
  const service = await serviceForTest();
  const backendUrl = service.url;
  const app = await (home ? appForTest({ home, backendUrl }) : sharedApp({ backendUrl }));
  await openProject(app, 'harbour');
  return { app, service };
}

const transcript = (app: RunningApp) => app.text('log', 'Conversation');

/**
 * Keeps a turn open until the application drops the request, so that the reply can't end by
 * itself. The event fires once, so the wait has to begin before that.
 */
const untilLeft = ({ signal }: Turn) => new Promise(resolve => signal.addEventListener('abort', resolve));
