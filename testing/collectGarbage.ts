import { setImmediate } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';

/** What only weak references still hold is gone afterwards. */
export async function collectGarbage(): Promise<void> {
  setFlagsFromString('--expose-gc');
  const collect = runInNewContext('gc') as () => void;
  // An object stays until the work that has looked at it has ended, and some objects hold others.
  for (let time = 0; time < 5; time++) {
    await setImmediate();
    collect();
  }
}
