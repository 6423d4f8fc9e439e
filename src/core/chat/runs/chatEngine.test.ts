import { once } from 'node:events';
import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { chatHostWithService } from '../../../../testing/chatHost.ts';
import {
  createEmptyMcpManager,
  noShellNotifications,
  noWorkspaceServices,
} from '../../../../testing/chatNeighbours.ts';
import type { ChatEvent } from '../../../protocol/conversation/chatEvent.ts';
import { NOT_SIGNED_IN, OTHER_ACCOUNT } from '../../../protocol/conversation/conversation.ts';
import type { StartChatInput } from '../../../protocol/bridge/desktopApi.ts';
import {
  findCanonicalHistoryMessageIndex,
  type CanonicalMessage,
} from '../../../protocol/conversation/messages.ts';
import { PLAN_APPROVED_MESSAGE, type ApprovedPlan } from '../../../protocol/conversation/plans.ts';
import {
  INTERRUPTED_CALL_ERROR,
  UNDECIDED_CALL_ERROR,
  type ToolRequest,
  type ToolResultEnvelope,
} from '../../../protocol/conversation/toolCalls.ts';
import { playTurn } from '../../../../testing/service/toldReply.ts';
import type { Turn } from '../../../../testing/service/turn.ts';
import { DesktopSessionStore } from '../../storage/conversations/desktopSessionStore.ts';
import { ApprovalBroker } from './approvalBroker.ts';
import { ChatEngine } from './chatEngine.ts';
import type { ChatHost } from '../chatHost.ts';
import type { RunMcpManager } from '../../mcp/mcpManager.ts';
import type { ToolExecutionOptions } from '../../tools/calls/toolCall.ts';
import { executeToolRequest } from '../../tools/calls/toolExecutor.ts';
import { readFilePreview, resolveWorkspacePath } from '../../workspace/files/workspaceFiles.ts';

// The real one settles the address of the service when it is loaded, before a test has a service.
vi.mock(import('../../storage/settings/config.ts'), async importOriginal => {
  const config = await importOriginal();
  const loadConfig = async () => ({
    ...(await config.loadConfig()),
    backendUrl: process.env.ORVANTEEL_BACKEND_URL!,
  });
  return { ...config, loadConfig };
});

type EventOf<Type extends ChatEvent['type']> = Extract<ChatEvent, { type: Type }>;
type RunTool = (request: ToolRequest, options: ToolExecutionOptions) => Promise<ToolResultEnvelope>;

/** The engine with real files, a stand-in service and one new conversation. */
async function engineForTest(changes: Partial<ChatHost> = {}) {
  const events: ChatEvent[] = [];
  const listeners = new Set<() => void>();
  const { service, workspaceRoot, host } = await chatHostWithService({
    push(_channel, event) {
      events.push(structuredClone(event) as ChatEvent);
      for (const listener of listeners) listener();
    },
    ...changes,
  });
  const engine = new ChatEngine(host);

  const created = await host.sessions.createSession({ workspaceRoot, title: 'New chat' });
  await host.sessions.saveSession(created);
  const sessionId = created.id;
  const start = (input: Partial<StartChatInput>, retry = false) =>
    engine.startDetachedChatRun({ sessionId, requestId: 'request', ...input }, retry);
  return {
    engine,
    host,
    service,
    sessionId,
    workspaceRoot,
    events,
    start,
    /** Sends a message and answers the events of its run. */
    async send(input: string | Partial<StartChatInput>, retry = false): Promise<ChatEvent[]> {
      const earlier = events.length;
      start(typeof input === 'string' ? { text: input } : input, retry);
      await host.state.activeRunTasks.get(sessionId);
      return events.slice(earlier);
    },
    /** The first event of the type for which this holds, once it has come. */
    async event<Type extends ChatEvent['type']>(
      type: Type,
      isMeant: (event: EventOf<Type>) => boolean = () => true,
    ): Promise<EventOf<Type>> {
      for (;;) {
        const found = ofType(events, type).find(isMeant);
        if (found) return found;
        await new Promise<void>(resolve => listeners.add(resolve));
      }
    },
    /** What the service was asked with last. */
    sentMessages(): CanonicalMessage[] {
      const { body } = service.requests.findLast(({ path }) => path === '/api/chat/stream')!;
      return (body as { messages: CanonicalMessage[] }).messages;
    },
    async stored() {
      // As after a restart.
      const session = await new DesktopSessionStore().loadSession(sessionId);
      return session!;
    },
    async historyFile() {
      const store = await host.sessions.storeForSession(sessionId);
      return join(store!.getSessionDirectory(sessionId), 'history.jsonl');
    },
  };
}

type Chat = Awaited<ReturnType<typeof engineForTest>>;

const typesOf = (events: ChatEvent[]) => events.map(event => event.type);
const ofType = <Type extends ChatEvent['type']>(events: ChatEvent[], type: Type) =>
  events.filter(event => event.type === type) as EventOf<Type>[];
const textsOf = (messages: CanonicalMessage[]) => messages.map(message => message.text);
const startForNotification = ({ engine, sessionId }: Pick<Chat, 'engine' | 'sessionId'>) =>
  engine.startDetachedChatRun({ sessionId, requestId: 'n' }, true, {
    notification: { events: [], isCurrent: () => true },
  });
const toolCall = (id: string) => ({
  id,
  type: 'function' as const,
  function: { name: 'list_dir', arguments: '{}' },
});
const runningTools = (executeToolRequest: RunTool) => ({
  tools: {
    supportedTools: ['run_terminal_cmd'],
    executeToolRequest: (request: ToolRequest, _root: string, options: ToolExecutionOptions) =>
      executeToolRequest(request, options),
    rememberDesktopDirty() {},
    buildFileEditPreview: ({ filePath, appliedAt }) => ({
      filePath,
      action: 'edited',
      title: 'Edited file',
      added: 1,
      removed: 0,
      rows: [{ kind: 'add', text: 'new', line: 1 }],
      truncated: false,
      appliedAt,
    }),
    createShellNotifications: () => noShellNotifications,
    appendShellNotifications: messages => messages,
    foldersOfRunningCommands: async () => [],
    shellTaskIds: () => new Set<string>(),
    forgetFiles: () => {},
  } satisfies ChatHost['tools'],
});

test('a first turn gives the conversation a title, tells its steps in order and is saved', async () => {
  const chat = await engineForTest();
  chat.service.answer('/api/chat/title', { status: 500, body: {} });
  chat.service.turn(turn => {
    turn.event('session', { sessionId: turn.sessionId });
    turn.event('token', { delta: 'Hi' });
    turn.event('complete', {
      full_response: 'Hi',
      parsed: null,
      usage: turn.usage(),
      model: 'auto',
    });
  });
  chat.start({ text: '  Fix   the\nlogin  bug ' });
  expect(() => chat.start({ text: 'Me too' })).toThrow('This thread already has an active run.');
  await chat.event('run_stopped');

  expect(typesOf(chat.events)).toEqual([
    'run_started',
    'session_meta',
    'user_message',
    'token',
    'history_append',
    'assistant_message',
    'complete',
    'run_stopped',
  ]);
  expect((await chat.event('session_meta')).meta).toEqual({ title: 'Fix the login bug' });
  const stored = await chat.stored();
  expect(stored).toMatchObject({ title: 'Fix the login bug', interrupted: false });
  expect(textsOf(stored.messages)).toEqual(['Fix   the\nlogin  bug', 'Hi']);
});

test("the user's own title is not replaced by the generated one, nor by the run", async () => {
  const chat = await engineForTest();
  chat.service.turn(async turn => {
    turn.token('Hi');
    await chat.service.request('/api/chat/title');
    await chat.host.sessions.updateSession(chat.sessionId, { title: 'Mine' });
    turn.reply();
  });
  await chat.send('Hello');
  expect((await chat.stored()).title).toBe('Mine');
});

test('when the service has forgotten the stream of a tool, the turn goes on once with the result', async () => {
  const chat = await engineForTest(
    runningTools(async ({ toolId }) => ({ toolId, result: { content: 'text' } })),
  );
  const lostTool = async (turn: { tool(name: string, args: unknown): Promise<unknown> }) => {
    await turn.tool('read_file', { target_file: 'a.txt' });
  };
  chat.service.answer('/api/tool-result', { status: 404, body: { error: 'Tool request not found' } }, 2);
  chat.service.turn(lostTool);
  chat.service.turn(lostTool);
  const events = await chat.send('Read it');

  expect(ofType(events, 'status').map(event => event.message)).toEqual(['Continuing with result']);
  const streams = chat.service.requests.filter(request => request.path === '/api/chat/stream');
  expect(streams).toHaveLength(2);
  expect((streams[1].body as any).messages.at(-1)).toMatchObject({
    role: 'tool',
    text: '{"content":"text"}',
  });
  expect(ofType(events, 'error')).toMatchObject([
    { message: 'Failed to send tool result: Tool request not found', retryable: false, rollback: false },
  ]);
  expect((await chat.stored()).messages.at(-1)?.text).toBe(
    'Stopped with error: Failed to send tool result: Tool request not found',
  );
});

const tellings = ['one by one', 'together'];
test.each(tellings)('a stop keeps all steps told %s, which the next turn leaves in place', async told => {
  const chat = await engineForTest(
    runningTools(async ({ toolId, tool }, { stopSignal }) => {
      if (tool === 'run_terminal_cmd') await once(stopSignal!, 'abort');
      return { toolId, result: { of: tool } };
    }),
  );
  chat.service.turn(async turn => {
    const results = turn.tools([
      ['list_dir', {}],
      ['run_terminal_cmd', { command: 'sleep 2' }],
      ['read_file', {}],
    ]);
    if (told === 'together') turn.untold = [];
    await results;
  });
  chat.start({ text: 'First' });
  await chat.event('tool_request', ({ tool }) => tool === 'run_terminal_cmd');
  expect(chat.engine.cancelDesktopRun(chat.sessionId)).toEqual({ ok: true });
  await chat.event('run_stopped');
  expect(typesOf(chat.events)).not.toContain('error');
  const stopped = [
    'First',
    '',
    '{"of":"list_dir"}',
    '{"of":"run_terminal_cmd"}',
    '{"error":"Not done: the response ended before this step."}',
  ];
  expect(textsOf((await chat.stored()).messages)).toEqual(stopped);
  const log = (await readFile(await chat.historyFile(), 'utf8')).trim().split('\n');
  expect(JSON.parse(log.at(-1)!)).toMatchObject({ type: 'turn', status: 'cancelled' });

  const call = (text: string) => ({
    message: {
      role: 'assistant' as const,
      text,
      toolCalls: [toolCall('c2')],
    },
  });
  const result = { message: { role: 'tool' as const, toolCallId: 'c2', toolName: 'list_dir', text: '{}' } };
  chat.service.turn(turn => {
    turn.event('session', { sessionId: turn.sessionId });
    turn.event('history_append', call('Let me'));
    turn.event('history_append', call('Let me look.'));
    turn.event('history_append', result);
    turn.reply('Done');
  });
  await chat.send('Second');
  expect(textsOf((await chat.stored()).messages)).toEqual([
    ...stopped,
    'Second',
    'Let me look.',
    '{}',
    'Done',
  ]);
});

test.each<[string, string[], (chat: Chat & { fail(): void }) => unknown]>([
  ['is stopped', ['Options: one, two'], ({ engine, sessionId }) => engine.cancelDesktopRun(sessionId)],
  ['ends with the application', ['Options: one, two'], ({ engine }) => engine.abortAllRuns()],
  ['fails', ['Options: one, two'], ({ fail }) => fail()],
  [
    'fails, and has a change of its question refused',
    ['Options: one, two'],
    async ({ fail, event, service, send }) => {
      fail();
      await event('run_stopped');
      service.turn(turn => turn.event('error', { message: 'No', retryable: false, statusCode: 400 }));
      await send({ text: 'Refused', replaceFromMessageIndex: 0 });
    },
  ],
  [
    'fails before a background command ends',
    ['Options: one, two', 'It has ended'],
    async ({ fail, event, service, ...chat }) => {
      fail();
      await event('run_stopped');
      service.turn(turn => turn.reply('It has ended'));
      startForNotification(chat);
      await chat.host.state.activeRunTasks.get(chat.sessionId);
    },
  ],
])('a reply of which its user has read a part %s: the next message tells %j', async (_case, told, end) => {
  const chat = await engineForTest();
  let fail = () => {};
  chat.service.turn(async turn => {
    turn.token('Options: one, two');
    await new Promise<void>(resolve => (fail = resolve));
    turn.event('error', { message: 'Busy', retryable: true, statusCode: 503 });
  });
  chat.start({ text: 'List them' });
  await chat.event('token');
  await end({ ...chat, fail });
  await chat.event('run_stopped');
  chat.service.turn(turn => turn.reply('Two it is'));
  await chat.send('Take the second one');
  expect(textsOf(chat.sentMessages())).toEqual(['List them', ...told, 'Take the second one']);
});

test('a reply that the end of the application cuts off counts as unread, unless it opens with the next start', async () => {
  const chat = await engineForTest();
  const cutOff = async (activeId: string) => {
    chat.service.turn(async turn => {
      turn.token('Half');
      await turn.pause(60_000);
    });
    chat.start({ text: 'Hello' });
    await chat.event('token');
    await chat.host.repositories.setActiveSession(activeId);
    chat.events.length = 0;
    chat.engine.abortAllRuns();
    await chat.event('run_stopped');
    await Promise.all(chat.host.sessions.sessionTurnStartWrites.values());
    return (await chat.stored()).unread;
  };
  expect(await cutOff(chat.sessionId)).toBe(false);
  expect(await cutOff('another')).toBe(true);
});

test('a reply that failed begins anew when it is tried again, and the message behind it tells nothing of the first try', async () => {
  const chat = await engineForTest();
  chat.service.turn(turn => {
    turn.token('Options: one');
    turn.event('error', { message: 'Busy', retryable: true, statusCode: 503 });
  });
  await chat.send('List them');
  chat.service.turn(turn => turn.reply('Options: two'));
  await chat.send({}, true);
  expect(textsOf(chat.sentMessages())).toEqual(['List them']);
  chat.service.turn(turn => turn.reply('Two it is'));
  await chat.send('Take it');
  expect(textsOf(chat.sentMessages())).toEqual(['List them', 'Options: two', 'Take it']);
});

test('a message that failed is answered once more, also when what came behind it was stopped', async () => {
  const chat = await engineForTest();
  chat.service.turn(turn => turn.event('error', { message: 'Busy', retryable: true, statusCode: 503 }));
  await chat.send('Hello');
  chat.service.turn(async turn => {
    turn.token('The build has');
    await turn.pause(60_000);
  });
  startForNotification(chat);
  await chat.event('token');
  chat.engine.cancelDesktopRun(chat.sessionId);
  await chat.host.state.activeRunTasks.get(chat.sessionId);
  chat.service.turn(turn => turn.reply('Hi'));
  await chat.send({}, true);
  expect(textsOf(chat.sentMessages())).toEqual(['Hello']);
});

test('a model and mode chosen during a reply hold after it was stopped', async () => {
  const chat = await engineForTest(
    runningTools(async ({ toolId }, { stopSignal }) => {
      await once(stopSignal!, 'abort');
      return { toolId, result: {} };
    }),
  );
  chat.service.turn(async turn => void (await turn.tool('run_terminal_cmd', {})));
  chat.start({ text: 'Do it', model: 'small', mode: 'agent' });
  await chat.event('tool_request');
  const chosen = { model: 'big', mode: 'plan' as const, contextUsage: null };
  await chat.host.sessions.updateSession(chat.sessionId, chosen);
  chat.engine.cancelDesktopRun(chat.sessionId);
  await chat.event('run_stopped');
  expect(await chat.stored()).toMatchObject({ ...chosen, messages: { length: 3 } });
});

test('how full the context is was measured with another model than the one chosen during the reply', async () => {
  const chosen = { model: 'big', contextUsage: null };
  const chat = await engineForTest(
    runningTools(async ({ toolId }) => {
      await chat.host.sessions.updateSession(chat.sessionId, chosen);
      return { toolId, result: {} };
    }),
  );
  chat.service.turn(async turn => {
    await turn.tool('run_terminal_cmd', {});
    turn.reply('Done', { usage: turn.usage(), model: 'small' });
  });
  await chat.send({ text: 'Do it', model: 'small' });
  expect(await chat.stored()).toMatchObject(chosen);
});

test('a model may number its tool calls anew in each turn', async () => {
  const chat = await engineForTest();
  const exchange = (text: string) => {
    chat.service.turn(turn => {
      turn.event('session', { sessionId: turn.sessionId });
      turn.event('history_append', { message: { role: 'assistant', text, toolCalls: [toolCall('call_0')] } });
      turn.event('history_append', {
        message: { role: 'tool', toolCallId: 'call_0', text: `{"of":"${text}"}` },
      });
      turn.reply('Done');
    });
    return chat.send(`Do ${text}`);
  };
  await exchange('one');
  await exchange('two');
  const turnTexts = (text: string) => [`Do ${text}`, text, `{"of":"${text}"}`, 'Done'];
  expect(textsOf((await chat.stored()).messages)).toEqual([...turnTexts('one'), ...turnTexts('two')]);
});

test('a model may number its tool calls anew when a failed turn is tried again, or goes on', async () => {
  const chat = await engineForTest(runningTools(async ({ toolId, args }) => ({ toolId, result: args })));
  const step = (of: string, end: (turn: Turn) => void | Promise<void>, isTold = true) =>
    chat.service.turn(async turn => {
      turn.event('session', { sessionId: turn.sessionId });
      const call = { role: 'assistant' as const, text: of, toolCalls: [toolCall('call_0')] };
      if (isTold) turn.event('history_append', { message: { ...call, text: 'Let' } });
      if (isTold) turn.event('history_append', { message: call });
      const tool = { tool: 'list_dir', toolCallId: 'call_0', toolCallArguments: '{}', assistantText: of };
      turn.event('tool_request', { toolId: of, args: { of }, assistantTextStreamed: true, ...tool });
      await end(turn);
    });
  const { sessionId } = chat;
  // The result can't be delivered, and the turn goes on with it.
  chat.service.answer('/api/tool-result', { status: 404, body: { error: 'Tool request not found' } }, 3);
  step('one', () => {});
  step('two', () => {});
  await chat.send('Do it');
  // This time the service tells nothing of the call.
  step('three', () => {}, false);
  chat.service.turn(turn => turn.reply('Done'));
  const events = await chat.send({ sessionId }, true);
  const texts = ['one', 'two', 'three'].flatMap(of => [of, JSON.stringify({ of })]);
  const failure = 'Stopped with error: Failed to send tool result: Tool request not found';
  const all = ['Do it', ...texts.slice(0, 4), failure, ...texts.slice(4), 'Done'];
  expect(textsOf(ofType(events, 'complete')[0].session.messages)).toEqual(all);
  expect(textsOf((await chat.stored()).messages)).toEqual(all);
  // The page asks the same of each message that it is told of.
  const told = ofType(chat.events, 'history_append').map(({ message }) => message);
  const places = told.map((message, index) =>
    findCanonicalHistoryMessageIndex(told.slice(0, index), message),
  );
  expect(new Set(places)).toEqual(new Set([-1]));
  // By these it finds the call of each result.
  const keys = ofType(chat.events, 'tool_request').map(({ callKey }) => callKey);
  expect(new Set(keys).size).toBe(3);
  const results = (await chat.stored()).messages.filter(({ role }) => role === 'tool');
  expect(results.map(({ localMeta }) => localMeta?.callKey)).toEqual(keys);
});

test('a cancel before the first stream ends the turn without one', async () => {
  let cancel = () => {};
  const chat = await engineForTest({
    createMcpManager: () => {
      const stop = new AbortController();
      return {
        authenticationSignal: stop.signal,
        orvanteelGoogleRead: false,
        silentServers: [],
        unansweredServers: [],
        prepareForChat: async () => {
          cancel();
          stop.signal.throwIfAborted();
          return null;
        },
        googleRefusal: () => undefined,
        cancel: () => stop.abort(),
        dispose: async () => {},
      } as unknown as RunMcpManager;
    },
  });
  cancel = () => void chat.engine.cancelDesktopRun(chat.sessionId);
  expect(typesOf(await chat.send('Hello'))).toEqual([
    'run_started',
    'session_meta',
    'user_message',
    'run_stopped',
  ]);
  cancel = () => chat.engine.abortAllRuns();
  expect(typesOf(await chat.send('Again'))).toEqual(['run_started', 'user_message', 'run_stopped']);
  expect(chat.service.requests.some(request => request.path === '/api/chat/stream')).toBe(false);
});

test.each(['token', 'bootstrap', 'gateway'])(
  'a stop is heard while a run waits for its %s, and only the message stays',
  async waitsFor => {
    const never = vi.fn(() => new Promise<never>(() => {}));
    const chat = await engineForTest();
    if (waitsFor === 'token') vi.spyOn(chat.host.signIn, 'getAccessToken').mockImplementation(never);
    if (waitsFor === 'gateway') vi.spyOn(chat.host.gatewayAccounts, 'accounts').mockImplementation(never);
    if (waitsFor === 'bootstrap') chat.service.answer('/api/bootstrap', 'no answer');
    chat.start({ text: 'Hello', model: 'codex:x' });
    if (waitsFor === 'bootstrap') await chat.service.request('/api/bootstrap');
    else await vi.waitFor(() => expect(never).toHaveBeenCalled());
    chat.engine.cancelDesktopRun(chat.sessionId);
    await chat.event('run_stopped');
    expect(typesOf(chat.events)).toEqual(['run_started', 'session_meta', 'user_message', 'run_stopped']);
    expect(await chat.stored()).toMatchObject({ interrupted: false, messages: [{ text: 'Hello' }] });
    const asked = chat.service.requests.map(({ path }) => path).filter(path => path !== '/api/bootstrap');
    expect(asked).toEqual([]);
    expect(chat.host.state.isBusy(chat.sessionId)).toBe(false);
  },
);

test('a running turn adds up tokens, measured against the window that was chosen', async () => {
  const chat = await engineForTest();
  chat.service.bootstrap.models.push({ value: 'm', label: 'M', maxContextTokens: 128_000 });
  for (const totalTokens of [1000, 2000, 3000]) {
    chat.service.turn(turn =>
      turn.reply('Hi', { usage: { totalTokens } as ReturnType<typeof turn.usage>, model: 'm' }),
    );
    await chat.send({ text: 'Hello', model: 'm?context=200k' });
  }
  expect((await chat.host.sessions.loadSession(chat.sessionId))!.contextUsage).toMatchObject({
    sessionTotalTokens: 6000,
    totalTokens: 3000,
    maxTokens: 128_000,
  });
});

test('an edited turn that fails at once puts the conversation back; after a tool it stays', async () => {
  const chat = await engineForTest(
    runningTools(async ({ toolId }, { onFileEdit }) => {
      onFileEdit({ filePath: 'a.txt', beforeText: '', afterText: 'new', appliedAt: 1 });
      return { toolId, result: {} };
    }),
  );
  chat.service.turn(turn => turn.reply('One'));
  await chat.send('First');
  const failure = { message: 'Out of order', retryable: false, statusCode: 500 };
  chat.service.turn(turn => turn.event('error', failure));
  const takenBack = await chat.send({ text: 'Edited', replaceFromMessageIndex: 0 });
  expect(ofType(takenBack, 'error')).toMatchObject([{ message: 'Out of order', rollback: true }]);
  const before = await chat.stored();
  expect([textsOf(before.messages), before.turnFailure]).toEqual([['First', 'One'], undefined]);

  chat.service.turn(async turn => {
    await turn.tool('write_file', { file_path: 'a.txt' });
    turn.event('error', failure);
  });
  const kept = await chat.send({ text: 'Edited', replaceFromMessageIndex: 0 });
  expect(ofType(kept, 'error')).toMatchObject([{ rollback: false }]);
  const { messages } = await chat.stored();
  expect(textsOf(messages)).toEqual(['Edited', '', '{}', 'Stopped with error: Out of order']);
  expect(messages[2].localMeta).toMatchObject({
    fileEdit: { filePath: 'a.txt', added: 1 },
    filePlace: expect.stringMatching(/^\/.+\/a\.txt$/),
  });
});

test('a page that opens during a turn hears all of it, and a message that fails is kept for the page', async () => {
  const chat = await engineForTest();
  chat.service.turn(turn => turn.reply('Hi'));
  await chat.send('Hello');
  let fail = () => {};
  chat.service.turn(async turn => {
    turn.token('One');
    turn.token(' two');
    await new Promise<void>(resolve => (fail = resolve));
    turn.event('error', { message: 'Busy.', retryable: true, statusCode: 529 });
  });
  const { sessionId } = chat;
  const images = [{ data: 'data:image/png;base64,AAAA', mimeType: 'image/png' }];
  const edit = { text: 'Good day', images, replaceFromMessageIndex: 0 };
  chat.events.length = 0;
  chat.engine.startChat({ sessionId, requestId: 'edit', ...edit });
  await chat.event('token', ({ delta }) => delta.endsWith(' two'));
  chat.events.length = 0;
  chat.engine.restoreRuns();
  expect(chat.events).toMatchObject([
    { type: 'run_started', requestId: 'edit', submission: edit },
    { type: 'user_message', replaceFromMessageIndex: 0 },
    { type: 'token', delta: 'One two' },
  ]);

  fail();
  expect(await chat.event('error')).toMatchObject({ rollback: true });
  const stored = await chat.stored();
  expect([textsOf(stored.messages), stored.unsentMessages]).toMatchObject([['Hello', 'Hi'], [edit]]);
  await chat.event('run_stopped');
  chat.events.length = 0;
  chat.engine.restoreRuns();
  expect(chat.events).toEqual([]);
});

test('an edited message takes back what the agent was shown of files after it', async () => {
  const chat = await engineForTest();
  const forgetFiles = vi.spyOn(chat.host.tools, 'forgetFiles');
  for (let turns = 0; turns < 2; turns++) chat.service.turn(turn => turn.reply('Hi'));
  await chat.send('Hello');
  expect(forgetFiles).not.toHaveBeenCalled();
  await chat.send({ text: 'Good day', replaceFromMessageIndex: 0 });
  expect(forgetFiles).toHaveBeenCalledWith(chat.sessionId);
  // After a restart, only the conversation can tell that something is missing.
  expect((await chat.stored()).messages[0].localMeta).toMatchObject({ edited: true });
});

test('a reply that could not be saved is reported as a failure', async () => {
  const chat = await engineForTest();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(chat.host.sessions, 'appendCanonicalHistoryMessage').mockRejectedValueOnce(new Error('Disk full'));
  chat.service.turn(turn => turn.reply('Hi'));
  const events = await chat.send('Hello');
  expect(typesOf(events)).not.toContain('complete');
  expect(ofType(events, 'error')).toMatchObject([
    { message: 'Disk full', retryable: false, rollback: false },
  ]);
  const log = (await readFile(await chat.historyFile(), 'utf8')).trim().split('\n');
  expect(JSON.parse(log.at(-1)!)).toMatchObject({ type: 'turn', status: 'error' });
});

test('the service hears of a message once that is on the disk, and never when it cannot be stored', async () => {
  const chat = await engineForTest();
  let stored: unknown;
  chat.service.turn(async turn => {
    stored = textsOf((await chat.stored()).messages);
    turn.reply('Hi');
  });
  await chat.send('Hello');
  expect(stored).toEqual(['Hello']);

  const asked = chat.service.requests.length;
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(chat.host.sessions, 'startSessionTurn').mockRejectedValueOnce(new Error('Disk full'));
  expect(ofType(await chat.send('Again'), 'error')).toMatchObject([{ message: 'Disk full', rollback: true }]);
  expect(chat.service.requests.slice(asked).map(({ path }) => path)).not.toContain('/api/chat/stream');
  expect(chat.host.state.browserRunManagers.size).toBe(0);
});

test('a message stays in the stored conversation until its run has begun, and when that fails', async () => {
  const chat = await engineForTest();
  const { sessionId, host } = chat;
  const send = async (text: string) => {
    chat.engine.startChat({ sessionId, requestId: text, text });
    await host.state.activeRunTasks.get(sessionId);
  };
  const unsent = async () => (await host.sessions.loadSession(sessionId))!.unsentMessages;

  // The application may end at that moment.
  let unsentBefore: unknown;
  vi.spyOn(host.sessions, 'startSessionTurn').mockImplementationOnce(async () => {
    unsentBefore = await unsent();
    throw new Error('Disk full');
  });
  await send('Hello');
  expect(unsentBefore).toMatchObject([{ text: 'Hello' }]);
  expect(await unsent()).toEqual(unsentBefore);

  vi.spyOn(host.sessions, 'keepSubmission').mockRejectedValueOnce(new Error('Disk full'));
  await send('Once more');
  expect(await unsent()).toMatchObject([{ text: 'Once more' }]);
});

test('a plan ends the turn once its result is delivered; a plan that failed does not', async () => {
  let plans = 0;
  const chat = await engineForTest(
    runningTools(async ({ toolId }) =>
      ++plans === 1 ? { toolId, error: 'No name' } : { toolId, result: { name: 'Plan' } },
    ),
  );
  chat.service.turn(async turn => {
    await turn.tool('CreatePlan', {});
    await turn.tool('CreatePlan', { name: 'Plan' });
    turn.reply('Never read');
  });
  const events = await chat.send('Make a plan');
  expect(ofType(events, 'tool_result')).toHaveLength(2);
  expect(ofType(events, 'complete')).toHaveLength(1);
  expect((await chat.stored()).messages.at(-1)).toMatchObject({ role: 'tool', text: '{"name":"Plan"}' });
});

test.each<[string, Partial<StartChatInput>, boolean, string]>([
  ['an empty message', { text: ' ' }, false, 'Message is required.'],
  ['a retry of nothing', {}, true, 'There is no conversation history to retry.'],
  ['an edit of nothing', { text: 'a', replaceFromMessageIndex: 3 }, false, 'Edited message was not found.'],
  [
    'a model without its account',
    { text: 'a', model: 'codex:x' },
    false,
    'OpenAI Codex sign-in is required for the selected gateway model. Connect Codex in Settings first.',
  ],
])('%s is refused before anything is written', async (_name, input, retry, message) => {
  const chat = await engineForTest();
  const before = await chat.stored();
  const events = await chat.send(input, retry);
  expect(events).toMatchObject([{ type: 'error', message, rollback: !retry }, { type: 'run_stopped' }]);
  expect(await chat.stored()).toEqual(before);
});

test('a typed command becomes its text, and the transcript keeps what was typed', async () => {
  const chat = await engineForTest({
    libraries: {
      loadPromptLibraries: async () => ({ rules: [], skills: [] }),
      listScopedCommands: async () => [],
      listScopedItems: async () => [],
      listManualSkills: async () => [],
      findScopedCommandBySlug: async (_root, slug) =>
        slug === 'review' ? { name: 'Review', content: 'Check it.' } : null,
    },
  });
  await chat.send('/review   foo');
  await chat.send('/unknown foo');
  const [command, , other] = (await chat.stored()).messages;
  expect(command).toMatchObject({
    text: '--- Command: Review ---\nCheck it.\n\nUser input: foo\n--- End Command ---',
    displayText: '/review   foo',
  });
  expect(other).toMatchObject({ text: '/unknown foo' });
});

test('the model reads all that a message refers to before what was typed, and the message keeps it', async () => {
  const review = { id: '1', slug: 'review', name: 'Review', content: 'Check it.', path: '/review.md' };
  const chat = await engineForTest({
    libraries: {
      loadPromptLibraries: async () => ({ rules: [], skills: [] }),
      listScopedCommands: async () => [{ ...review, enabled: true, kind: 'commands', scope: 'user' }],
      listScopedItems: async () => [],
      listManualSkills: async () => [],
      findScopedCommandBySlug: async () => review,
    },
  });
  const quote = { kind: 'quote', id: 'q', slug: 'quote', label: 'Q', quote: { text: 'High tide' } } as const;
  const command = { kind: 'command', slug: 'review', label: 'review' } as const;
  await chat.send({ text: '/quote twice', references: [quote] });
  await chat.send({ text: '/quote /review now', references: [quote, command] });
  const [quoted, , both] = (await chat.stored()).messages;
  expect(quoted!.text).toMatch(/High tide[^]*--- End quote ---\n\nUser input: \/quote twice$/);
  expect(both!.text).toMatch(
    /High tide[^]*--- End quote ---\n\n--- Command: Review[^]*--- End Command ---\n\nUser input: \/quote \/review now$/,
  );
  expect(both!.localMeta!.references).toEqual([{ ...command, name: 'Review', scope: 'user' }, quote]);
});

test('the model reads an approved plan as the user has left it', async () => {
  let root = '';
  const chat = await engineForTest({
    ...runningTools(request => executeToolRequest(request, root, {})),
    workspace: { ...noWorkspaceServices, resolveWorkspacePath, readFilePreview },
  });
  root = (await chat.stored()).workspaceRoot;
  const makePlan = async () => {
    chat.service.turn(async turn => void (await turn.tool('CreatePlan', { plan: '# Pier\nUse oak.' })));
    await chat.send('Make a plan');
    const { messages } = await chat.stored();
    return JSON.parse(messages.at(-1)!.text!).absolutePath;
  };
  const approve = async () => {
    await chat.send(PLAN_APPROVED_MESSAGE);
    return (await chat.stored()).messages.findLast(({ role }) => role === 'user');
  };
  await makePlan();
  expect(await approve()).toMatchObject({ text: PLAN_APPROVED_MESSAGE });

  await writeFile(await makePlan(), '# Pier\nUse steel.');
  expect(await approve()).toMatchObject({
    text: expect.stringMatching(/^The plan is approved. Implement it now.[^]*Use steel.$/),
    displayText: PLAN_APPROVED_MESSAGE,
  });
});

test('the model reads the plan that was approved, whichever came after it, and also when the history has gone', async () => {
  const chat = await engineForTest({
    workspace: { ...noWorkspaceServices, resolveWorkspacePath, readFilePreview },
  });
  const { workspaceRoot, messages } = await chat.stored();
  const planResult = (path: string, markdown: string): CanonicalMessage[] => [
    { role: 'assistant', text: '', toolCalls: [toolCall(path)] },
    { role: 'tool', toolCallId: path, toolName: 'CreatePlan', text: JSON.stringify({ path, markdown }) },
  ];
  const history = [...messages, ...planResult('oak.md', 'Use oak.'), ...planResult('steel.md', 'Use steel.')];
  await writeFile(join(workspaceRoot, 'oak.md'), 'Use old oak.');
  const approve = async (approvedPlan: ApprovedPlan, before = history) => {
    await chat.host.sessions.saveSession({ ...(await chat.stored()), messages: before });
    await chat.send({ text: PLAN_APPROVED_MESSAGE, approvedPlan });
    return (await chat.stored()).messages.findLast(({ role }) => role === 'user')!.text;
  };
  const oak = { path: 'oak.md', markdown: 'Use oak.' };
  expect(await approve(oak)).toMatch(/I mean the plan oak\.md\.[^]*Use old oak\.$/);
  expect(await approve(oak, [{ role: 'user', text: 'Plan it' }])).toMatch(/Use old oak\.$/);
  await writeFile(join(workspaceRoot, 'oak.md'), '');
  expect(await approve(oak)).toMatch(/I mean the plan oak\.md\./);
  // Its file has been deleted.
  expect(await approve({ path: 'steel.md', markdown: 'Use steel.' })).toBe(PLAN_APPROVED_MESSAGE);
  await rm(join(workspaceRoot, 'oak.md'));
  expect(await approve(oak)).toMatch(/\n\nUse oak\.$/);
});

test('the end of a background command goes on with the conversation, unless it was cancelled', async () => {
  type Notify = Parameters<ChatHost['tools']['createShellNotifications']>[1];
  const sessions: { mayDeliver: () => boolean; deliver: Notify }[] = [];
  const { tools } = runningTools(async ({ toolId }) => ({ toolId, result: {} }));
  const chat = await engineForTest({
    tools: {
      ...tools,
      createShellNotifications(mayDeliver, deliver) {
        sessions.push({ mayDeliver, deliver });
        return tools.createShellNotifications();
      },
      appendShellNotifications(messages) {
        const id = `call_shell_notify_${messages.length}`;
        return [
          ...messages,
          { role: 'assistant', text: '', toolCalls: [toolCall(id)] },
          { role: 'tool', toolCallId: id, toolName: 'await_shell_task', text: '{"exit_code":0}' },
        ];
      },
    },
  });
  chat.service.turn(turn => turn.reply('Started'));
  await chat.send('Build it');
  const [{ mayDeliver, deliver }] = sessions;
  expect(mayDeliver()).toBe(true);
  chat.service.turn(turn => turn.reply('It is built'));
  const earlier = chat.events.length;
  await deliver([], () => true);
  const events = chat.events.slice(earlier);
  expect(typesOf(events).slice(0, 2)).toEqual(['history_replace', 'run_started']);
  expect(ofType(events, 'run_started')).toMatchObject([{ continuation: true }]);
  const texts = ['Build it', 'Started', '', '{"exit_code":0}', 'It is built'];
  expect(textsOf((await chat.stored()).messages)).toEqual(texts);

  await deliver([], () => false);
  expect(typesOf(chat.events.slice(earlier + events.length))).toEqual(['run_stopped']);
  expect(textsOf((await chat.stored()).messages)).toEqual(texts);

  // Signed out, or without a network: it is told again as soon as the user tries.
  const offline = vi.spyOn(chat.host.signIn, 'getAccessToken');
  let isTold = false;
  offline.mockImplementationOnce(async () => {
    isTold = typesOf(chat.events).at(-1) === 'run_started';
    throw new Error('No network');
  });
  await deliver([], () => true);
  expect(isTold).toBe(true);
  const failure = { message: 'No network', retryable: true };
  expect(ofType(chat.events, 'error')).toMatchObject([{ ...failure, rollback: false }]);
  expect((await chat.stored()).turnFailure).toEqual(failure);
  chat.service.turn(turn => turn.reply('Built again'));
  await chat.send({}, true);
  const again = [...texts, '', '{"exit_code":0}', 'Built again'];
  expect(textsOf((await chat.stored()).messages)).toEqual(again);
});

test.each([
  ['the same person', false],
  ['the same person', true],
  ['somebody else', false],
])(
  'the end of a background command waits until its user is signed in again, here %s, told by the service: %j',
  async (who, isToldByService) => {
    const notify: Parameters<ChatHost['tools']['createShellNotifications']>[1][] = [];
    const { tools } = runningTools(async ({ toolId }) => ({ toolId, result: {} }));
    const signedIn = { person: 'robin', token: 'robin-1' as string | undefined };
    const chat = await engineForTest({
      tools: {
        ...tools,
        createShellNotifications(_mayDeliver, deliver) {
          notify.push(deliver);
          return tools.createShellNotifications();
        },
        appendShellNotifications: messages => [...messages, { role: 'assistant', text: 'It has ended.' }],
      },
      signIn: {
        getAccessToken: async (_url, earlierToken = signedIn.person) =>
          earlierToken.startsWith(signedIn.person) ? signedIn.token : undefined,
        refreshAccessToken: async () => undefined,
      },
    });
    const requests = () => chat.service.requests.filter(({ path }) => path === '/api/chat/stream');
    chat.service.turn(turn => turn.reply('Started'));
    await chat.send('Build it');

    if (isToldByService) {
      chat.service.turn({ status: 401, body: { error: 'Unauthorized' } });
    } else {
      signedIn.token = undefined;
    }
    await notify[0]([], () => true);
    expect(ofType(chat.events, 'error').at(-1)).toMatchObject(
      isToldByService ? { statusCode: 401 } : { message: NOT_SIGNED_IN },
    );
    const before = requests().length;
    const isSame = who === 'the same person';
    Object.assign(signedIn, isSame ? { token: 'robin-2' } : { person: 'kim', token: 'kim-1' });
    chat.service.turn(turn => turn.reply('It is built'));
    await chat.engine.continueAfterSignIn();
    await chat.host.state.activeRunTasks.get(chat.sessionId);
    expect(requests()).toHaveLength(before + (isSame ? 1 : 0));
    if (isSame) return;

    await notify[0]([], () => true);
    expect(ofType(chat.events, 'error').at(-1)).toMatchObject({ message: OTHER_ACCOUNT, retryable: true });
    expect(requests()).toHaveLength(1);
    // A click is enough.
    await chat.send({}, true);
    expect(requests().map(({ headers }) => headers.authorization)).toEqual([
      'Bearer robin-1',
      'Bearer kim-1',
    ]);
  },
);

test('after a usage limit no background command goes on with the conversation', async () => {
  const cancel = vi.fn();
  const { tools } = runningTools(async ({ toolId }) => ({ toolId, result: {} }));
  const createShellNotifications = () => ({ ...noShellNotifications, cancel });
  const chat = await engineForTest({ tools: { ...tools, createShellNotifications } });
  chat.service.turn(turn => turn.reply('Started'));
  await chat.send('Build it');
  expect(cancel).not.toHaveBeenCalled();
  chat.service.turn(turn =>
    turn.event('limit', { kind: 'paid_limit', title: 'Limit', message: '', note: '', plans: [] }),
  );
  expect(typesOf(await chat.send('Go on'))).toContain('limit');
  expect(cancel).toHaveBeenCalled();
});

test("a side chat's run keeps to its own hooks, beside the conversation's own run", async () => {
  const chat = await engineForTest(
    runningTools(async ({ toolId, args }, { notifications }) => ({
      toolId,
      result: { background: true, task_id: '1', args, notifies: Boolean(notifications) },
    })),
  );
  let finishMainRun = () => {};
  const mainRun = new Promise<void>(resolve => (finishMainRun = resolve));
  chat.service.turn(async turn => {
    turn.token('Main');
    await mainRun;
    turn.reply();
  });
  chat.start({ text: 'Hello' });
  await chat.event('token');

  const events: ChatEvent[] = [];
  let session = {
    ...(await chat.stored()),
    id: `${chat.sessionId}-side`,
    messages: [] as CanonicalMessage[],
  };
  chat.service.turn(async turn => {
    await turn.tool('run_terminal_cmd', { command: 'make', notify: {} });
    turn.reply('Side');
  });
  await chat.engine.runChat(
    { sessionId: session.id, requestId: 'side', text: 'Aside' },
    {
      side: {
        session,
        promptCacheKey: chat.sessionId,
        edited: false,
        emit: event => void events.push(event),
        save: async saved => (session = saved),
      },
    },
  );
  expect(JSON.parse(session.messages[2].text!)).toEqual({
    background: true,
    task_id: '1',
    args: { command: 'make' },
    notifies: false,
    note: 'Side chats cannot notify you when a command ends. Use await_shell_task to wait for it.',
  });
  // Side chats find a message again by the object that they were given.
  expect(ofType(events, 'history_append').at(-1)!.message).toBe(session.messages.at(-1));
  expect(typesOf(events)).toContain('complete');
  finishMainRun();
  await chat.event('run_stopped');
  expect(textsOf((await chat.stored()).messages)).toEqual(['Hello', 'Main']);
});

test('what only this machine knows of a message outlives its repetition by the service', async () => {
  const chat = await engineForTest(
    runningTools(async ({ toolId }, { onFileEdit }) => {
      onFileEdit({ filePath: 'a.txt', beforeText: '', afterText: 'new', appliedAt: 1 });
      return { toolId, result: {} };
    }),
  );
  chat.service.turn(async turn => {
    await turn.tool('write_file', { file_path: 'a.txt' });
    await chat.event('history_append', ({ message }) => message.role === 'tool');
    const { messages } = await chat.stored();
    const sent = messages.map(({ localMeta: _localMeta, ...message }) => message);
    turn.event('history_append', { message: { ...sent[2], text: '{"again":true}' } });
    turn.event('history_replace', { messages: sent });
    turn.reply('Done');
  });
  await chat.send({ text: 'Write it', turnId: 'turn' });
  const { messages } = await chat.stored();
  expect(messages[0].localMeta).toMatchObject({ turnId: 'turn' });
  expect(messages[2].localMeta).toMatchObject({ fileEdit: { filePath: 'a.txt' } });
});

test('a picture that could not be sent stays with its message when the service repeats that', async () => {
  const chat = await engineForTest();
  chat.service.turn(turn => {
    turn.event('history_replace', { messages: turn.history });
    turn.reply('Fine');
  });
  const drawing = { data: 'data:image/svg+xml;base64,PHN2Zz4=', mimeType: 'image/svg+xml' };
  const message = { text: 'Look', images: [drawing] };
  await chat.send(message);
  expect((await chat.stored()).messages[0]).toMatchObject(message);
});

test('a retry goes on after a broken connection without asking again', async () => {
  const chat = await engineForTest();
  chat.service.turn(async turn => {
    turn.token('Hal');
    await turn.breakConnection();
  });
  const broken = await chat.send('Hello');
  expect(ofType(broken, 'error')).toMatchObject([
    { message: 'Connection interrupted. Please try again in a moment.', retryable: true, rollback: false },
  ]);
  const { message } = ofType(broken, 'error')[0];
  expect((await chat.stored()).turnFailure).toEqual({ message, retryable: true });
  chat.service.turn(turn => turn.reply('Hallo'));
  expect(typesOf(await chat.send({}, true))).not.toContain('user_message');
  const stored = await chat.stored();
  expect(textsOf(stored.messages)).toEqual(['Hello', 'Hallo']);
  expect(stored.turnFailure).toBeUndefined();
});

test('nothing is sent while the folder to work in is missing', async () => {
  const chat = await engineForTest();
  await rm(chat.workspaceRoot, { recursive: true });
  const [error] = ofType(await chat.send('Hello'), 'error');
  expect(error).toMatchObject({
    message: `The folder ${chat.workspaceRoot} is missing.`,
    rollback: true,
  });
  expect((await chat.stored()).messages).toEqual([]);
  expect(chat.service.requests).toEqual([]);
});

test('a command in whose middle the application ends says whether it had been allowed', async () => {
  const approvals = new ApprovalBroker({ send() {} });
  let finish = () => {};
  const isFinished = new Promise<void>(resolve => (finish = resolve));
  const chat = await engineForTest({
    approvals,
    ...runningTools(async ({ toolId }, { onConfirm }) => {
      await onConfirm({ kind: 'run_terminal_cmd', title: '', body: 'make' });
      await isFinished;
      return { toolId, result: { exitCode: 0 } };
    }),
  });
  chat.service.turn(async turn => {
    await turn.tool('run_terminal_cmd', { command: 'make' });
    turn.reply('Made');
  });
  chat.start({ text: 'Make it' });
  const resultAfterCrash = async () => (await chat.stored()).messages.at(-1)!.text;
  await expect.poll(resultAfterCrash).toBe(JSON.stringify({ error: UNDECIDED_CALL_ERROR }));
  const [prompt] = approvals.open(chat.sessionId);
  approvals.answerApproval(prompt.approvalId, true);
  await expect.poll(resultAfterCrash).toBe(JSON.stringify({ error: INTERRUPTED_CALL_ERROR }));
  finish();
  await chat.event('run_stopped');
  expect(textsOf((await chat.stored()).messages)).toEqual(['Make it', '', '{"exitCode":0}', 'Made']);
});

test.each<[string, string[], (chat: Chat) => void]>([
  ['a retry', [], chat => chat.start({}, true)],
  ['the end of a background command', ['I dep'], startForNotification],
])(
  'a command in whose middle the application ends is not forgotten when %s had begun it',
  async (_by, told, begin) => {
    let finish = () => {};
    const isFinished = new Promise<void>(resolve => (finish = resolve));
    const chat = await engineForTest(
      runningTools(async ({ toolId }) => {
        await isFinished;
        return { toolId, result: {} };
      }),
    );
    chat.service.turn(async turn => {
      turn.token('I dep');
      await turn.breakConnection();
    });
    await chat.send('Deploy');
    const chatRows = [
      { id: 'ask', type: 'ask', text: 'Deploy' },
      { id: 'reply', type: 'llm_message', text: 'I dep' },
    ];
    await chat.host.sessions.updateSession(chat.sessionId, { chat: chatRows });
    chat.service.turn(async turn => {
      await turn.tool('run_terminal_cmd', { command: 'deploy' });
      turn.reply('Done');
    });
    begin(chat);
    await chat.event('tool_request');
    await expect.poll(async () => (await chat.stored()).interrupted).toBe(true);
    const error = JSON.stringify({ error: INTERRUPTED_CALL_ERROR });
    expect(textsOf((await chat.stored()).messages)).toEqual(['Deploy', ...told, '', error]);
    finish();
    await chat.event('complete');
    await chat.host.state.activeRunTasks.get(chat.sessionId);
    const length = 4 + told.length;
    expect(await chat.stored()).toMatchObject({ interrupted: false, messages: { length } });
  },
);

test('the agent goes on with the list of todos that its conversation tells of', async () => {
  const chat = await engineForTest(
    runningTools((request, options) => executeToolRequest(request, '/', options)),
  );
  const fork = await chat.host.sessions.loadSession(chat.sessionId);
  const todos = [
    { id: 'a', content: 'Read' },
    { id: 'b', content: 'Write' },
  ];
  const call = { ...toolCall('old'), function: { name: 'todo_write', arguments: JSON.stringify({ todos }) } };
  await chat.host.sessions.saveSession({
    ...fork!,
    messages: [
      { role: 'user', text: 'Plan' },
      { role: 'assistant', text: '', toolCalls: [call] },
      {
        role: 'tool',
        toolCallId: 'old',
        toolName: 'todo_write',
        text: JSON.stringify({ success: true, todos }),
      },
    ],
  });
  const merge = (id: string) => ({ merge: true, todos: [{ id, status: 'completed' }] });
  chat.service.turn(async turn => {
    await turn.tool('todo_write', merge('a'));
    await turn.tool('todo_write', merge('b'));
    turn.reply('Done');
  });
  await chat.send('Go on');
  const result = (await chat.stored()).messages.findLast(({ role }) => role === 'tool')!.text!;
  expect(JSON.parse(result).todos).toEqual(todos.map(todo => ({ ...todo, status: 'completed' })));
});

test('a question that is open when the application quits is not stored as left unanswered', async () => {
  const approvals = new ApprovalBroker({ send() {} });
  const chat = await engineForTest({
    approvals,
    ...runningTools((request, options) => executeToolRequest(request, '/', options)),
  });
  const questions = [{ id: 'q', prompt: 'Which?', options: [{ id: 'a', label: 'A' }] }];
  chat.service.turn(async turn => void (await turn.tool('AskQuestions', { questions })));
  chat.start({ text: 'Ask me' });
  await expect.poll(() => approvals.open(chat.sessionId).length).toBe(1);
  chat.engine.abortAllRuns();
  await chat.event('run_stopped');
  expect((await chat.stored()).messages.at(-1)!.text).toBe(JSON.stringify({ error: INTERRUPTED_CALL_ERROR }));
});

test.each([
  ['the application quits', UNDECIDED_CALL_ERROR, (engine: ChatEngine) => engine.abortAllRuns()],
  [
    'the user stops the reply',
    'User rejected terminal command',
    (engine: ChatEngine, sessionId: string) => engine.cancelDesktopRun(sessionId),
  ],
])('what is stored of a command that waits for consent when %s', async (_case, error, end) => {
  const approvals = new ApprovalBroker({ send() {} });
  const chat = await engineForTest({
    approvals,
    ...runningTools((request, options) => executeToolRequest(request, '/', options)),
  });
  chat.service.turn(async turn => void (await turn.tool('run_terminal_cmd', { command: 'make' })));
  chat.start({ text: 'Make it' });
  await expect.poll(() => approvals.open(chat.sessionId).length).toBe(1);
  end(chat.engine, chat.sessionId);
  await chat.event('run_stopped');
  expect((await chat.stored()).messages.at(-1)!.text).toBe(JSON.stringify({ error }));
});

test('a summary by the service leaves all with the same messages, in the middle of a tool call too', async () => {
  const chat = await engineForTest(runningTools(async ({ toolId }) => ({ toolId, result: {} })));
  chat.service.turn(async turn => {
    turn.event('history_replace', {
      messages: [
        { role: 'system', text: 'Much was said.', meta: { kind: 'conversation_summary' } },
        { role: 'assistant', text: 'I looked.', toolCalls: [toolCall('gone')] },
        { role: 'user', text: 'Go on' },
        { role: 'assistant', text: '', toolCalls: [toolCall('open')] },
      ],
    });
    turn.event('history_append', { message: { role: 'tool', toolCallId: 'open', text: 'Found' } });
    turn.reply('Done');
  });
  const events = await chat.send('Go on');
  const { messages } = ofType(events, 'complete')[0].session;
  expect(textsOf(messages)).toEqual(['Much was said.', 'I looked.', 'Go on', '', 'Found', 'Done']);
  expect((await chat.stored()).messages).toEqual(messages);
});

test('a change finds its message by the turn, wherever the page has counted it', async () => {
  const chat = await engineForTest();
  for (const text of ['One', 'Two']) {
    chat.service.turn(turn => turn.reply(`${text}!`));
    await chat.send({ text, turnId: text });
  }
  chat.service.turn(turn => turn.reply('Zwei!'));
  await chat.send({ text: 'Zwei', turnId: 'Two', replaceFromMessageIndex: 0 });
  expect(textsOf((await chat.stored()).messages)).toEqual(['One', 'One!', 'Zwei', 'Zwei!']);
  const events = await chat.send({ text: 'Drei', turnId: 'Three', replaceFromMessageIndex: 0 });
  expect(ofType(events, 'error')).toMatchObject([{ message: 'Edited message was not found.' }]);
});

test.each([
  [
    'while a tool works',
    '/api/tool-result',
    'broken connection',
    /not be renewed/,
    ['Look', '', '{}', 'Seen'],
  ],
  ['before it begins', '/api/chat/stream', 'broken connection', /not be renewed/, ['Look', 'Seen']],
  ['before it begins, for good', '/api/chat/stream', 'refused', /Authentication failed/, ['Look', 'Seen']],
] as const)('a sign-in that the service refuses %s', async (_when, path, renewal, told, texts) => {
  const notRenewed = Object.assign(new Error('It could not be renewed.'), { retryable: true });
  const refreshAccessToken = vi.fn(async (): Promise<string | undefined> => {
    if (renewal === 'refused') return undefined;
    throw notRenewed;
  });
  const chat = await engineForTest({
    ...runningTools(async ({ toolId }) => ({ toolId, result: {} })),
    signIn: { getAccessToken: async () => chat.service.accessToken, refreshAccessToken },
  });
  const isTool = path === '/api/tool-result';
  chat.service.answer(path, { status: 401 });
  if (isTool) chat.service.turn(async turn => void (await turn.tool('read_file', {})));
  const [failure] = ofType(await chat.send('Look'), 'error');
  expect(failure.message).toMatch(told);
  // The status sends the user to the sign-in.
  const isPassing = renewal !== 'refused';
  expect([failure.retryable, failure.statusCode]).toEqual([isPassing, isPassing ? undefined : 401]);
  expect((await chat.stored()).turnFailure).toMatchObject({ retryable: true });

  // Once it can be renewed, nobody notices.
  refreshAccessToken.mockImplementation(async () => chat.service.accessToken);
  chat.service.answer('/api/chat/stream', { status: 401 });
  chat.service.turn(turn => turn.reply('Seen'));
  expect(ofType(await chat.send({}, true), 'error')).toEqual([]);
  expect(textsOf((await chat.stored()).messages)).toEqual(texts);
});

test.each([
  ['Unauthorized', 'Your sign-in had to be renewed. Please try again.'],
  ['Your ChatGPT plan has ended.', 'Your ChatGPT plan has ended.'],
])(
  'a reply that is refused half-way with %j asks nobody to sign in who can be renewed',
  async (message, told) => {
    const chat = await engineForTest();
    vi.spyOn(chat.host.signIn, 'refreshAccessToken').mockResolvedValueOnce('new');
    chat.service.turn(turn => turn.event('error', { message, retryable: false, statusCode: 401 }));
    const [failure] = ofType(await chat.send('Hello'), 'error');
    expect([failure.message, failure.retryable, failure.statusCode]).toEqual([told, true, undefined]);
  },
);

test('a reply that the service does not repeat as a whole is stored once, without what was said before the tool', async () => {
  const chat = await engineForTest(runningTools(async ({ toolId }) => ({ toolId, result: {} })));
  const unsaid = { full_response: '' };
  chat.service.turn(async turn => {
    turn.token('Let me look.');
    await turn.tool('read_file', {});
    turn.reply('Found it.', unsaid);
  });
  await chat.send('Look');
  // Neither does this one add the reply to the history.
  chat.service.turn(async turn => {
    turn.token('And here.');
    await turn.tool('read_file', {});
    turn.token('And here.');
    turn.event('complete', { parsed: null, usage: turn.usage(), model: 'auto', ...unsaid });
  });
  await chat.send('Again');
  const texts = ['Look', 'Let me look.', '{}', 'Found it.', 'Again', 'And here.', '{}', 'And here.'];
  expect(textsOf((await chat.stored()).messages)).toEqual(texts);
});

test('steps that a summary has taken out keep their times and keys when the service tells them again', async () => {
  const chat = await engineForTest(runningTools(async ({ toolId }) => ({ toolId, result: {} })));
  const steps: CanonicalMessage[] = [
    { role: 'assistant', text: 'Look.', toolCalls: [toolCall('c')] },
    { role: 'tool', text: '{}', toolCallId: 'c' },
  ];
  chat.service.turn(async turn => {
    turn.nextCallId = () => 'c';
    turn.token('Look.');
    await turn.tool('list_dir', {});
    turn.event('summary', { text: 'Much was said', loading: false, reason: 'auto', model: 'auto' });
    const summary = { role: 'system' as const, text: 'Sum', meta: { kind: 'conversation_summary' } };
    turn.event('history_replace', { messages: [summary, { role: 'user', text: 'Go' }, ...steps] });
    turn.reply('Done.');
  });
  const appended = ofType(await chat.send('Go'), 'history_append').map(({ message }) => message.localMeta);
  expect(appended.slice(0, 2)).toEqual([{ at: expect.any(String) }, { callKey: expect.any(String) }]);
  expect((await chat.stored()).messages.slice(2).map(({ localMeta }) => localMeta)).toEqual(appended);
});

test('question and reply are stored once, however the service tells them in the history, if at all', async () => {
  const chat = await engineForTest(runningTools(async ({ toolId }) => ({ toolId, result: {} })));
  const reply = 'say Look. | call | say Fine.';
  const told: [events: string, texts: string[]][] = [
    ...[
      `${reply} | add Fine. | end Fine.`,
      `${reply} | end Fine. | add Fine.`,
      `${reply} | end Fine.`,
      `${reply} | end`,
      `${reply} | end Look. Fine.`,
      `${reply} | end Look. Fine. | add Fine.`,
      `${reply} | add Fine. | end Look. Fine.`,
      `ask | ${reply} | end Fine. | add Fine.`,
      `${reply} | replace Fine. | end Fine.`,
      `${reply} | replace Fine. | end`,
      `${reply} | replace | end Fine.`,
      `${reply} | add Fine. | replace | end`,
      `${reply} | add Fine. | end Fine. | replace`,
      `${reply} | end Fine. | replace Fine.`,
    ].map((events): [string, string[]] => [events, ['Look.', '{}', 'Fine.']]),
    ...[
      `${reply} | sum up Fine. | end Fine.`,
      `${reply} | sum up | end Fine.`,
      `${reply} | add Fine. | sum up | end`,
      `${reply} | add Fine. | end Fine. | sum up`,
      `${reply} | end Fine. | sum up | add Fine.`,
      `${reply} | end Fine. | sum up Fine.`,
      `${reply} | add Fine. | end Fine. | sum up | add Fine.`,
    ].map((events): [string, string[]] => [events, ['Fine.']]),
    ...[
      `${reply} | close Fine. | end Fine.`,
      `${reply} | add Fine. | close Fine. | end`,
      `${reply} | end Fine. | close Fine.`,
    ].map((events): [string, string[]] => [events, ['Fine.', 'Sum']]),
    // The next words have begun before the service tells of its step.
    ...[
      'say OK | say  All is OK | add OK | end All is OK',
      'say OK | say  All is OK | add OK | end OK All is OK',
      'say OK | say  All is OK | add OK | add All is OK | end',
      'say OK | say  All | add OK | say  is OK | end',
      'say OK | say  All | replace OK | say  is OK | end',
      'say OK | add OK | say  All is OK | replace OK | end All is OK',
    ].map((events): [string, string[]] => [events, ['OK', 'All is OK']]),
    // The reply has begun before the service tells of its steps, and begins like the first of them.
    ...[['use OK'], ['say OK | use'], ['say OK | use | say Let me read. | call', 'Let me read.', '{}']].map(
      ([steps, ...more]): [string, string[]] => [
        `keep | ${steps} | say OK, that works. | tell | end OK, that works.`,
        ['OK', '{"status":200}', ...more, 'OK, that works.'],
      ],
    ),
    ['keep | say Look. | run | say Fine. | tell | end', ['Look.', '{"status":200}', 'Fine.']],
    // The second one was not streamed, and the service says so.
    [
      'keep | say OK | use | use OK | say OK | tell | end OK',
      ['OK', '{"status":200}', 'OK', '{"status":200}', 'OK'],
    ],
    // What looks alike here was said twice.
    [
      'say Fine. | call | say All is fine. Fine. | end All is fine. Fine.',
      ['Fine.', '{}', 'All is fine. Fine.'],
    ],
    ['add Fine. | call | say Fine. | end Fine.', ['Fine.', '', '{}', 'Fine.']],
    ['say Fine. | call | say Fine. | end Fine. | replace', ['Fine.', '{}', 'Fine.']],
    ['say Fine. | call | say Fine. | add Fine. | replace | end', ['Fine.', '{}', 'Fine.']],
    ['say Fine. | call | sum up Fine. | say Fine. | end Fine.', ['Fine.', 'Fine.']],
    ['call | end Fine.', ['', '{}', 'Fine.']],
    ['add Fine. | add Fine. | end Fine.', ['Fine.', 'Fine.']],
    ['say Fine. | end Fine. | add Fine. | add Fine.', ['Fine.', 'Fine.']],
    ['say Fine. | end Fine. | ask | add Fine.', ['Fine.']],
    ['ask | ask | say Fine. | end Fine.', ['Go', 'Fine.']],
    // The last words stand beside a call, or before it.
    ['say Fine. | call | end Fine.', ['Fine.', '{}']],
    ['add Fine. | call | end Fine. | replace', ['Fine.', '', '{}']],
    ['say Look. | call | say Fine. | call | end Look. Fine.', ['Look.', '{}', 'Fine.', '{}']],
  ];
  const all: string[] = [];
  for (const [events, texts] of told) {
    chat.service.turn(turn => playTurn(turn, events));
    const completed = ofType(await chat.send('Go'), 'complete')[0].session.messages;
    if (events.includes('sum up')) all.splice(0, all.length, 'Sum');
    if (events.includes('close')) all.length = 0;
    all.push('Go', ...texts);
    expect(textsOf(completed), events).toEqual(all);
    const last = completed.at(-1)!;
    if (last.role === 'assistant') expect(last.localMeta?.at, events).toBeTruthy();
    // The service needs what it has told with its reply.
    if (/(add|replace|sum up) Fine\.( \| end[^|]*)?$/.test(events))
      expect(last, events).toMatchObject({ reasoningItems: [{}] });
  }
  expect(textsOf((await chat.stored()).messages)).toEqual(all);
});

test('a reply that says the same as an earlier one has a time of its own, however the service tells it', async () => {
  const chat = await engineForTest();
  const times: unknown[] = [];
  for (const events of ['end Done.', 'replace Done. | end Done.', 'add Done. | replace Done. | end']) {
    chat.service.turn(turn => playTurn(turn, `say Done. | ${events}`));
    await chat.send('Go');
    const replies = (await chat.stored()).messages.filter(({ role }) => role === 'assistant');
    const at = replies.at(-1)?.localMeta?.at;
    expect(times).not.toContain(at);
    times.push(at);
    expect(replies.map(({ localMeta }) => localMeta?.at)).toEqual(times);
  }
});

test.each([
  ['has told the result of', ['Go', 'Look.', 'Half']],
  ['has not told the result of', ['Go', 'Look.', '{"done":true}', 'Half']],
])(
  'a summary by a service that %s the last call, and then a stop, leave it there once',
  async (_told, texts) => {
    const chat = await engineForTest(
      runningTools(async ({ toolId }) => ({ toolId, result: { done: true } })),
    );
    chat.service.answer('/api/tool-result', { status: 200, body: {} });
    chat.service.turn(async turn => {
      turn.event('session', { sessionId: turn.sessionId });
      const call = { role: 'assistant' as const, text: 'Look.', toolCalls: [toolCall('c')] };
      turn.event('history_append', { message: call });
      const request = { tool: 'list_dir', args: {}, toolCallId: 'c', toolCallArguments: '{}' };
      turn.event('tool_request', { toolId: 't', ...request, assistantText: '', assistantTextStreamed: true });
      const result = { role: 'tool' as const, text: '{"done":true}', toolCallId: 'c' };
      if (texts.length === 3) turn.event('history_append', { message: result });
      turn.event('summary', { text: 'Much was said', loading: false, reason: 'auto', model: 'auto' });
      turn.token('Half');
      await turn.pause(60_000);
    });
    chat.start({ text: 'Go' });
    await chat.event('token');
    chat.engine.cancelDesktopRun(chat.sessionId);
    await chat.event('run_stopped');
    expect(textsOf((await chat.stored()).messages.slice(1))).toEqual(texts);
  },
);

test('a reply that ends with the words of a tool call is stored, also when the service tells of the call only then', async () => {
  const chat = await engineForTest(runningTools(async ({ toolId }) => ({ toolId, result: {} })));
  chat.service.answer('/api/tool-result', { status: 200, body: {} });
  chat.service.turn(async turn => {
    turn.event('session', { sessionId: turn.sessionId });
    turn.token('OK');
    const request = { tool: 'list_dir', args: {}, toolCallId: 'c', toolCallArguments: '{}' };
    turn.event('tool_request', { toolId: 't', ...request, assistantText: 'OK', assistantTextStreamed: true });
    turn.token('All is OK');
    const call = { role: 'assistant' as const, text: 'OK', toolCalls: [toolCall('c')] };
    turn.event('history_append', { message: call });
    turn.event('history_append', { message: { role: 'tool', text: '{}', toolCallId: 'c' } });
    turn.event('complete', { full_response: '', parsed: null, usage: turn.usage(), model: 'auto' });
  });
  await chat.send('Go');
  expect(textsOf((await chat.stored()).messages)).toEqual(['Go', 'OK', '{}', 'All is OK']);
});

test('a turn that has used up its steps says so until it is continued', async () => {
  const chat = await engineForTest(runningTools(async ({ toolId }) => ({ toolId, result: {} })));
  chat.service.turn(async turn => {
    await turn.tool('read_file', {});
    turn.event('error', { message: 'Max iterations reached (50)', retryable: false, statusCode: 400 });
  });
  const failure = { message: 'Max iterations reached', retryable: true };
  expect(ofType(await chat.send('Look'), 'error')).toMatchObject([{ ...failure, rollback: false }]);
  expect((await chat.stored()).turnFailure).toEqual(failure);
  chat.service.turn(turn => turn.reply('Done'));
  await chat.send({}, true);
  expect(textsOf((await chat.stored()).messages)).toEqual(['Look', '', '{}', 'Done']);
});

test('whoever talks to an agent without its servers is told', async () => {
  const chat = await engineForTest({
    createMcpManager: () => ({
      ...createEmptyMcpManager(),
      prepareForChat: async () => {
        throw new Error('ENOSPC');
      },
    }),
  });
  chat.service.turn(turn => turn.reply('Hi'));
  const [told] = ofType(await chat.send('Hello'), 'status');
  expect(told).toMatchObject({ message: expect.stringContaining('without MCP servers'), persist: true });
});

test('servers that the agent does without are tried, so that a later message can use them', async () => {
  const silent = { silentServers: ['a', 'b'], unansweredServers: ['b'] };
  const chat = await engineForTest({ createMcpManager: () => ({ ...createEmptyMcpManager(), ...silent }) });
  const tryMcpServers = vi.spyOn(chat.host.settings, 'tryMcpServers');
  chat.service.turn(turn => turn.reply('Hi'));
  const [told] = ofType(await chat.send('Hello'), 'status');
  expect(told?.message).toMatch(/without MCP servers that don't answer: “b”$/);
  expect(tryMcpServers).toHaveBeenCalledWith(expect.any(String), ['a', 'b']);
});

test("a form that is withdrawn during a side chat's reply leaves the window", async () => {
  const approvals = new ApprovalBroker({ send() {} });
  const call = new AbortController();
  let isAnswered = false;
  const chat = await engineForTest({
    approvals,
    createMcpManager: ({ approvalForms }) => ({
      ...createEmptyMcpManager(),
      async prepareForChat() {
        const form = { product: 'Mail', tool: 'Send', question: 'Send it?', message: '', labels: ['Yes'] };
        const chosen = approvalForms.choose(form, call.signal);
        call.abort();
        isAnswered = (await chosen) === undefined;
        return null;
      },
    }),
  });
  const session = { ...(await chat.stored()), id: `${chat.sessionId}-side` };
  const side = {
    session,
    promptCacheKey: '',
    edited: false,
    emit() {},
    save: async () => session,
  };
  chat.service.turn(turn => turn.reply('Hi'));
  await chat.engine.runChat({ sessionId: session.id, requestId: 'side', text: 'Hello' }, { side });
  expect(isAnswered).toBe(true);
  expect(chat.events).toMatchObject([{ type: 'question_closed', sessionId: session.id }]);
});

test('the window knows of a run that the dashboard has begun before it could refuse another', async () => {
  const chat = await engineForTest();
  const { sessionId, engine } = chat;
  engine.startDetachedChatRun({ sessionId, requestId: 'theirs', text: 'Hi' }, false, { isRemote: true });
  expect(chat.events).toMatchObject([{ type: 'run_started', requestId: 'theirs' }]);
  expect(() => chat.start({ text: 'Mine' })).toThrow('This thread already has an active run.');
  await chat.host.state.activeRunTasks.get(sessionId);
});

test.each<[string, (turn: Turn, tell: (id: string, end?: string) => void) => void, string[]]>([
  [
    'a summary came before the service told of it',
    turn => turn.event('summary', { text: 'Sum', loading: false, reason: 'auto', model: 'auto' }),
    ['Go', 'one', '{"of":"one"}'],
  ],
  [
    'the service repeats a history without it',
    turn => turn.event('history_replace', { messages: turn.history }),
    ['Go', 'one', '{"of":"one"}'],
  ],
  [
    'the service tells of a step of its own before it',
    (_, tell) => {
      tell('own', '{"of":"own"}');
      tell('one');
    },
    ['Go', 'own', '{"of":"own"}', 'one', '{"of":"one"}'],
  ],
])('a step that was done is known after a stop, also when %s', async (_, goOn, texts) => {
  const chat = await engineForTest(runningTools(async ({ toolId }) => ({ toolId, result: { of: toolId } })));
  chat.service.answer('/api/tool-result', { status: 200, body: {} });
  chat.service.turn(async turn => {
    turn.event('session', { sessionId: turn.sessionId });
    const request = { tool: 'list_dir', args: {}, toolCallId: 'one', assistantText: 'one' };
    turn.event('tool_request', { toolId: 'one', ...request });
    goOn(turn, (id, end) => {
      turn.event('history_append', { message: { role: 'assistant', text: id, toolCalls: [toolCall(id)] } });
      if (end) turn.event('history_append', { message: { role: 'tool', text: end, toolCallId: id } });
    });
    turn.event('status', { message: 'On' });
    await turn.pause(60_000);
  });
  chat.start({ text: 'Go' });
  await chat.event('status', ({ message }) => message === 'On');
  chat.engine.cancelDesktopRun(chat.sessionId);
  await chat.event('run_stopped');
  const stored = (await chat.stored()).messages.filter(({ role }) => role !== 'system');
  expect(textsOf(stored)).toEqual(texts);
});

test('nobody says that a step of the service’s own was not done because the reply was stopped', async () => {
  const chat = await engineForTest();
  chat.service.turn(async turn => {
    const message = { role: 'assistant' as const, text: 'I deploy it.', toolCalls: [toolCall('own')] };
    turn.event('history_append', { message });
    turn.event('status', { message: 'Deploying' });
    await turn.pause(60_000);
  });
  chat.start({ text: 'Deploy it' });
  await chat.event('status');
  chat.engine.cancelDesktopRun(chat.sessionId);
  await chat.event('run_stopped');
  expect(textsOf((await chat.stored()).messages)).toEqual(['Deploy it', 'I deploy it.']);
});
