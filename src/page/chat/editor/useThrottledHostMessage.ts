import { useCallback, useRef } from 'react';
import { carryOut } from '../../kit/requests/pageActions.ts';

const PAUSE_MS = 2000;

/** Posts this message at once, but not again before two seconds are over. */
export function useThrottledHostMessage(type: 'refreshCommands'): () => void {
  const postedAt = useRef(-Infinity);
  return useCallback(() => {
    const now = performance.now();
    if (now - postedAt.current < PAUSE_MS) return;
    postedAt.current = now;
    carryOut({ type });
  }, [type]);
}
