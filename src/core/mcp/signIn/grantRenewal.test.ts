/*
 * Checks that `refreshOnce` shares one renewal among simultaneous callers and forgets it once
 * settled.
 */
import { expect, test, vi } from 'vitest';
import { refreshOnce } from './grantRenewal.ts';

test('requests that need the same grant share one renewal; a failed one is tried again', async () => {
  const renew = vi
    .fn<() => Promise<void>>()
    .mockRejectedValueOnce(new Error('No network'))
    .mockResolvedValue();
  const first = [refreshOnce('grant', renew), refreshOnce('grant', renew)];
  await expect(Promise.allSettled(first)).resolves.toMatchObject([
    { status: 'rejected' },
    { status: 'rejected' },
  ]);
  await refreshOnce('grant', renew);
  // Three calls make two runs: the first two share the failure, the third starts anew.
  expect(renew).toHaveBeenCalledTimes(2);
});
