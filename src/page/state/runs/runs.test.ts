import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { answerRun, openPage, reply, settled, shown, userMessage } from '../../../../testing/pageStore.ts';
import type { ChatEvent } from '../../../protocol/conversation/chatEvent.ts';
import type { DesktopSession, SentMessage } from '../../../protocol/conversation/conversation.ts';
import type { CanonicalMessage, MessageReference } from '../../../protocol/conversation/messages.ts';
import type { AppStore } from '../app/appStore.ts';
import { openEdit } from '../messages/messageEdits.ts';
import {
  activeModel,
  contextUsage,
  runningConversations,
  selectedRepository,
  shownError,
} from '../data/selectors.ts';
import { shownRows } from '../data/shownRows.ts';

beforeEach(
  () =>
    void vi.useFakeTimers({
      now: new Date('2026-03-01T10:00:00Z'),
      toFake: ['setTimeout', 'clearTimeout', 'Date'],
    }),
);
afterEach(() => void vi.useRealTimers());

const refusal = (text: string) => {
  throw new Error(`Error invoking remote method 'desktop:start-chat': Error: ${text}`);
};
const earlier = { title: 'Boats', lastSubmittedAt: '2026-02-01T00:00:00.000Z' };
const order = (app: AppStore) =>
  selectedRepository(app.get())!.sessions.map(({ id, title }) => `${id} ${title}`);
const edited = (text: string) => ({ text, images: [], tabs: [], references: [] });
const INTERRUPTED = 'The previous request was interrupted. Send a message to continue.';
const queued = (app: AppStore) => app.get().currentConversation!.messageQueue.map(({ text }) => text);

test('a turn shows from the first click to the stored reply', async () => {
  const { app, desktop } = await openPage([{ id: 'a' }]);
  app.composer.onDraftChange('fix it ', [], 'a');
  expect(app.runs.sendFromComposer('fix it ')).toBe(true);
  expect(shown(app)).toEqual([['ask', 'fix it']]);
  expect(order(app)).toEqual(['a fix it']);
  await settled();
  expect(desktop.sent('startChat')).toMatchObject([
    { sessionId: 'a', text: 'fix it', model: 'auto', mode: 'agent' },
  ]);
  expect(desktop.sessions.get('a')?.composerDraftText).toBe('');

  const run = answerRun(desktop, 'a');
  run.begin();
  expect(shown(app)).toEqual([
    ['ask', 'fix it'],
    ['status', 'Thinking'],
  ]);
  run.push({ type: 'token', delta: 'Do' });
  run.complete('ne.', 'Done.');
  await settled();
  expect(shown(app)).toEqual([
    ['ask', 'fix it'],
    ['llm_message', 'Done.'],
  ]);
  expect(desktop.sessions.get('a')?.chat).toMatchObject([
    { type: 'ask' },
    { text: 'Done.', streaming: false },
  ]);
  expect(runningConversations(app.get()).size).toBe(0);
});

test('a refused message is back in the composer, and the sidebar as it was', async () => {
  const { app, desktop } = await openPage([{ id: 'a' }, { id: 'b', title: 'Boats', pinned: true }], {
    startChat: () => refusal('This thread already has an active run.'),
  });
  const before = order(app);
  app.composer.onAddMention('src/a.ts', 'a');
  const references: MessageReference[] = [{ kind: 'command', slug: 'review' }];
  app.composer.onDraftChange('fix', references, 'a');
  app.runs.sendFromComposer('fix', { references });
  expect(order(app)).not.toEqual(before);
  await settled();
  const tabs = [{ fileName: 'a.ts', fullPath: 'src/a.ts' }];
  expect(app.recordOf('a').error).toEqual({
    message: 'This thread already has an active run.',
    retryable: false,
  });
  expect(app.get().composerRestoreRequest).toMatchObject({ sessionId: 'a', text: 'fix', tabs, references });
  expect(desktop.sessions.get('a')).toMatchObject({ composerDraftText: 'fix', tabs });
  expect([order(app), shown(app)]).toEqual([before, []]);
});

test('a refused message that finds the composer taken waits in the queue until the user acts', async () => {
  const { app, desktop } = await openPage([{ id: 'a', ...earlier }], { startChat: () => refusal('Busy.') });
  app.runs.sendFromComposer('first');
  app.composer.onDraftChange('next thought', [], 'a');
  await settled();
  expect([queued(app), app.get().currentConversation?.composerDraftText]).toEqual([
    ['first'],
    'next thought',
  ]);
  expect(desktop.sent('startChat')).toHaveLength(1);

  desktop.requests.startChat = () => ({ ok: true });
  app.runs.dismissError();
  await settled();
  expect([desktop.sent('startChat').at(-1).text, queued(app)]).toEqual(['first', []]);
  expect(app.get().currentConversation?.composerDraftText).toBe('next thought');
});

test('each end of a run sends the next queued message, and leaves alone what is being written', async () => {
  const { app, desktop } = await openPage([{ id: 'a', ...earlier }]);
  app.runs.sendFromComposer('one');
  await settled();
  for (const text of ['two', 'three']) app.runs.sendFromComposer(text);
  const image = { data: 'data:image/png;base64,AA==', mimeType: 'image/png' };
  app.composer.onAddImage(image, 'a');
  const run = answerRun(desktop, 'a');
  run.begin();
  app.queue.sendQueuedMessageNow(app.get().currentConversation!.messageQueue[1].id);
  expect(desktop.sent('cancelRun')).toEqual(['a']);
  run.stop();
  await settled();
  expect(desktop.sent('startChat').map(({ text }) => text)).toEqual(['one', 'three']);
  expect([queued(app), app.get().composerImages]).toEqual([['two'], [image]]);
});

test('a message that a finished background task forestalls waits for its turn', async () => {
  const { app, desktop } = await openPage([{ id: 'a', ...earlier }], {
    startChat: () => {
      desktop.push({ type: 'run_started', sessionId: 'a', requestId: 'task', continuation: true });
      refusal('This thread already has an active run.');
    },
  });
  app.runs.sendFromComposer('mine');
  await settled();
  expect([queued(app), app.recordOf('a').error]).toEqual([['mine'], undefined]);
  desktop.requests.startChat = () => ({ ok: true });
  desktop.push({ type: 'run_stopped', sessionId: 'a', requestId: 'task' });
  await settled();
  expect([queued(app), desktop.sent('startChat').length]).toEqual([[], 2]);
});

test('a failed turn holds back what waits behind it until the user has dealt with it', async () => {
  const { app, desktop } = await openPage([{ id: 'a', ...earlier, model: 'big' }]);
  app.runs.sendFromComposer('one');
  await settled();
  for (const text of ['two', 'three']) app.runs.sendFromComposer(text);
  let run = answerRun(desktop, 'a');
  run.begin();
  run.push({ type: 'error', message: 'Overloaded.', retryable: true, rollback: false });
  run.stop();
  await settled();
  expect([queued(app), app.recordOf('a').error?.message]).toEqual([['two', 'three'], 'Overloaded.']);
  app.runs.retryTurn();
  await settled();
  const [{ requestId }] = desktop.sent('retryChat');
  run.push({ type: 'run_started', requestId });
  run.push({ type: 'complete', requestId, session: desktop.sessions.get('a')! });
  run.push({ type: 'run_stopped', requestId });
  await settled();
  expect(queued(app)).toEqual(['three']);

  run = answerRun(desktop, 'a');
  run.begin();
  run.push({ type: 'limit', payload: { message: 'Used up.' }, rollback: false });
  run.stop();
  await settled();
  expect(queued(app)).toEqual(['three']);
  app.runs.switchToAuto();
  await settled();
  expect(desktop.sent('startChat').map(({ text, model }) => [text, model])).toEqual([
    ['one', 'big'],
    ['two', 'big'],
    ['three', 'auto'],
  ]);
});

test('whoever tidies up the queue behind a failed turn sends nothing yet', async () => {
  const { app, desktop } = await openPage([{ id: 'a', ...earlier }]);
  app.runs.sendFromComposer('zero');
  await settled();
  for (const text of ['first', 'second', 'third', 'fourth']) app.runs.sendFromComposer(text);
  const run = answerRun(desktop, 'a');
  run.begin();
  run.push({ type: 'error', message: 'Overloaded.', retryable: true, rollback: false });
  run.stop();
  await settled();
  const waiting = () => app.get().currentConversation!.messageQueue;
  app.queue.removeQueuedMessage(waiting()[0]!.id);
  app.queue.reorderQueuedMessage(2, 0);
  await settled();
  expect(queued(app)).toEqual(['fourth', 'second', 'third']);
  expect(app.queue.editQueuedMessage(waiting()[1]!)).toBe(true);
  expect(app.queue.editQueuedMessage(waiting()[1]!)).toBe(false);
  await settled();
  expect(shownError(app.get())).toBe('Overloaded.\nFinish or clear the current draft first.');
  expect([queued(app), desktop.sent('startChat').length]).toEqual([['fourth', 'third'], 1]);
  app.runs.dismissError();
  await settled();
  expect(desktop.sent('startChat').at(-1).text).toBe('fourth');
});

test('what waits behind a cut-off turn is sent neither by tidying up after a retry in vain nor by a word about something else', async () => {
  const messages = [userMessage('one', 't1')];
  const waiting = ['two', 'three'].map(text => ({ id: text, text, images: [], tabs: [], references: [] }));
  const { app, desktop } = await openPage(
    [{ id: 'a', ...earlier, messages, interrupted: true, messageQueue: waiting }],
    { retryChat: () => refusal('Busy.') },
  );
  app.set({ errorText: 'Failed to reveal repository.' });
  app.runs.dismissError();
  await settled();
  expect([shownError(app.get()), queued(app)]).toEqual(['', ['two', 'three']]);

  app.runs.setError('a', { message: 'Overloaded.', retryable: true, retry: { kind: 'turn' } });
  app.runs.retryTurn();
  await settled();
  app.queue.removeQueuedMessage('two');
  await settled();
  expect([queued(app), desktop.sent('startChat')]).toEqual([['three'], []]);
});

test('once a message that could not be sent is taken out of the queue, the others follow', async () => {
  const { app, desktop } = await openPage([{ id: 'a', ...earlier }], { startChat: () => refusal('Busy.') });
  app.runs.sendFromComposer('refused');
  app.composer.onDraftChange('next thought', [], 'a');
  await settled();
  desktop.requests.startChat = () => ({ ok: true });
  const [refused] = app.get().currentConversation!.messageQueue;
  app.set({
    currentConversation: {
      ...app.get().currentConversation!,
      messageQueue: [refused!, { ...refused!, id: 'q', text: 'other' }],
    },
  });
  app.queue.removeQueuedMessage(refused!.id);
  await settled();
  expect([desktop.sent('startChat').at(-1).text, queued(app)]).toEqual(['other', []]);
});

test.each([
  ['Overloaded.', true, 503, 'Overloaded.'],
  ['Unauthorized', true, 401, 'This message was not answered, because your session had expired.'],
  ['Too long.', false, 400, 'Too long.'],
])(
  'a turn that has failed with %j says so after a restart',
  async (message, retryable, statusCode, shownText) => {
    const turnFailure = { message, retryable, statusCode };
    const messages = [userMessage('one', 't1')];
    const messageQueue = [{ id: 'q', text: 'two', images: [], tabs: [], references: [], agent: 'agent' }];
    const { app, desktop } = await openPage([{ id: 'a', ...earlier, messages, turnFailure, messageQueue }]);
    expect(app.recordOf('a').error).toMatchObject({ message: shownText, retryable });
    // What waits behind it waits on.
    expect(desktop.sent('startChat')).toEqual([]);
    if (retryable) {
      app.runs.retryTurn();
      await settled();
      expect(desktop.sent('retryChat')).toMatchObject([{ sessionId: 'a' }]);
    } else {
      app.runs.dismissError();
      await settled();
      expect(desktop.sessions.get('a')!.turnFailure).toBeNull();
    }
  },
);

test('a message whose sign-in had expired can be answered once the user has signed in again', async () => {
  const { app, desktop } = await openPage([{ id: 'a', ...earlier }]);
  app.runs.sendFromComposer('one');
  await settled();
  app.runs.sendFromComposer('two');
  const run = answerRun(desktop, 'a');
  run.begin();
  run.push({
    type: 'error',
    message: 'Session expired.',
    retryable: false,
    statusCode: 401,
    rollback: false,
  });
  run.stop();
  await settled();
  expect([shown(app).at(-1)![0], app.recordOf('a').error]).toEqual(['auth_card', undefined]);
  desktop.requests.login = desktop.requests.bootstrap;
  await app.account.signInFromPage();
  await settled();
  expect([shown(app), queued(app)]).toEqual([[['ask', 'one']], ['two']]);
  app.runs.retryTurn();
  await settled();
  expect(desktop.sent('retryChat')).toHaveLength(1);
});

test('a turn that was taken back as the session had expired leaves nothing unanswered after the sign-in', async () => {
  const { app, desktop } = await openPage([{ id: 'a', ...earlier }]);
  app.runs.sendFromComposer('one');
  await settled();
  const run = answerRun(desktop, 'a');
  run.begin();
  run.push({ type: 'error', message: 'Session expired.', retryable: false, statusCode: 401, rollback: true });
  run.stop();
  await settled();
  expect(shown(app).at(-1)![0]).toBe('auth_card');
  desktop.requests.login = desktop.requests.bootstrap;
  await app.account.signInFromPage();
  await settled();
  expect(app.recordOf('a').error).toBeUndefined();
});

test('no conversation asks for a sign-in any longer once there was one, as in the settings', async () => {
  const { app } = await openPage([{ id: 'a' }]);
  app.signOut();
  expect(app.runs.sendFromComposer('one')).toBe(false);
  await settled();
  expect(shown(app)).toEqual([['auth_card', 'Sign in to your Orvanteel account to keep chatting.']]);
  await app.refreshBootstrap();
  await settled();
  expect(shown(app)).toEqual([]);
});

test('a message whose sender turns out to be signed in after all goes out', async () => {
  const { app, desktop, window } = await openPage([{ id: 'a' }]);
  const ask = vi.spyOn(app.settings, 'ask');
  app.signOut();
  app.composer.onDraftChange('one', [], 'a');
  expect(app.runs.sendFromComposer('one')).toBe(false);
  expect(shown(app)).toHaveLength(1);
  window.tell.message({
    type: 'settings:response',
    requestId: ask.mock.results[0]!.value.id,
    ok: true,
    data: { authProfile: { signedIn: true } },
  });
  await settled();
  expect(shown(app)).toEqual([['ask', 'one']]);
  expect(desktop.sent('startChat')).toMatchObject([{ text: 'one' }]);
});

test('what waits when its user logs out is sent only by a click', async () => {
  const { app, desktop } = await openPage([{ id: 'a' }]);
  app.runs.sendFromComposer('one');
  app.runs.sendFromComposer('two');
  await settled();
  const run = answerRun(desktop, 'a');
  run.begin();
  const read = desktop.requests.bootstrap!;
  desktop.requests.logout = () => ({ ...(read() as object), auth: { signedIn: false } });
  desktop.requests.login = read;
  const loggingOut = app.account.signOutFromPage();
  run.stop();
  await loggingOut;
  await app.account.signInFromPage();
  await settled();
  expect([queued(app), desktop.sent('startChat')]).toMatchObject([['two'], [{ text: 'one' }]]);
  vi.advanceTimersByTime(1000);
  app.runs.sendFromComposer('three');
  await settled();
  const next = answerRun(desktop, 'a');
  next.begin();
  next.complete('Done.');
  await settled();
  expect([queued(app), desktop.sent('startChat')]).toMatchObject([
    ['two'],
    [{ text: 'one' }, { text: 'three' }],
  ]);
  app.queue.sendQueuedMessageNow(app.get().currentConversation!.messageQueue[0]!.id);
  await settled();
  expect(desktop.sent('startChat').at(-1)).toMatchObject({ text: 'two' });
});

test.each([
  ['the same user', 'ada@example.com', []],
  ['somebody else', 'bob@example.com', ['two']],
  ['somebody whom the service does not name', undefined, ['two']],
])('when %s signs in after a session has ended, there still wait: %s %s', async (_, email, waiting) => {
  const { app, desktop } = await openPage([{ id: 'a' }]);
  const read = desktop.requests.bootstrap!;
  const as = (user?: string) => () => ({
    ...(read() as object),
    auth: { signedIn: true, ...(user && { user: { email: user } }) },
  });
  desktop.requests.bootstrap = as('ada@example.com');
  await app.refreshBootstrap();
  app.runs.sendFromComposer('one');
  app.runs.sendFromComposer('two');
  await settled();
  const run = answerRun(desktop, 'a');
  run.begin();
  desktop.requests.bootstrap = () => ({ ...(read() as object), auth: { signedIn: false } });
  await app.refreshBootstrap();
  run.complete('Done.');
  await settled();
  expect(queued(app)).toEqual(['two']);
  desktop.requests.login = desktop.requests.bootstrap = as(email);
  await app.account.signInFromPage();
  await settled();
  expect(queued(app)).toEqual(waiting);
});

test('without an account a queue asks for a sign-in once, and goes on after it', async () => {
  const messageQueue = [{ id: 'q', text: 'later', images: [], tabs: [], references: [], agent: 'agent' }];
  const { app, desktop } = await openPage([{ id: 'b' }, { id: 'a', ...earlier, messageQueue }]);
  app.signOut();
  app.selection.selectSession(selectedRepository(app.get())!, app.conversations.findSessionSummary('a')!);
  await settled();
  expect(shown(app)).toEqual([['auth_card', 'Sign in to your Orvanteel account to keep chatting.']]);
  expect(desktop.sent('startChat')).toEqual([]);
  await app.refreshBootstrap();
  await settled();
  expect(desktop.sent('startChat')).toMatchObject([{ text: 'later' }]);
});

test('a card that is done with stays away, also when a turn or another conversation is in between', async () => {
  const { app, desktop } = await openPage([
    { id: 'a', ...earlier },
    { id: 'b', ...earlier },
  ]);
  const open = (id: string) => {
    app.selection.selectSession(selectedRepository(app.get())!, app.conversations.findSessionSummary(id)!);
    return settled();
  };
  const begin = async (text: string) => {
    app.runs.sendFromComposer(text);
    await settled();
    const run = answerRun(desktop, 'a');
    run.begin();
    return run;
  };
  let run = await begin('one');
  run.push({ type: 'limit', payload: { message: 'Used up.' }, rollback: false });
  run.stop();
  expect(shown(app).at(-1)).toEqual(['limit_card', 'Used up.']);
  run = await begin('two');
  app.runs.dismissLimitCard();
  await open('b');
  run.push({ type: 'error', message: 'Unauthorized', statusCode: 401, rollback: false });
  run.stop();
  desktop.requests.login = desktop.requests.bootstrap;
  await app.account.signInFromPage();
  await open('a');
  expect(shown(app)).toEqual([
    ['ask', 'one'],
    ['ask', 'two'],
  ]);
});

const steps: object[] = [
  { type: 'run_started', requestId: 'r' },
  { type: 'user_message', message: userMessage('two', 't2'), messageIndex: 2 },
  { type: 'token', delta: 'Look' },
];

test.each([
  ['shown', 'is stopped', false],
  ['shown', 'completes', true],
  ['not shown', 'is stopped', false],
  ['not shown', 'completes', true],
])('a page that opens during a run, %s, has all of it once it %s', async (place, _, completes) => {
  // As the page before has left it.
  const chat = [
    { type: 'ask', id: 'desktop-msg:a:0:user', turnId: 't1', text: 'one' },
    { type: 'llm_message', text: 'Stopped half' },
    { type: 'ask', id: 'desktop-msg:a:2:user', turnId: 't2', text: 'two' },
    { type: 'llm_message', text: 'Lo' },
    { type: 'notice', id: 'a-interrupted', text: 'Interrupted' },
  ];
  const messages = [userMessage('one', 't1'), reply('Half'), userMessage('two', 't2')];
  const running = { id: 'a', ...earlier, messages, chat };
  const told = steps.map(event => ({ sessionId: 'a', ...event }) as ChatEvent);
  const sessions = place === 'shown' ? [running] : [{ id: 'b' }, running];
  const { app, desktop } = await openPage(sessions, {}, {}, told);
  const push = (event: object) => desktop.push({ sessionId: 'a', ...event } as ChatEvent);
  push({ type: 'token', delta: ' here.' });
  const all = ['one', 'Stopped half', 'two', 'Look here.'];
  if (place === 'shown') expect(shown(app).map(([, text]) => text)).toEqual(all);

  const session = desktop.sessions.get('a')!;
  if (completes) {
    session.messages = [...messages, reply('Look here.')];
    push({ type: 'complete', requestId: 'r', session });
  }
  push({ type: 'run_stopped', requestId: 'r' });
  await settled();
  expect(runningConversations(app.get()).size).toBe(0);
  expect(session.chat).toMatchObject(all.map(text => ({ text })));
  app.selection.selectSession(selectedRepository(app.get())!, app.conversations.findSessionSummary('a')!);
  await settled();
  expect(shown(app).map(([, text]) => text)).toEqual(all);
});

test('a page that opens during a run that was summarised without a word says so from the start', async () => {
  const summary = { role: 'system', text: 'Sum', meta: { kind: 'conversation_summary' } } as const;
  const messages = [summary, userMessage('two', 't2')];
  const chat = [
    { type: 'ask', turnId: 't2', text: 'two' },
    { type: 'llm_message', text: 'Lo' },
    { type: 'notice', id: 'a-interrupted', text: 'Interrupted' },
  ];
  const told = steps.map(event => ({ sessionId: 'a', ...event }) as ChatEvent);
  const { app } = await openPage([{ id: 'a', ...earlier, messages, chat }], {}, {}, told);
  expect(shown(app).map(([, text]) => text)).toEqual(['two', 'Chat context summarized.', 'Look']);
});

test.each(['completes', 'is stopped'])(
  'a run that %s while the page loads has all its steps, also those that a summary has removed',
  async end => {
    const summary = { role: 'system', text: 'Sum', meta: { kind: 'conversation_summary' } } as const;
    const messages = [summary, userMessage('two', 't2'), reply('All is well.')];
    const chat = [
      { type: 'ask', id: 'desktop-msg:a:0:user', turnId: 't1', text: 'one' },
      { type: 'llm_message', text: 'Stopped half' },
    ];
    const session = { id: 'a', ...earlier, messages, chat } as unknown as DesktopSession;
    const call = {
      callKey: 'k',
      toolId: 'i',
      toolCallId: 'i',
      tool: 'run_terminal_cmd',
      args: { command: 'ls' },
    };
    const told = [
      ...steps,
      { type: 'tool_request', ...call, assistantTextStreamed: true },
      { type: 'tool_result', ...call, result: { toolId: 'i', result: { stdout: 'a.txt', exit_code: 0 } } },
      { type: 'token', delta: 'All is well.' },
      ...(end === 'completes' ? [{ type: 'complete', requestId: 'r', session }] : []),
      { type: 'run_stopped', requestId: 'r' },
    ].map(event => ({ sessionId: 'a', ...event }) as ChatEvent);
    const { app, desktop } = await openPage([session], {}, {}, told);
    const types = ['ask', 'llm_message', 'notice', 'ask', 'llm_message', 'terminal_command', 'llm_message'];
    expect(shown(app).map(([type]) => type)).toEqual(types);
    await app.saver.flushUiState();
    expect(desktop.sessions.get('a')!.chat).toMatchObject(types.map(type => ({ type })));
  },
);

test('a page that opens while a background task goes on with a turn keeps what the turn had said before', async () => {
  const chat = [
    { type: 'ask', text: 'build' },
    { type: 'llm_message', text: 'It runs.' },
    { type: 'reasoning', text: 'Stopped here' },
    { type: 'llm_message', text: 'It h' },
    { type: 'notice', id: 'a-interrupted', text: 'Interrupted', continuedFrom: 3 },
  ];
  const call = {
    id: 'call_shell_notify_1',
    type: 'function' as const,
    function: { name: '', arguments: '' },
  };
  const notified = { role: 'assistant' as const, text: '', toolCalls: [call] };
  const messages = [userMessage('build'), reply('It runs.'), notified];
  const { app, desktop } = await openPage([{ id: 'a', ...earlier, messages, chat }], {}, {}, [
    { sessionId: 'a', type: 'run_started', requestId: 'r', continuation: true },
    { sessionId: 'a', type: 'token', delta: 'It has' },
  ]);
  desktop.push({ sessionId: 'a', type: 'token', delta: ' ended.' });
  const texts = ['build', 'It runs.', 'Stopped here', 'It has ended.'];
  expect(shown(app).map(([, text]) => text)).toEqual(texts);
  desktop.push({ sessionId: 'a', type: 'run_stopped', requestId: 'r' });
  expect(shown(app).map(([, text]) => text)).toEqual(texts);
});

const submission: SentMessage = {
  requestId: 'r',
  text: 'fix @a.ts',
  images: [{ data: 'data:image/png;base64,AA==', mimeType: 'image/png' }],
  tabs: [{ fileName: 'a.ts', fullPath: 'src/a.ts' }],
  references: [{ kind: 'command', slug: 'review' }],
  model: 'auto',
  mode: 'agent',
};
const inComposer = (app: AppStore) => {
  const { composerImages: images, composerRestoreRequest, currentConversation } = app.get();
  return { images, text: currentConversation?.composerDraftText, ...composerRestoreRequest };
};

test('a message that is taken back after the window was loaded anew returns to its composer', async () => {
  const { app, desktop } = await openPage([{ id: 'a' }], {}, {}, [
    { sessionId: 'a', type: 'run_started', requestId: 'r', submission },
  ]);
  expect(shown(app)).toEqual([
    ['ask', 'fix @a.ts'],
    ['status', 'Thinking'],
  ]);
  // The main process keeps it for the case that no page hears of the failure.
  desktop.sessions.get('a')!.unsentMessages = [submission];
  desktop.push({ sessionId: 'a', type: 'error', message: 'No answer.', retryable: true, rollback: true });
  desktop.push({ sessionId: 'a', type: 'run_stopped', requestId: 'r' });
  await settled();
  const { requestId, model, mode, ...fields } = submission;
  expect(inComposer(app)).toMatchObject(fields);
  expect(shown(app)).toEqual([]);
  expect(desktop.sessions.get('a')).toMatchObject({ composerDraftText: 'fix @a.ts', unsentMessages: [] });
  app.runs.retryTurn();
  await settled();
  expect(desktop.sent('startChat')).toMatchObject([fields]);
});

test('a message that came to nothing while no page was there waits for its conversation to be opened', async () => {
  const { requestId, model, mode, ...fields } = submission;
  const { app, desktop } = await openPage([{ id: 'b' }, { id: 'a', unsentMessages: [submission] }]);
  const open = (id: string) => {
    app.selection.selectSession(selectedRepository(app.get())!, app.conversations.findSessionSummary(id)!);
    return settled();
  };
  await open('a');
  expect(inComposer(app)).toMatchObject(fields);
  app.composer.onDraftChange('', [], 'a');
  await open('b');
  await open('a');
  expect(app.get().currentConversation?.composerDraftText).toBe('');
  expect(desktop.sessions.get('a')?.unsentMessages).toEqual([]);
});

test('a message that came to nothing stays before those that wait behind it, also for the next page', async () => {
  const waiting = { id: 'later', text: 'later', images: [], createdAt: 1, updatedAt: 1 };
  const { app, desktop } = await openPage([
    { id: 'a', unsentMessages: [submission], messageQueue: [waiting] },
  ]);
  expect([queued(app), inComposer(app).text]).toEqual([['fix @a.ts', 'later'], '']);
  expect(desktop.sent('startChat')).toEqual([]);
  const reopened = await openPage([desktop.sessions.get('a')!]);
  expect(reopened.desktop.sent('startChat')).toMatchObject([{ text: 'fix @a.ts' }]);
});

test('a stop shows until the run has ended, or until it is known to have failed', async () => {
  const { app, desktop } = await openPage([{ id: 'a' }]);
  const isStopping = () => app.runOf('a')?.kind === 'stopping';
  app.runs.sendFromComposer('build it');
  await settled();
  const run = answerRun(desktop, 'a');
  run.begin();
  desktop.requests.cancelRun = () => refusal('No answer.');
  app.runs.stopRun();
  expect(isStopping()).toBe(true);
  await settled();
  expect(isStopping()).toBe(false);

  desktop.requests.cancelRun = () => ({ ok: true });
  app.runs.stopRun();
  await settled();
  run.push({ type: 'tool_result', toolId: 't', tool: 'run_terminal_cmd', result: {} });
  expect(isStopping()).toBe(true);
  run.stop();
  expect(isStopping()).toBe(false);
});

test('what fails in one conversation stands only there, and goes with the next success', async () => {
  const { app, desktop } = await openPage([{ id: 'a' }, { id: 'b', ...earlier }]);
  const open = async (id: string) => {
    const repository = selectedRepository(app.get())!;
    app.selection.selectSession(
      repository,
      repository.sessions.find(session => session.id === id)!,
    );
    await settled();
  };
  desktop.requests.remoteControl = () => refusal('No answer.');
  await app.panels.openRemoteControl({ id: 'a', title: '' });
  expect(shownError(app.get())).toBe('No answer.');
  await open('b');
  expect(shownError(app.get())).toBe('');
  await open('a');
  expect(shownError(app.get())).toBe('No answer.');
  app.runs.sendFromComposer('go');
  expect(shownError(app.get())).toBe('');

  const { loadSession } = desktop.requests;
  desktop.requests.loadSession = () => refusal('Cannot read it.');
  await open('b');
  expect(shownError(app.get())).toBe('Cannot read it.');
  desktop.requests.loadSession = loadSession!;
  await open('b');
  expect(shownError(app.get())).toBe('');
});

test('a question that a stopped turn had asked takes no answer any more', async () => {
  const { app, desktop } = await openPage([{ id: 'a' }]);
  app.runs.sendFromComposer('go');
  await settled();
  const run = answerRun(desktop, 'a');
  run.begin();
  const questions = [{ id: 'q', prompt: 'Which?', options: [{ id: 'x', label: 'X' }] }];
  desktop.tell('onQuestionRequest', { approvalId: 'p', sessionId: 'a', toolId: 't', title: '', questions });
  const answers = () => shownRows(app.get()).map(row => 'submittedAnswers' in row && row.submittedAnswers);
  expect(answers()).toEqual([false, null]);
  app.runs.stopRun();
  run.stop();
  await settled();
  expect(answers()).toEqual([false, {}]);
});

test('a stopped turn keeps what the agent had done', async () => {
  const { app, desktop } = await openPage([{ id: 'a' }]);
  app.runs.sendFromComposer('go');
  await settled();
  const run = answerRun(desktop, 'a');
  run.begin();
  run.push({ type: 'token', delta: 'Half a' });
  const halfReply = shownRows(app.get()).at(-1);
  app.runs.stopRun();
  // Drawing a long one anew would hold up the sight of the stop.
  expect(shownRows(app.get()).at(-1)).toBe(halfReply);
  run.push({ type: 'token', delta: ' reply' });
  run.stop();
  await settled();
  expect(shown(app)).toEqual([
    ['ask', 'go'],
    ['llm_message', 'Half a reply'],
  ]);
  expect(desktop.sessions.get('a')?.chat).toHaveLength(2);
});

test('the end of a turn sends only the rows that are new', async () => {
  const { app, desktop } = await openPage([{ id: 'a' }]);
  for (const text of ['one', 'two']) {
    app.runs.sendFromComposer(text);
    await settled();
    const run = answerRun(desktop, 'a');
    run.begin();
    run.push({ type: 'token', delta: `Reply ${text}` });
    run.stop();
    await settled();
  }
  const sent = desktop.sent('saveSessionUiState').findLast(({ patch }) => patch.chat);
  expect(sent).toMatchObject({
    patch: { chat: [{ text: 'two' }, { text: 'Reply two' }] },
    keptRows: { count: 2, of: 2 },
  });
  expect(desktop.sessions.get('a')?.chat).toHaveLength(4);
});

test('what a stopped turn had shown is still there when the application ended during the next one', async () => {
  const { app } = await openPage([
    {
      id: 'a',
      messages: [userMessage('Count'), userMessage('Go on')],
      chat: [
        { id: 'ask', type: 'ask', text: 'Count', mentions: [], images: [] },
        { id: 'reply', type: 'llm_message', text: 'One, two', streaming: false },
      ],
    },
  ]);
  expect(shownRows(app.get()).map(row => 'text' in row && row.text)).toEqual(['Count', 'One, two', 'Go on']);
});

test('a failed turn can be repeated; a rolled back one sends its message anew', async () => {
  const { app, desktop } = await openPage([{ id: 'a' }]);
  app.runs.sendFromComposer('go');
  await settled();
  const run = answerRun(desktop, 'a');
  run.begin();
  run.push({ type: 'error', message: 'Connection lost.', retryable: true, rollback: false });
  run.stop();
  app.runs.retryTurn();
  await settled();
  const [{ requestId }] = desktop.sent('retryChat');
  expect(shown(app)).toEqual([
    ['ask', 'go'],
    ['status', 'Retrying'],
  ]);
  run.push({ type: 'run_started', requestId });
  run.push({ type: 'run_stopped', requestId });

  app.runs.sendFromComposer('again');
  await settled();
  const second = answerRun(desktop, 'a');
  second.push({ type: 'run_started', requestId: 'x' });
  second.push({ type: 'error', message: 'Overloaded.', retryable: true, rollback: true });
  second.stop();
  expect(app.get().currentConversation?.composerDraftText).toBe('again');
  app.runs.retryTurn();
  await settled();
  expect(desktop.sent('startChat').map(({ text }) => text)).toEqual(['go', 'again', 'again']);
  expect(app.get().currentConversation?.composerDraftText).toBe('');
  expect(app.get().composerRestoreRequest).toMatchObject({ text: '' });
});

const conversation = {
  id: 'a',
  ...earlier,
  messages: [userMessage('one', 't1'), reply('1'), userMessage('two', 't2'), reply('2')],
};

test('a changed message replaces all that followed it, unless it is refused', async () => {
  const { app, desktop } = await openPage([conversation], { startChat: () => refusal('Busy.') });
  const before = shown(app);
  app.runs.editAndResend('desktop-msg:a:0:user', edited('uno'));
  expect(app.runs.sendFromComposer('waits')).toBe(true);
  await settled();
  expect(shown(app)).toEqual(before);
  // In the composer it would become a new message.
  expect([queued(app), app.get().currentConversation?.composerDraftText]).toEqual([['waits'], '']);
  expect(openEdit(app.get())).toMatchObject({ messageId: 'desktop-msg:a:0:user', draft: { text: 'uno' } });

  desktop.requests.startChat = () => ({ ok: true });
  app.runs.editAndResend('desktop-msg:a:0:user', edited('uno'));
  expect(shown(app)).toEqual([['ask', 'uno']]);
  await settled();
  expect(desktop.sent('startChat').at(-1)).toMatchObject({
    text: 'uno',
    replaceFromMessageIndex: 0,
    turnId: 't1',
  });
  const run = answerRun(desktop, 'a');
  run.begin();
  run.complete('!');
  expect(shown(app)).toEqual([
    ['ask', 'uno'],
    ['llm_message', '!'],
  ]);
});

test.each([null, 'desktop-msg:a:2:user'])(
  'a copied message that is changed in a fork begins what is its own (before: %s)',
  async forkBanner => {
    const { app } = await openPage([conversation]);
    app.changeRecord('a', { forkBanner });
    app.runs.editAndResend('desktop-msg:a:0:user', edited('uno'));
    expect(app.recordOf('a').forkBanner).toBe('desktop-msg:a:0:user');
  },
);

test('a change that cannot be sent now says why, and its editor stays open', async () => {
  const { app, desktop } = await openPage([conversation]);
  const rowId = 'desktop-msg:a:0:user';
  app.edits.start(rowId);
  app.runs.sendFromComposer('three');
  await settled();
  expect(app.runs.editAndResend(rowId, edited('uno'))).toBe(false);
  expect(shownError(app.get())).toBe('Stop the current response first.');
  const run = answerRun(desktop, 'a');
  run.begin();
  run.stop();
  const summary = { role: 'system', content: 'Numbers.', meta: { kind: 'conversation_summary' } } as const;
  app.changeConversation('a', ({ messages }) => ({ messages: [...messages, summary] }));
  expect(app.runs.editAndResend(rowId, edited('uno'))).toBe(false);
  expect(shownError(app.get())).toMatch('The edit was not sent.');
  expect(openEdit(app.get())?.messageId).toBe(rowId);
  expect(desktop.sent('startChat')).toHaveLength(1);
});

test('a refused change that finds the composer taken stands in its editor again', async () => {
  const { app } = await openPage([conversation], { startChat: () => refusal('Busy.') });
  app.composer.onDraftChange('something else', [], 'a');
  app.runs.editAndResend('desktop-msg:a:2:user', edited('due'));
  await settled();
  expect(openEdit(app.get())).toMatchObject({
    sessionId: 'a',
    messageId: 'desktop-msg:a:2:user',
    draft: { text: 'due' },
  });
  expect([queued(app), app.get().currentConversation?.composerDraftText]).toEqual([[], 'something else']);
});

test('a change whose turn had not begun when the application ended stands in its editor again', async () => {
  const { app, desktop } = await openPage([conversation]);
  app.composer.onDraftChange('something else', [], 'a');
  app.runs.editAndResend('desktop-msg:a:2:user', edited('due'));
  await settled();

  // The main process has kept what was sent.
  const unsentMessages = desktop.sent('startChat');
  const reopened = await openPage([{ ...desktop.sessions.get('a')!, unsentMessages }]);
  const state = reopened.app.get();
  expect(openEdit(state)).toMatchObject({ messageId: 'desktop-msg:a:2:user', draft: { text: 'due' } });
  expect(state.currentConversation?.composerDraftText).toBe('something else');
  reopened.app.edits.end();
  await settled();
  expect(reopened.desktop.sessions.get('a')?.unsentMessages).toEqual([]);
});

test('a message that has failed is tried again with the model that is chosen now', async () => {
  const { app, desktop } = await openPage([{ id: 'a', model: 'big' }]);
  app.runs.sendFromComposer('go');
  await settled();
  void app.preferences.onModelChange('small');
  const run = answerRun(desktop, 'a');
  run.push({ type: 'run_started', requestId: 'x' });
  run.push({ type: 'error', message: 'Overloaded.', retryable: true, rollback: true });
  run.stop();
  // The message is back, with its own model.
  expect([activeModel(app.get()), app.recordOf('a').modelMode?.model]).toEqual(['big', 'big']);
  void app.preferences.onModelChange('small');
  app.runs.retryTurn();
  await settled();
  expect(desktop.sent('startChat').map(({ model }) => model)).toEqual(['big', 'small']);
  expect(app.get().currentConversation?.composerDraftText).toBe('');
});

test('an approved plan is sent without touching the draft', async () => {
  const { app, desktop } = await openPage([{ ...conversation, mode: 'plan' }]);
  app.composer.onDraftChange('something else', [], 'a');
  app.composer.onAddMention('a.ts', 'a');
  app.prompts.handlePlanDecision('plan', 'implement');
  await settled();
  expect(desktop.sent('startChat')).toMatchObject([
    { text: 'The plan is approved. Implement it now.', mode: 'agent', tabs: [], images: [] },
  ]);
  expect(app.get().currentConversation).toMatchObject({
    composerDraftText: 'something else',
    tabs: [{ fileName: 'a.ts' }],
    mode: 'agent',
  });
});

const plan = (id: string, path: string): CanonicalMessage[] => [
  userMessage('Plan it', id),
  {
    ...reply(''),
    toolCalls: [{ id, type: 'function', function: { name: 'CreatePlan', arguments: '{}' } }],
  },
  {
    role: 'tool',
    toolCallId: id,
    toolName: 'CreatePlan',
    text: JSON.stringify({ path, markdown: 'Use oak.' }),
  },
];
const planned = plan('p', 'plan.md');
const planIn = (app: AppStore) =>
  app.get().currentConversation?.chat.findLast(row => row.type === 'plan_created');

test('a plan that waits for its decision is shown as its file says it now', async () => {
  let content = 'Use oak.';
  const { app, desktop } = await openPage([{ ...earlier, id: 'a', messages: planned }], {
    readWorkspaceFile: async ({ relativePath }: { relativePath: string }) => ({ relativePath, content }),
    startChat: () => refusal('Busy.'),
  });
  content = 'Use steel.';
  app.files.noteChanges();
  await settled();
  expect(planIn(app)).toMatchObject({ artifact: { markdown: content } });

  // Saved a moment before, and nobody has told of it yet.
  content = 'Use stone.';
  app.prompts.handlePlanDecision(planIn(app)!.id!, 'implement');
  await settled();
  expect(planIn(app)).toMatchObject({ approvalStatus: 'approved', artifact: { markdown: content } });
  const approval = { approvedPlan: { path: 'plan.md' } };
  expect(desktop.sent('startChat')).toMatchObject([approval]);
  // It came to nothing. In the composer, the sentence would be about the latest plan.
  expect(app.get().currentConversation).toMatchObject({ composerDraftText: '', messageQueue: [approval] });
});

test('an earlier plan that still waits is shown as its file says it now, too', async () => {
  const { app } = await openPage(
    [{ ...earlier, id: 'a', messages: [...plan('p', 'first.md'), ...planned] }],
    {
      readWorkspaceFile: async ({ relativePath }: { relativePath: string }) => ({
        relativePath,
        content: `Now in ${relativePath}`,
      }),
    },
  );
  app.files.noteChanges();
  await settled();
  const plans = app.get().currentConversation!.chat.filter(row => row.type === 'plan_created');
  expect(plans.map(({ artifact }) => artifact.markdown)).toEqual(['Now in first.md', 'Now in plan.md']);
});

test.each([
  ['plan.md', 'file:/project:plan.md'],
  ['/link/to/plan.md', 'file:external:/link/to/plan.md'],
])('a plan is not carried out without what its user has just written into %s', async (path, tabId) => {
  const read = ({ relativePath = path }) => ({ path, relativePath, content: 'Use oak.' });
  const { app, desktop } = await openPage([{ ...earlier, id: 'a', messages: planned }], {
    readWorkspaceFile: read,
    readReferenceFile: read,
  });
  app.workbench.openFileInWorkbench(path);
  await settled();
  const implement = async () => {
    app.prompts.handlePlanDecision(planIn(app)!.id!, 'implement');
    await settled();
    return [planIn(app)?.approvalStatus, shownError(app.get()), desktop.sent('startChat').length];
  };
  app.files.edit(tabId, 'Use steel.');
  expect(await implement()).toEqual(['pending', 'Save or discard your changes to the plan first.', 0]);
  app.files.edit(tabId, 'Use oak.');
  expect(await implement()).toEqual(['approved', '', 1]);
});

test('a run in a conversation that this page never loaded leaves its stored transcript whole', async () => {
  const chat = [
    { type: 'ask', id: 'old', text: 'before the summary', mentions: [], images: [] },
    { type: 'llm_message', id: 'old-reply', text: 'long gone', streaming: false },
  ];
  const summary = { role: 'system' as const, text: '', meta: { kind: 'conversation_summary' } };
  const { app, desktop } = await openPage([{ id: 'b' }, { id: 'a', ...earlier, messages: [summary], chat }]);
  const stored = desktop.sessions.get('a')!;
  const push = (event: object) => desktop.push({ sessionId: 'a', ...event } as ChatEvent);
  push({ type: 'run_started', requestId: 'theirs' });
  push({ type: 'user_message', message: userMessage('hello', 't'), messageIndex: 1 });
  push({ type: 'status', id: 'summary', persist: true, message: 'Chat context summarized.' });
  await settled();
  expect(stored.chat).toEqual(chat);

  push({ type: 'token', delta: 'Hi.' });
  stored.messages = [summary, userMessage('hello', 't'), reply('Hi.')];
  push({ type: 'complete', requestId: 'theirs', session: stored });
  push({ type: 'run_stopped', requestId: 'theirs' });
  await settled();
  expect(stored.unread).toBe(true);
  app.selection.selectSession(selectedRepository(app.get())!, app.conversations.findSessionSummary('a')!);
  await settled();
  expect(shown(app).map(([, text]) => text)).toEqual([
    'before the summary',
    'long gone',
    'hello',
    'Chat context summarized.',
    'Hi.',
  ]);
});

test.each([
  ['the plugins page', { pluginsOpen: true }, { pluginsOpen: false }],
  ['a panel over the whole width', { rightMaximized: true }, { rightMaximized: false }],
])('a reply that ends behind %s is unread until the user is back', async (_, leave, comeBack) => {
  const { app, desktop } = await openPage([{ id: 'a', ...earlier }]);
  const stored = desktop.sessions.get('a')!;
  const complete = async () => {
    const push = (event: object) => desktop.push({ sessionId: 'a', ...event } as ChatEvent);
    push({ type: 'run_started', requestId: 'r' });
    push({ type: 'complete', requestId: 'r', session: stored });
    push({ type: 'run_stopped', requestId: 'r' });
    await settled();
  };
  await complete();
  expect(app.conversations.findSessionSummary('a')?.unread).toBeFalsy();

  app.set(leave);
  await complete();
  expect(app.conversations.findSessionSummary('a')?.unread).toBe(true);
  expect(stored.unread).toBe(true);

  app.set(comeBack);
  await settled();
  expect(app.conversations.findSessionSummary('a')?.unread).toBe(false);
  expect(stored.unread).toBe(false);
});

test('answers to a prompt show at once, and its failure too', async () => {
  const { app, desktop } = await openPage([{ id: 'a', ...earlier }], {
    answerApproval: () => refusal('Gone.'),
  });
  const push = (event: object) => desktop.push({ sessionId: 'a', ...event } as ChatEvent);
  push({ type: 'run_started', requestId: 'x' });
  push({
    type: 'tool_request',
    callKey: 't',
    toolCallId: 't',
    tool: 'run_terminal_cmd',
    args: { command: 'ls' },
  });
  const request = { kind: 'run_terminal_cmd', title: 'Run', body: 'ls' };
  desktop.tell('onApprovalRequest', { approvalId: 'p', sessionId: 'a', toolId: 't', request });
  const command = () => shownRows(app.get()).find(row => row.type === 'terminal_command');
  expect(command()?.status).toBe('pending');
  const answered = app.prompts.answerApprovalById({
    approvalId: 'p',
    approved: true,
    approvedForSession: true,
  });
  expect(command()?.status).toBe('running');
  await answered;
  expect(desktop.sent('answerApproval')).toEqual([
    { approvalId: 'p', approved: true, approvedForSession: true },
  ]);
  expect(command()).toMatchObject({ status: 'skipped', error: 'Gone.' });
  await app.prompts.answerApprovalById({ approvalId: 'p', approved: true });
  expect(desktop.sent('answerApproval')).toHaveLength(1);
});

test('a word that arrives redraws the running turn alone', async () => {
  const { app, desktop } = await openPage([conversation]);
  app.runs.sendFromComposer('three');
  await settled();
  const run = answerRun(desktop, 'a');
  run.begin();
  const before = app.get();
  const rows = shownRows(before);
  run.push({ type: 'token', delta: 'word' });
  const changed = (now: object, earlier: object) =>
    Object.entries(now).flatMap(([name, value]) => (value === earlier[name as never] ? [] : name));
  expect(changed(app.get(), before)).toEqual(['conversations']);
  expect(changed(app.recordOf('a'), before.conversations.get('a')!)).toEqual(['liveRows']);
  expect(runningConversations(app.get())).toBe(runningConversations(before));
  expect(shownRows(app.get()).slice(0, 5)).toEqual(rows.slice(0, 5));
  expect(
    shownRows(app.get())
      .slice(0, 5)
      .every((row, index) => row === rows[index]),
  ).toBe(true);
});

test('how far a turn had come is stored when the page ends, and shown unless the turn went on without it', async () => {
  const { app, desktop, window } = await openPage([{ id: 'a', ...earlier }]);
  app.runs.sendFromComposer('one');
  await settled();
  const run = answerRun(desktop, 'a');
  run.begin();
  app.runs.sendFromComposer('two');
  run.push({ type: 'token', delta: 'Once upon' });
  window.tell.pageHide!();
  await settled();
  const stored = structuredClone(desktop.sessions.get('a')!);
  const interrupted = ['notice', INTERRUPTED];
  const rows = async (messages: typeof stored.messages) => {
    const reopened = await openPage([{ ...stored, messages, messageQueue: [] }]);
    return shown(reopened.app);
  };
  expect(await rows(stored.messages)).toEqual([['ask', 'one'], ['llm_message', 'Once upon'], interrupted]);
  expect(await rows([...stored.messages, reply('Once upon a time.')])).toEqual([
    ['ask', 'one'],
    ['llm_message', 'Once upon a time.'],
  ]);

  // Nobody has asked for what waits behind it to be sent now. The history tells of a kill, the rows of any other end.
  for (const ending of [{}, { interrupted: true, chat: [] }]) {
    const reopened = await openPage([{ ...stored, ...ending }]);
    expect([queued(reopened.app), reopened.desktop.sent('startChat')]).toEqual([['two'], []]);
    reopened.app.queue.sendQueuedMessageNow(stored.messageQueue[0]!.id as string);
    await settled();
    expect(reopened.desktop.sent('startChat')).toMatchObject([{ text: 'two' }]);
  }

  // The application ends, and with it the run. Nothing new is begun.
  const { requestId } = desktop.sent('startChat').at(-1);
  run.push({ type: 'run_stopped', requestId, interrupted: true });
  await settled();
  expect(shown(app)).toEqual([['ask', 'one'], ['llm_message', 'Once upon'], interrupted]);
  expect([desktop.sent('startChat').length, queued(app)]).toEqual([1, ['two']]);
});

test.each<[string, object, string[][]]>([
  [
    'that its page could not store',
    {},
    [
      ['llm_message', 'Done.'],
      ['notice', INTERRUPTED],
    ],
  ],
  [
    'whose error was dismissed',
    { chat: [{ type: 'llm_message', text: 'Done.' }] },
    [['llm_message', 'Done.']],
  ],
  ['that has failed', { turnFailure: { message: 'Busy.', retryable: true } }, []],
])(
  'what a reply has said until the browser ended is shown: one %s',
  async (_, { chat = [], ...stored }: any, end) => {
    const turn = [userMessage('one'), reply('Done.'), userMessage('two')];
    const rows = [
      { type: 'ask', text: 'one' },
      { type: 'llm_message', text: 'Done.' },
      { type: 'ask', text: 'two' },
    ];
    const { app } = await openPage([
      { id: 'a', ...earlier, messages: turn, brokenReply: 'Done.', chat: [...rows, ...chat], ...stored },
    ]);
    expect(shown(app)).toEqual([['ask', 'one'], ['llm_message', 'Done.'], ['ask', 'two'], ...end]);
  },
);

test.each([
  ['a message', (app: AppStore) => app.runs.sendFromComposer('four'), ['one', 'two', 'three', 'four']],
  ['"Send now"', (app: AppStore) => app.queue.sendQueuedMessageNow('two'), ['two', 'one', 'three']],
])(
  'what waits since before a start is sent by no look at it, but in order after %s',
  async (_, send, sent) => {
    const messageQueue = ['one', 'two', 'three'].map(text => ({ ...edited(text), id: text, createdAt: 1 }));
    const turnFailure = { message: 'Overloaded.', retryable: true };
    const { app, desktop } = await openPage([{ id: 'a', ...earlier, turnFailure, messageQueue }]);
    app.runs.dismissError();
    await settled();
    expect(desktop.sent('startChat')).toEqual([]);
    send(app);
    for (const _ of sent) {
      await settled();
      const run = answerRun(desktop, 'a');
      run.begin();
      run.complete('Done.');
    }
    expect(desktop.sent('startChat').map(({ text }) => text)).toEqual(sent);
  },
);

test('a mode chosen while a reply is about to begin is stored again behind the one that it begins with', async () => {
  const { app, desktop } = await openPage([{ id: 'a', ...earlier }]);
  app.runs.sendFromComposer('one');
  await app.preferences.onAgentChange('plan');
  // The turn begins with what the message was written for.
  desktop.sessions.get('a')!.mode = 'agent';
  const { requestId } = desktop.sent('startChat')[0];
  desktop.push({ type: 'run_started', sessionId: 'a', requestId, model: 'auto', mode: 'agent' });
  await vi.advanceTimersByTimeAsync(1000);
  expect(desktop.sessions.get('a')!.mode).toBe('plan');
});

test('the context meter shows what a turn has left, whoever began it, unless another model was chosen', async () => {
  const reading = (usedTokens: number) => ({ usedTokens }) as DesktopSession['contextUsage'];
  const { app, desktop } = await openPage([{ id: 'a', ...earlier, contextUsage: reading(1) }]);
  const session = desktop.sessions.get('a')!;
  const push = (event: object) =>
    desktop.push({ sessionId: 'a', requestId: 'theirs', ...event } as ChatEvent);
  const end = () => {
    push({ type: 'complete', session: { ...session, model: 'auto', contextUsage: reading(5) } });
    push({ type: 'run_stopped' });
    return settled();
  };
  push({ type: 'run_started', model: 'auto', mode: 'agent' });
  await end();
  expect(contextUsage(app.get())).toEqual(reading(5));

  push({ type: 'run_started', model: 'auto', mode: 'agent' });
  // In the remote dashboard, for its next message.
  session.model = 'big';
  push({ type: 'session_meta', meta: { model: 'big' } });
  await end();
  expect(contextUsage(app.get())).toBeNull();
  expect([app.get().currentConversation?.model, session.model]).toEqual(['big', 'big']);
  expect(desktop.sent('saveSessionUiState').filter(({ patch }) => 'model' in patch)).toEqual([]);
});

test('a changed message whose turn was cut off leaves the earlier turns as they were shown', async () => {
  const chat = [
    { type: 'ask', text: 'one' },
    { type: 'llm_message', text: 'Stopped in the mid' },
    { type: 'ask', text: 'two' },
    { type: 'llm_message', text: 'Also stopp' },
  ];
  const messages = [userMessage('one'), userMessage('changed')];
  const { app } = await openPage([{ id: 'a', ...earlier, chat, messages, interrupted: true }]);
  expect(shown(app)).toEqual([
    ['ask', 'one'],
    ['llm_message', 'Stopped in the mid'],
    ['ask', 'changed'],
    ['notice', INTERRUPTED],
  ]);
});

test('a reply links to files that others have made while the conversation was open', async () => {
  let files = ['a.txt'];
  const { app, desktop } = await openPage([{ id: 'a' }], { listWorkspaceFilePaths: () => files });
  files = ['a.txt', 'new.txt'];
  app.files.noteChanges();
  app.runs.sendFromComposer('What is in new.txt?');
  await settled();
  const run = answerRun(desktop, 'a');
  run.begin();
  run.complete('In `new.txt` is a list.');
  await settled();
  expect(app.get().workspaceFilePaths).toEqual(files);
});

test('a failed message can be tried again as long as the agent has only heard of the end of a background task', async () => {
  const turnFailure = { message: 'Overloaded.', retryable: true };
  const messages = [userMessage('one', 't1')];
  const { app, desktop } = await openPage([{ id: 'a', ...earlier, messages, turnFailure }]);
  const push = (event: object) => desktop.push({ sessionId: 'a', requestId: 'task', ...event } as ChatEvent);
  push({ type: 'run_started', continuation: true });
  push({ type: 'run_stopped' });
  await settled();
  expect(app.recordOf('a').error).toMatchObject(turnFailure);
  push({ type: 'run_started', continuation: true });
  push({ type: 'complete', session: { ...desktop.sessions.get('a')!, turnFailure: null } });
  push({ type: 'run_stopped' });
  await settled();
  expect(app.recordOf('a').error).toBeUndefined();
});

test('when nobody could be told of the end of a background task, the user can try again', async () => {
  const messages = [userMessage('build', 't1'), reply('It runs.')];
  const { app, desktop } = await openPage([{ id: 'a', ...earlier, messages }]);
  const push = (event: object) => desktop.push({ sessionId: 'a', requestId: 'task', ...event } as ChatEvent);
  push({ type: 'run_started', continuation: true });
  push({ type: 'error', message: 'No network', retryable: true, rollback: false });
  push({ type: 'run_stopped' });
  expect(shown(app).map(([, text]) => text)).toEqual(['build', 'It runs.']);
  expect(app.recordOf('a').error).toMatchObject({ message: 'No network', retryable: true });
  app.runs.retryTurn();
  await settled();
  expect(desktop.sent('retryChat')).toMatchObject([{ sessionId: 'a' }]);
});

test('what waits behind a usage limit is not sent by a restart, but once the user has seen to it', async () => {
  const chat = [
    { type: 'ask', text: 'one', turnId: 't1' },
    { type: 'limit_card', id: 'limit', text: 'Used up' },
  ];
  const messageQueue = [{ id: 'q', text: 'two', images: [], tabs: [], references: [], agent: 'agent' }];
  const messages = [userMessage('one', 't1')];
  const { app, desktop } = await openPage([{ id: 'a', ...earlier, messages, chat, messageQueue }]);
  expect(desktop.sent('startChat')).toEqual([]);
  app.runs.dismissLimitCard('limit');
  await settled();
  expect(desktop.sent('startChat')).toMatchObject([{ text: 'two' }]);
});

test.each([
  [
    'another model is chosen',
    (app: AppStore) => {
      app.runs.sendFromComposer('mine');
      void app.preferences.onModelChange('big');
    },
  ],
  [
    'a limit made its user switch to Auto',
    (app: AppStore) => {
      const waiting = { id: 'q', ...edited('mine'), model: 'small', mode: 'agent' as const };
      app.queue.pause('a');
      app.queue.putFirst(app.get().currentConversation!, waiting);
      app.runs.switchToAuto();
    },
  ],
])('a message on its way is not in the composer too when %s', async (_, send) => {
  const { app, desktop } = await openPage([{ id: 'a', ...earlier, model: 'small' }, { id: 'b' }]);
  // The main process keeps it until its turn has begun.
  desktop.requests.startChat = message => void (desktop.sessions.get('a')!.unsentMessages = [message]);
  const open = (id: string) => {
    app.selection.selectSession(selectedRepository(app.get())!, app.conversations.findSessionSummary(id)!);
    return settled();
  };
  send(app);
  await settled();
  await open('b');
  await open('a');
  expect([app.get().currentConversation?.composerDraftText, queued(app)]).toEqual(['', []]);
  const run = answerRun(desktop, 'a');
  run.begin();
  run.complete('Done.');
  await settled();
  expect(shown(app)).toEqual([
    ['ask', 'mine'],
    ['llm_message', 'Done.'],
  ]);
  expect(desktop.sent('startChat')).toHaveLength(1);
});
