import type { Timing, TranscriptRow } from './types.ts';
import { changeRows, removeRows, withFields } from './rowList.ts';
import { eventTime } from './eventTime.ts';

function isThinkingRow(row: TranscriptRow | undefined): boolean {
  return row?.type === 'status' && (row.id === 'thinking' || /^thinking/i.test(row.text));
}

/** Only says that work is going on, so what follows it still belongs to what came before. */
export function isTransparentRow(row: TranscriptRow | undefined): boolean {
  return !row || isThinkingRow(row) || (row.type === 'status' && row.loading === true);
}

/** The position of the last row that is not transparent, or -1. */
export function lastSolidRowIndex(rows: TranscriptRow[]): number {
  return rows.findLastIndex(row => !isTransparentRow(row));
}

export function splitTrailingThinking(rows: TranscriptRow[]): {
  rest: TranscriptRow[];
  thinking?: TranscriptRow;
} {
  const last = rows.at(-1);
  return isThinkingRow(last) ? { rest: rows.slice(0, -1), thinking: last } : { rest: rows };
}

export function dropLoadingStatusRows(rows: TranscriptRow[]): TranscriptRow[] {
  return removeRows(rows, row => row.type === 'status' && (row.id === 'thinking' || row.loading === true));
}

export function dropBlankStreamingReplies(rows: TranscriptRow[]): TranscriptRow[] {
  return removeRows(rows, row => row.type === 'llm_message' && row.streaming && !row.text.trim());
}

export function stopReplyRows(rows: TranscriptRow[]): TranscriptRow[] {
  return changeRows(rows, row => (row.type === 'llm_message' ? withFields(row, { streaming: false }) : row));
}

export function stopReasoningRows(rows: TranscriptRow[]): TranscriptRow[] {
  return changeRows(rows, row =>
    row.type === 'reasoning' && row.streaming ? { ...row, ...stoppedNow(row) } : row,
  );
}

/** The fields of a thought that ends here. */
export function stoppedNow(thought: Timing): Timing & { streaming: false } {
  return { streaming: false, ...reasoningTiming({ ...thought, streaming: false }) };
}

/** Counts from the first call on. A thought that goes on has no duration until it stops again. */
export function reasoningTiming({
  startedAt = eventTime(),
  durationMs,
  streaming,
}: Timing & { streaming: boolean }): Timing {
  if (streaming) return { startedAt, durationMs: undefined };
  return { startedAt, durationMs: durationMs ?? Math.max(1, eventTime() - startedAt) };
}
