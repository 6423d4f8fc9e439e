import { textOf } from '../../../protocol/values/values.ts';
import type { TranscriptRow } from '../../rows/types.ts';

/** Below each row. */
export const ROW_GAP = 4;
export const FORK_BANNER_HEIGHT = 48;

/** So much is drawn above and below what can be seen. */
const OVERSCAN = 640;
/** Scrolling within such a band draws nothing new. */
const SCROLL_STEP = OVERSCAN / 2;
/** Until the height is known. */
const ASSUMED_HEIGHT = 900;

export interface Viewport {
  /** Rounded down; infinite at the end, so that it stays the end while the rows above find their heights. */
  top: number;
  height: number;
}

export function viewportOf({ scrollTop, clientHeight, scrollHeight }: HTMLElement): Viewport {
  const isAtEnd = scrollTop > 0 && scrollTop + clientHeight >= scrollHeight - 1;
  const top = isAtEnd ? Infinity : Math.floor(scrollTop / SCROLL_STEP) * SCROLL_STEP;
  return { top, height: clientHeight };
}

/** The rows to draw, from the first to before the last. `offsets` has the top of each row, and the total height. */
export function rangeInView(
  offsets: Float64Array,
  { top, height }: Viewport,
  overscan = OVERSCAN,
): [start: number, end: number] {
  const count = offsets.length - 1;
  if (count === 0) return [0, 0];
  const seenHeight = height || ASSUMED_HEIGHT;
  const seenTop = Math.min(Math.max(top, 0), Math.max(offsets[count]! - seenHeight, 0));
  const firstAfterStart = firstIndex(offsets, offset => offset > Math.max(seenTop - overscan, 0));
  const start = Math.min(Math.max(firstAfterStart - 1, 0), count - 1);
  const end = Math.min(
    firstIndex(offsets, offset => offset >= seenTop + seenHeight + overscan),
    count,
  );
  return [start, Math.min(Math.max(end, start + 1), count)];
}

/** By binary search, in offsets that only grow. */
function firstIndex(offsets: Float64Array, matches: (offset: number) => boolean) {
  let low = 0;
  let high = offsets.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (matches(offsets[middle]!)) high = middle;
    else low = middle + 1;
  }
  return low;
}

/** The field's text, if it has one. */
export function rowText(row: TranscriptRow, field: 'text' | 'code'): string {
  return textOf((row as Record<string, unknown>)[field]);
}

/** The height of a row that was never drawn, with the gap below it. */
export function estimatedHeight(row: TranscriptRow): number {
  const text = rowText(row, 'text') || rowText(row, 'code');
  const wrapped = Math.ceil(text.length / 90) * 22;
  // Of a long reply that streams in, this is asked with every word: only the first lines are looked at.
  const code = text ? text.split('\n', 40).length * 18 : 0;
  switch (row.type) {
    case 'ask':
      return 96 + wrapped + 120 * (row.images?.length ?? 0) + ROW_GAP;
    case 'llm_message':
    case 'plan_stream':
      return 120 + wrapped + code + ROW_GAP;
    case 'tool_activity':
      return 160 + Math.min(wrapped, 140) + ROW_GAP;
    case 'file_edit_progress':
      return 184;
    case 'diff':
      return 300 + Math.min(code, 360) + ROW_GAP;
    case 'limit_card':
    case 'auth_card':
    case 'terminal_command':
    case 'tool_card':
    case 'plan_question':
      return 244;
    case 'status':
    case 'notice':
      return 64 + Math.min(wrapped, 120) + ROW_GAP;
    case 'summary':
      return 110 + Math.min(wrapped, 220) + ROW_GAP;
    case 'plan_created':
      return 324;
    case 'reasoning':
      return 120 + wrapped + ROW_GAP;
    default:
      // Stored lists may hold anything.
      row satisfies never;
      return 120 + wrapped + ROW_GAP;
  }
}
