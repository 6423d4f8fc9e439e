/*
 * Checks that the changes between two texts are as few as expected and really turn one into the
 * other.
 */
import { expect, test } from 'vitest';
import { textChanges } from './textChanges.ts';

test.each([
  ['', 'a\n', 1],
  ['a\nb\nc\nd\ne', 'A\nb\nc\nd\nE\n', 2],
  ['a\nb\nc\n', 'a\nc\n', 1],
  ['a\nb\nc\n', 'new\na\nb\nc\nnew\n', 2],
  ['let a;\nb\n', 'let new;\nlet a;\nB\n', 2],
  ['one line', 'one fine line', 1],
  ['same', 'same', 0],
])('%j becomes %j by %i changes', (old, next, count) => {
  const changes = textChanges(old, next);
  expect(changes).toHaveLength(count);
  // From the last to the first, as places count in the old text and earlier ones must not shift.
  const made = changes.reduceRight(
    (text, { from, to, start, end }) => text.slice(0, from) + next.slice(start, end) + text.slice(to),
    old,
  );
  expect(made).toBe(next);
});
