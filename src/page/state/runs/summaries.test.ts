/*
 * Checks what the page shows, queues and sends around a summary, from the request to its success
 * or failure. Each test opens a page on a scripted desktop, whose `summarizeSession` it replaces
 * or whose events it pushes by hand, then compares rows, queue, errors and requests sent.
 * `settled` stands between steps so that pending work is done before the next one is checked.
 */
import { expect, test } from 'vitest';
import { answerRun, openPage, reply, settled, shown, userMessage } from '../../../../testing/pageStore.ts';
import type { ChatEvent } from '../../../protocol/conversation/chatEvent.ts';
import { SESSION_EXPIRED } from '../../../protocol/conversation/conversation.ts';
import type { AppStore } from '../app/appStore.ts';
import { shownError } from '../data/selectors.ts';

/**
 * Two finished turns, so a summary has something to shorten and four rows that must outlast it.
 */
const conversation = {
  id: 'a',
  title: 'Boats',
  lastSubmittedAt: '2026-02-01T00:00:00.000Z',
  messages: [userMessage('one', 't1'), reply('1'), userMessage('two', 't2'), reply('2')],
};
const queued = (app: AppStore) => app.get().currentConversation!.messageQueue.map(({ text }) => text);

test('a running reply keeps the conversation from being summarized, and the command in the composer', async () => {
  const { app, desktop } = await openPage([conversation]);
  app.runs.sendFromComposer('three');
  // Asked before anything has settled: a message that has just been sent must already count as a
  // running reply.
  expect(app.panels.runComposerAction('summarize', '', 'a')).toBe(false);
  await settled();
  expect(desktop.sent('summarizeSession')).toEqual([]);
  expect(shownError(app.get())).toBe('Stop the active run before summarizing.');
});

test('a summary shows while it is made, and its notice stands there once', async () => {
  const { app, desktop } = await openPage([conversation]);
  const messages = [{ role: 'system', text: 'Short.', meta: { kind: 'conversation_summary' } }];
  const push = (event: object) => desktop.push({ sessionId: 'a', ...event } as ChatEvent);
  desktop.requests.summarizeSession = () => {
    // Checked inside the request, since the status row must be there before the answer comes and
    // is gone after it.
    expect(shown(app).at(-1)).toEqual(['status', 'Summarizing chat context']);
    // Changes the stored session itself, which now holds the summary as its only message. The four
    // earlier texts can therefore only come from the rows that the page kept.
    const session = Object.assign(desktop.sessions.get('a')!, { messages });
    push({ type: 'summary', message: messages[0], session, reason: 'manual', loading: false });
    push({ type: 'status', id: 'summary', message: 'Chat context summarized.', persist: true });
    push({ type: 'complete', session });
    return session;
  };
  await app.summaries.summarizeConversation();
  await app.saver.flushUiState();
  // The notice is expected once, though both a summary and a status event announce it; the exact
  // comparison would catch a second one.
  const texts = ['one', '1', 'two', '2', 'Chat context summarized.'];
  expect(shown(app).map(([, text]) => text)).toEqual(texts);
  expect(desktop.sessions.get('a')?.chat).toMatchObject(texts.map(text => ({ text })));
});

test('a summary in the middle of a turn is told once, also when the turn is cut off and the page opens anew', async () => {
  const { app, desktop } = await openPage([{ id: 'a', title: 'Boats' }]);
  app.runs.sendFromComposer('one');
  await settled();
  const run = answerRun(desktop, 'a');
  run.begin();
  const session = desktop.sessions.get('a')!;
  const call = {
    callKey: 'k',
    toolId: 'i',
    toolCallId: 'i',
    tool: 'run_terminal_cmd',
    args: { command: 'ls' },
  };
  run.push({ type: 'token', delta: 'Look.' });
  run.push({ type: 'tool_request', ...call, assistantTextStreamed: true });
  run.push({ type: 'tool_result', ...call, result: { toolId: 'i', result: { stdout: 'a', exit_code: 0 } } });
  // The call has gone from the message, so that looks like the end of a turn.
  const summary = { role: 'system' as const, text: 'Sum', meta: { kind: 'conversation_summary' } };
  // The summary goes in front and the reply comes back as plain text without its tool call, while
  // the turn is still running.
  session.messages = [summary, ...session.messages, reply('Look.')];
  const replaced = { type: 'history_replace', messages: session.messages, reason: 'summary' };
  run.push(replaced);
  run.push({ type: 'summary', message: summary, session, loading: false });
  run.push({ type: 'status', id: 'summary', message: 'Chat context summarized.', persist: true });
  // The service may send the history that it has made itself, too.
  run.push(replaced);
  run.push({ type: 'token', delta: 'Half' });
  // `Look.` is expected once, although it was streamed and is in the replaced history too, and
  // `Half` starts a message of its own after the notice.
  const rows = [
    ['ask', 'one'],
    ['llm_message', 'Look.'],
    ['terminal_command', ''],
    ['notice', 'Chat context summarized.'],
    ['llm_message', 'Half'],
  ];
  expect(shown(app)).toEqual(rows);
  run.push({ type: 'run_stopped', requestId: desktop.sent('startChat')[0].requestId, interrupted: true });
  await settled();
  // Added to the same array, so that the rows from before the interruption are checked again with
  // it.
  rows.push(['notice', 'The previous request was interrupted. Send a message to continue.']);
  expect(shown(app)).toEqual(rows);
  // A second page starts from the session alone, so these rows have to be recovered from what was
  // stored.
  expect(shown((await openPage([session])).app)).toEqual(rows);
});

test('a summary that has failed says so until the user does something, though the queue goes on', async () => {
  const { app, desktop } = await openPage([conversation]);
  let fail = () => {};
  // `fail` does nothing until the request has been made, which is why `summarize` waits with
  // `settled` before calling it.
  desktop.requests.summarizeSession = () =>
    new Promise((_, reject) => (fail = () => reject(new Error('No room.'))));
  const summarize = async () => {
    const ended = app.summaries.summarizeConversation();
    // Sent while the summary is under way, so it waits in the queue and starts its run once the
    // summary has failed.
    app.runs.sendFromComposer('three');
    await settled();
    fail();
    await ended;
    await settled();
    const run = answerRun(desktop, 'a');
    run.begin();
    run.complete('3');
    await settled();
    // The run for `three` has ended well by now, and yet the failure of the summary must still be
    // shown.
    expect([desktop.sent('startChat').at(-1).text, shownError(app.get())]).toEqual(['three', 'No room.']);
  };
  await summarize();
  app.runs.dismissError();
  expect(shownError(app.get())).toBe('');
  // A second round, as there are two ways to clear the error: dismissing it, tried above, and
  // sending a message, tried below.
  await summarize();
  app.runs.sendFromComposer('four');
  expect(shownError(app.get())).toBe('');
});

test('what is sent while a summary is made waits for it', async () => {
  const { app, desktop } = await openPage([conversation]);
  let answer = (_session: unknown) => {};
  desktop.requests.summarizeSession = () => new Promise(resolve => (answer = resolve));
  const ended = app.summaries.summarizeConversation();
  for (const text of ['three', 'four']) expect(app.runs.sendFromComposer(text)).toBe(true);
  await settled();
  // Asks for `four`, the second in the queue, to go at once. It must still wait for the summary,
  // so nothing has been sent yet.
  app.queue.sendQueuedMessageNow(app.get().currentConversation!.messageQueue[1]!.id);
  await settled();
  expect([queued(app), desktop.sent('startChat')]).toEqual([['three', 'four'], []]);
  answer(desktop.sessions.get('a'));
  await ended;
  await settled();
  // `four` overtakes `three` as asked, and since no run was in its way, none is cancelled.
  expect(desktop.sent('startChat')).toMatchObject([{ text: 'four' }]);
  expect([queued(app), desktop.sent('cancelRun')]).toEqual([['three'], []]);
});

test('what waits for a summary stays in the queue when the session has expired, also in a window that was loaded anew', async () => {
  const { app, desktop } = await openPage([conversation]);
  const push = (event: object) =>
    desktop.push({ type: 'summarizing', sessionId: 'a', ...event } as ChatEvent);
  // The page hasn't asked for this summary itself and learns of it only from the event, as a
  // window loaded anew would.
  push({ isUnderWay: true });
  app.runs.sendFromComposer('three');
  push({ isUnderWay: false, failure: SESSION_EXPIRED });
  await settled();
  // The end of a summary normally releases the queue; here the failure must have signed the user
  // out before that, so `three` stays.
  expect([queued(app), desktop.sent('startChat')]).toEqual([['three'], []]);
  expect(app.get().appState?.auth.signedIn).toBe(false);
});
