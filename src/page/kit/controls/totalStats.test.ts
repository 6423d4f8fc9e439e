/*
 * Checks how line counts add up when some changes are binary.
 */
import { expect, test } from 'vitest';
import { totalStats } from './totalStats.ts';

test('a picture among the changes does not hide the lines of the others', () => {
  const picture = { additions: 0, deletions: 0, binary: true } as const;
  expect(totalStats([{ additions: 4, deletions: 1 }, picture, { additions: 2, deletions: 0 }])).toEqual({
    additions: 6,
    deletions: 1,
  });
  // Only when all changes are binary is the total binary too.
  expect(totalStats([picture, picture])).toEqual(picture);
});
