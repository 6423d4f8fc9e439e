/*
 * Replays chat events into rows and compares these with short outlines or with parts of the row
 * objects. Events go through `play`, which starts empty unless it is given an earlier state to go
 * on from. The later tests pass the resulting rows on to settling or to the approval functions,
 * and some build the same rows from the history too, since a reload must show what was seen live.
 */
import { expect, test } from 'vitest';
import type { ChatEvent } from '../../protocol/conversation/chatEvent.ts';
import type { ApprovalRequest } from '../../protocol/conversation/prompts.ts';
import { historyToRows } from './historyRows.ts';
import { applyChatEvent, applyPlanDecision } from './liveTranscript.ts';
import { applyApprovalDecision, applyApprovalRequest } from './promptRows.ts';
import {
  calls,
  conversationId,
  event,
  outline,
  play,
  reasoning,
  reply,
  request,
  result,
  runStarted,
  status,
  token,
  toolResult,
  type Step,
} from './rowFixtures.ts';
import { settleLiveRows } from './settling.ts';

/**
 * There is no result here, and playing `result` of it counts as success. Cases that need a failure
 * spread an error over it.
 */
const read = (id: string, path: string): Step => ({ id, tool: 'read_file', args: { target_file: path } });
const command: Step = {
  id: '8',
  tool: 'run_terminal_cmd',
  args: { command: 'make' },
  result: { exitCode: 0 },
};
const connect: Step = { id: 'm', tool: 'CallMcpTool', args: { toolName: 'orvanteel_authenticate' } };
/**
 * A result without a `success` field is a plan that worked. Only the case that sets it to false
 * expects a failed step.
 */
const plan: Step = { id: 'p', tool: 'CreatePlan', args: {}, result: { name: 'Plan' } };
/**
 * The complete text of a reply, which may come after its tokens or without any. The rows have to
 * find out which of the two it is.
 */
const wholeReply = (text: string) => event({ type: 'assistant_message', message: reply(text) });
/**
 * Neither its request nor its result draws a row, yet it still parts the reply before it from the
 * one after it.
 */
const waiting: Step = { id: 'w', tool: 'await_shell_task', args: {} };

test.each<[string, ChatEvent[], string[]]>([
  ['tokens grow one reply', [runStarted, token('Hel'), token('lo')], ['llm_message* Hello']],
  [
    'a reply after a tool is a new one',
    [token('First'), request(command), result(command), token('Then')],
    ['llm_message First', 'approved $ make', 'llm_message* Then'],
  ],
  [
    'a thought ends with the next step',
    [runStarted, reasoning('Hm'), reasoning('m', true), reasoning('Next'), token('So')],
    ['reasoning Hmm\n\nNext', 'llm_message* So'],
  ],
  [
    'a thought between steps makes a group',
    [request(read('1', 'a.ts')), result(read('1', 'a.ts')), reasoning('Hm'), reasoning('', true)],
    ['group in_progress [Read a.ts, Thought "Hm"]'],
  ],
  [
    'a thought before a step, too, and the group goes on',
    [reasoning('Hm'), status('Reading src/a.ts'), request(read('1', 'src/a.ts')), reasoning('So')],
    ['group in_progress [Thought "Hm", Read a.ts*, Thought "So"*]'],
  ],
  [
    'an announced step and its call are one',
    [
      status('Thinking'),
      status('Reading src/a.ts'),
      request(read('1', 'src/a.ts')),
      result(read('1', 'src/a.ts')),
    ],
    ['step [Read a.ts]', 'status* Thinking'],
  ],
  [
    'steps that are announced together each become their own',
    [
      status('Reading src/a.ts'),
      status('Reading b.ts'),
      request(read('1', 'src/a.ts')),
      request(read('2', 'b.ts')),
      result({ ...read('1', 'src/a.ts'), result: { error: 'Gone' } }),
      result(read('2', 'b.ts')),
    ],
    ['step [Read a.ts (Gone)]', 'step [Read b.ts]'],
  ],
  [
    'also in a group, and a step that was not announced is another one',
    [
      ...['Reading a.ts', 'Searching src', 'Searching lib'].map(status),
      request({ id: '1', tool: 'grep', args: { pattern: 'x', path: 'lib' } }),
      request({ id: '2', tool: 'grep', args: { pattern: 'x', path: './src/' } }),
      request(read('3', 'b.ts')),
    ],
    ['group in_progress [Read a.ts, Searched src*, Searched lib*, Read b.ts*]'],
  ],
  [
    'a late repetition does not start a finished step again',
    [request(read('1', 'a.ts')), result(read('1', 'a.ts')), request(read('1', 'a.ts'))],
    ['step [Read a.ts]'],
  ],
  [
    'an error without its request still shows',
    [result({ ...read('1', 'a.ts'), result: { error: 'Gone' } }), result(read('2', 'b.ts'))],
    ['step [Read a.ts (Gone)]'],
  ],
  ['other texts stand as they are', [status('Max iterations reached')], ['status* Max iterations reached']],
  [
    'a lasting text is a notice, and an empty one takes it back',
    [
      event({ type: 'status', id: 'summary', message: 'Summarized.', persist: true }),
      event({ type: 'status', id: 'summary', message: 'Summarized again.', persist: true }),
    ],
    ['notice Summarized again.'],
  ],
  ['waiting for a command leaves nothing', [request(waiting), result(waiting)], []],
  ['a draft becomes a plan', [request(plan), result(plan)], ['plan pending']],
  [
    'a failed plan becomes a failed step',
    [request(plan), result({ ...plan, result: { success: false } })],
    ['failed step [Create plan (CreatePlan failed)]'],
  ],
  ['a sign-in has only its own card', [request(connect)], []],
  [
    'a reply that was not streamed is there as a whole',
    [runStarted, token('I look.'), request(command), result(command), wholeReply('Done.')],
    ['llm_message I look.', 'approved $ make', 'llm_message Done.'],
  ],
  [
    'also when its letters stand in an earlier one',
    [token('Line 12 says it.'), request(command), result(command), wholeReply('12')],
    ['llm_message Line 12 says it.', 'approved $ make', 'llm_message 12'],
  ],
  [
    'or the step before it has left nothing',
    [token('I wait.'), request(waiting), result(waiting), wholeReply('Done.')],
    ['llm_message I wait.', 'llm_message Done.'],
  ],
  [
    'a reply that was streamed is not repeated, whatever followed it',
    [
      token('First.'),
      request(command),
      result(command),
      token('Done.\n'),
      reasoning('Hm'),
      wholeReply('Done.'),
    ],
    ['llm_message First.', 'approved $ make', 'llm_message Done.\n', 'reasoning Hm'],
  ],
])('%s', (_name, events, expected) => {
  expect(outline(play(events).rows)).toEqual(expected);
});

test('a step that the service starts again goes back to where it began', () => {
  // With nothing before it in the run, the reset takes away everything, the half reply included.
  expect(play([runStarted, token('Half'), event({ type: 'retry_reset' })]).rows).toEqual([]);
  const before = [runStarted, request(read('1', 'a.ts')), result(read('1', 'a.ts')), token('Found it.')];
  const after = [status('Thinking...'), token('No, wai'), event({ type: 'retry_reset' })];
  // "Found it." survives and is still open, though no tool stands between it and the dropped "No,
  // wai". The reset therefore must not simply go back to the last tool.
  expect(outline(play([...before, ...after]).rows)).toEqual(['step [Read a.ts]', 'llm_message* Found it.']);
});

test('an event that says nothing new leaves everything the same object', () => {
  const live = play([runStarted, request(command), result(command), token('Done')]);
  // `toBe` compares identity, so an equal copy would fail here. An empty token, a blank status and
  // this stop each have to hand back the very state they were given.
  for (const nothing of [token(''), event({ type: 'run_stopped', requestId: 'r1' }), status('  ')]) {
    expect(applyChatEvent(live, nothing, 'demo')).toBe(live);
  }
  const [shownCommand] = live.rows;
  // The token changes the reply alone. The command row before it has to remain the same object,
  // not a rebuilt one.
  expect(play([token('.')], live).rows[0]).toBe(shownCommand);
  // Settling what is already settled changes nothing, so it does no harm to do it twice.
  expect(settleLiveRows(settleLiveRows(live.rows))).toEqual(settleLiveRows(live.rows));
  expect(applyPlanDecision(live.rows, 'unknown', 'implement')).toBe(live.rows);
});

test('what is told to a page that opens later shows as it was, with answers that it never asked for', () => {
  const questions = [{ id: 'q', prompt: 'Which?', options: [{ id: 'red', label: 'Red' }] }];
  // The answer comes with the result of the tool and was never submitted on this page. Even an
  // empty one, `{}`, counts as given.
  const ask: Step = { id: 'a', tool: 'AskQuestions', args: { questions }, result: { answers: { q: {} } } };
  // The times come from the events and not from the clock at the replay: 5000 - 1000 gives the
  // 4000 ms expected below. Otherwise a page that opens late would show thoughts of hardly any
  // length.
  const thought = { ...reasoning('Hm'), toldAt: 1000 };
  const done = { ...event({ type: 'reasoning', delta: '', done: true }), toldAt: 5000 };
  expect(play([runStarted, thought, done, request(ask), result(ask)]).rows).toMatchObject([
    { type: 'reasoning', startedAt: 1000, durationMs: 4000 },
    { type: 'plan_question', questions, submittedAnswers: { q: {} } },
  ]);
});

test('questions that were refused show as a failure, both live and once reloaded', () => {
  const questions = [{ id: 'q', prompt: 'Which?', options: [] }];
  // An error in place of answers turns the card with the questions into a failed step that carries
  // the error as its reason.
  const ask: Step = { id: 'a', tool: 'AskQuestions', args: { questions }, result: { error: 'No option.' } };
  const expected = ['failed step [Ask a question (No option.)]'];
  expect(outline(play([request(ask), result(ask)]).rows)).toEqual(expected);
  // The history takes another way to its rows than live events do, so the same outline is asked of
  // both.
  expect(outline(historyToRows([calls(ask), toolResult(ask)], conversationId, 'demo'))).toEqual(expected);
});

test('a stopped turn leaves nothing that seems to go on', () => {
  // The read has no result, the status is loading and the thought is not done. Settling has to end
  // the first and the last and drop the status.
  const live = play([request(read('1', 'a.ts')), status('Thinking'), reasoning('Hm')]);
  expect(outline(settleLiveRows(live.rows))).toEqual(['group completed [Read a.ts, Thought "Hm"]']);
  // Without a thought there is nothing to group, so the step is left standing alone and not as a
  // group of one.
  const single = play([request(read('1', 'a.ts')), status('Thinking')]);
  expect(outline(settleLiveRows(single.rows))).toEqual(['step [Read a.ts]']);
});

// Plain text serves as the error message itself, and no result is kept beside it. Text that is
// JSON makes a poor message, so a general one is shown and the result stays for a closer look.
test.each([
  ['The tab is gone.', { error: 'The tab is gone.', result: undefined }],
  ['{"completed":false}', { error: 'The tool reported a failure.', result: { isError: true } }],
])('an MCP tool that answers with a failure, %s, has failed', (text, shown) => {
  const failed: Step = {
    id: 'm',
    tool: 'CallMcpTool',
    args: { server: 's', toolName: 'go' },
    result: { isError: true, content: [{ type: 'text', text }] },
  };
  const expected = [{ status: 'rejected', ...shown }];
  // Live and from the history, the row ends as `rejected`, the same status for both kinds of text.
  expect(play([request(failed), result(failed)]).rows).toMatchObject(expected);
  expect(historyToRows([calls(failed), toolResult(failed)], conversationId, 'demo')).toMatchObject(expected);
});

// The call and the request for approval disagree on purpose, and the card has to follow the
// request. The first call says `ls`, but `make` is asked for and shown. Where the values stand
// depends on the kind: a file to delete is named in the title; an MCP tool has its name in the
// title, its server in the body and its arguments in the details; a resource has its address in
// the body and its server in the details.
test.each<[Step, ApprovalRequest, object]>([
  [
    { id: 't', tool: 'run_terminal_cmd', args: { command: 'ls' } },
    { kind: 'run_terminal_cmd', title: 'Run terminal command', body: 'make' },
    { command: 'make' },
  ],
  [
    { id: 't', tool: 'delete_file', args: { target_file: 'a' } },
    { kind: 'delete_file', title: 'Delete file b', body: 'The model wants to delete a file.' },
    { command: 'Delete: b' },
  ],
  [
    { id: 't', tool: 'CallMcpTool', args: { server: 'x', toolName: 'y', arguments: {} } },
    { kind: 'mcp_tool', title: 'Call MCP tool go', body: 'Server s', details: '{"a":1}' },
    { server: 's', toolName: 'go', args: { a: 1 } },
  ],
  [
    { id: 't', tool: 'FetchMcpResource', args: { server: 's', uri: 'secret:', arguments: { uri: 'open:' } } },
    { kind: 'mcp_resource', title: 'Fetch MCP resource', body: 'secret:', details: 'Server s' },
    { server: 's', args: { uri: 'secret:' } },
  ],
])('a card asks for what will be done, whatever its call looked like: %j', (step, asked, shown) => {
  // `toolId` ties the prompt to the step that was requested, while `approvalId` is what the
  // decision names later.
  const prompt = { approvalId: 'approval', sessionId: 'c1', toolId: 't', request: asked };
  const rows = applyApprovalRequest(play([request(step)]).rows, prompt);
  // A list of one also checks the length: the card takes the place of the step's row and does not
  // stand beside it.
  expect(rows).toMatchObject([shown]);
  const allowed = applyApprovalDecision(rows, 'approval', { status: 'session_allowed' });
  // Permission only lets the step run. It is not finished before its result arrives.
  expect(allowed).toMatchObject([{ status: 'running' }]);
});

test('a command waits for the answer under the id that the answer needs', () => {
  const prompt = {
    approvalId: 'approval',
    sessionId: 'c1',
    toolId: command.id,
    request: { kind: 'run_terminal_cmd', title: 'Run terminal command', body: 'make' } as const,
  };
  const asked = applyApprovalRequest(play([request(command), status('Thinking')]).rows, prompt);
  // The row now goes by the id of the approval instead of the call's "8", and the loading status
  // behind it is gone.
  expect(asked).toMatchObject([{ id: 'approval', status: 'pending' }]);
  const allowed = applyApprovalDecision(asked, 'approval', { status: 'session_allowed' });
  expect(outline(allowed)).toEqual(['running $ make']);
  // The result names the call, not the approval, and still has to find the row. So the row must
  // remember its call apart from its id, and it keeps the approval's id to the end.
  expect(play([result(command)], { rows: allowed }).rows).toMatchObject([
    { id: 'approval', status: 'approved' },
  ]);
  // This starts from `asked` once more, which works only because the earlier decision made new
  // rows and left these as they were.
  expect(outline(applyApprovalDecision(asked, 'approval', { status: 'rejected' }))).toEqual([
    'skipped $ make',
  ]);
});
