/*
 * Checks which inline code counts as a path, which listed file it opens, and how short its name
 * can get. An empty target means that nothing opens, even where the text looks like a path.
 */
import { expect, test } from 'vitest';
import { fileLinkTarget, looksLikePath, shortFileName } from './fileLinks.ts';

// As macOS stores it.
const overview = 'Übersicht.md'.normalize('NFD');
const files = ['src/upload.ts', './README.md', 'src/upload/', overview];

test.each([
  ['src/upload.ts', true, 'src/upload.ts'],
  [' ./src/upload.ts ', true, 'src/upload.ts'],
  ['src\\upload.ts', true, 'src/upload.ts'],
  ['README.md', true, 'README.md'],
  ['README.md:102', true, 'README.md:102'],
  ['Übersicht.md', true, 'Übersicht.md'],
  [overview, true, 'Übersicht.md'],
  ['src/missing.ts:102', true, ''],
  ['src/upload/', true, ''],
  ['src/missing.ts', true, ''],
  ['https://docs.test/src/upload.ts', false, ''],
  ['sendChunk', false, ''],
  ['a/b\nc', false, ''],
])('%j looks like a path: %s, and opens %j', (text, looksLike, target) => {
  expect(looksLikePath(text)).toBe(looksLike);
  expect(fileLinkTarget(text, files)).toBe(target);
});

test.each([
  ['src/upload.ts', 'upload.ts'],
  ['src/client/index.ts', 'client/index.ts'],
  ['src/client/index.ts:102', 'client/index.ts:102'],
  ['index.ts', 'index.ts'],
  ['a/x/main.ts', 'a/x/main.ts'],
])('%s is called %s', (path, name) => {
  const files = ['src/upload.ts', 'src/client/index.ts', 'src/server/index.ts', 'index.ts'];
  // A name grows by folders until no other file ends the same: x/main.ts would also fit
  // b/x/main.ts, so a/x/main.ts stays whole, while upload.ts is unique at once.
  expect(shortFileName(path, [...files, 'a/x/main.ts', 'b/x/main.ts'])).toBe(name);
});
