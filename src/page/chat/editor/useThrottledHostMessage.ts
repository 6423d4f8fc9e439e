import { useCallback, useRef } from 'react';

const PAUSE_MS = 2000;

/** Posts this message at once, but not again before two seconds are over. */
export function useThrottledHostMessage(type: string): () => void {
  const postedAt = useRef(-Infinity);
  return useCallback(() => {
    const now = performance.now();
    if (now - postedAt.current < PAUSE_MS) return;
    postedAt.current = now;
    orvanteelHost.postMessage({ type });
  }, [type]);
}
