import { isSummaryNotice } from '../../../protocol/conversation/summaryNotice.ts';
import type { TranscriptRow } from '../../rows/types.ts';
import { estimatedHeight, FORK_BANNER_HEIGHT, rowText } from './rowHeights.ts';

/** Something in the list: a row, or the banner "Forked from conversation". */
export interface Entry {
  row: TranscriptRow | null;
  /** Stays with the row; the page reads it from the element's `data-message-key`. */
  key: string;
  /** The same object for the same key, so that heights needn't be looked up with each word that arrives. */
  size: EntrySize;
  /** A question that its reader may have begun to answer. */
  isOpenQuestion: boolean;
}

export interface EntrySize {
  /** With the gap below. */
  height: number;
  /** Otherwise it is estimated. */
  isMeasured: boolean;
}

/** A row that is shown, with what its place among the others tells about it. */
export interface RowEntry extends Entry {
  row: TranscriptRow;
  /** React's. The user's message keeps it when a summary gives it another place in the history, and with it its editor. */
  elementKey: string;
  /** Among the rows that are shown. */
  index: number;
  /** Among the user's messages; -1 for other rows. */
  askIndex: number;
  /** So many of the user's messages there are up to here. */
  askCount: number;
  /** The last place up to here where a summary stands for what came before; -1 when there is none. */
  summaryIndex: number;
  /** The user's message after a reply that has no footer, which would keep them apart. */
  needsSpace: boolean;
  /** In the list that it was made of. */
  sourceIndex: number;
}

/** Finds the rows that have something to show. When only the end of the list has changed, it looks only at that. */
export class EntryList {
  #rows: readonly TranscriptRow[] = [];
  #entries: readonly RowEntry[] = [];
  readonly #keys = new Set<string>();
  readonly #sizes = new Map<string, EntrySize>();
  readonly #forkBanner: Entry = {
    row: null,
    key: 'fork-banner',
    size: { height: FORK_BANNER_HEIGHT, isMeasured: false },
    isOpenQuestion: false,
  };

  of(rows: readonly TranscriptRow[]): readonly RowEntry[] {
    const before = this.#rows;
    let same = 0;
    while (same < rows.length && rows[same] === before[same]) same++;
    if (same === rows.length && same === before.length) return this.#entries;

    let kept = this.#entries.length;
    while (kept > 0 && this.#entries[kept - 1]!.sourceIndex >= same) kept--;
    for (const { key, elementKey } of this.#entries.slice(kept)) {
      this.#keys.delete(key);
      this.#keys.delete(elementKey);
    }
    const entries = this.#entries.slice(0, kept);
    for (let sourceIndex = same; sourceIndex < rows.length; sourceIndex++) {
      const row = rows[sourceIndex]!;
      if (isVisibleRow(row)) entries.push(this.#entryOf(row, sourceIndex, entries));
    }
    this.#rows = rows;
    this.#entries = entries;
    this.#forgetOldSizes();
    return entries;
  }

  /** Puts the banner before the row with this id, or at the end. */
  withForkBanner(rows: readonly RowEntry[], beforeId: string | null | undefined): Entry[] {
    const index = beforeId ? rows.findIndex(({ row }) => row.id === beforeId) : -1;
    const before = index < 0 ? rows.length : index;
    return [...rows.slice(0, before), this.#forkBanner, ...rows.slice(before)];
  }

  #entryOf(row: TranscriptRow, sourceIndex: number, before: readonly RowEntry[]): RowEntry {
    const index = before.length;
    const previous = before.at(-1);
    const isAsk = row.type === 'ask';
    const asksBefore = previous?.askCount ?? 0;
    // Rows of long ago can share an id, as they had it from their tool call.
    let key = measurementKey(row, index);
    if (this.#keys.has(key)) key += `:${index}`;
    this.#keys.add(key);
    const turnKey = row.type === 'ask' && row.turnId ? `turn:${row.turnId}` : key;
    const elementKey = this.#keys.has(turnKey) ? key : turnKey;
    this.#keys.add(elementKey);
    return {
      row,
      key,
      elementKey,
      size: this.#sizeOf(key, row),
      isOpenQuestion: row.type === 'plan_question' && !row.mcpAuthentication && !row.submittedAnswers,
      index,
      askIndex: isAsk ? asksBefore : -1,
      askCount: asksBefore + (isAsk ? 1 : 0),
      summaryIndex: isSummaryBoundary(row) ? index : (previous?.summaryIndex ?? -1),
      needsSpace: isAsk && previous !== undefined && previous.row.type !== 'ask' && !hasFooter(previous.row),
      sourceIndex,
    };
  }

  #sizeOf(key: string, row: TranscriptRow) {
    let size = this.#sizes.get(key);
    if (!size) this.#sizes.set(key, (size = { height: 0, isMeasured: false }));
    if (!size.isMeasured) size.height = estimatedHeight(row);
    return size;
  }

  /** Those of rows that are gone, once they are many. */
  #forgetOldSizes() {
    if (this.#sizes.size <= 2 * this.#entries.length + 100) return;
    for (const key of this.#sizes.keys()) if (!this.#keys.has(key)) this.#sizes.delete(key);
  }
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
  const start = (field: 'text' | 'code') => rowText(row, field).slice(0, 64);
  return `${row.type || 'msg'}:${start('text')}:${start('code')}:${index}`;
}

const hasFooter = (row: TranscriptRow) =>
  row.type === 'llm_message' && Boolean(row.turnFooter ?? row.sideFooter);

function isSummaryBoundary(row: TranscriptRow) {
  const { meta } = row as { meta?: { kind?: string } };
  return isSummaryNotice(row) || row.type === 'summary' || meta?.kind === 'conversation_summary';
}

function hasText(text: unknown) {
  return typeof text === 'string' && /\S/.test(text);
}
