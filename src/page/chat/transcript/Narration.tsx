import { useEffect, useRef, useState } from 'react';
import { isDialogOpen } from '../../kit/isDialogOpen.ts';
import type { TranscriptRow } from '../../rows/types.ts';
import { TurnNarrator } from './TurnNarrator.ts';

/** What comes within this time is one text: screen readers don't keep the order of several at once. */
const COLLECTED_MS = 400;
/** A text that stays would be read again whenever a dialog closes. On a busy computer it takes long to reach the screen
 *  reader, which says nothing of what has gone by then. */
const SPOKEN_MS = 5000;

interface NarrationProps {
  rows: readonly TranscriptRow[];
  /** A response is running. */
  isRunning: boolean;
  /** An error is shown, which is announced by itself. */
  hasFailed: boolean;
}

/** Tells screen readers what a response says and asks while it runs. The transcript itself changes too often for them. */
export function Narration({ rows, isRunning, hasFailed }: NarrationProps) {
  const ref = useRef<HTMLDivElement>(null);
  const [narrator] = useState(() => new TurnNarrator());
  const unspoken = useRef<string[]>([]);
  useEffect(() => {
    const isWaiting = unspoken.current.length > 0;
    unspoken.current.push(...narrator.read(rows, isRunning, hasFailed));
    if (isWaiting || unspoken.current.length === 0) return;
    const speak = () => {
      // Nothing outside of a dialog is heard.
      if (isDialogOpen()) return void setTimeout(speak, COLLECTED_MS);
      const text = document.createElement('p');
      text.textContent = unspoken.current.splice(0).join('\n');
      ref.current?.append(text);
      setTimeout(() => text.remove(), SPOKEN_MS);
    };
    setTimeout(speak, COLLECTED_MS);
  }, [narrator, rows, isRunning, hasFailed]);
  return <div ref={ref} className="sr-only" aria-live="polite" />;
}
