/*
 * Checks that a query matches where a word of the path begins, whatever its case or the way its
 * accents are encoded.
 */
import { expect, test } from 'vitest';
import { isTypedPath } from './isTypedPath.ts';

test.each([
  ['src/app/main.ts', 'app/m', true],
  ['release notes.md', 'notes', true],
  ['docs/U\u0308bersicht.md', 'übers', true],
  ['src/reapply/apply.ts', 'apply', true],
  ['domain.ts', 'main', false],
])('Enter takes %s for "@%s": %s', (path, query, isTaken) => {
  expect(isTypedPath(path, query)).toBe(isTaken);
});
