/*
 * Pins down the labels of tool steps while they run and after they have failed, and the wording of
 * errors that were meant for the model. Each case of the table goes through both item builders,
 * with `demo` as the workspace name.
 */
import { expect, test } from 'vitest';
import { failedActivityItem, toolActivityItem, toolErrorDisplayText } from './toolLabels.ts';

// The last case is a name that every plain object inherits; it must come back as it is and not
// find an inherited function.
test.each<[string, Record<string, unknown>, string, string]>([
  ['read_file', { target_file: 'docs\\guide\\README.md' }, 'Read README.md', 'Read README.md'],
  ['list_dir', { path: './' }, 'Listed demo', 'Listed demo'],
  ['list_dir', { path: 'src/' }, 'Listed src', 'Listed src'],
  ['glob_file_search', { glob_pattern: '*.ts' }, 'Search files *.ts', 'Search files *.ts'],
  ['run_terminal_cmd', { command: 'make test' }, 'Ran make test', 'Run make test'],
  ['web_search', { q: 'weather' }, 'Searched web: weather', 'Search web: weather'],
  ['web_fetch', {}, 'Fetched web page', 'Fetch web page'],
  ['read_lints', { path: 'a.ts' }, 'Checked lints in a.ts', 'Lint check'],
  ['FetchMcpResource', { uri: 'notes://work/today' }, 'Fetched MCP today', 'Fetch MCP today'],
  ['constructor', {}, 'constructor', 'constructor'],
])('%s %j reads "%s", and "%s" once it has failed', (tool, args, label, failed) => {
  expect(toolActivityItem(tool, args, 'demo').label).toBe(label);
  expect(failedActivityItem(tool, args, 'No', 'demo').label).toBe(failed);
  // A label that already ends in its error must lose that ending and come out the same.
  expect(failedActivityItem(tool, args, 'No', 'demo', '1', `${label} — Failed: No`).label).toBe(failed);
});

test('errors written for the model are put into words for the user', () => {
  const refused = 'Nothing was sent to Google. Tell the user this and do not retry this turn.';
  expect(toolErrorDisplayText(`Refused. ${refused}`)).toBe("This plugin can't be used in this chat.");
  expect(toolErrorDisplayText('Requested tool was not run. Skipped.')).toBe(
    'Not run. It needed to be connected first.',
  );
  // Begins like a sign-in error but lacks its fixed words, so it stays unchanged.
  expect(toolErrorDisplayText('Requested tool was slow.')).toBe('Requested tool was slow.');
});
