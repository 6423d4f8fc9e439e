/*
 * Checks that a combined signal ends with a TimeoutError once its limit has passed, or with the
 * caller's reason if that comes first.
 */
import { expect, test } from 'vitest';
import { collectGarbage } from '../../testing/collectGarbage.ts';
import { signalWithTimeout } from './signalWithTimeout.ts';

test('a signal with a timeout fires for either reason, however much memory is tidied meanwhile', async () => {
  const reasonOf = (signal: AbortSignal) =>
    new Promise(resolve => signal.addEventListener('abort', () => resolve(signal.reason)));
  const stop = new AbortController();
  // 900 seconds can't pass within the test, so only the stop ends this one.
  const stopped = reasonOf(signalWithTimeout(stop.signal, 900_000));
  const late = [stop.signal, undefined].map(signal => reasonOf(signalWithTimeout(signal, 100)));
  await collectGarbage();
  expect(await Promise.all(late)).toMatchObject([{ name: 'TimeoutError' }, { name: 'TimeoutError' }]);
  stop.abort('stopped');
  expect(await stopped).toBe('stopped');
});
