import type { ReactNode } from 'react';
import type { LinePreview } from '../../../protocol/workspaceFiles.ts';

export function HighlightedMatchText({ text, ranges }: LinePreview) {
  const parts: ReactNode[] = [];
  let shown = 0;
  for (const [start, end] of ranges.toSorted(([left], [right]) => left - right)) {
    if (start < shown) continue;
    parts.push(text.slice(shown, start), <mark key={start}>{text.slice(start, end)}</mark>);
    shown = end;
  }
  return (
    <span className="text-match-text">
      {parts}
      {text.slice(shown)}
    </span>
  );
}
