/*
 * Splits a line at its matched ranges and renders two spans, the text before the first mark and
 * everything from that mark on.
 */
import type { ReactNode } from 'react';
import type { LinePreview } from '../../../protocol/workspace/workspaceFiles.ts';

export function HighlightedMatchText({ text, ranges }: LinePreview) {
  const parts: ReactNode[] = [];
  let shown = 0;
  for (const [start, end] of ranges.toSorted(([left], [right]) => left - right)) {
    // A range that overlaps one already marked is dropped: after [0, 4], [2, 6] is skipped.
    if (start < shown) continue;
    parts.push(text.slice(shown, start), <mark key={start}>{text.slice(start, end)}</mark>);
    shown = end;
  }
  const [before, ...others] = [...parts, text.slice(shown)];
  return (
    <span className="text-match-text">
      <span>{before}</span>
      <span>{others}</span>
    </span>
  );
}
