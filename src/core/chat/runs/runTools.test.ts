/*
 * Tests how a run answers tool requests: the limit on waiting, consent, questions, the browser
 * sign-in and the withdrawal of a form. Most tests go through `runTool`, which puts a `RunTools`
 * on a fake host, sends it the shared `request` and lets the test's callback take the place of the
 * executor, so the callback receives the real options and their hooks. Prompts that reach the user
 * land in `asked`, and sign-in phases are picked from the published events. Settings are written
 * with the real storage functions, after `scratchHome`. The timeout and form tests call their
 * functions directly.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { scratchHome } from '../../../../testing/scratchHome.ts';
import { createEmptyMcpManager, noAgentTools } from '../../../../testing/chatNeighbours.ts';
import type { ApprovalRequest, Question, QuestionAnswers } from '../../../protocol/conversation/prompts.ts';
import type { ToolRequest } from '../../../protocol/conversation/toolCalls.ts';
import { ChatRunState, type ChatHost } from '../chatHost.ts';
import type { RunMcpManager } from '../../mcp/mcpManager.ts';
import type { ToolExecutionOptions } from '../../tools/calls/toolCall.ts';
import { updateConfig } from '../../storage/settings/config.ts';
import { saveGlobalSettings } from '../../storage/settings/settingsFiles.ts';
import type { RunHistory } from './runHistory.ts';
import { chooseInApprovalForm, RunTools, withToolExecutionTimeout } from './runTools.ts';
import { plugins } from '../../plugins/plugins.ts';

/**
 * `CallMcpTool` has no time limit, so callbacks in `runTool` may take as long as they need. The
 * timeout test replaces `tool` to get one.
 */
const request: ToolRequest = {
  toolId: 'tool',
  toolCallId: 'call',
  tool: 'CallMcpTool',
  args: {},
  assistantTextStreamed: true,
};

test('gives up waiting for a tool after 105 seconds or at a stop, but never for one that waits for the user', async () => {
  vi.useFakeTimers();
  // Restored even when an expectation fails; a later test waits for a real `setTimeout` and would
  // hang on fake timers.
  onTestFinished(() => void vi.useRealTimers());
  // Ignores its signal, so only the wrapper can end the wait. The mock keeps the signal that each
  // call was given.
  const never = vi.fn((_stopSignal?: AbortSignal) => new Promise<never>(() => {}));
  const reading = withToolExecutionTimeout({ ...request, tool: 'read_file' }, never);
  const asking = withToolExecutionTimeout({ ...request, tool: 'AskQuestions' }, never);
  await vi.advanceTimersByTimeAsync(105_000);
  expect(await reading).toEqual({
    toolId: 'tool',
    error: 'read_file timed out after 105s in the desktop host',
  });
  // The plain string wins the race only while `asking` is still pending; a settled promise listed
  // first would win.
  expect(await Promise.race([asking, 'still waiting'])).toBe('still waiting');
  // `read_file` got a signal of the wrapper's own, aborted at the timeout. `AskQuestions` got the
  // caller's signal, and here there is none.
  expect(never.mock.calls.map(([signal]) => signal?.aborted)).toEqual([true, undefined]);

  const stop = new AbortController();
  // No time passes here, so the stop alone ends the wait and also selects the other error text.
  const stopped = withToolExecutionTimeout({ ...request, tool: 'read_file' }, never, stop.signal);
  stop.abort();
  expect(await stopped).toMatchObject({ error: 'The response was stopped before this step had ended.' });
});

/** Runs one tool call that uses its options as the tool executor would. */
async function runTool<Answer>(
  use: (options: ToolExecutionOptions) => Promise<Answer>,
  changes: {
    /**
     * Id of the option that is chosen in a question. Left out, it becomes an empty id, which a
     * sign-in counts as skipped.
     */
    answer?: string;
    mcpManager?: Partial<RunMcpManager>;
    policy?: Record<string, boolean>;
    /**
     * What `mustStop` answers. The stop signal stays unaborted, so the call still reaches the
     * tool.
     */
    isStopped?: boolean;
    openExternal?: () => Promise<void>;
  } = {},
) {
  await scratchHome();
  await updateConfig(config => ({
    ...config,
    approvalPolicy: { ...config.approvalPolicy, ...changes.policy },
  }));
  const events: any[] = [];
  const asked: unknown[] = [];
  // Answers only the first question, so a request that gets here must have at least one.
  const select = ({ args }: { args: { questions: Question[] } }): QuestionAnswers => ({
    answers: { [args.questions[0].id]: { selected_option_ids: [changes.answer ?? ''], selected_labels: [] } },
  });
  const host = {
    state: new ChatRunState(),
    plugins,
    approvals: {
      // `push` returns the new length, which is at least 1: the request is recorded and approved
      // in one step.
      requestApproval: async (input: unknown) => asked.push(input) > 0,
      // With no prompt listed as open, the decision is returned at once and `noteUndecidedCall`,
      // which this fake history lacks, isn't called.
      open: () => [],
      requestQuestion: async (input: Parameters<typeof select>[0]) => {
        asked.push(input);
        return select(input);
      },
    },
    openExternal: changes.openExternal ?? (async () => {}),
    tools: {
      ...noAgentTools,
      executeToolRequest: async ({ toolId }, _root, options) => ({ toolId, result: await use(options) }),
    } satisfies ChatHost['tools'],
  } as unknown as ChatHost;
  // The history holds just the session and the call notes. A callback that reads messages would
  // fail on it.
  const tools = new RunTools(host, {
    runId: 'run',
    workspaceRoot: '/project',
    history: { session: {}, callNotes: new Map() } as unknown as RunHistory,
    mcpManager: { ...createEmptyMcpManager(), ...changes.mcpManager },
    publish: event => void events.push(event),
    stopSignal: new AbortController().signal,
    mustStop: () => changes.isStopped ?? false,
  });
  const envelope = await tools.onToolRequest(request);
  const phases = events.filter(event => event.type === 'mcp_auth_progress').map(event => event.phase);
  // The cast expects a result; for an envelope with an error, `answer` would be undefined.
  return { answer: (envelope as { result: Answer }).result, asked, phases, state: host.state };
}

// The second row shows that each kind has its own setting: commands without confirmation don't
// excuse a delete from it.
test.each([
  ['delete_file', { confirmDeletes: false }, 0],
  ['delete_file', { confirmDeletes: true, confirmCommands: false }, 1],
  ['run_terminal_cmd', { confirmCommands: false }, 0],
  ['mcp_resource', { confirmMcp: false }, 0],
] as const)('%s with %o asks %i times', async (kind, policy, times) => {
  const approval: ApprovalRequest = { kind, title: '', body: '' };
  const { answer, asked } = await runTool(options => options.onConfirm(approval), { policy });
  expect(answer).toBe(true);
  expect(asked).toHaveLength(times);
});

test('a server that is switched off while the question about its tool is open does not run it', async () => {
  const setServerEnabled = vi.fn();
  await runTool(
    async ({ onConfirm }) => {
      // Written after `onToolRequest` has already looked at the settings once, so only a second
      // look after the consent can pass on `notes: false`.
      await saveGlobalSettings({ mcp: { serverEnabled: { notes: false } } });
      await onConfirm({ kind: 'mcp_tool', title: '', body: 'Server notes' });
    },
    { mcpManager: { setServerEnabled } },
  );
  expect(setServerEnabled).toHaveBeenLastCalledWith({ notes: false });
});

test('a tool that still works after its run was cancelled does not begin to wait for the user', async () => {
  const approval: ApprovalRequest = { kind: 'delete_file', title: '', body: '' };
  // The settings are checked before `mustStop`, so this relies on deletes needing consent by
  // default.
  const { answer, asked } = await runTool(
    async ({ onConfirm, onAskQuestion }) => [
      await onConfirm(approval),
      await onAskQuestion({ title: '', questions: [] }),
    ],
    { isStopped: true },
  );
  expect(answer).toEqual([false, { answers: {} }]);
  expect(asked).toEqual([]);
});

const server = ['notes', 'https://notes.example/mcp'] as const;
/**
 * A target makes `#signIn` take the way through the browser instead of `prepareForChat`.
 */
const chatAuthTarget = () => server[1];
/**
 * Thrown while the signal is not aborted, so the error itself has to be recognised as a
 * cancellation.
 */
const canceled = Object.assign(new Error('No'), { name: 'McpAuthCancelled' });

test.each([
  ['authenticate', undefined, ['opening', 'waiting', 'connected'], /^Authenticated\. No tool was run\./],
  ['authenticate', canceled, ['opening', 'waiting', 'canceled'], /^Sign-in canceled\. No tool was run\./],
  ['skip', undefined, [], /^Authentication skipped\./],
])('a sign-in to a server, answered with %s, failing with %s', async (answer, failure, phases, sentence) => {
  // Opens the page before it fails, which is why `waiting` comes before `canceled`.
  const signInForSession: RunMcpManager['signInForSession'] = async (_root, _name, _url, _signal, open) => {
    await open('https://notes.example/authorize');
    if (failure) throw failure;
  };
  // The same pair is offered twice in one run; the second offer is turned down whatever became of
  // the first.
  const signedIn = await runTool(
    async ({ onMcpAuthentication }) => [
      await onMcpAuthentication(...server),
      await onMcpAuthentication(...server),
    ],
    { answer, mcpManager: { chatAuthTarget, signInForSession } },
  );
  expect(signedIn.answer[0]).toMatch(sentence);
  expect(signedIn.answer[1]).toBe('No new authentication request. Do not retry this turn.');
  expect(signedIn.phases).toEqual(phases);
  // The attempt is removed after success and cancellation alike; a skipped one was not registered.
  expect(signedIn.state.chatAuthAttempts.size).toBe(0);
});

test('a sign-in that another chat has asked for as well, and got, opens no browser again', async () => {
  const signInForSession = vi.fn();
  const { answer, phases } = await runTool(({ onMcpAuthentication }) => onMcpAuthentication(...server), {
    answer: 'authenticate',
    mcpManager: { signInForSession },
  });
  expect(answer).toMatch(/^Authenticated\./);
  // No `waiting`, because that phase is reported only after a page was opened.
  expect(phases).toEqual(['opening', 'connected']);
  expect(signInForSession).not.toHaveBeenCalled();
});

test('a browser that answers only after the sign-in leaves it shown as connected', async () => {
  let opening: Promise<void> | undefined;
  const { phases } = await runTool(
    async ({ onMcpAuthentication }) => {
      await onMcpAuthentication(...server);
      // Lasts until the browser has answered, so that a late `waiting` would show up in the
      // phases.
      await opening;
    },
    {
      answer: 'authenticate',
      openExternal: () => new Promise(resolve => setTimeout(resolve, 5)),
      mcpManager: {
        chatAuthTarget,
        signInForSession: async (_root, _name, _url, _signal, open) => {
          // Kept but not awaited: the sign-in ends while `openExternal` is still pending.
          opening = open('https://notes.example/authorize');
        },
      },
    },
  );
  expect(phases).toEqual(['opening', 'connected']);
});

test('a form of the Google tools is withdrawn when its call is given up', async () => {
  const events: unknown[] = [];
  let answer: (answers: QuestionAnswers) => void = () => {};
  const approvals = {
    // Resolves only through `answerQuestion`, so the test would hang if the abort didn't answer
    // the form.
    requestQuestion: () => new Promise<QuestionAnswers>(resolve => (answer = resolve)),
    answerQuestion: (_id: string, answers: QuestionAnswers) => answer(answers),
  } as unknown as ChatHost['approvals'];
  const call = new AbortController();
  const form = { product: 'Mail', tool: 'Send', question: 'Send it?', message: '', labels: ['Yes', 'No'] };
  const run = { sessionId: 'run', publish: (event: unknown) => void events.push(event) };
  // The function runs up to its first `await` at once, so the listener and the question are in
  // place before the abort below.
  const chosen = chooseInApprovalForm({ approvals }, run, form, call.signal);
  call.abort();
  expect(await chosen).toBeUndefined();
  expect(events).toMatchObject([{ type: 'question_closed', sessionId: 'run' }]);
});
