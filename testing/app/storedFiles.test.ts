/*
 * Starts the application over files that an earlier run left behind and checks what is still there
 * after damage, a crash or a failed answer; one more test counts how often a turn replaces the
 * stored record. The runs of a test share a home, which holds the files, and a service, whose next
 * answer is set with `service.turn` before the message that asks for it. Files are damaged after
 * `close`, when no application is using them, while `killAll` plays the crash and so has to wait
 * until what matters has been stored or shown.
 */
import { once } from 'node:events';
import { watch } from 'node:fs';
import { readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { appForTest } from '../appForTest.ts';
import type { RunningApp } from '../driver.ts';
import { folderForTest } from '../folderForTest.ts';
import { openProject, sendMessage } from '../openProject.ts';
import { serviceForTest } from '../service/forTests.ts';

const transcript = (app: RunningApp) => app.text('log', 'Conversation');

/** An application that finds what the one before has left. */
async function restartable() {
  // Both are made once and outlive each application, so every `start` meets the same files and the
  // same service.
  const service = await serviceForTest();
  const home = await folderForTest();
  return { service, home, start: () => appForTest({ home, backendUrl: service.url }) };
}

/** For the main process: no conversation's record is written only because time has passed. */
const STOPPED_CLOCK = `
  const { setTimeout } = globalThis;
  const isOfRecord = () => new Error().stack.includes('ProjectSessionFileStore');
  globalThis.setTimeout = (callback, ...rest) => setTimeout(isOfRecord() ? () => {} : callback, ...rest);
`;

/**
 * Searches at any depth. The slash makes the whole file name count: `a/desktop.json` is found for
 * `desktop.json`, `a/old-desktop.json` is not.
 */
async function storedFiles(home: string, name: string) {
  const folder = join(home, '.orvanteel');
  const paths = await readdir(folder, { recursive: true });
  return paths.filter(path => path.endsWith(`/${name}`)).map(path => join(folder, path));
}

async function storedFile(home: string, name: string) {
  // A second match fails here and shows its path. With no match the result is undefined, and the
  // caller's read or write fails on it.
  const [found, ...others] = await storedFiles(home, name);
  expect(others).toEqual([]);
  return found!;
}

test('damaged files cost neither the project nor what was said, and the conversation goes on', async () => {
  const { service, home, start } = await restartable();
  let app = await start();
  await openProject(app, 'harbour');
  for (const [question, answer] of [
    ['Who is there?', 'The harbour master.'],
    ['Which ship?', 'The Adelaide.'],
  ]) {
    service.turn(turn => turn.reply(answer!));
    await sendMessage(app, question!);
    await expect.poll(() => transcript(app)).toContain(answer);
    // The button is back when the turn has ended, so the next question starts a turn of its own
    // instead of having to wait.
    await app.waitFor('button', 'Send message');
  }
  await app.close();

  const log = await storedFile(home, 'history.jsonl');
  const text = await readFile(log, 'utf8');
  // Without its closing quote the string runs on into what follows, and that line is no longer
  // valid JSON. `replace` with a string changes the first occurrence alone.
  await writeFile(log, text.replace('Which ship?"', 'Which ship?'));
  await writeFile(await storedFile(home, 'repositories.json'), '{"repositories": [');
  app = await start();
  // `[^]*` also spans line breaks, so the pattern demands both questions and answers in their
  // order, with the notice of the damage after them.
  const whole =
    /Who is there\?[^]*harbour master[^]*Which ship\?[^]*Adelaide[^]*history of this conversation was damaged/;
  await expect.poll(() => transcript(app)).toMatch(whole);
  service.turn(turn => turn.reply('At noon.'));
  await sendMessage(app, 'When?');
  await expect.poll(() => transcript(app)).toContain('At noon.');
  await app.waitFor('button', 'Send message');
  await app.close();

  // This time the file is empty rather than cut short. The pattern below leaves out the question
  // whose entry was damaged above.
  await writeFile(await storedFile(home, 'desktop.json'), '');
  app = await start();
  await expect.poll(() => transcript(app)).toMatch(/Who is there\?[^]*harbour master[^]*When\?[^]*At noon/);
});

test('after a crash the conversation that was open opens again, with the message that had to wait', async () => {
  const { service, home, start } = await restartable();
  let app = await start();
  await openProject(app, 'harbour');
  for (const question of ['First', 'Second']) {
    if (question === 'Second') {
      await app.press('Control+n');
      await app.waitFor('heading', 'What should we work on in harbour?');
    }
    service.turn(turn => turn.reply(`${question} answer`));
    await sendMessage(app, question);
    await expect.poll(() => transcript(app)).toContain(`${question} answer`);
    await app.waitFor('button', 'Send message');
  }
  await app.close();

  app = await start();
  await expect.poll(() => transcript(app)).toContain('Second answer');
  // Going back to the older conversation sets apart the one that was open from the newest one:
  // after the crash `First` has to appear, not `Second`.
  await app.within('navigation').click('button', /First/);
  await expect.poll(() => transcript(app)).toContain('First answer');
  // Answers nothing until the turn is aborted, which keeps it running and makes the message after
  // it wait.
  service.turn(async turn => void (await once(turn.signal, 'abort')));
  await sendMessage(app, 'Wait');
  await app.waitFor('button', 'Stop response');
  await sendMessage(app, 'Then go on');
  const isStored = async () => {
    const states = await Promise.all(
      (await storedFiles(home, 'desktop.json')).map(path => readFile(path, 'utf8')),
    );
    return states.some(text => text.includes('Then go on'));
  };
  // Killing before the waiting message has reached the disk would test the speed of the write
  // instead of the recovery.
  await expect.poll(isStored).toBe(true);
  await app.killAll();

  app = await start();
  await expect.poll(() => transcript(app)).toContain('First answer');
  await expect.poll(() => app.outline()).toContain('Then go on');
});

test('a turn without tools writes the record with its transcript twice at most', async () => {
  const service = await serviceForTest();
  // What waits for other changes is written alone once that takes long, and a busy computer takes long for all.
  const home = await folderForTest({ 'clock.cjs': STOPPED_CLOCK });
  // Node loads the script before the application's own code, so the replaced `setTimeout` is in
  // place for every timer set there. The quotes from `JSON.stringify` keep a path with spaces in
  // one piece.
  const env = { NODE_OPTIONS: `--require ${JSON.stringify(join(home, 'clock.cjs'))}` };
  const app = await appForTest({ home, backendUrl: service.url, env });
  await openProject(app, 'harbour');
  await sendMessage(app, 'Who is there?');
  await app.waitFor('button', 'Copy reply');
  await app.type('textbox', /^Message/, 'Which ship?');
  const record = await storedFile(home, 'desktop.json');
  // The draft has to be stored before the counting starts, or its write would be counted with
  // those of the turn.
  await expect.poll(() => readFile(record, 'utf8')).toContain('"composerDraftText":"Which ship?"');

  // Each time another file takes its name.
  let written = 0;
  // The folder is watched, not the file: a watch on the file could stay with the old one after it
  // is replaced.
  const watcher = watch(dirname(record), (event, name) => {
    if (event === 'rename' && name === 'desktop.json') written++;
  });
  onTestFinished(() => watcher.close());
  service.turn(turn => turn.reply('The Adelaide.'));
  // The turn first asks for the models, and has to wait until all has come that the page sends with the message.
  const asked = service.requests.filter(({ path }) => path === '/api/bootstrap').length;
  const beginTurn = service.hold('/api/bootstrap');
  await rm(join(home, '.orvanteel/desktop/cache.json'));
  await app.press('Enter');
  await service.request('/api/bootstrap', asked + 1);
  // The result is of no interest. The call goes out after those that came with the message, so its
  // answer shows that they have arrived.
  await app.evaluate(() => (globalThis as any).orvanteelDesktop.listTerminals({ sessionId: '' }));
  beginTurn();
  await expect.poll(() => transcript(app)).toContain('The Adelaide.');
  await app.waitFor('button', 'Send message');
  // By then nothing of the turn waits to be written.
  await app.close();
  expect(await readFile(record, 'utf8')).toContain('The Adelaide.');
  // A watcher that saw nothing would satisfy the upper limit too.
  expect(written).toBeGreaterThan(0);
  expect(written).toBeLessThanOrEqual(2);
});

test.each([
  ['a failed answer', { message: 'The model is busy.', retryable: true, statusCode: 529 }, /busy/],
  ['an expired sign-in', { message: 'Unauthorized', retryable: false, statusCode: 401 }, /expired/],
])('after %s and a crash, the question can be asked again', async (_, failure, told) => {
  const { service, start } = await restartable();
  let app = await start();
  await openProject(app, 'harbour');
  service.turn(turn => turn.reply('The harbour master.'));
  await sendMessage(app, 'Who is there?');
  await expect.poll(() => transcript(app)).toContain('harbour master');
  await app.waitFor('button', 'Send message');
  service.turn(turn => turn.event('error', failure));
  await sendMessage(app, 'Which ship?');
  await expect.poll(() => app.outline()).toMatch(told);
  await app.killAll();

  app = await start();
  await app.waitFor('button', 'Retry');
  expect(await app.outline()).toMatch(told);
  const asked: string[][] = [];
  service.turn(turn => {
    asked.push(turn.request.messages.map(({ text }) => text ?? ''));
    turn.reply('The Adelaide.');
  });
  await app.click('button', 'Retry');
  await expect.poll(() => transcript(app)).toContain('The Adelaide.');
  // The retried question has to be sent once, not a second time beside the failed attempt, and
  // nothing of the failure may be among the messages.
  expect(asked).toEqual([['Who is there?', 'The harbour master.', 'Which ship?']]);
  expect(await app.outline()).not.toMatch(told);
});
