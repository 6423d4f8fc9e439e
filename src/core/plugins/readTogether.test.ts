/*
 * Counts reads to show that calls made together get the same one.
 */
import { expect, test } from 'vitest';
import { readTogether } from './readTogether.ts';

test('who asks at the same time shares a read, and who asks during it gets what is newer', async () => {
  let reads = 0;
  let later: Promise<number> | undefined;
  const ask = readTogether(async () => {
    const read = ++reads;
    // `next` is already cleared when the read runs, so this starts a second one.
    if (read === 1) later = ask();
    return read;
  });
  expect(await Promise.all([ask(), ask()])).toEqual([1, 1]);
  expect(await later).toBe(2);
});
