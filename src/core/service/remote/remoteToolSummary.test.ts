import { expect, test } from 'vitest';
import { normalizeRemoteQuestionAnswers } from './remoteAnswers.ts';
import { summarizeRemoteToolResult } from './remoteToolSummary.ts';

test.each<[string, unknown, unknown, unknown]>([
  ['grep', {}, { error: 'Timed out' }, { error: 'Timed out' }],
  ['grep', {}, { result: { error: ' No such folder ' } }, { error: 'No such folder', action: 'grep' }],
  [
    'read_file',
    { target_file: ' a.ts ' },
    { result: { content: 'one\r\ntwo\n' } },
    { action: 'read_file', filePath: 'a.ts', lineCount: 3 },
  ],
  ['read_file', null, { result: { content: '' } }, { action: 'read_file', filePath: '' }],
  ['list_dir', {}, { result: { files: ['a', 'b'] } }, { action: 'list_dir', path: '.', itemCount: 2 }],
  [
    'glob_file_search',
    { glob_pattern: '*.ts' },
    { result: { files: [] } },
    { action: 'glob_file_search', pattern: '*.ts', targetDirectory: '', fileCount: 0 },
  ],
  [
    'grep',
    { pattern: 'boat' },
    { result: { output: 'a:1:boat\n\nb:2:boat\n', engine: 'rg', applied_limit: '9', truncated: 'yes' } },
    { action: 'grep', pattern: 'boat', path: '.', matchCount: 2, engine: 'rg', truncated: false },
  ],
  ['write_file', { path: 'a.ts' }, { result: {} }, { action: 'write_file', filePath: 'a.ts' }],
  [
    'search_replace',
    { file_path: 'a.ts' },
    { result: {} },
    { action: 'search_replace', filePath: 'a.ts', replacements: 0 },
  ],
  [
    'run_terminal_cmd',
    { command: 'ls ', timeout_ms: 5 },
    { result: { exitCode: 1, timed_out: true, stdout: 'secret' } },
    { action: 'run_terminal_cmd', command: 'ls', exitCode: 1, timeoutMs: 5, timedOut: true },
  ],
  [
    'await_shell_task',
    {},
    { result: { status: 'exited', output_length: 7, exit_code: 0 } },
    { action: 'await_shell_task', status: 'exited', outputLength: 7, exitCode: 0 },
  ],
  ['search_flights', { from: 'A' }, { result: 'secret' }, { action: 'search_flights' }],
])('the summary of %s with %j and %j', (tool, args, result, summary) => {
  expect(summarizeRemoteToolResult(tool, args, result)).toEqual(summary);
});

test('of the answers from the dashboard only well-formed ones to the questions asked are kept', () => {
  const questions = [{ id: 'colour' }, { id: 'size' }, { id: 'shape' }, { id: 'constructor' }];
  const answers = {
    colour: { selected_option_ids: [' ', ' red ', 5], selected_labels: 'Red' },
    size: { selected_option_ids: [''], selected_labels: [null] },
    shape: 'round',
    other: { selected_option_ids: ['x'] },
  };
  expect(normalizeRemoteQuestionAnswers({ questions }, { answers })).toEqual({
    colour: { selected_option_ids: [' red '], selected_labels: [] },
  });
  for (const response of [undefined, null, 'yes', {}, { answers: 5 }, { answers: ['colour'] }]) {
    expect(normalizeRemoteQuestionAnswers({ questions }, response)).toEqual({});
  }
});
