/*
 * Runs `someAtOnce` over 5000 numbers while counting how many are being worked on.
 */
import { setImmediate } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { someAtOnce } from './someAtOnce.ts';

test('of thousands of files only some are open at once, and the results stay in order', async () => {
  let [open, mostOpen] = [0, 0];
  const files = Array.from({ length: 5000 }, (_, index) => index);
  const results = await someAtOnce(files, async file => {
    mostOpen = Math.max(mostOpen, ++open);
    // Every seventh finishes later than its neighbours, so results collected as they finish would
    // be out of order.
    if (file % 7 === 0) await setImmediate();
    open--;
    return file;
  });
  expect(results).toEqual(files);
  expect(mostOpen).toBeLessThan(100);
});
