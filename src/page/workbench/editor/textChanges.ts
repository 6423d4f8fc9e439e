import type { Text } from '@codemirror/state';
import { diffArrays } from 'diff';

/** Beyond it, one change that covers all others will do. */
const MAX_DIFF_MS = 100;

export interface TextChange {
  /** The part of the old text that goes. */
  from: number;
  to: number;
  /** The part of the new text that comes in its place. */
  start: number;
  end: number;
}

/** What turns one text into the other, line by line, so that all that stands between the changes stays itself. */
export function textChanges(old: string, next: string): TextChange[] {
  if (old === next) return [];
  const whole = narrowed(old, next, { from: 0, to: old.length, start: 0, end: next.length });
  // A new line may begin as the next one does, so lines are only compared as a whole.
  const before = whole.from - (old.slice(0, whole.from).lastIndexOf('\n') + 1);
  const behind = (old.indexOf('\n', whole.to) + 1 || old.length) - whole.to;
  const oldLines = linesOf(old.slice(whole.from - before, whole.to + behind));
  const nextLines = linesOf(next.slice(whole.start - before, whole.end + behind));
  const parts = diffArrays(oldLines, nextLines, { timeout: MAX_DIFF_MS });
  if (!parts) return [whole];

  const changes: TextChange[] = [];
  let from = whole.from - before;
  let start = whole.start - before;
  let change: TextChange | null = null;
  for (const { added, removed, value } of parts) {
    const length = value.reduce((sum, line) => sum + line.length, 0);
    if (added || removed) {
      if (!change) changes.push((change = { from, to: from, start, end: start }));
      if (removed) change.to += length;
      else change.end += length;
    } else change = null;
    if (!added) from += length;
    if (!removed) start += length;
  }
  return changes.map(each => narrowed(old, next, each));
}

/** Answers where a place in the old text is in the new one. Within a changed part the line number is the best guess. */
export function carriedOver(old: Text, next: Text, changes: TextChange[]) {
  return (at: number): number => {
    let shift = 0;
    for (const { from, to, start, end } of changes) {
      if (at <= from) break;
      if (at < to) {
        const { number, from: lineStart } = old.lineAt(at);
        const line = next.line(
          Math.min(next.lineAt(start).number + number - old.lineAt(from).number, next.lineAt(end).number),
        );
        return Math.min(line.from + at - lineStart, line.to);
      }
      shift = end - to;
    }
    return at + shift;
  };
}

/** Each with its line break. */
const linesOf = (text: string) => text.match(/[^\n]*\n|[^\n]+$/g) ?? [];

/** Without what is the same at both ends. */
function narrowed(old: string, next: string, { from, to, start, end }: TextChange): TextChange {
  while (from < to && start < end && old.charCodeAt(from) === next.charCodeAt(start)) {
    from++;
    start++;
  }
  while (to > from && end > start && old.charCodeAt(to - 1) === next.charCodeAt(end - 1)) {
    to--;
    end--;
  }
  return { from, to, start, end };
}
