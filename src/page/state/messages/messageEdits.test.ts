/*
 * Plays out what becomes of half-written or refused changes to earlier messages when conversations
 * are switched, the page is opened anew, or the history beneath them is replaced. Tests drive the
 * app of a page from `openPage`, while its desktop stands in for the backend: handlers in
 * `requests` accept or refuse, `push` delivers events, and `sessions` holds what a conversation
 * contains when it is next read. `openEdit` then shows which editor is open, and `draft` what the
 * composer holds. A restart is a second `openPage`, given the sessions and, where the window's own
 * storage matters, its stored entries. Much of the work ends asynchronously, so steps wait with
 * `settled` or `vi.waitFor` before looking.
 */
import { expect, test, vi } from 'vitest';
import { openPage, reply, settled, userMessage } from '../../../../testing/pageStore.ts';
import type { AppStore } from '../app/appStore.ts';
import { openEdit } from './messageEdits.ts';
import { selectedRepository } from '../data/selectors.ts';

/**
 * User messages stand at indexes 0 and 2, which is why the tests use those rows. The second
 * argument of `userMessage` is the turn id, such as `a2`, which stays with a message when its
 * index changes.
 */
const conversation = (id: string) => ({
  id,
  title: id,
  lastSubmittedAt: '2026-02-01T00:00:00.000Z',
  messages: [userMessage('one', `${id}1`), reply('1'), userMessage('two', `${id}2`), reply('2')],
});
/**
 * Takes up an index of its own, so the first message kept behind it is at 1.
 */
const summary = { role: 'system' as const, text: 'Short.', meta: { kind: 'conversation_summary' } };
const written = (text: string) => ({ text, images: [], tabs: [], references: [] });
/**
 * Built from the place and not from the turn: after a replaced history the same row can mean
 * another message.
 */
const rowOf = (id: string, index: number) => `desktop-msg:${id}:${index}:user`;

async function open(app: AppStore, id: string) {
  // The id must be one of the sessions that the page was opened with, as both assertions rely on
  // it.
  app.selection.selectSession(selectedRepository(app.get())!, app.conversations.findSessionSummary(id)!);
  await settled();
}

const draft = (app: AppStore) => app.get().currentConversation?.composerDraftText;

/** As the editor does when another takes its place, or its conversation goes. */
function write(app: AppStore, messageId: string, text: string) {
  // The editor opens at once, but its text is reported only when the returned function runs. Tests
  // put a switch or a new history between the two; `write(...)()` does both together.
  app.edits.start(messageId);
  return () => app.edits.keepDraft(messageId, written(text));
}

test('changes of several messages are kept side by side, also over a restart', async () => {
  const sessions = [conversation('a'), conversation('b')];
  const { app, window } = await openPage(sessions);
  let leave = write(app, rowOf('a', 0), 'uno');
  const leaveSecond = write(app, rowOf('a', 2), 'due');
  leave();
  await open(app, 'b');
  // This report concerns `a` but arrives when `b` is already shown, so it must be kept without
  // opening an editor in `b`.
  leaveSecond();
  expect(openEdit(app.get())).toBeUndefined();
  leave = write(app, rowOf('b', 0), 'eins');
  await open(app, 'a');
  leave();
  await settled();

  const restarted = await openPage(sessions, {}, Object.fromEntries(window.stored));
  for (const page of [app, restarted.app]) {
    const shown = () => openEdit(page.get())?.draft?.text;
    // Row 2 was started last in `a`, so it is the one open on return; the text of row 0 waits
    // until that row is started again.
    expect(shown()).toBe('due');
    page.edits.start(rowOf('a', 0));
    expect(shown()).toBe('uno');
    // Ending discards what was written, unlike starting another row, so the same row then opens
    // without a draft.
    page.edits.end();
    page.edits.start(rowOf('a', 0));
    expect(shown()).toBeUndefined();
    await open(page, 'b');
    expect(shown()).toBe('eins');
  }
});

test('a change that could not be sent replaces its message with the next try, whatever else is being changed', async () => {
  const { app, desktop } = await openPage([conversation('a'), conversation('b')], {
    startChat: () => {
      throw new Error('Busy.');
    },
  });
  await open(app, 'b');
  write(app, rowOf('b', 0), 'eins')();
  await open(app, 'a');
  app.runs.editAndResend(rowOf('a', 2), written('due'));
  await settled();
  expect(openEdit(app.get())).toMatchObject({ messageId: rowOf('a', 2), draft: { text: 'due' } });
  // In the composer or the queue the text would go out as a new message instead of replacing the
  // earlier one.
  expect(app.get().currentConversation).toMatchObject({ composerDraftText: '', messageQueue: [] });
  // Changed further, and left for a while.
  app.edits.keepDraft(rowOf('a', 2), written('due!'));
  await open(app, 'b');
  await open(app, 'a');
  // The refused text was `due`. Coming back must not put it over what the user has written since.
  expect(openEdit(app.get())?.draft?.text).toBe('due!');

  desktop.requests.startChat = () => ({ ok: true });
  app.runs.editAndResend(rowOf('a', 2), written('due!'));
  await settled();
  expect(desktop.sent('startChat').at(-1)).toMatchObject({ text: 'due!', replaceFromMessageIndex: 2 });
  expect(openEdit(app.get())).toBeUndefined();
});

test('what was written for a message never shows at another that has taken its place', async () => {
  const { app, desktop } = await openPage([conversation('a')]);
  write(app, rowOf('a', 2), 'due')();
  // The last message has index 2 as before, but turn `a3` instead of `a2`. The row id is therefore
  // equal, and only the turn shows that the draft belongs elsewhere.
  const messages = [userMessage('one', 'a1'), reply('1'), userMessage('other', 'a3')];
  desktop.push({ type: 'history_replace', sessionId: 'a', messages, reason: 'backend' });
  expect(openEdit(app.get())).toBeUndefined();
  app.edits.start(rowOf('a', 2));
  expect(openEdit(app.get())?.draft).toBeUndefined();
});

test('a change that could not be sent moves with its message, and comes back once a summary has removed that', async () => {
  const { app, desktop } = await openPage([conversation('a')], {
    startChat: () => {
      throw new Error('Busy.');
    },
  });
  app.runs.editAndResend(rowOf('a', 2), written('due'));
  await settled();
  const session = desktop.sessions.get('a')!;
  // Answers with the same object every time, so changing `session.messages` below decides what the
  // next summary leaves.
  desktop.requests.summarizeSession = () => session;
  // The summary stands for the first two messages, which moves turn `a2` from index 2 to 1; the
  // open editor has to follow it.
  session.messages = [summary, userMessage('two', 'a2'), reply('2')];
  await app.summaries.summarizeConversation();
  expect(openEdit(app.get())).toMatchObject({ messageId: rowOf('a', 1), draft: { text: 'due' } });
  expect(app.get().currentConversation?.composerDraftText).toBe('');
  // No window storage is passed, so the change must come back from the session alone. The clone
  // keeps this second page from altering the session that the test goes on with.
  const restarted = await openPage([structuredClone(session)]);
  expect(openEdit(restarted.app.get())?.messageId).toBe(rowOf('a', 1));

  session.messages = [summary];
  // Changed further since it was refused.
  app.edits.keepDraft(rowOf('a', 1), written('due!'));
  await app.summaries.summarizeConversation();
  expect(openEdit(app.get())).toBeUndefined();
  await vi.waitFor(() => expect(draft(app)).toBe('due!'));
  await settled();
  // Were it still listed, the next opening would give the message back a second time.
  expect(session.unsentMessages).toEqual([]);
});

test('a change whose message a summary removes is sent by nobody but its user', async () => {
  const { app, desktop } = await openPage([conversation('a')]);
  const quote = { kind: 'quote' as const, id: 'q', slug: 'quote', label: '', quote: { text: 'Q' } };
  const picture = { data: 'data:1', mimeType: 'image/png' };
  const file = { fileName: 'a.ts', fullPath: '/a.ts' };
  app.edits.start(rowOf('a', 0));
  // The first message starts a run and the second waits in the queue, so there is something that
  // could wrongly take the change along when the run ends.
  app.runs.sendFromComposer('three');
  app.runs.sendFromComposer('four');
  app.composer.onDraftChange('/quote five', [{ ...quote, id: 'p', occurrence: 0 }], 'a');
  app.edits.keepDraft(rowOf('a', 0), {
    text: '/quote uno @a.ts',
    images: [picture],
    tabs: [file],
    references: [{ ...quote, occurrence: 0 }],
  });
  const messages = [summary, userMessage('three', desktop.sent('startChat')[0].turnId)];
  desktop.push({ type: 'history_replace', sessionId: 'a', messages, reason: 'summary' });
  // The change goes behind the existing draft after an empty line. Its quote had occurrence 0, and
  // the text before it already contains one `/quote`, so it becomes 0 + 1 = 1, while `p` keeps 0.
  await vi.waitFor(() => expect(draft(app)).toBe('/quote five\n\n/quote uno @a.ts'));
  expect(app.get()).toMatchObject({
    messageEdits: [],
    composerImages: [picture],
    currentConversation: {
      tabs: [file],
      composerDraftReferences: [
        { id: 'p', occurrence: 0 },
        { id: 'q', occurrence: 1 },
      ],
    },
  });

  const { requestId } = desktop.sent('startChat')[0];
  const session = Object.assign(desktop.sessions.get('a')!, { messages: [...messages, reply('3')] });
  desktop.push({ type: 'complete', sessionId: 'a', requestId, session });
  desktop.push({ type: 'run_stopped', sessionId: 'a', requestId });
  await settled();
  // The end of the run releases `four` from the queue, and nothing more: the change remains in the
  // composer.
  expect(desktop.sent('startChat').map(({ text }) => text)).toEqual(['three', 'four']);
  expect(draft(app)).toContain('uno');
});

test('a change whose message goes while it is being written is in the composer before the next key', async () => {
  const { app, desktop } = await openPage([conversation('a')]);
  const closeEditor = write(app, rowOf('a', 2), 'due');
  // The message goes before the editor has reported its text, so the report that follows finds no
  // message to belong to.
  desktop.push({ type: 'history_replace', sessionId: 'a', messages: [summary], reason: 'summary' });
  closeEditor();
  await settled();
  expect(draft(app)).toBe('due');
});

test('a change that fails once a summary has removed its message waits until an input method has ended its word', async () => {
  // Assigned only when `startChat` is called, so the send must have got that far before `refuse`
  // is used.
  let refuse!: (reason: Error) => void;
  const startChat = () => new Promise((_, reject) => (refuse = reject));
  const { app, desktop, window } = await openPage([conversation('a')], { startChat });
  app.runs.editAndResend(rowOf('a', 2), written('due'));
  await settled();
  desktop.push({ type: 'history_replace', sessionId: 'a', messages: [summary], reason: 'summary' });
  let endWord = () => {};
  // Holds the word open until the test calls `endWord`. The draft must be read after that wait, or
  // `tre`, typed meanwhile, would be overwritten.
  window.untilWordEnds = () => new Promise(resolve => (endWord = resolve));
  refuse(new Error('Busy.'));
  await settled();
  expect(draft(app)).toBe('');
  app.composer.onDraftChange('tre', [], 'a');
  endWord();
  await vi.waitFor(() => expect(draft(app)).toBe('tre\n\ndue'));
});

test.each([
  ['while another conversation is shown', false],
  ['before the window is loaded anew', true],
])('a half-written change is not lost when its message goes %s', async (_when, isLoadedAnew) => {
  const { app, desktop, window } = await openPage([conversation('a'), conversation('b')]);
  write(app, rowOf('a', 2), 'due')();
  await settled();
  if (!isLoadedAnew) await open(app, 'b');
  // Changes the stored session in place without pushing an event, so the page learns of the loss
  // only on opening the conversation again.
  const session = Object.assign(desktop.sessions.get('a')!, { messages: [summary] });
  const page = isLoadedAnew ? (await openPage([session], {}, Object.fromEntries(window.stored))).app : app;
  if (!isLoadedAnew) await open(app, 'a');
  await vi.waitFor(() => expect(draft(page)).toBe('due'));
  expect(page.get().messageEdits).toEqual([]);
});

test('a half-written change of a message that a changed one before it takes away goes into the composer', async () => {
  const { app, desktop } = await openPage([conversation('a')]);
  write(app, rowOf('a', 2), 'due')();
  app.edits.start(rowOf('a', 0));
  app.runs.editAndResend(rowOf('a', 0), written('uno'));
  await settled();
  // Replacing from index 0 leaves only the new message, so row 2, with its half-written change, is
  // gone.
  desktop.push({
    type: 'user_message',
    sessionId: 'a',
    message: userMessage('uno', 'a1'),
    messageIndex: 0,
    replaceFromMessageIndex: 0,
  });
  await vi.waitFor(() => expect(draft(app)).toBe('due'));
});

test('an editor goes with its message, and the messages that are left can be changed', async () => {
  const { app, desktop, window } = await openPage([conversation('a')]);
  write(app, rowOf('a', 2), 'due')();
  const messages = [userMessage('one', 'a1'), reply('1')];
  desktop.push({ type: 'history_replace', sessionId: 'a', messages, reason: 'backend' });

  // The window's storage is from before the restart, while the session has lost row 2. A leftover
  // entry for that row must not keep others from being changed.
  const restarted = await openPage(
    [{ ...conversation('a'), messages }],
    {},
    Object.fromEntries(window.stored),
  );
  for (const page of [app, restarted.app]) {
    expect(openEdit(page.get())).toBeUndefined();
    page.edits.start(rowOf('a', 0));
    expect(openEdit(page.get())?.messageId).toBe(rowOf('a', 0));
  }
});

test('what waits behind a change that could not be sent also waits after a restart', async () => {
  const waiting = { id: 'q', text: 'next', images: [], tabs: [], references: [] };
  const { app, desktop, window } = await openPage([conversation('a')], {
    startChat: () => {
      throw new Error('Busy.');
    },
  });
  app.runs.editAndResend(rowOf('a', 2), written('due'));
  await settled();
  const stored = { ...desktop.sessions.get('a')!, messageQueue: [waiting] };
  const restarted = await openPage([stored], {}, Object.fromEntries(window.stored));
  expect(openEdit(restarted.app.get())?.draft?.text).toBe('due');
  // Sending `next` now would let it overtake the change that was meant to come before it.
  expect(restarted.desktop.sent('startChat')).toEqual([]);
});

test('a change that comes back knows its message from another that stood or stands in that place', async () => {
  // Names the row of turn `a2` but carries a turn that the conversation doesn't have, so matching
  // by row alone would show `other` in place of `due`.
  const gone = {
    sessionId: 'a',
    messageId: rowOf('a', 2),
    turnId: 'gone',
    draft: written('other'),
    isUnsent: true,
  };
  let refuse!: (reason: Error) => void;
  const { app } = await openPage(
    [conversation('a'), conversation('b')],
    { startChat: () => new Promise((_, reject) => (refuse = reject)) },
    { 'orvanteel.messageEdits': JSON.stringify([gone]) },
  );
  app.runs.editAndResend(rowOf('a', 2), written('due'));
  // Leaving before the refusal makes the failure arrive while `a` isn't shown; the change is given
  // back on return.
  await open(app, 'b');
  refuse(new Error('Busy.'));
  await open(app, 'a');
  expect(openEdit(app.get())?.draft?.text).toBe('due');

  // A message does stand at index 2, but of another turn. Opening an editor there would replace
  // the wrong one, so the text goes into the composer.
  const unsentMessages = [{ ...written('other'), turnId: 'gone', replaceFromMessageIndex: 2 }];
  const restarted = (await openPage([{ ...conversation('a'), unsentMessages }])).app.get();
  expect(openEdit(restarted)).toBeUndefined();
  expect(restarted.currentConversation!.composerDraftText).toBe('other');
});
