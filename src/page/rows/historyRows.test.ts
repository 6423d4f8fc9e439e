/*
 * Checks the rows that historyToRows builds from stored messages, and for many cases also plays
 * the same steps as live events against the same expectation. A change to either way of building
 * rows therefore has to keep the two in agreement. The remaining tests cover what a history alone
 * has to sort out: reused call ids, calls that never began, notices of background commands, the
 * marks of a stopped turn and the tags of attached files.
 */
import { expect, test } from 'vitest';
import type { CanonicalMessage } from '../../protocol/conversation/messages.ts';
import { UNSTARTED_CALL_ERROR } from '../../protocol/conversation/toolCalls.ts';
import type { TerminalCommandRow } from './types.ts';
import { askRow, historyToRows, mentionsFromText } from './historyRows.ts';
import {
  calls,
  conversationId,
  outline,
  play,
  reply,
  request,
  result,
  runStarted,
  status,
  token,
  toolResult,
  user,
  type Step,
} from './rowFixtures.ts';
import { settleLiveRows } from './settling.ts';

const read = (id: string, path: string): Step => ({ id, tool: 'read_file', args: { target_file: path } });
const rowsOf = (...messages: CanonicalMessage[]) => historyToRows(messages, conversationId, 'demo');

// The three calls share one message here, while the table below stores each call in a message of
// its own. Both must lead to the same kind of group.
test('three exploration steps of a stored turn show as one group', () => {
  const steps = [read('1', 'a.ts'), read('2', 'b.ts'), { id: '3', tool: 'grep', args: { pattern: 'foo' } }];
  expect(
    outline(rowsOf(user('Look around'), calls(...steps), ...steps.map(toolResult), reply('Done.'))),
  ).toEqual(['ask Look around', 'group completed [Read a.ts, Read b.ts, Grep foo]', 'llm_message Done.']);
});

const lints: Step = { id: '7', tool: 'read_lints', args: { path: 'a.ts' } };
const command: Step = {
  id: '8',
  tool: 'run_terminal_cmd',
  args: { command: 'make test' },
  result: { exitCode: 0, stdout: 'ok' },
};
const missing: Step = { ...read('9', 'gone.ts'), result: { error: 'No such file.' } };
/**
 * The path '.' is shown as the workspace name, which rowsOf sets to 'demo'.
 */
const list: Step = { id: '4', tool: 'list_dir', args: { target_file: '.' } };

// Expected rows leave out the ask and the closing reply, which the test adds itself. Three
// exploration steps in a row make a group and two do not; a failed read still counts as one of the
// three, but a failed edit parts its neighbours.
test.each<[string, Step[], string[]]>([
  ['two steps stand alone', [read('1', 'a.ts'), list], ['step [Read a.ts]', 'step [Listed demo]']],
  [
    'a command ends a group',
    [read('1', 'a.ts'), read('2', 'b.ts'), list, command, read('5', 'c.ts')],
    ['group completed [Read a.ts, Read b.ts, Listed demo]', 'approved $ make test', 'step [Read c.ts]'],
  ],
  [
    'so does any other step',
    [read('1', 'a.ts'), read('2', 'b.ts'), list, lints, read('5', 'c.ts')],
    [
      'group completed [Read a.ts, Read b.ts, Listed demo]',
      'step [Checked lints in a.ts]',
      'step [Read c.ts]',
    ],
  ],
  [
    'an error shows at its own step',
    [read('1', 'a.ts'), missing, read('2', 'b.ts')],
    ['group failed [Read a.ts, Read gone.ts (No such file.), Read b.ts]'],
  ],
  [
    'a failed edit keeps its place between other steps',
    [
      read('1', 'a.ts'),
      { id: 'e', tool: 'write_file', args: { file_path: 'b.ts' }, result: { error: 'Denied' } },
      list,
    ],
    ['step [Read a.ts]', 'failed step [Writing b.ts (Denied)]', 'step [Listed demo]'],
  ],
])('%s, both live and once reloaded', (_name, steps, expected) => {
  // Each result arrives before the next step starts, and no event ends the run, so the rows are
  // settled before they are compared.
  const live = play([
    runStarted,
    ...steps.flatMap(step => [status('Thinking...'), request(step), result(step)]),
    token('Done.'),
  ]);
  const history = rowsOf(
    user('Go'),
    ...steps.flatMap(step => [calls(step), toolResult(step)]),
    reply('Done.'),
  );
  expect(outline(settleLiveRows(live.rows))).toEqual([...expected, 'llm_message Done.']);
  expect(outline(history)).toEqual(['ask Go', ...expected, 'llm_message Done.']);
});

// Each case is spread over the command above, so it names just what differs. The expected row is
// partial as well: fields that are not named may hold anything.
test.each<[string, Partial<Step>, Partial<TerminalCommandRow>]>([
  [
    "a failure is no refusal because of a file's name",
    {
      tool: 'delete_file',
      args: { target_file: 'src/reject.ts' },
      result: { success: false, error: "ENOENT: unlink 'src/reject.ts'" },
    },
    {
      command: 'Delete: src/reject.ts',
      status: 'failed',
      error: 'Could not find src/reject.ts. It may have been moved or deleted.',
    },
  ],
  [
    'a refusal is skipped',
    { result: { error: 'User rejected terminal command' } },
    { status: 'skipped', error: '' },
  ],
  [
    'an exit code',
    { result: { exitCode: 2, stderr: 'No rule' } },
    { status: 'failed', output: 'No rule', error: '' },
  ],
  ['a timeout', { result: { timed_out: true } }, { status: 'failed', error: 'Command timed out.' }],
  [
    'not yet',
    { result: { success: true, background: true, task_id: 'sh_1' } },
    { status: 'approved', backgroundTaskId: 'sh_1' },
  ],
  [
    'long output is shown by its ends, a note and where it lies',
    {
      result: { exitCode: 1, preview: 'begin…', preview_end: 'end', note: 'Saved.', full_output_path: '/x' },
    },
    { status: 'failed', output: 'begin…\n\nend\n\nSaved.', fullOutputPath: '/x' },
  ],
  [
    'colours and bars as a terminal shows them',
    { result: { exitCode: 0, stdout: '\x1b[1;31mred\x1b(B\x1b[m\r\n10%\r100%\r\n' } },
    { status: 'approved', output: 'red\n100%' },
  ],
])('how a command ended: %s', (_name, step, expected) => {
  const whole = { ...command, ...step };
  // Matching against an array also checks its length, so the call and its result must together
  // give exactly one row.
  expect(rowsOf(calls(whole), toolResult(whole))).toMatchObject([expected]);
  expect(play([request(whole), result(whole)]).rows).toMatchObject([expected]);
});

test('why an MCP call failed is shown once', () => {
  const step = {
    id: 'm',
    tool: 'CallMcpTool',
    args: { server: 'x' },
    result: { error: 'Connection closed' },
  };
  const [card] = rowsOf(calls(step), toolResult(step));
  // The reason stands in error alone; a card that kept it in result too would show it twice.
  expect(card).toMatchObject({ status: 'rejected', error: 'Connection closed', result: undefined });
});

test('a file that could not be read does not look read', () => {
  const step = { id: 'r', tool: 'read_file', args: { target_file: 'nope.js' } };
  // The result has no error field. That the read failed has to be seen from its content, or the
  // step would pass for a successful one.
  const missing = { ...step, result: { content: 'File not found.' } };
  const failed = { items: [{ label: 'Read nope.js', error: 'File not found.', status: 'failed' }] };
  expect(rowsOf(calls(missing), toolResult(missing))).toMatchObject([failed]);
  expect(play([request(missing), result(missing)]).rows).toMatchObject([failed]);
});

test('steps of a message that the reply ended before are not shown, as nobody has seen them begin', () => {
  const unstarted = { error: UNSTARTED_CALL_ERROR };
  // The third step copies the command under another id, so it would show as a second '$ make test'
  // if its call were kept. Both the results that say so and the calls they belong to have to go.
  const steps = [command, { ...list, result: unstarted }, { ...command, id: '9', result: unstarted }];
  expect(outline(rowsOf(calls(...steps), ...steps.map(toolResult)))).toEqual(['approved $ make test']);
});

test('a result belongs to the latest call with its id', () => {
  // Both calls have the id '8'. An index of the whole history ends up with 'make b' for it, so
  // historyToRows enters the calls of each message again on reaching it; the first result then
  // still finds 'make a'.
  const steps = ['make a', 'make b'].map(text => ({ ...command, args: { command: text } }));
  const messages = steps.flatMap(step => [user('Again'), calls(step), toolResult(step)]);
  expect(outline(rowsOf(...messages))).toEqual([
    'ask Again',
    'approved $ make a',
    'ask Again',
    'approved $ make b',
  ]);
});

test('the end of a background command shows at the command', () => {
  const started = { ...command, result: { background: true, task_id: 'sh_1', note: 'It still runs.' } };
  const ended = (exitCode: number, tail: string) => ({
    id: `call_shell_notify_${exitCode}`,
    tool: 'await_shell_task',
    args: {},
    result: { task_id: 'sh_1', status: 'completed', exit_code: exitCode, output_tail: tail },
  });
  // Two records tell of the same task, and the later one counts: exit code 2 with 'boom' replaces
  // 1 with 'old'. The records leave no rows of their own, and the note from the start gives way to
  // the final output.
  const records = [ended(1, 'old'), ended(2, 'boom')].flatMap(step => [calls(step), toolResult(step)]);
  expect(rowsOf(calls(started), toolResult(started), ...records)).toMatchObject([
    { status: 'failed', output: 'Background process exited (2)\nboom' },
  ]);
});

test('the text that ended a turn is no reply', () => {
  const text = 'Stopped with error: Connection interrupted.';
  const boundary = reply(text, { localMeta: { desktopInternalBoundary: 'backend_error' } });
  // The first mark is hidden by its localMeta, wherever it stands. The last has none and is
  // recognised by its wording together with the tool result right before it.
  expect(outline(rowsOf(user('Go'), boundary, calls(list), toolResult(list), reply(text)))).toEqual([
    'ask Go',
    'step [Listed demo]',
  ]);
  // After a user message the same words are an ordinary reply and stay visible.
  expect(outline(rowsOf(user('Quote it'), reply(text)))).toEqual(['ask Quote it', `llm_message ${text}`]);
});

test('a message shows what was typed, and the files that came with it', () => {
  const text = [
    'Compare\n',
    '<file_ref path="docs/a "b".md">lines:3</file_ref>',
    '<dir_list path="src\\lib\\">\n  x.ts\n</dir_list>',
    '<dir_list path="src/lib/">\n  x.ts\n</dir_list>',
  ].join('\n');
  // The path runs up to the first quote that is followed by '>', so the quotes around b belong to
  // it. Both folder tags come to 'src/lib/' once backslashes are turned, and give one mention.
  expect(mentionsFromText(user(text))).toEqual([
    { fileName: 'a "b".md', fullPath: 'docs/a "b".md' },
    { fileName: 'lib/', fullPath: 'src/lib/' },
  ]);
  // An empty displayText still wins over text, as it is neither null nor undefined; the mentions
  // are read from text all the same.
  expect(askRow(user(text, { displayText: '' }), 'id')).toMatchObject({ text: '', mentions: [{}, {}] });
});
