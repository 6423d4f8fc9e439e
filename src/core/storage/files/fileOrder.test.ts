/*
 * Shows which steps may start others in inFileOrder: a nested one is refused even for a different
 * file, but work that outlives its step may queue again.
 */
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { folderForTest } from '../../../../testing/folderForTest.ts';
import { inFileOrder } from './fileOrder.ts';

test('a step that would hold its file while it waits for another one fails at once', async () => {
  const folder = await folderForTest();
  const [first, second] = [join(folder, 'first'), join(folder, 'second')];
  const nested = inFileOrder(first, () => inFileOrder(second, async () => {}));
  await expect(nested).rejects.toThrow(`The step for ${first} must not start another one for ${second}.`);

  // What a step has begun and nobody waits for in it is free to go on.
  let later: Promise<string> | undefined;
  // This step ends without waiting for the 20 ms, so its turn is over when the inner one asks.
  await inFileOrder(first, async () => {
    later = delay(20).then(() => inFileOrder(first, async () => 'done'));
  });
  expect(await later).toBe('done');
});
