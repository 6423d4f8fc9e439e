import { expect, test } from 'vitest';
import { oneAtATime } from './oneAtATime.ts';

test('reads once more for all who have asked during a reading', async () => {
  const ends: (() => void)[] = [];
  const read = oneAtATime(() => new Promise(resolve => ends.push(resolve)));
  const all = read();
  void read();
  void read();
  expect(ends).toHaveLength(1);
  ends[0]!();
  await expect.poll(() => ends.length).toBe(2);
  ends[1]!();
  await all;
  expect(ends).toHaveLength(2);
});
