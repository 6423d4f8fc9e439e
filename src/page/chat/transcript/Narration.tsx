import { useEffect, useState } from 'react';
import { say } from '../../kit/text/say.ts';
import type { TranscriptRow } from '../../rows/types.ts';
import { TurnNarrator } from './TurnNarrator.ts';

interface NarrationProps {
  rows: readonly TranscriptRow[];
  /** A response is running. */
  isRunning: boolean;
  /** An error is shown, which is announced by itself. */
  hasFailed: boolean;
}

/** Tells screen readers what a response says and asks while it runs. The transcript itself changes too often for them. */
export function Narration({ rows, isRunning, hasFailed }: NarrationProps) {
  const [narrator] = useState(() => new TurnNarrator());
  useEffect(() => say(...narrator.read(rows, isRunning, hasFailed)), [narrator, rows, isRunning, hasFailed]);
  return null;
}
