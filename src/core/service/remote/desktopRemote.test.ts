/*
 * Runs `DesktopRemote` against a test service that plays the dashboard's side, with a small fake
 * host in place of the application. The tests act from both ends: they emit run events and open
 * prompts as the window would, and send messages, answers and settings as the dashboard would.
 * They then check what the host was asked to do and which events the service got, in order. The
 * fake host shares its lists and its busy flag with each test, and calls back into the remote as
 * `RemoteHost` demands. Much of this is asynchronous, so the tests wait for a numbered event or a
 * condition before they look.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { serviceForTest } from '../../../../testing/service/forTests.ts';
import type { ChatEvent } from '../../../protocol/conversation/chatEvent.ts';
import type { StartChatInput } from '../../../protocol/bridge/desktopApi.ts';
import type { ApprovalPrompt, QuestionPrompt } from '../../../protocol/conversation/prompts.ts';
import { DesktopRemote, type PreparedRemote, type PromptAnswer, type RemoteHost } from './desktopRemote.ts';
import { handleRemoteControl } from './remoteRequests.ts';

const sessionId = 'desktop-session-1';
const planApproval = 'The plan is approved. Implement it now.';

/**
 * Leaves out the session id from each member of the union by itself. A plain `Omit` on the union
 * would keep only the fields that all events share.
 */
type UnaddressedEvent = ChatEvent extends infer Event
  ? Event extends ChatEvent
    ? Omit<Event, 'sessionId'>
    : never
  : never;

/** A conversation in plan mode, with an application around it that does nothing but keep its books. */
async function remoteForTest() {
  const service = await serviceForTest();
  const prompts: (ApprovalPrompt | QuestionPrompt)[] = [];
  const started: StartChatInput[] = [];
  const saved: unknown[] = [];
  const decided: unknown[] = [];
  let busy = false;

  const prepared: PreparedRemote = {
    session: { workspaceRoot: '/boats', model: 'auto', mode: 'plan', title: 'Boats' },
    availableModels: [
      { value: 'auto', label: 'Auto' },
      { value: 'cedar', label: 'Cedar' },
    ],
    options: { backendUrl: service.url, authToken: service.accessToken },
  };
  // Goes straight into the remote, as if a run had told the window. `remote` is declared further
  // down, which is fine because this runs only later.
  const emit = (event: UnaddressedEvent) => remote.event({ sessionId, ...event } as ChatEvent);
  const close = (approvalId: string, answer: PromptAnswer) => {
    // The id must be that of an open prompt: for an unknown one the index is -1, and `splice`
    // would take out the last prompt instead.
    const [prompt] = prompts.splice(
      prompts.findIndex(open => open.approvalId === approvalId),
      1,
    );
    remote.promptClosed(prompt, answer);
  };
  const endRun = () => {
    // Has to come before the event, because the remote asks `busy` while it handles `run_stopped`,
    // both for the status and to start the next waiting message.
    busy = false;
    emit({ type: 'run_stopped', requestId: '' });
  };
  const host = {
    prepare: vi.fn<RemoteHost['prepare']>(async () => prepared),
    start(input) {
      // Keeps the host's contract: busy before it returns, or an error. A second turn begun too
      // early thus shows up as a failure.
      if (busy) throw new Error('This thread already has an active run.');
      busy = true;
      started.push(input);
      remote.turnStarted(input);
    },
    stop: vi.fn(),
    busy: () => busy,
    obstacle: vi.fn<RemoteHost['obstacle']>(),
    changed: vi.fn(),
    prompts: () => prompts,
    answer: vi.fn((_sessionId: string, approvalId: string, answer: PromptAnswer) =>
      close(approvalId, answer),
    ),
    decidePlan: (_sessionId, planId, approved) => void decided.push([planId, approved]),
    // The event is what changes the remote's own copy of the session. Without it, the next turn
    // would start with the old model and mode.
    async configure(_sessionId, settings) {
      saved.push(settings);
      emit({ type: 'session_meta', meta: settings });
    },
  } satisfies RemoteHost;
  const remote = new DesktopRemote(host);
  onTestFinished(() => remote.closeAll());

  return {
    service,
    remote,
    host,
    prompts,
    started,
    saved,
    decided,
    emit,
    close,
    // The prompt goes on the list first, since the remote looks there to find the prompt for an
    // answer and to work out the status.
    open(prompt: ApprovalPrompt | QuestionPrompt) {
      prompts.push(prompt);
      remote.promptOpened(prompt);
    },
    endRun,
    /** A run that ends with a plan for the user to decide on. */
    offerPlan(id = 'plan') {
      const artifact = { name: 'Plan', markdown: '# Plan', path: '.plans/a.md' };
      const call = { callKey: id, toolId: 'tool', toolCallId: 'call', tool: 'CreatePlan', args: {} };
      // The remote only keeps the plan when the result arrives; the end of the run is what offers
      // it. The call key becomes the prompt's id, hence `id` there.
      emit({ type: 'tool_request', ...call, assistantTextStreamed: true });
      emit({ type: 'tool_result', ...call, result: { toolId: 'tool', result: artifact } });
      endRun();
    },
    async enable() {
      await remote.enable(sessionId);
      const dashboard = await service.remote.session();
      await dashboard.presence();
      return dashboard;
    },
    /** Everything that the dashboard has got, once it has got it all. */
    async mirrored() {
      // Closing waits for the clients to finish, so nothing is still on its way when the events
      // are read. It also ends remote control, so a test calls this last. The sequence numbers are
      // taken off to keep the expected lists short.
      await remote.closeAll();
      const { events } = await service.remote.session();
      return events.map(({ event, data: { _clientSeq, ...data } }) => [event, data]);
    },
  };
}

const approval: ApprovalPrompt = {
  approvalId: 'approval',
  sessionId,
  toolId: 'tool',
  request: { kind: 'run_terminal_cmd', title: 'Run terminal command', body: 'ls' },
};
const question: QuestionPrompt = {
  approvalId: 'question',
  sessionId,
  toolId: 'tool',
  title: 'Colour',
  questions: [{ id: 'q', prompt: 'Which?', options: [{ id: 'red', label: 'Red' }] }],
};
/**
 * The sign-in flag makes this question one that only the window can answer.
 */
const signIn: QuestionPrompt = { ...question, approvalId: 'sign-in', mcpAuthentication: true };

test('the dashboard follows a turn, and the contents of files and outputs stay on the machine', async () => {
  const { remote, emit, enable, endRun, mirrored } = await remoteForTest();
  await enable();
  expect(remote.state(sessionId)).toMatchObject({
    status: 'connected',
    link: expect.stringContaining('/remote/'),
  });
  // Only the model differs from the prepared session, yet the expected `session_config` carries
  // both settings.
  remote.turnStarted({ sessionId, text: 'Hi', model: 'cedar', mode: 'plan' });
  emit({ type: 'run_started', requestId: '' });
  emit({
    type: 'user_message',
    message: { role: 'user', text: 'Hi <file>', displayText: 'Hi' },
    messageIndex: 0,
  });
  emit({ type: 'reasoning', delta: 'private', done: false });
  // The two pieces are expected as a single `token` event, 'One moment'.
  emit({ type: 'token', delta: 'One ' });
  emit({ type: 'token', delta: 'moment' });
  const write = { callKey: 'k1', toolId: 't1', toolCallId: 'c1', tool: 'write_file' };
  // Each argument tests one rule: `contents` isn't listed, `path` is listed but is an object, and
  // only `limit` and `file_path` pass.
  const args = { contents: 'private', limit: 5, file_path: 'a.ts', path: { private: true } };
  emit({ type: 'tool_request', ...write, args, assistantTextStreamed: true });
  emit({ type: 'tool_result', ...write, args, result: { toolId: 't1', result: { diff: 'private' } } });
  const mcp = {
    callKey: 'k2',
    toolId: 't2',
    toolCallId: 'c2',
    tool: 'CallMcpTool',
    args: { toolName: 'find_boat' },
  };
  emit({ type: 'tool_result', ...mcp, result: { toolId: 't2', error: 'Sunk' }, error: 'Sunk' });
  emit({ type: 'limit', payload: { title: 'Limit', message: 'Enough' }, rollback: false });
  emit({ type: 'assistant_message', message: { role: 'assistant', text: 'Done' }, model: 'cedar' });
  endRun();

  // There is no entry for the reasoning, the limit arrives as an ordinary error, and the user's
  // message carries `text` rather than `displayText`.
  expect(await mirrored()).toEqual([
    ['session_config', { model: 'cedar', mode: 'plan' }],
    ['status', { status: 'processing' }],
    ['message', { role: 'user', text: 'Hi <file>' }],
    ['token', { delta: 'One moment' }],
    ['tool_request', { toolId: 't1', tool: 'write_file', args: { file_path: 'a.ts', limit: 5 } }],
    [
      'tool_result',
      { toolId: 't1', tool: 'write_file', summary: { filePath: 'a.ts', action: 'write_file' } },
    ],
    ['tool_result', { toolId: 't2', tool: 'find_boat', error: 'Sunk', summary: { error: 'Sunk' } }],
    ['error', { message: 'Enough' }],
    ['assistant_message', { text: 'Done', model: 'cedar' }],
    ['status', { status: 'idle' }],
  ]);
  // Follows from `mirrored`, which has closed the conversation.
  expect(remote.state(sessionId)).toBeNull();
});

test('a plan approved on the dashboard is carried out in agent mode', async () => {
  const { enable, offerPlan, started, saved, decided, mirrored } = await remoteForTest();
  const dashboard = await enable();
  offerPlan();
  expect(await dashboard.event('prompt_opened')).toMatchObject({
    promptId: 'plan',
    confirmKind: 'accept_plan',
    details: '# Plan',
    body: expect.stringContaining('saved to .plans/a.md. Start'),
  });
  await dashboard.respond('plan', { approved: true });
  await vi.waitFor(() => expect(started).toHaveLength(1));
  expect(decided).toEqual([['plan', true]]);
  // The plan's message brings its own mode, which is saved before the turn starts; the model stays
  // as it was and isn't saved again.
  expect(saved).toEqual([{ mode: 'agent' }]);
  expect(started[0]).toMatchObject({
    sessionId,
    text: planApproval,
    approvedPlan: { path: '.plans/a.md' },
    mode: 'agent',
    model: 'auto',
  });
  // The first idle status comes from the end of the run, before the plan is offered. The second
  // follows the answer, when the plan is gone and the new turn hasn't begun. The fake host emits
  // no `run_started`, so 'processing' doesn't appear.
  expect(await mirrored()).toEqual([
    ['status', { status: 'idle' }],
    ['prompt_opened', expect.anything()],
    ['prompt_resolved', { promptId: 'plan', response: { approved: true } }],
    ['status', { status: 'idle' }],
    ['session_config', { model: 'auto', mode: 'agent' }],
  ]);
});

type Remote = Awaited<ReturnType<typeof remoteForTest>>;
// The boolean is the answer that the dashboard should be told. A turn from the window counts as
// approval only if its text is exactly the approval message.
test.each<[string, boolean, (remote: Remote) => unknown]>([
  [
    'is approved in the window',
    true,
    ({ host }) => host.start({ sessionId, requestId: '', text: planApproval }),
  ],
  [
    'is followed by another message',
    false,
    ({ host }) => host.start({ sessionId, requestId: '', text: 'No' }),
  ],
  ['is sent back in the window', false, ({ remote }) => remote.planRevised(sessionId, 'plan')],
  [
    'is sent back on the dashboard',
    false,
    async ({ service }) => (await service.remote.session()).respond('plan', { approved: false }),
  ],
  ['is replaced by a new one', false, ({ offerPlan }) => offerPlan('newer')],
])('an offered plan is closed when it %s', async (_how, approved, act) => {
  const remote = await remoteForTest();
  const dashboard = await remote.enable();
  remote.offerPlan();
  await act(remote);
  expect(await dashboard.event('prompt_resolved')).toMatchObject({
    promptId: 'plan',
    response: { approved },
  });
  // Closed for good.
  await dashboard.respond('plan', { approved: true });
  // The late approval finds no open plan with this id, so the remote repeats the recorded answer.
  // This second event shows that the answer was handled before the turns are counted.
  await dashboard.event('prompt_resolved', 2);
  // The one turn in the approved case is the window's own; the late answer adds none.
  expect(remote.started.filter(({ text }) => text === planApproval)).toHaveLength(approved ? 1 : 0);
});

test('messages from the dashboard become turns one after another, each message once', async () => {
  const { enable, host, endRun, started, saved, offerPlan } = await remoteForTest();
  const dashboard = await enable();
  // Keeps the conversation busy, so that all the messages below have to queue.
  host.start({ sessionId, requestId: '', text: 'From the window' });
  await dashboard.message('First', {
    id: '1',
    modelOverride: 'cedar?effort=high',
    images: [{ data: 'x' }, { ref: `sha256:${'a'.repeat(64)}`, mimeType: 'image/png' }],
  });
  // Has the id of the message before it and is dropped. The two without an id further down can't
  // be told apart from new ones, so both become turns.
  await dashboard.message('First', { id: '1' });
  await dashboard.message('Unknown model', { modelOverride: 'oak' });
  await dashboard.send('{"type":"message","payload":{"text":"Without id"}}');
  await dashboard.send('{"type":"message","payload":{"text":"Without id"}}');
  // Settings don't wait for the run as messages do, so this error arrives while 'Unknown model' is
  // still in the queue.
  await dashboard.configure({ model: 'oak' });
  expect(await dashboard.event('error')).toMatchObject({
    message: 'This model is not available in this conversation.',
  });
  expect(started).toHaveLength(1);

  // With messages waiting, the plan of the run is out of date as soon as it is there.
  offerPlan();
  expect(await dashboard.event('prompt_resolved')).toMatchObject({ response: { approved: false } });
  await vi.waitFor(() => expect(started).toHaveLength(2));
  expect(started[1]).toMatchObject({
    text: 'First',
    model: 'cedar?effort=high',
    images: [{ data: 'x' }],
    tabs: [],
  });
  // Only what differs is saved: the message names no mode. The variant is accepted because its
  // base model, `cedar`, is available.
  expect(saved).toEqual([{ model: 'cedar?effort=high' }]);
  endRun();
  // The second error belongs to 'Unknown model', which is taken off the queue without becoming a
  // turn. Delivery then goes straight on to the next message.
  await dashboard.event('error', 2);
  // Index 0 is the window's turn and 1 is 'First', so the two messages without an id are the third
  // and fourth.
  for (const count of [3, 4]) {
    await vi.waitFor(() => expect(started).toHaveLength(count));
    expect(started[count - 1].text).toBe('Without id');
    endRun();
  }
  // Nothing is waiting any more, so the stop goes directly to the host.
  await dashboard.cancel();
  await vi.waitFor(() => expect(host.stop).toHaveBeenCalledWith(sessionId));
  expect(started).toHaveLength(4);
});

test('what the dashboard asks for during a summary waits for it, and a stop counts for what has not begun', async () => {
  const { enable, host, endRun, offerPlan, started } = await remoteForTest();
  const dashboard = await enable();
  offerPlan();
  // Puts a summary in the way and returns what ends it. It ends by failing, since a failed summary
  // must not hold up the queue or lose the message.
  const begin = () => {
    let isInTheWay = true;
    let fail = (_reason: Error) => {};
    const summary = new Promise<void>((_resolve, reject) => (fail = reject));
    host.obstacle.mockImplementation(() => (isInTheWay ? summary : undefined));
    return () => {
      // Cleared before the rejection: the remote asks for the obstacle again once the promise
      // settles, and would otherwise go on waiting.
      isInTheWay = false;
      fail(new Error('Overloaded.'));
    };
  };
  let end = begin();
  await dashboard.respond('plan', { approved: true });
  await dashboard.message('Next');
  await dashboard.configure({ mode: 'ask' });
  // The settings were sent last, so their event shows that the answer and the message have been
  // taken in too. Only then does an empty `started` mean something.
  await dashboard.event('session_config');
  expect(started).toEqual([]);
  end();
  // The mode was set to 'ask' in the meantime, but the approved plan switches it to 'agent' when
  // its turn comes.
  await vi.waitFor(() => expect(started).toMatchObject([{ text: planApproval, mode: 'agent' }]));
  endRun();
  await vi.waitFor(() => expect(started).toHaveLength(2));
  expect(host.stop).not.toHaveBeenCalled();
  endRun();

  end = begin();
  await dashboard.message('Never mind');
  // No run is active and a message is waiting, so the remote marks that message instead of calling
  // `stop` at once.
  await dashboard.cancel();
  await dashboard.configure({ mode: 'plan' });
  // The third, after 'ask' and 'agent'. It shows that the cancel has arrived before the summary
  // ends.
  await dashboard.event('session_config', 3);
  end();
  await vi.waitFor(() => expect(host.stop).toHaveBeenCalledTimes(1));
  // The stopped message still becomes a turn, which is ended right after its start.
  expect(started[2]).toMatchObject({ text: 'Never mind' });
});

test('a new name reaches the dashboard at once', async () => {
  const { enable, emit } = await remoteForTest();
  const dashboard = await enable();
  emit({ type: 'session_meta', meta: { title: 'Ships' } });
  // The second presence, sent because the title has changed; the first was awaited in `enable`.
  expect(await dashboard.presence(2)).toMatchObject({ title: 'Ships' });
});

test('prompts are answered on the dashboard, but for those that need the window', async () => {
  const { enable, open, close, host, prompts, mirrored } = await remoteForTest();
  // Opened before remote control is on, so the remote ignores it at that moment. It reaches the
  // dashboard when the connection is made and the host's open prompts are sent.
  open(signIn);
  const dashboard = await enable();
  expect(await dashboard.event('prompt_opened')).toMatchObject({ promptId: 'sign-in', respond: 'in_app' });
  open(approval);
  open(question);
  // The dashboard can't answer this one, so it's shown the prompt again. That is the second
  // 'sign-in' in the list below.
  await dashboard.respond('sign-in', { approved: true });
  await dashboard.respond('approval', { approved: true });
  const answers = { q: { selected_option_ids: ['red'], selected_labels: ['Red'] } };
  // The question has no item called `other`, so that answer must not reach the host.
  await dashboard.respond('question', { answers: { ...answers, other: answers.q } });
  await vi.waitFor(() => expect(prompts).toEqual([signIn]));
  expect(host.answer.mock.calls.map(([, ...answer]) => answer)).toEqual([
    ['approval', { approved: true }],
    ['question', { answers }],
  ]);
  close('sign-in', { answers: {} });
  // Too late: the prompt was approved before. The dashboard is told the first answer again, and
  // the host isn't asked a second time.
  await dashboard.respond('approval', { approved: false });
  // Counts approval, question, sign-in and the repeated approval.
  await dashboard.event('prompt_resolved', 4);

  const opened = (promptId: string) => ['prompt_opened', expect.objectContaining({ promptId })];
  // A prompt closed in the window has no recorded answer if only the window may answer it, so its
  // event comes without a `response`.
  const resolved = (promptId: string, response?: unknown) => [
    'prompt_resolved',
    response ? { promptId, response } : { promptId },
  ];
  expect((await mirrored()).filter(([kind]) => kind !== 'status')).toEqual([
    ...[opened('sign-in'), opened('approval'), opened('question'), opened('sign-in')],
    resolved('approval', { approved: true }),
    resolved('question', { answers }),
    resolved('sign-in'),
    resolved('approval', { approved: true }),
  ]);
});

test('settings changed while remote control begins hold for the turns from the dashboard', async () => {
  const { enable, host, emit, started } = await remoteForTest();
  const prepared = await host.prepare(sessionId);
  host.prepare.mockImplementationOnce(async () => {
    // Arrives while `prepare` is still running, so the remote has no session to change yet. It
    // keeps the change and applies it over the prepared settings, which still say 'plan'.
    emit({ type: 'session_meta', meta: { mode: 'ask' } });
    return prepared;
  });
  const dashboard = await enable();
  await dashboard.message('Hi');
  await vi.waitFor(() => expect(started).toMatchObject([{ mode: 'ask', model: 'auto' }]));
});

test('after a lost connection the dashboard gets again what waits for an answer', async () => {
  const { remote, enable, open, offerPlan } = await remoteForTest();
  const dashboard = await enable();
  offerPlan();
  open(approval);
  await dashboard.event('prompt_opened', 2);
  dashboard.disconnect();
  await vi.waitFor(() => expect(remote.state(sessionId)?.status).toBe('reconnecting'));
  // The order has turned round: after a reconnection the host's prompts are sent first and the
  // offered plan last, though the plan was opened first.
  expect(await dashboard.event('prompt_opened', 3)).toMatchObject({ promptId: 'approval' });
  expect(await dashboard.event('prompt_opened', 4)).toMatchObject({ promptId: 'plan' });
  expect(await dashboard.presence(2)).toMatchObject({ status: 'waiting_approval' });
  expect(remote.state(sessionId)?.status).toBe('connected');
});

test('a conversation whose registration is answered too late leaves the dashboard again', async () => {
  const { remote, service } = await remoteForTest();
  const answer = service.hold('/api/remote/sessions/register');
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const enabled = remote.enable(sessionId);
  // Attached before the clock moves, so that the rejection is already expected when it comes.
  const failure = expect(enabled).rejects.toThrow('Connection interrupted. Please try again in a moment.');
  // The request must have reached the service before the clock moves; otherwise the test wouldn't
  // be about a late answer.
  await service.request('/api/remote/sessions/register');
  await vi.advanceTimersByTimeAsync(15_000);
  await failure;
  vi.useRealTimers();
  // Long enough for a request that came too early: the service does not know the conversation yet.
  await new Promise(resolve => setTimeout(resolve, 200));
  answer();
  await service.request('/api/remote/sessions/', 2);
  await remote.closeAll();
  // The late answer did register the conversation, so the client has to take it off again although
  // `enable` had already failed.
  expect(service.remote.sessions).toMatchObject([{ unregistered: true }]);
});

test('remote control that could not begin, or was taken back meanwhile, leaves nothing behind', async () => {
  const { remote, host, service } = await remoteForTest();
  // Goes through the handler that the window's actions use, so what is checked is the answer to
  // the caller: the state, null, or an error.
  const ask = (action: string, id = sessionId) => handleRemoteControl(remote, () => {}, id, action);
  host.prepare.mockRejectedValueOnce(new Error('Sign in first.'));
  await expect(ask('enable')).rejects.toThrow('Sign in first.');
  // Null means that there is no window to control, which ends quietly instead of failing.
  host.prepare.mockResolvedValueOnce(null);
  expect(await ask('enable')).toBeNull();
  vi.spyOn(console, 'warn').mockReturnValue();
  service.answer('/api/remote/sessions/register', { status: 500, body: 'Down' });
  await expect(ask('enable')).rejects.toThrow('Remote request failed (500): Down');
  expect(remote.state(sessionId)).toBeNull();

  const enabling = ask('enable');
  // The second registration; the first was the one that got the 500. Waiting for it makes sure
  // that 'off' comes while the registration is under way.
  await service.request('/api/remote/sessions/register', 2);
  expect(await ask('off')).toBeNull();
  // Switching off isn't a failure of `enable`: it sees that its entry is no longer live and
  // returns without starting the heartbeat, hence the empty `frames` below.
  expect(await enabling).toBeNull();
  await remote.closeAll();
  expect(remote.isOpen).toBe(false);
  expect(await service.remote.session()).toMatchObject({ unregistered: true, frames: [] });

  // With remote control off there is no link to copy.
  await expect(ask('copy')).rejects.toThrow('Remote link is no longer available.');
  await expect(ask('explode')).rejects.toThrow('Unknown remote action.');
  await expect(ask('enable', 'side-chat')).rejects.toThrow('Choose a saved conversation first.');
});
