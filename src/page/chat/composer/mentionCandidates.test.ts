/*
 * Checks the order, limits and offsets of the search over folders and files, and that it finds the
 * same however few files were made ready before.
 */
import { expect, test } from 'vitest';
import { isTypedPath, MentionPaths } from './mentionCandidates.ts';

test('finds folders before files, each by its whole path', () => {
  const paths = new MentionPaths(['src\\components\\app.py', 'src/core/io.py', 'docs/']);
  expect(paths.find('SRC/co')).toEqual([
    'src/components/',
    'src/core/',
    'src/components/app.py',
    'src/core/io.py',
  ]);
  expect(paths.find('docs')).toEqual(['docs/']);
  expect(paths.find('io.py')).toEqual(['src/core/io.py']);
  // Each `İ` becomes two code units in lower case, so the offsets have to be counted in the
  // lowered text for `b` to lead to its own item.
  expect(new MentionPaths(['İİ/a', 'b', 'B', 'c']).find('b')).toEqual(['b', 'B']);
  expect(new MentionPaths([]).find('b')).toEqual([]);
});

test('finds the last of many files', () => {
  const files = Array.from({ length: 9000 }, (_, index) => `Folder/file ${index}.`);
  const paths = new MentionPaths(files);
  // Two steps make 4000 of the 9000 files ready; the first search has to take the other three
  // itself.
  let steps = 2;
  expect(paths.prepare(() => steps-- > 0)).toBe(true);
  expect(paths.find('8999.')).toEqual(['Folder/file 8999.']);
  expect(paths.find('folder/FILE 1999.')).toEqual(['Folder/file 1999.']);
  expect(paths.find('999.')).toEqual(files.filter(file => file.endsWith('999.')));
});

test('lists six folders and as many files as then fit', () => {
  const paths = new MentionPaths(Array.from({ length: 20 }, (_, index) => `folder${index}/file`));
  // All twenty folders and files match: 6 folders and 10 files are kept, then cut to 12 rows.
  const found = paths.find('');
  expect(found).toHaveLength(12);
  expect(found.filter(path => path.endsWith('/'))).toHaveLength(6);
});

test.each([
  ['src/app/main.ts', 'app/m', true],
  ['release notes.md', 'notes', true],
  ['src/reapply/apply.ts', 'apply', true],
  ['domain.ts', 'main', false],
])('Enter takes %s for "@%s": %s', (path, query, isTaken) => {
  expect(isTypedPath(path, query)).toBe(isTaken);
});
