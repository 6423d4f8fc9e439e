import { isSummaryNotice } from '../rows/summaryRecovery.ts';
import type { TranscriptRow } from '../types.ts';

/** A row that is shown, with what its place among the others tells about it. */
export interface ListEntry {
  row: TranscriptRow;
  /** Stays with the row; the page reads it from the element's `data-message-key`. */
  key: string;
  /** Among the rows that are shown. */
  index: number;
  /** Among the user's messages; -1 for other rows. */
  askIndex: number;
  /** So many of the user's messages there are up to here. */
  askCount: number;
  /** The last place up to here where a summary stands for what came before; -1 when there is none. */
  summaryIndex: number;
  /** In the list that it was made of. */
  sourceIndex: number;
}

/** "Forked from conversation" */
export const forkBanner = { key: 'fork-banner', row: null };
export type Entry = ListEntry | typeof forkBanner;

/** Puts the banner before the row with this id, or at the end. */
export function withForkBanner(rows: readonly ListEntry[], beforeId: string | null | undefined): Entry[] {
  const index = beforeId ? rows.findIndex(({ row }) => row.id === beforeId) : -1;
  const before = index < 0 ? rows.length : index;
  return [...rows.slice(0, before), forkBanner, ...rows.slice(before)];
}

/** Finds the rows that have something to show. When only the end of the list has changed, it looks only at that. */
export class EntryList {
  #rows: readonly TranscriptRow[] = [];
  #entries: readonly ListEntry[] = [];

  of(rows: readonly TranscriptRow[]): readonly ListEntry[] {
    const before = this.#rows;
    let same = 0;
    while (same < rows.length && rows[same] === before[same]) same++;
    if (same === rows.length && same === before.length) return this.#entries;

    let kept = this.#entries.length;
    while (kept > 0 && this.#entries[kept - 1]!.sourceIndex >= same) kept--;
    const entries = this.#entries.slice(0, kept);
    for (let sourceIndex = same; sourceIndex < rows.length; sourceIndex++) {
      const row = rows[sourceIndex]!;
      if (isVisibleRow(row)) entries.push(entryOf(row, sourceIndex, entries.at(-1), entries.length));
    }
    this.#rows = rows;
    this.#entries = entries;
    return entries;
  }
}

function entryOf(
  row: TranscriptRow,
  sourceIndex: number,
  previous: ListEntry | undefined,
  index: number,
): ListEntry {
  const isAsk = row.type === 'ask';
  const asksBefore = previous?.askCount ?? 0;
  return {
    row,
    key: measurementKey(row, index),
    index,
    askIndex: isAsk ? asksBefore : -1,
    askCount: asksBefore + (isAsk ? 1 : 0),
    summaryIndex: isSummaryBoundary(row) ? index : (previous?.summaryIndex ?? -1),
    sourceIndex,
  };
}

export function isVisibleRow(row: TranscriptRow): boolean {
  // Stored lists may hold anything.
  if (typeof row !== 'object' || row === null) return false;
  switch (row.type) {
    case 'llm_message':
    case 'reasoning':
    case 'plan_stream':
      return row.streaming || hasText(row.text);
    case 'status':
      return row.loading === true || hasText(row.text);
    case 'notice':
    case 'summary':
      return hasText(row.text);
    default:
      return true;
  }
}

export function measurementKey(row: TranscriptRow, index: number): string {
  if (row.id) return `id:${row.id}`;
  if (row.key) return `key:${row.key}`;
  const start = (field: 'text' | 'code') => textOf(row, field).slice(0, 64);
  return `${row.type || 'msg'}:${start('text')}:${start('code')}:${index}`;
}

export function textOf(row: TranscriptRow, field: 'text' | 'code'): string {
  const value = (row as Record<string, unknown>)[field];
  return typeof value === 'string' ? value : '';
}

/** A question that its reader may have begun to answer. */
export function isOpenQuestion(row: TranscriptRow): boolean {
  return row.type === 'plan_question' && !row.mcpAuthentication && !row.submittedAnswers;
}

function isSummaryBoundary(row: TranscriptRow) {
  const { meta } = row as { meta?: { kind?: string } };
  return isSummaryNotice(row) || row.type === 'summary' || meta?.kind === 'conversation_summary';
}

function hasText(text: unknown) {
  return typeof text === 'string' && /\S/.test(text);
}
