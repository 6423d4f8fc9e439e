import { expect, test } from 'vitest';
import { findMentionCandidates, isTypedPath, listMentionPaths } from './mentionCandidates.ts';

test('finds folders before files, each by its whole path', () => {
  const paths = listMentionPaths(['src\\components\\app.py', 'src/core/io.py', 'docs/']);
  expect(findMentionCandidates(paths, 'SRC/co')).toEqual([
    'src/components/',
    'src/core/',
    'src/components/app.py',
    'src/core/io.py',
  ]);
  expect(findMentionCandidates(paths, 'docs')).toEqual(['docs/']);
});

test('lists six folders and as many files as then fit', () => {
  const paths = listMentionPaths(Array.from({ length: 20 }, (_, index) => `folder${index}/file`));
  const found = findMentionCandidates(paths, '');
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
