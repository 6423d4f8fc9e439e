/*
 * Runs side chats against a service whose replies are scripted, with real files below a temporary
 * conversation. A test sets up the next turn of the service, sends a question, and then compares
 * four places: the updates pushed to the page, the view that loading gives, the messages the
 * service received, and the file on the disk. Turns that must be caught in the middle pause or
 * wait for a push, and are then stopped, deleted or failed. Many tests send one more question at
 * the end, because what the service gets then shows what was really kept.
 */
import { existsSync } from 'node:fs';
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { chatHostWithService } from '../../../../testing/chatHost.ts';
import { createEmptyMcpManager, noAgentTools } from '../../../../testing/chatNeighbours.ts';
import { playTurn } from '../../../../testing/service/toldReply.ts';
import type { ChatEvent } from '../../../protocol/conversation/chatEvent.ts';
import type { CanonicalMessage } from '../../../protocol/conversation/messages.ts';
import type { SideChatUpdate, SideTurnView } from '../../../protocol/conversation/sideChats.ts';
import { INTERRUPTED_CALL_ERROR, UNDECIDED_CALL_ERROR } from '../../../protocol/conversation/toolCalls.ts';
import { buildTerminalToolResult } from '../../storage/conversations/toolOutputs.ts';
import { executeToolRequest } from '../../tools/calls/toolExecutor.ts';
import { ApprovalBroker } from '../runs/approvalBroker.ts';
import { ChatEngine } from '../runs/chatEngine.ts';
import type { ChatHost } from '../chatHost.ts';
import { whileNoRunIsActive } from '../conversations/managedWorktrees.ts';
import { SideChats, type AskedSideQuestion } from './sideChats.ts';
import { saveSideHistory } from './sideHistory.ts';

// Keeps the real functions of the module but lets a test replace a single call, which the test of
// the edited question uses to make one save fail.
vi.mock('./sideHistory.ts', { spy: true });

// The real one settles the address of the service when it is loaded, before a test has a service.
vi.mock(import('../../storage/settings/config.ts'), async importOriginal => {
  // The rest of the settings stay as they are loaded; the address comes last in the object and is
  // read at each call, so it is that of the current test's service.
  const config = await importOriginal();
  const loadConfig = async () => ({
    ...(await config.loadConfig()),
    backendUrl: process.env.ORVANTEEL_BACKEND_URL!,
  });
  return { ...config, loadConfig };
});

const other = 'side-chat-01234567-89ab-cdef-0123-456789abcdef';

/** A conversation that has said "Hello" and "Hi there", and its side chats. */
async function sideChatsForTest(changes: Partial<ChatHost> = {}) {
  const updates: SideChatUpdate[] = [];
  const listeners = new Set<() => void>();
  const { service, workspaceRoot, host } = await chatHostWithService({
    push(channel, payload) {
      // Copied at the moment of the push, so a later change to the same object can't alter what a
      // test finds here.
      if (channel === 'desktop:side-update') updates.push(structuredClone(payload) as SideChatUpdate);
      // A push on any channel wakes those who wait. The listeners stay in the set, which does no
      // harm: resolving a promise again has no effect.
      for (const listener of listeners) listener();
    },
    ...changes,
  });
  const engine = new ChatEngine(host);
  const sideChats = new SideChats(host, engine);

  const created = await host.sessions.createSession({ workspaceRoot, title: 'Parent' });
  const { id } = created;
  await host.sessions.saveSession({
    ...created,
    messages: [
      { role: 'user', text: 'Hello' },
      { role: 'assistant', text: 'Hi there' },
    ],
  });
  const { path: file } = await host.sessions.sideChatFile(id);
  return {
    service,
    host,
    engine,
    sideChats,
    id,
    file,
    folder: dirname(file),
    updates,
    // What a test passes in comes last, so it can replace any of the defaults, even the ids.
    send: (text: string, more: Partial<AskedSideQuestion> = {}) =>
      sideChats.send({ parentId: id, sideChatId: 'side-chat', text, model: 'auto', mode: 'agent', ...more }),
    load: () => sideChats.load(id, 'side-chat'),
    /** The messages of the latest chat stream. */
    sentMessages: () =>
      (service.requests.findLast(({ path }) => path === '/api/chat/stream')!.body as any)
        .messages as CanonicalMessage[],
    /** Waits for a push after which this holds. */
    async until(holds: () => unknown) {
      // The condition is checked before the first wait, so one that holds already returns at once.
      // One that comes true without a push is seen at the next push.
      while (!(await holds())) {
        await new Promise<void>(resolve => listeners.add(resolve));
      }
    },
  };
}

type SideChatsForTest = Awaited<ReturnType<typeof sideChatsForTest>>;

const textsOf = (messages: { text?: string }[]) => messages.map(({ text }) => text);
const isToolRequest = ({ type }: ChatEvent) => type === 'tool_request';
const hasReplied = (updates: SideChatUpdate[]) => () => updates.some(({ live }) => live?.text);
const instructions = expect.stringContaining('<side_chat_instructions>');

/** What a page makes of the updates, as long as none is missing. */
function replyOf(updates: SideChatUpdate[]) {
  // Each live part says from which position its text replaces the reply. After "Just ", a part
  // with from 5 and the text "a thought" gives "Just a thought"; a part with from 0 replaces
  // everything.
  return updates.reduce((reply, { live }) => (live ? reply.slice(0, live.from) + live.text : reply), '');
}

test('a side chat begins with its conversation, streams its reply, and goes on by itself', async () => {
  const browsers: boolean[] = [];
  const chat = await sideChatsForTest({
    createMcpManager: ({ hasBrowser }) => {
      browsers.push(hasBrowser);
      return createEmptyMcpManager();
    },
  });
  // Holds the reply of the conversation open, so the side chat has to run beside a busy parent.
  let finishParent = () => {};
  const parentMayFinish = new Promise<void>(resolve => (finishParent = resolve));
  chat.service.turn(async turn => {
    turn.token('Working');
    await parentMayFinish;
    turn.reply();
  });
  chat.engine.startDetachedChatRun({ sessionId: chat.id, requestId: 'r', text: 'Build it' }, false);
  // The parent's request has to arrive before the next turn is scripted, so that it is the parent
  // that gets the turn above.
  await chat.service.request('/api/chat/stream');

  chat.service.turn(async turn => {
    turn.token('Just ');
    // Waiting here makes sure that the first words reach the page by themselves, and that the next
    // ones are added to them.
    await chat.until(() => replyOf(chat.updates) === 'Just ');
    turn.token('a thought');
    await chat.until(() => replyOf(chat.updates) === 'Just a thought');
    turn.reply();
  });
  const sent = chat.send('  Why? ');
  // The first question is still being answered, and a side chat takes one at a time.
  await expect(chat.send('Me too')).rejects.toThrow('Side chat is already responding.');
  await chat.until(hasReplied(chat.updates));
  expect(await chat.load()).toMatchObject({
    running: true,
    messages: [{ text: 'Why?' }, { text: expect.stringContaining('Just') }],
  });
  await sent;
  // The question is sent without the spaces around it. "Build it" is missing although the parent
  // is already working on it: the side chat starts from the finished part of the conversation.
  expect(textsOf(chat.sentMessages())).toEqual(['Hello', 'Hi there', instructions, 'Why?']);
  // The last update has no live part, which tells the page that nothing is streaming any more.
  expect(chat.updates.at(-1)).toEqual({ id: chat.id, child: 'side-chat' });

  // The browser's tabs are the conversation's.
  expect(browsers).toEqual([true, false]);

  finishParent();
  await chat.host.state.activeRunTasks.get(chat.id);
  await chat.send('Really?');
  const view = await chat.load();
  // The first three are the two messages of the parent and the instructions. They are followed by
  // the side chat's own history, although the parent has moved on.
  expect(textsOf(chat.sentMessages()).slice(3)).toEqual(['Why?', 'Just a thought', 'Really?']);
  expect(view).toMatchObject({
    running: false,
    messages: [{}, { completedAt: expect.stringMatching(/^2/) }, {}, {}],
  });
  expect(textsOf(view.transcript)).toEqual(textsOf(view.messages));
  // The parent has its own turn and nothing of what was said in the side chat.
  const parent = await chat.host.sessions.loadSession(chat.id);
  expect(textsOf(parent!.messages)).toEqual(['Hello', 'Hi there', 'Build it', 'Working']);
});

test('the first reply gives a title; a damaged side chat hides neither another nor itself', async () => {
  const chat = await sideChatsForTest();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // The label, the quotes and the full stop are expected to be gone from the title in the list.
  chat.service.answer('/api/chat/title', { body: { title: 'Title: "Some thoughts."' } });
  // A second side chat whose file breaks off. The list has to show it under a substitute title,
  // and loading it has to fail with a clear message.
  await writeFile(join(chat.folder, `${other}.json`), '{"messages": [');
  await chat.send('Why?');
  // The title has a file of its own beside the side chat's, and it may not be there yet when the
  // reply is finished.
  await chat.until(async () => (await readdir(chat.folder)).includes('side-chat.json.title'));
  const entries = await chat.sideChats.list(chat.id);
  expect(entries).toMatchObject([
    { id: 'side-chat', title: 'Some thoughts' },
    { id: other, title: 'Damaged side chat' },
  ]);
  await expect(chat.sideChats.load(chat.id, other)).rejects.toThrow('is damaged');
});

test.each([
  ['stopped', ({ sideChats, id }: SideChatsForTest) => sideChats.stop(id, 'side-chat')],
  ['ended by signing out', ({ sideChats }: SideChatsForTest) => sideChats.stopAll()],
])(
  'a reply that is %s keeps what was said, once, and the side chat goes on from there',
  async (_case, end) => {
    const chat = await sideChatsForTest();
    chat.service.turn(async turn => {
      turn.token('Let me look.');
      // The tool call ends the first piece of text as a step of its own, so the stop meets one
      // finished step and one half-said reply.
      await turn.tool('read_file', {});
      turn.token('It seems');
      // Keeps the stream open far longer than the test takes, so the reply ends by the stop and
      // not by itself.
      await turn.pause(60_000);
    });
    const sent = chat.send('Why?');
    await chat.until(() => replyOf(chat.updates).endsWith('seems'));
    await end(chat);
    await sent;
    const view = await chat.load();
    expect(view).toMatchObject({ error: undefined, messages: [{}, { stopped: true }] });
    expect(textsOf(view.transcript)).toEqual([
      'Why?',
      'Let me look.',
      expect.stringContaining('error'),
      'It seems',
    ]);
    // The half-said words have to be in the history once: twice would show here as a second "It
    // seems" before "Go on".
    await chat.send('Go on');
    expect(textsOf(chat.sentMessages()).slice(-2)).toEqual(['It seems', 'Go on']);
  },
);

/**
 * The words before and after the service told a part of its reply. The third keeps its leading
 * space, because it goes on in the same stream.
 */
const SAID = ['Why?', 'It seems.', ' But'];
/** Behind a step that has said the same as its first words. */
const SAID_BEHIND = ['It', '{"status":200}', 'It seems. But'];
// The events are separated by " | ", and what follows the first space after "say" is streamed as
// it stands: "say  But" with two spaces gives " But". In the second row " B" and "ut" arrive
// around the message that tells the words before them, and still have to come out as one " But".
test.each([
  ['its words are summed up', 'say It seems. | sum up It seems. | say  But', SAID],
  ['they are told when the next have begun', 'say It seems. | say  B | add It seems. | say ut', SAID],
  ['they are told in other words', 'say It  seems. | add It seems. | say  But', SAID],
  ['a new history tells them in other words', 'say It  seems. | replace It seems. | say  But', SAID],
  ['a step told late was never streamed', 'keep | use It | say It seems. | tell | say  But', SAID_BEHIND],
  ['a step told late may have been', 'keep | say It | run | say It seems. | tell | say  But', SAID_BEHIND],
  [
    'only one of two steps told late was streamed',
    'keep | say It | use | use It | say It seems. | tell | say  But',
    SAID_BEHIND,
  ],
])('a stopped reply is kept whole and once, also when %s', async (_told, events, texts) => {
  const chat = await sideChatsForTest();
  chat.service.turn(async turn => {
    await playTurn(turn, events);
    await turn.pause(60_000);
  });
  const sent = chat.send('Why?');
  // The last words have to be streamed before the stop, or the test would compare a shorter reply.
  await chat.until(() => replyOf(chat.updates).endsWith('But'));
  await chat.sideChats.stop(chat.id, 'side-chat');
  await sent;
  await chat.send('Go on');
  // Three texts are expected before the new question, hence the last four.
  expect(textsOf(chat.sentMessages()).slice(-4)).toEqual([...texts, 'Go on']);
});

test('a stop keeps the words before a tool call that the service does not name', async () => {
  const chat = await sideChatsForTest({
    tools: { ...noAgentTools, executeToolRequest: () => new Promise(() => {}) },
  });
  chat.service.turn(async turn => {
    turn.token('Let me look.');
    // The call has an empty id and its tool never answers, so there is no result that could belong
    // to it when the stop comes.
    turn.event('tool_request', { toolId: 'one', toolCallId: '', tool: 'read_file', args: {} });
    await turn.pause(60_000);
  });
  const sent = chat.send('Why?');
  await chat.until(() => chat.updates.some(({ live }) => live?.events.some(isToolRequest)));
  await chat.sideChats.stop(chat.id, 'side-chat');
  await sent;
  await chat.send('Go on');
  // Neither the call nor a result for it goes to the service; the words said before it do.
  expect(textsOf(chat.sentMessages()).slice(-3)).toEqual(['Why?', 'Let me look.', 'Go on']);
});

test('words before a tool call that ends the turn are not said again behind it', async () => {
  const chat = await sideChatsForTest();
  chat.service.turn(turn => playTurn(turn, 'add Fine. | call | end Fine.'));
  await chat.send('Look');
  const { transcript } = await chat.load();
  // The empty text is the message that carries the tool call. Were the final "Fine." taken for a
  // new reply, it would stand once more after read_file.
  expect(transcript.map(({ toolName, text }) => toolName ?? text)).toEqual([
    'Look',
    'Fine.',
    '',
    'read_file',
  ]);
});

test('a stop before the run has begun keeps the question', async () => {
  const chat = await sideChatsForTest();
  const sent = chat.send('Why?');
  // Called without waiting for anything, so the run is caught before its request goes out; the
  // last check makes sure that none did.
  await chat.sideChats.interruptAll();
  await sent;
  // The messages show an empty stopped reply behind the question, while the transcript holds the
  // question alone.
  expect(await chat.load()).toMatchObject({
    messages: [{ text: 'Why?' }, { text: '', stopped: true }],
    transcript: [{ text: 'Why?' }],
  });
  expect(chat.service.requests.some(({ path }) => path === '/api/chat/stream')).toBe(false);
});

test('a question that failed can be answered again, without being asked twice', async () => {
  const chat = await sideChatsForTest();
  const failure = { message: 'Busy', retryable: true, statusCode: 503 };
  chat.service.turn(turn => {
    turn.token('Half');
    turn.event('error', failure);
  });
  await expect(chat.send('Why?')).rejects.toThrow('Busy');
  expect(await chat.load()).toMatchObject({ error: 'Busy', retryQuestion: 'Why?' });
  // A retry has to repeat the question that failed; another text is refused and leaves the failed
  // turn as it is.
  await expect(chat.send('Who?', { retry: true })).rejects.toThrow('No matching turn to retry.');
  chat.service.turn(turn => turn.reply('Because.'));
  await chat.send('Why?', { retry: true });
  const view = await chat.load();
  expect(view).toMatchObject({ error: undefined, retryQuestion: undefined });
  // The retry takes the place of the failed turn: "Half" is gone and the question stands once, for
  // the user as well as for the service.
  expect(textsOf(view.messages)).toEqual(['Why?', 'Because.']);
  expect(textsOf(view.transcript)).toEqual(['Why?', 'Because.']);
  expect(textsOf(chat.sentMessages())).toEqual(['Hello', 'Hi there', instructions, 'Why?']);
});

test('whoever asks on after a reply that failed is answered by an agent that knows what it had said', async () => {
  const chat = await sideChatsForTest();
  chat.service.turn(turn => {
    turn.token('Half');
    turn.event('error', { message: 'Busy', retryable: true, statusCode: 503 });
  });
  await expect(chat.send('Why?')).rejects.toThrow('Busy');
  // Without a retry the broken reply becomes part of the history. Two questions are asked, since
  // "Half" has to be there still when another reply has followed it.
  for (const question of ['And?', 'So?']) await chat.send(question);
  expect(textsOf(chat.sentMessages()).slice(3)).toEqual(['Why?', 'Half', 'And?', expect.anything(), 'So?']);
});

test('pictures lie beside the side chat, as long as it has them', async () => {
  const chat = await sideChatsForTest();
  const { sessions } = chat.host;
  const images = [{ data: 'data:image/png;base64,iVBORw0KGgo=', mimeType: 'image/png' }];
  // A conversation with the same picture; within this test the name hides the side chat id
  // declared above. The pictures lie in one folder for both, so clearing this conversation must
  // not remove a file that the side chat still needs.
  const other = await sessions.createSession({
    workspaceRoot: (await sessions.loadSession(chat.id))!.workspaceRoot,
  });
  await sessions.saveSession({ ...other, messages: [{ role: 'user', text: 'See', images }] });
  await chat.send('What is it?', { attachments: { images } });
  // The file of the side chat must not contain the data of the picture itself.
  expect(await readFile(chat.file, 'utf8')).not.toContain('iVBORw0KGgo');

  const blobs = join(chat.folder, '..', '..', 'blobs', 'desktop', 'sha256');
  // The recursive listing also names the folders at the top; a name with a slash lies inside one
  // of them.
  const pictures = async () => (await readdir(blobs, { recursive: true })).filter(name => name.includes('/'));
  await sessions.clearSession(other.id);
  await sessions.writeAll();
  await chat.send('And now?');
  expect(chat.sentMessages().find(({ text }) => text === 'What is it?')).toMatchObject({ images });
  expect((await chat.load()).transcript[0]).toMatchObject({ images });
  // The conversation that shared the picture has been cleared, and one file remains for the side
  // chat.
  expect(await pictures()).toHaveLength(1);
  await chat.sideChats.delete(chat.id, 'side-chat');
  // The file may go a little after the deletion has resolved, so this is tried until it holds.
  await vi.waitFor(async () => expect(await pictures()).toEqual([]));
});

test('a question that could not be sent leaves the one before it to be answered again', async () => {
  const chat = await sideChatsForTest();
  chat.service.turn(turn =>
    turn.event('error', { message: 'Unauthorized', retryable: false, statusCode: 401 }),
  );
  // The service's bare "Unauthorized" is replaced by words that tell the user what to do.
  await expect(chat.send('Why?')).rejects.toThrow('Session expired. Sign in again to continue.');
  const getAccessToken = vi.spyOn(chat.host.signIn, 'getAccessToken').mockResolvedValue(undefined);
  // Without a token both fail before anything is sent, once as a retry and once as a new question.
  // The error shown is the new one, but the question to be answered again stays "Why?"; "Who?"
  // must not take its place.
  for (const [question, retry] of [['Why?', true], ['Who?']] as const) {
    await expect(chat.send(question, { retry })).rejects.toThrow('Not authenticated');
    expect(await chat.load()).toMatchObject({
      error: 'Not authenticated. Sign in first.',
      retryQuestion: 'Why?',
    });
  }
  getAccessToken.mockRestore();
  await chat.send('Why?', { retry: true });
  expect(await chat.load()).toMatchObject({ error: undefined, retryQuestion: undefined });
});

test('no side chat begins while a branch is switched, and none is switched once one has begun', async () => {
  const chat = await sideChatsForTest();
  const { state } = chat.host;
  let endSwitch = () => {};
  // The operation stays open until endSwitch is called, so the question below is asked in the
  // middle of it.
  const switching = whileNoRunIsActive(
    state,
    'switching branches',
    () => new Promise<void>(resolve => (endSwitch = resolve)),
  );
  await expect(chat.send('Why?')).rejects.toThrow('Wait for the workspace operation to finish.');
  endSwitch();
  await switching;

  const change = vi.fn(async () => {});
  // Not awaited: the side chat has to count as active from the moment of the call, or the switch
  // on the next line would get through.
  const sent = chat.send('Why?');
  await expect(whileNoRunIsActive(state, 'switching branches', change)).rejects.toThrow(
    'Wait for active operations to finish before switching branches.',
  );
  await sent;
  await whileNoRunIsActive(state, 'switching branches', change);
  // Once in total, so the refused attempt has not called it.
  expect(change).toHaveBeenCalledOnce();
});

/** A side chat whose agent has asked for consent to run a command. */
async function sideChatThatAsks() {
  const approvals = new ApprovalBroker({ send() {} });
  let finish = () => {};
  const isFinished = new Promise<void>(resolve => (finish = resolve));
  const chat = await sideChatsForTest({
    approvals,
    tools: {
      ...noAgentTools,
      async executeToolRequest(request, workspaceRoot, options) {
        // Puts a halt between the consent and the command: after a yes, the tool waits for finish,
        // so a test can look at the file while the command is allowed but has not run. A no goes
        // through at once.
        const onConfirm: typeof options.onConfirm = async (...asked) => {
          const isApproved = await options.onConfirm(...asked);
          if (isApproved) await isFinished;
          return isApproved;
        };
        return executeToolRequest(request, workspaceRoot, { ...options, onConfirm });
      },
    },
  });
  chat.service.turn(async turn => {
    await turn.tool('run_terminal_cmd', { command: 'touch made' });
    turn.reply('Made');
  });
  const sent = chat.send('Make it');
  // Approvals of a side chat are listed under the conversation's id with "-side" added, not under
  // the conversation itself.
  const runId = `${chat.id}-side`;
  await expect.poll(() => approvals.open(runId).length).toBe(1);
  return { ...chat, approvals, runId, sent, finish };
}

const resultOf = (messages: CanonicalMessage[]) => messages.findLast(({ role }) => role === 'tool')?.text;

test('after a kill in the middle of a command, the model and the user hear whether it had been allowed', async () => {
  const chat = await sideChatThatAsks();
  const stored = () => readFile(chat.file, 'utf8');
  // The file is read at two moments, while the consent is open and after it was given. Both copies
  // are written back further down, as a kill at that moment would have left them.
  await expect.poll(stored).toContain('undecidedCallIds');
  const undecided = await stored();
  chat.approvals.answerApproval(chat.approvals.open(chat.runId)[0].approvalId, true);
  // Once the user has allowed the command, the mark has to leave the file before the command is
  // through; otherwise a kill now would look like one before the decision.
  await expect.poll(stored).not.toContain('undecidedCallIds');
  const allowed = await stored();
  chat.finish();
  await chat.sent;
  for (const [left, error] of [
    [undecided, UNDECIDED_CALL_ERROR],
    [allowed, INTERRUPTED_CALL_ERROR],
  ]) {
    // With the consent open, the call has to be reported as undecided; with the consent given, as
    // interrupted, since the command may have done something by then.
    await writeFile(chat.file, left);
    const { transcript, messages } = await chat.load();
    expect(resultOf(transcript)).toBe(JSON.stringify({ error }));
    expect(messages).toEqual([{ role: 'user', text: 'Make it' }, expect.objectContaining({ stopped: true })]);
    await chat.send('Go on');
    // The service has to get the same result as the user sees in the transcript.
    expect(resultOf(chat.sentMessages())).toBe(JSON.stringify({ error }));
  }
});

test('a long turn keeps no contents of files for a page that opens later', async () => {
  // Large enough to stand out: a single copy among the stored events would break the limit of 5000
  // characters below.
  const content = 'x'.repeat(100_000);
  const chat = await sideChatsForTest({
    tools: { ...noAgentTools, executeToolRequest: async ({ toolId }) => ({ toolId, result: { content } }) },
  });
  const told = () => JSON.stringify(chat.updates);
  chat.service.turn(async turn => {
    await turn.tool('read_file', {});
    // The second progress replaces nothing in the updates, where both are found; what is kept for
    // a later page must hold neither in full.
    for (const text of ['One', 'Two']) {
      const lines = [{ sign: '+' as const, text: text + content }];
      turn.event('file_edit_progress', { tool: 'write_file', lines });
      await chat.until(() => told().includes(text));
    }
    turn.token('Read');
    await turn.pause(60_000);
  });
  const sent = chat.send('Look');
  await chat.until(() => replyOf(chat.updates) === 'Read');
  // A page that is open gets the whole content, so the shortening concerns just what load returns.
  expect(told()).toContain(`"content":"${content}"`);
  const { events } = await chat.load();
  // The event itself is still there, so a page that opens later knows of the call.
  expect(events).toContainEqual(expect.objectContaining({ type: 'tool_result', tool: 'read_file' }));
  expect(JSON.stringify(events).length).toBeLessThan(5000);
  await chat.sideChats.stop(chat.id, 'side-chat');
  await sent;
});

test('a turn that ends without a word is not taken for one that was cut off', async () => {
  const chat = await sideChatsForTest();
  chat.service.turn(async turn => {
    await turn.tool('read_file', {});
    turn.reply();
  });
  await chat.send('Look');
  // The list ends with the question: an entry with stopped would tell the user that something had
  // been cut off.
  expect((await chat.load()).messages).toEqual([{ role: 'user', text: 'Look' }]);
});

// Quitting leaves the question of consent undecided, whereas a stop by the user counts as a no.
// The service is told the same in the next turn.
test.each([
  ['the application quits', UNDECIDED_CALL_ERROR, (sideChats: SideChats) => sideChats.interruptAll()],
  [
    'the user stops the reply',
    'User rejected terminal command',
    (sideChats: SideChats, id: string) => sideChats.stop(id, 'side-chat'),
  ],
])('what is stored of a command that waits for consent when %s', async (_case, error, end) => {
  const chat = await sideChatThatAsks();
  await end(chat.sideChats, chat.id);
  await chat.sent;
  const { transcript, messages } = await chat.load();
  expect(resultOf(transcript)).toBe(JSON.stringify({ error }));
  expect(messages.at(-1)).toMatchObject({ stopped: true });
  await chat.send('Go on');
  expect(resultOf(chat.sentMessages())).toBe(JSON.stringify({ error }));
});

test('an edited question replaces what came after it, unless it fails', async () => {
  const chat = await sideChatsForTest();
  await chat.send('One');
  await chat.send('Two');
  const before = await readFile(chat.file, 'utf8');
  chat.service.turn(turn =>
    turn.event('error', { message: 'Out of order', retryable: true, statusCode: 500 }),
  );
  // The edit names the place of the question and its former text. Index 0 is "One", so "Two" and
  // both replies come after it and have to go.
  const edit = { index: 0, original: 'One' };
  await expect(chat.send('Uno', { edit })).rejects.toThrow('Out of order');
  // The file is compared as a whole: a failed edit leaves the old history unchanged to the byte.
  expect(await readFile(chat.file, 'utf8')).toBe(before);
  // The edited question was never stored, so there is no failed turn that could be answered again.
  expect((await chat.load()).retryQuestion).toBeUndefined();

  // Fails a single save; the next edit finds the real function again.
  vi.mocked(saveSideHistory).mockRejectedValueOnce(new Error('The disk is full.'));
  await expect(chat.send('Uno', { edit })).rejects.toThrow('The disk is full.');
  expect(await readFile(chat.file, 'utf8')).toBe(before);

  chat.service.turn(turn => turn.reply('Si'));
  await chat.send('Uno', { edit });
  const view = await chat.load();
  expect(textsOf(view.messages)).toEqual(['Uno', 'Si']);
  expect(textsOf(view.transcript)).toEqual(['Uno', 'Si']);
  expect(textsOf(chat.sentMessages())).toEqual(['Hello', 'Hi there', instructions, 'Uno']);
});

// Two more steps follow the summary. With 2 there are four steps and the summary comes before
// "Step 2"; with 8 there are ten and it comes before "Step 8".
test.each([
  ['the question', 2],
  ['only later steps', 8],
])('a summary that keeps %s takes nothing from what the user sees', async (_kept, steps) => {
  const chat = await sideChatsForTest();
  const said = Array.from({ length: steps + 2 }, (_, index) => `Step ${index}`);
  chat.service.turn(async turn => {
    for (const [index, text] of said.entries()) {
      if (index === steps) {
        turn.event('summary', { text: 'Much was said', loading: false, reason: 'full', model: 'auto' });
      }
      turn.token(text);
      await turn.tool('read_file', {});
    }
    turn.token('Done');
    turn.event('complete', { full_response: 'Done', parsed: null, usage: turn.usage(), model: 'auto' });
    // Some services add their reply to the history only now.
    turn.event('history_append', { message: { role: 'assistant', text: 'Done', reasoningItems: [{}] } });
  });
  await chat.send('Look');
  const { transcript, meter } = await chat.load();
  // With four steps this makes ten entries: the question, a text and a tool result for each step,
  // and one "Done", although the service tells its reply three times.
  const expected = ['Look', ...said.flatMap(text => [text, 'read_file']), 'Done'];
  expect(transcript.map(({ toolName, text }) => toolName ?? text)).toEqual(expected);
  expect(meter?.requestedModel).toBe('auto');
});

test('a reply stands once in a side chat, behind all its steps, however the service tells it', async () => {
  const chat = await sideChatsForTest();
  // One side chat goes through all of these orders in turn, so a reply counted twice in one of
  // them would also show in those after it.
  const told = [
    'say Fine. | end Fine.',
    'say Fine. | replace Fine. | end Fine.',
    'say Fine. | add Fine. | sum up | end Fine.',
    'say Look. | call | say Fine. | add Fine. | sum up | end Fine.',
    'say Look. | call | say Fine. | add Fine. | sum up | end',
    'say Look. | call | say Fine. | sum up Fine. | end Fine.',
    'say Look. | call | say Fine. | end Fine. | sum up | add Fine.',
    // The same words as in a step before it.
    'say Fine. | call | say Fine. | sum up Fine. | end Fine.',
    'say Fine. | call | call | sum up Fine. | say Fine. | end Fine.',
    'say Look. | call | say Fine. | add Fine. | end Fine. | sum up | add Fine.',
    'say Look. | call | say Fine. | close Fine. | end Fine.',
    'say Look. | call | say Fine. | end Fine. | close Fine.',
    'say Look. | say  Fine. | add Look. | end Fine.',
  ];
  const isSaid = ({ role }: CanonicalMessage) => role !== 'system';
  const all: string[] = [];
  for (const events of told) {
    chat.service.turn(turn => playTurn(turn, events));
    await chat.send('Look');
    // What stands up to the last call are steps before the reply. Without a call lastIndexOf gives
    // -1, the end is 0, and there are none.
    const steps = events.split(' | ').slice(0, events.split(' | ').lastIndexOf('call') + 1);
    // Here the words become a step without a call, because the service adds them to the history by
    // themselves.
    if (events.includes('add Look.')) steps.push('say Look.');
    const said = steps.flatMap((step, index) => {
      if (step !== 'call') return step.slice('say '.length);
      // A call right behind another has no words of its own, so its message is an empty text. "say
      // Fine. | call | call" gives "Fine.", "read_file", "", "read_file".
      return steps[index - 1] === 'call' ? ['', 'read_file'] : 'read_file';
    });
    all.push('Look', ...said, 'Fine.');
    const { messages, transcript } = await chat.load();
    expect(
      transcript.filter(isSaid).map(({ toolName, text }) => toolName ?? text),
      events,
    ).toEqual(all);
    expect(textsOf(messages.slice(-2)), events).toEqual(['Look', 'Fine.']);
    await chat.send('And?');
    const [reply, question] = chat.sentMessages().filter(isSaid).slice(-2);
    // The next request must end with the reply and the new question, with no second "Fine."
    // between them.
    expect([reply.text, question.text], events).toEqual(['Fine.', 'And?']);
    // The answer to "And?" isn't scripted here, so its text is read back to keep the expected list
    // complete.
    all.push('And?', (await chat.load()).messages.at(-1)!.text);
  }
});

test('deleting stops the reply first and leaves no file', async () => {
  const chat = await sideChatsForTest();
  const files = await readdir(chat.folder);
  const save = async (sessionId: string) => {
    // Output this long is put into a file, and the path of that file is what the test needs.
    const terminal = { command: 'make', exitCode: 0, stdout: 'x'.repeat(20_000), stderr: '' };
    const result = await buildTerminalToolResult({
      ...terminal,
      workspaceRoot: '/',
      sessionId,
      toolId: 'call',
    });
    return result.full_output_path as string;
  };
  // One output belongs to the side chat that is deleted and one to another of the same
  // conversation, which must keep its file.
  const [own, ofAnother] = [await save(`${chat.id}-side`), await save(`${chat.id}-${other}`)];
  const talking = async (turn: { token(text: string): void; pause(time: number): Promise<void> }) => {
    turn.token('Well');
    await turn.pause(60_000);
  };
  chat.service.turn(talking);
  const sent = chat.send('Why?');
  await chat.until(hasReplied(chat.updates));
  // Two deletions at once: the first does the work and the second finds nothing left to delete.
  const deletions = [1, 2].map(() => chat.sideChats.delete(chat.id, 'side-chat'));
  expect(await Promise.all(deletions)).toEqual([true, false]);
  await sent;
  expect(await readdir(chat.folder)).toEqual(files);
  expect([own, ofAnother].filter(path => existsSync(path))).toEqual([ofAnother]);
  expect(chat.updates.at(-1)).toEqual({ id: chat.id, child: 'side-chat', deleted: true });
  // Loading what has been deleted gives an empty view and no error.
  expect(await chat.load()).toEqual({ messages: [], transcript: [], running: false } satisfies SideTurnView);

  chat.service.turn(talking);
  const another = chat.send('Why?', { sideChatId: other, mode: 'ask' });
  // The second stream request is that of the other side chat; ending before it arrives would not
  // test a running reply.
  await chat.service.request('/api/chat/stream', 2);
  await chat.sideChats.endSideChatsOf(chat.id);
  // Checked before the question itself is awaited, so ending has to wait until the reply has
  // really stopped.
  expect(chat.sideChats.isRunning).toBe(false);
  await another;
});

test('what the page may not send is refused before anything runs', async () => {
  const { send, service, host, id } = await sideChatsForTest();
  const longQuestion = 'Enter a question under 64,000 characters.';
  await expect(send('Why?', { parentId: '../x' })).rejects.toThrow('Invalid side chat.');
  await expect(send('Why?', { sideChatId: other.toUpperCase() })).rejects.toThrow('Invalid side chat.');
  await expect(send('Why?', { mode: 'yolo' })).rejects.toThrow('Invalid side chat mode.');
  await expect(send('Why?', { model: 'a b' })).rejects.toThrow('Invalid side chat model.');
  // One character more than the limit allows.
  await expect(send('a'.repeat(64_001))).rejects.toThrow(longQuestion);
  await expect(send('Why?', { parentId: 'gone' })).rejects.toThrow('Session not found: gone');
  // While its conversation is being deleted, a side chat must not begin, since it would write into
  // a folder that is about to go.
  host.state.deletingSessions.add(id);
  await expect(send('Why?')).rejects.toThrow('Side chat is being deleted.');
  // Nothing at all has reached the service, not even a request for a title.
  expect(service.requests).toEqual([]);
});
