import { expect, test } from 'vitest';
import { fileLinkTarget, looksLikePath } from './fileLinks.ts';

const files = ['src/upload.ts', './README.md', 'src/upload/'];

test.each([
  ['src/upload.ts', true, 'src/upload.ts'],
  [' ./src/upload.ts ', true, 'src/upload.ts'],
  ['src\\upload.ts', true, 'src/upload.ts'],
  ['README.md', true, 'README.md'],
  ['src/upload/', true, ''],
  ['src/missing.ts', true, ''],
  ['https://docs.test/src/upload.ts', false, ''],
  ['sendChunk', false, ''],
  ['a/b\nc', false, ''],
])('%j looks like a path: %s, and opens %j', (text, looksLike, target) => {
  expect(looksLikePath(text)).toBe(looksLike);
  expect(fileLinkTarget(text, files)).toBe(target);
});
