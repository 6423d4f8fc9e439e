import type { Off } from '../../../protocol/values/off.ts';

/**
 * The page ends: only what `save` sends before it returns still arrives. The browser gives it half a second, which a busy
 * page misses. But first it asks whether anything objects, and waits for the answer, so `save` is called then, too.
 */
export function onPageEnd(save: () => void): Off {
  const events = ['beforeunload', 'pagehide'];
  for (const event of events) addEventListener(event, save);
  return () => {
    for (const event of events) removeEventListener(event, save);
  };
}
