/*
 * Runs text searches with ripgrep over small folders written for the tests, and checks the line
 * previews on their own with plain strings. The searches share the module's single running slot,
 * so a call made before the last one has settled rejects that one. The tests therefore await each
 * search, except where being replaced is the point.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { folderForTest } from '../../../../testing/folderForTest.ts';
import { previewLine, searchWorkspaceText } from './workspaceTextSearch.ts';

const REPLACED = 'Search was replaced by a newer one.';

test('finds text as it stands, in hidden files too but not in ignored or built ones', async () => {
  const root = await folderForTest({
    'src/a.txt': 'first\n  a NOTE and a note\n',
    '.hidden': 'Note (x).*\n',
    '.gitignore': 'ignored.txt\n',
    'ignored.txt': 'note',
    'sub/node_modules/x.js': 'note',
    'options.txt': '--note',
  });
  // Small letters match capitals too. Ranges count from the trimmed text: NOTE starts at character
  // 4 of its line, less 2 of indentation, which gives 2.
  const { files, ...counts } = await searchWorkspaceText(root, 'note');
  expect(files).toEqual([
    { relativePath: '.hidden', matches: [{ line: 1, text: 'Note (x).*', ranges: [[0, 4]] }] },
    { relativePath: 'options.txt', matches: [{ line: 1, text: '--note', ranges: [[2, 6]] }] },
    {
      relativePath: 'src/a.txt',
      matches: [
        {
          line: 2,
          text: 'a NOTE and a note',
          ranges: [
            [2, 6],
            [13, 17],
          ],
        },
      ],
    },
  ]);
  // Counts matching lines, not occurrences: the two hits in `src/a.txt` share a line and count
  // once.
  expect(counts).toEqual({ matchCount: 3, fileCount: 3, truncated: false });

  const pathsWith = async (query: string) =>
    (await searchWorkspaceText(root, query)).files.map(({ relativePath }) => relativePath);
  expect(await pathsWith('Note')).toEqual(['.hidden']);
  expect(await pathsWith('(x).*')).toEqual(['.hidden']);
  // Passes only because the arguments put `--` before the query; ripgrep would otherwise read it
  // as an option.
  expect(await pathsWith('--note')).toEqual(['options.txt']);
  expect(await pathsWith('nowhere')).toEqual([]);
});

test('shows lines that are not valid UTF-8', async () => {
  const root = await folderForTest({});
  // In latin1 each é is one byte, which is invalid here and becomes a three-byte replacement
  // character. The match at byte 4 thus moves to byte 8, which is character 4 again.
  await writeFile(join(root, 'a.txt'), Buffer.from('\xe9t\xe9 note\n', 'latin1'));
  expect((await searchWorkspaceText(root, 'note')).files).toEqual([
    { relativePath: 'a.txt', matches: [{ line: 1, text: '\ufffdt\ufffd note', ranges: [[4, 8]] }] },
  ]);
});

test('keeps 20 matches of a file and 500 in all, and tells that there are more', async () => {
  const root = await folderForTest({ 'a.txt': 'note\n'.repeat(30) });
  expect(await searchWorkspaceText(root, 'note')).toMatchObject({ matchCount: 20, truncated: true });
  // Exactly 20 lines is not truncated, since only a 21st match sets the flag.
  await writeFile(join(root, 'a.txt'), 'note\n'.repeat(20));
  expect(await searchWorkspaceText(root, 'note')).toMatchObject({ matchCount: 20, truncated: false });
  // Two-digit names keep path order and number order the same. Ten matches each fill the 500 with
  // files 10 to 59, before `a.txt` has its turn.
  for (let file = 10; file < 90; file++) await writeFile(join(root, `${file}.txt`), 'note\n'.repeat(10));
  const { files, ...counts } = await searchWorkspaceText(root, 'note');
  expect(counts).toEqual({ matchCount: 500, fileCount: 50, truncated: true });
  // The same ones each time.
  expect(files.map(({ relativePath }) => relativePath)).toEqual(
    Array.from({ length: 50 }, (_, index) => `${index + 10}.txt`),
  );
});

test('a new search takes the place of the one before it', async () => {
  const root = await folderForTest({ 'a.txt': 'note\n'.repeat(30) });
  // Not awaited, so that the next call aborts it while it is under way.
  const replaced = searchWorkspaceText(root, 'note');
  const answered = searchWorkspaceText(root, 'note');
  await expect(replaced).rejects.toThrow(REPLACED);
  expect(await answered).toMatchObject({ matchCount: 20, truncated: true });

  const cleared = searchWorkspaceText(root, 'note');
  // A blank query starts no search but still ends the running one.
  expect(await searchWorkspaceText(root, '  ')).toMatchObject({ files: [], matchCount: 0 });
  await expect(cleared).rejects.toThrow(REPLACED);
  await expect(searchWorkspaceText(join(root, 'gone'), 'note')).rejects.toThrow(
    'Could not search files: there is no folder',
  );
});

// In the emoji case X is at 199, so the window would start at 175, inside a pair; it moves to 176,
// and its end from 336 to 335.
test.each([
  ['without the indentation', `${' '.repeat(8)}${'a'.repeat(42)}X\r\n`, `${'a'.repeat(42)}X`, [42, 43]],
  [
    'far along the line',
    `${'a'.repeat(500)}X${'b'.repeat(499)}`,
    `…${'a'.repeat(24)}X${'b'.repeat(135)}`,
    [25, 26],
  ],
  ['after characters of several bytes', 'é😀 X', 'é😀 X', [4, 5]],
  [
    'without half an emoji at either end',
    `${'😀'.repeat(99)}aXb${'😀'.repeat(99)}`,
    `…${'😀'.repeat(11)}aXb${'😀'.repeat(67)}`,
    [24, 25],
  ],
])('shows a match %s', (_, line, text, range) => {
  // Submatches count bytes, as ripgrep does: X after `é😀 ` is at byte 7 but character 4.
  const start = Buffer.byteLength(line.slice(0, line.indexOf('X')));
  expect(previewLine(line, [{ start, end: start + 1 }])).toEqual({ text, ranges: [range] });
});
