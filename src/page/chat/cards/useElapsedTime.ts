/*
 * Measures how long something takes: an interval counts while it runs, and a known duration
 * replaces the count once it has stopped.
 */
import { useEffect, useRef, useState } from 'react';
import type { Timing } from '../../rows/types.ts';

const positive = (value: number | undefined) => (value !== undefined && value > 0 ? value : undefined);

/** Milliseconds that something has taken; counts on each second while it runs. */
export function useElapsedTime({ startedAt, durationMs }: Timing, running: boolean): number {
  const [elapsed, setElapsed] = useState(positive(durationMs) ?? 0);
  const beganAt = useRef<number | undefined>(undefined);
  const start = positive(startedAt);
  const duration = positive(durationMs);

  useEffect(() => {
    const sinceStart = () => Math.max(1, Date.now() - (beganAt.current ?? Date.now()));
    if (!running) {
      if (duration !== undefined) setElapsed(duration);
      else if (beganAt.current !== undefined) setElapsed(sinceStart());
      // Cleared only after the last reading above, so that a later run does not count from the old
      // start.
      beganAt.current = undefined;
      return;
    }
    // Without a given start, the first moment is kept when the effect runs again, so the count
    // does not jump back.
    beganAt.current = start ?? beganAt.current ?? Date.now();
    setElapsed(sinceStart());
    const timer = setInterval(() => setElapsed(sinceStart()), 1000);
    return () => clearInterval(timer);
  }, [running, start, duration]);
  return elapsed;
}
