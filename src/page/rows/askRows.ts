import type { CanonicalMessage } from '../../protocol/conversation/messages.ts';
import { cutTranscript } from '../../protocol/conversation/summaryNotice.ts';
import type { TranscriptRow } from './types.ts';
import { askRow } from './historyRows.ts';
import { historyRowId, userIndexFromRowId } from './rowIds.ts';
import { changeRows } from './rowList.ts';

/**
 * Shows the user's message as the main process has recorded it. With `replaceFromIndex` it takes the place of an
 * earlier message, and all that followed that one goes.
 */
export function upsertAskRow(
  rows: TranscriptRow[],
  message: CanonicalMessage,
  messageIndex: number,
  replaceFromIndex: number | undefined,
  conversationId: string,
): TranscriptRow[] {
  const id = historyRowId(conversationId, messageIndex, 'user');
  const ask = askRow(message, id);
  if (replaceFromIndex !== undefined) {
    const replacedId = historyRowId(conversationId, replaceFromIndex, 'user');
    const index = findUniqueAskRow(rows, replacedId, ask.turnId);
    const isInHistory = (row: TranscriptRow) => userIndexFromRowId(row.id, conversationId) !== -1;
    return index === -1 ? rows : [...cutTranscript(rows, index, isInHistory), ask];
  }
  const index = rows.findIndex(
    row => row.type === 'ask' && (ask.turnId && row.turnId ? row.turnId === ask.turnId : row.id === id),
  );
  if (index === -1) {
    // The place in the history that an earlier turn's row claims is this one's.
    const others = changeRows(rows, row =>
      row.type === 'ask' && row.id === id
        ? { ...row, id: undefined, key: row.key ?? `${id}:${row.turnId}` }
        : row,
    );
    return [...others, ask];
  }
  return rows.with(index, ask);
}

/** The position of the only ask of the turn, or without a turn id of the only one with this id; else -1. */
export function findUniqueAskRow(rows: TranscriptRow[], askId: string, turnId?: string): number {
  const matches = (row: TranscriptRow) =>
    row.type === 'ask' && (turnId ? row.turnId === turnId : row.id === askId);
  const index = rows.findIndex(matches);
  return rows.findLastIndex(matches) === index ? index : -1;
}

export function lastAskIndex(rows: TranscriptRow[]): number {
  return rows.findLastIndex(({ type }) => type === 'ask');
}
