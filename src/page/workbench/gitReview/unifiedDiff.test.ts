/*
 * Checks how parseUnifiedDiff turns a file's diff into rows, by writing each row as one short
 * string and comparing the lists. The table feeds it git's diff text, while untracked files, whose
 * text is their plain content, have a test of their own.
 */
import { expect, test } from 'vitest';
import type { GitFileDiff } from '../../../protocol/workspace/git.ts';
import { parseUnifiedDiff } from './unifiedDiff.ts';

const file = (diff: string, kind: GitFileDiff['kind'] = 'diff'): GitFileDiff => ({
  relativePath: 'a.sql',
  diff,
  kind,
  scope: 'uncommitted',
});
/** Each row on one line: its number, its sign and its text. */
const shown = (diff: string, kind?: GitFileDiff['kind']) =>
  parseUnifiedDiff(file(diff, kind)).map(row => {
    if (row.kind === 'removed') return `${row.oldLine} - ${row.text}`;
    if (row.kind === 'added') return `${row.newLine} + ${row.text}`;
    // Both numbers are shown, so that a counter that drifts on either side fails the test.
    if (row.kind === 'context') return `${row.oldLine}/${row.newLine} ${row.text}`;
    return `${row.kind}: ${row.text}`;
  });

/**
 * Its “---” and “+++” lines stand before any hunk, where they must not become removed and added
 * rows.
 */
const header = 'diff --git a/a.sql b/a.sql\nindex 1..2 100644\n--- a/a.sql\n+++ b/a.sql\n';

test.each([
  [
    'lines that look like headers inside a hunk',
    `${header}@@ -1,3 +1,3 @@\n--- note\n select 1;\n-diff x\n+++i;\n+\n\\ No newline at end of file\n`,
    ['1 - -- note', '2/1 select 1;', '3 - diff x', '2 + ++i;', '3 + '],
  ],
  [
    'the lines between hunks, and what they belong to',
    `${header}@@ -10 +10,2 @@ class A {\n-a\n+b\n+c\n@@ -12 +13 @@\n-d\n+e\n@@ -20,0 +22 @@\n+f\n`,
    [
      'collapsed: 9 unmodified lines',
      'meta: class A {',
      ...['10 - a', '10 + b', '11 + c'],
      'collapsed: 1 unmodified line',
      ...['12 - d', '13 + e'],
      'collapsed: 8 unmodified lines',
      '22 + f',
    ],
  ],
  [
    'two diffs of a file in a row',
    `${header}@@ -0,0 +1,2 @@\n+a\n+b\n\n${header}@@ -2 +2 @@\n-b\n+c\n`,
    ['1 + a', '2 + b', 'collapsed: 1 unmodified line', '2 - b', '2 + c'],
  ],
  [
    'Windows line ends, and empty lines without their blank',
    `${header}@@ -1,2 +1,2 @@\n-a\r\n+b\r\n\n`,
    ['1 - a', '1 + b', '2/2 '],
  ],
  [
    'what git says in place of lines',
    `Binary files a/x and b/x differ\n`,
    ['meta: Binary files a/x and b/x differ\n'],
  ],
  ['nothing', '', ['meta: No textual diff is available for this file.']],
])('shows %s', (_what, diff, rows) => {
  expect(shown(diff)).toEqual(rows);
});

test('all lines of an untracked file are new', () => {
  // The line ends go, the empty line keeps its number, and the last line break adds no fourth row.
  expect(shown('a\r\n\nb\n', 'untracked')).toEqual(['1 + a', '2 + ', '3 + b']);
  expect(shown('', 'untracked')).toEqual(['meta: Empty file']);
});
