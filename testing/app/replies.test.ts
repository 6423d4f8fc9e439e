/*
 * Plays replies to the application in many orders of events and checks that each ends up once in
 * the window, in the stored conversation and in the history that goes out with the next message.
 * The scripts are short event lists that playTurn carries out, and their words are numbered, so
 * that one pattern over a transcript yields both count and order. The later tests do the same for
 * a retry, an edit between broken replies and a reply that ends without a page.
 */
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { appForTest } from '../appForTest.ts';
import type { RunningApp } from '../driver.ts';
import { folderForTest } from '../folderForTest.ts';
import { openProject, sendMessage } from '../openProject.ts';
import { serviceForTest } from '../service/forTests.ts';
import { playTurn } from '../service/toldReply.ts';

/** Each with other words, so that they can be counted. A conversation is as long as the window shows it whole. */
const WAYS = [
  [
    'say Fine. | end',
    'say Fine. | add Fine. | end Fine.',
    'say Fine. | end Fine. | add Fine.',
    'say Look. | call | say Fine. | replace Fine. | end Fine.',
    'say Look. | call | say Fine. | end Look. Fine. | replace Fine.',
    'say Look. | call | say Fine. | add Fine. | sum up | end Fine.',
    'say Look. | call | say Fine. | sum up Fine. | end',
    'say Look. | call | say Fine. | add Fine. | end Fine. | sum up',
    'call | add Fine. | end Fine.',
  ],
  [
    'say Look. | call | say Fine. | add Fine. | end Fine. | sum up | add Fine.',
    'say Look. | call | say Fine. | close Fine. | end Fine.',
    'say Look. | say  Fine. | add Look. | end Fine.',
    // It begins like a step that is told only then.
    'keep | use Fi | say Fine. | tell | end Fine.',
    'keep | say Fi | use | say Look. | call | say Fine. | tell | end Fine.',
  ],
].map(ways =>
  ways.map((events, index) => events.replaceAll('Look', `Look${index}`).replaceAll('Fine', `Fine${index}`)),
);

// test.each spreads a row that is an array into arguments, so the list of scripts is wrapped once
// more to arrive as one argument. That makes two runs, with nine and with five scripts; more than
// ten in one run would break the patterns, which read one digit.
test.each(WAYS.map(ways => [ways]))(
  'a reply is shown, stored and sent once, however the service tells it, in side chats too',
  async ways => {
    const home = await folderForTest();
    const service = await serviceForTest();
    const app = await appForTest({ home, backendUrl: service.url });
    await openProject(app, 'harbour', { 'README.md': '# Harbour\n' });

    // For two scripts this is Ask0, Fine0., Ask1, Fine1. in this order; a reply shown twice would
    // put a second Fine0. into the list that is compared with it.
    const asked = ways.map((_, index) => [`Ask${index}`, `Fine${index}.`]).flat();
    /** Those of the words above that it has, in their order. */
    const wordsIn = (text: string) => text.match(/(Ask|Fine)\d\.?/g) ?? [];
    const transcript = (of: RunningApp, pane: 'main' | 'side') =>
      pane === 'main' ? of.within('main').text('log', 'Conversation') : sideTranscript(of);
    const expectAll = async (of: RunningApp) => {
      for (const pane of ['main', 'side'] as const)
        await expect.poll(async () => wordsIn(await transcript(of, pane)), { message: pane }).toEqual(asked);
    };
    /** The last two messages before the one that was sent. */
    const expectSent = (index: number) => {
      // After Ask3 was sent, index 2 is checked: the texts end with `Fine2.` and `Ask3`, so the
      // reply is the last but one. Texts are compared whole, so a reply glued to its Look2 doesn't
      // count as found.
      const { messages } = service.requests.findLast(({ path }) => path === '/api/chat/stream')!.body as any;
      const said = messages.filter(({ role }: { role: string }) => role !== 'system');
      const texts = said.map(({ text }: { text: string }) => text);
      expect(
        texts.filter((text: string) => text === `Fine${index}.`),
        ways[index],
      ).toHaveLength(1);
      expect(texts.at(-2), ways[index]).toBe(`Fine${index}.`);
    };

    for (const [index, events] of ways.entries()) {
      service.turn(turn => playTurn(turn, events));
      await sendMessage(app, `Ask${index}`);
      // The reply must be over before the next question, or that one would not be sent at once.
      await app.within('main').waitFor('button', 'Send message');
      await expect.poll(() => transcript(app, 'main')).toContain(`Fine${index}.`);
      // A reply becomes visible in the sent history with the following question, hence the check
      // lags by one.
      if (index > 0) expectSent(index - 1);
    }
    // The same scripts again, now in the side chat, whose requests carry its own history.
    for (const [index, events] of ways.entries()) {
      service.turn(turn => playTurn(turn, events));
      await askBeside(app, `Ask${index}`);
      if (index > 0) expectSent(index - 1);
    }
    await openSideChat(app);
    await expectAll(app);
    // The transcripts are compared three times: as they grew, after the page was loaded anew, and
    // after a new start from the disk.
    await app.reload();
    await expectAll(app);
    await app.killAll();

    const next = await appForTest({ home, backendUrl: service.url });
    await expectAll(next);
    await next.within('main').type('textbox', /^Message/, 'And now?');
    await next.press('Enter');
    // Main and side chat have made two requests for each script, so with nine scripts this waits
    // for the 19th. Without the wait, expectSent would look at the last request of the side chat.
    await service.request('/api/chat/stream', 2 * ways.length + 1);
    expectSent(ways.length - 1);
  },
);

test('a reply to another try is shown once, also when it says the same as the one before', async () => {
  const service = await serviceForTest();
  const app = await appForTest({ backendUrl: service.url });
  await openProject(app, 'harbour');
  const shown = async () => (await app.text('log', 'Conversation')).match(/Ask\d|Done\./g);
  service.turn(turn => playTurn(turn, 'say Done. | end Done.'));
  await sendMessage(app, 'Ask1');
  await expect.poll(shown).toEqual(['Ask1', 'Done.']);
  await app.waitFor('button', 'Send message');
  // The refusal leaves Ask2 without a reply, so the next turn answers a question that is already
  // in the conversation.
  service.turn({ status: 500, body: { error: 'Overloaded' } });
  await sendMessage(app, 'Ask2');
  await app.waitFor('button', 'Retry');
  await app.reload();
  service.turn(turn => playTurn(turn, 'say Done. | replace Done. | end Done.'));
  // The page hears only afterwards that the reply has begun.
  await app.evaluate(() => {
    // Spins for a second and so keeps the page from handling messages. A click reaches the window
    // after the button, so the retry is already on its way. The listener is added after the
    // reload, which would have removed it.
    const beBusy = () => {
      for (const end = Date.now() + 1000; Date.now() < end;);
    };
    addEventListener('click', beBusy, { once: true });
  });
  await app.click('button', 'Retry');
  await app.waitFor('button', 'Send message');
  await expect.poll(shown).toEqual(['Ask1', 'Done.', 'Ask2', 'Done.']);
});

test('whoever changes a message between replies that broke off changes that one', async () => {
  const service = await serviceForTest();
  const app = await appForTest({ backendUrl: service.url });
  await openProject(app, 'harbour');
  for (const number of [1, 2, 3]) {
    service.turn(async turn => {
      await turn.say(`Half${number}`);
      turn.event('error', { message: 'Busy', retryable: true, statusCode: 503 });
    });
    await sendMessage(app, `Ask${number}`);
    await app.waitFor('StaticText', `Half${number}`);
    await app.waitFor('button', 'Retry');
  }
  await app.evaluate(() => {
    // Index 1 is the second question, with a broken reply before it and another question behind
    // it.
    document.querySelectorAll<HTMLElement>('main [aria-label="Edit message"]')[1]!.click();
  });
  await app.fill('textbox', /^Edit message/, 'Other');
  service.turn(turn => turn.reply('Done.'));
  await app.press('Enter');
  const shown = async () => (await app.text('log', 'Conversation')).match(/Ask\d|Half\d|Other|Done\./g);
  // What came after the changed message is gone, the third question included, while the half reply
  // before it stays.
  await expect.poll(shown).toEqual(['Ask1', 'Half1', 'Other', 'Done.']);
  const { messages } = service.requests.findLast(({ path }) => path === '/api/chat/stream')!.body as any;
  // The history that is sent follows the same cut, and the broken reply is part of it.
  expect(messages.map(({ text }: { text: string }) => text)).toEqual(['Ask1', 'Half1', 'Other']);
});

test('the notice of a summary stands before a reply that ended while no page was there', async () => {
  const home = await folderForTest();
  const service = await serviceForTest();
  const app = await appForTest({ home, backendUrl: service.url });
  await openProject(app, 'harbour');
  // Is filled in by the turn once the summary is out, so it may be called only after the notice is
  // shown.
  let finish = () => {};
  service.turn(async turn => {
    await turn.say('First I look.');
    await turn.tool('list_dir', { path: '.' });
    turn.event('summary', { text: 'All so far', loading: false, reason: 'auto', model: 'auto' });
    await new Promise<void>(resolve => (finish = resolve));
    turn.reply('There it is.');
  });
  await sendMessage(app, 'Look');
  await expect.poll(() => app.text('log', 'Conversation')).toContain('Chat context summarized');
  // Leaves the application running but without its page, so the end of the reply can't be received
  // there.
  await app.session.send('Page.navigate', { url: 'about:blank' });
  await app.waitUntil("location.href === 'about:blank'");
  finish();
  // Killing before the completion is on the disk would test an interrupted reply instead.
  await expect.poll(() => storedHistory(app)).toMatch(/There it is[^]*"completed"/);
  await app.killAll();
  const next = await appForTest({ home, backendUrl: service.url });
  await expect
    .poll(() => next.text('log', 'Conversation'))
    .toMatch(/First I look\.[^]*Chat context summarized[^]*There it is\./);
});

/** What is on the disk of the only conversation. */
async function storedHistory({ home }: RunningApp) {
  // The names found are relative to the folder, as deep as they lie. The first history is taken,
  // so there may be just one conversation.
  const folder = join(home, '.orvanteel/workspaces');
  const files = await readdir(folder, { recursive: true });
  return readFile(
    join(
      folder,
      files.find(file => file.endsWith('history.jsonl'))!,
    ),
    'utf8',
  );
}

/** Asks in the side chat of the open conversation, and waits for the reply. */
const askBeside = (app: RunningApp, text: string) =>
  app.evaluate(question => {
    // Runs inside the page, where the test's variables don't exist; the text therefore comes in as
    // an argument. Its promise is waited for, so the caller goes on with a finished reply.
    const { previewSession } = document.querySelector('main')!.dataset;
    const desktop = (globalThis as any).orvanteelDesktop;
    return desktop.sendSideChat(previewSession, 'side-chat', question, 'auto', 'agent');
  }, text);

async function openSideChat(app: RunningApp) {
  // findAll looks once and doesn't wait. Without waiting for one of the two labels, an overview
  // whose button isn't drawn yet would pass for an open one, and the click on the side chat would
  // follow too early.
  await app.waitFor('button', /^(Show|Hide) overview/);
  if ((await app.findAll('button', 'Show overview')).length > 0) await app.click('button', 'Show overview');
  await app.within('complementary', 'Overview').click('button', /^Ask0/);
}

const sideTranscript = (app: RunningApp) => app.within('region', 'Side chat').text('log', 'Conversation');
