import { isSummaryMessage, type CanonicalMessage, type TabMention } from '../../protocol/messages.ts';
import type { ActiveTurn, AskRow, TranscriptRow } from './types.ts';
import { askRow, askText, mentionsFromText, messageTurnId } from './historyRows.ts';
import { historyRowId } from './rowIds.ts';
import { changeRows, withFields } from './rowList.ts';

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
  turnId?: string,
): TranscriptRow[] {
  const id = historyRowId(conversationId, messageIndex, 'user');
  const ask = askRow(message, id);
  if (turnId) ask.turnId = turnId;
  if (replaceFromIndex !== undefined) {
    const replacedId = historyRowId(conversationId, replaceFromIndex, 'user');
    const index = findUniqueAskRow(rows, replacedId, turnId);
    return index === -1 ? rows : [...rows.slice(0, index), ask];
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
  const known = rows[index] as AskRow;
  return rows.with(index, turnId || !known.turnId ? ask : { ...ask, turnId: known.turnId });
}

/** The position of the only ask of the turn, or without a turn id of the only one with this id; else -1. */
export function findUniqueAskRow(rows: TranscriptRow[], askId: string, turnId?: string): number {
  const matches = (row: TranscriptRow) =>
    row.type === 'ask' && (turnId ? row.turnId === turnId : row.id === askId);
  const index = rows.findIndex(matches);
  return rows.findLastIndex(matches) === index ? index : -1;
}

/** The position of the running turn's ask, or -1. */
export function findTurnAskRow(rows: TranscriptRow[], turn: ActiveTurn | undefined): number {
  const { turnId, canonicalAskId } = turn ?? {};
  const byTurn = turnId ? rows.findIndex(row => row.type === 'ask' && row.turnId === turnId) : -1;
  if (byTurn !== -1 || !canonicalAskId) return byTurn;
  // Since a summary counts the messages anew, an earlier ask may have had the same id.
  return rows.findLastIndex(
    row => row.type === 'ask' && (row.id === canonicalAskId || row.transcriptId === canonicalAskId),
  );
}

export function tagTurnAskRow(rows: TranscriptRow[], turn: ActiveTurn | undefined): TranscriptRow[] {
  const index = turn?.turnId ? findTurnAskRow(rows, turn) : -1;
  if (index === -1) return rows;
  const tagged = withFields(rows[index] as AskRow, { turnId: turn!.turnId });
  return tagged === rows[index] ? rows : rows.with(index, tagged);
}

export function lastAskIndex(rows: TranscriptRow[]): number {
  return rows.findLastIndex(({ type }) => type === 'ask');
}

/** Whether stored rows show this history, and no other. */
export function rowsMatchHistory(rows: TranscriptRow[], messages: CanonicalMessage[]): boolean {
  if (rows.length === 0) return false;
  const asks = rows.filter(row => row.type === 'ask');
  const questions = messages.filter(({ role }) => role === 'user');
  const isShown = (message: CanonicalMessage, index: number) => {
    const ask = asks[index]!;
    const sent = mentionsFromText(message);
    return isAskOf(ask, message) && (sent.length === 0 || sameMentions(ask.mentions, sent));
  };
  if (asks.length !== questions.length || !questions.every(isShown)) return false;
  const hasSummaryRow = rows.some(({ type }) => type === 'summary');
  return hasSummaryRow === messages.some(isSummaryMessage);
}

/** Cuts the rows of turns that the history has lost at its end. */
export function trimRowsToHistory(rows: TranscriptRow[], messages: CanonicalMessage[]): TranscriptRow[] {
  const questions = messages.filter(({ role }) => role === 'user');
  let count = 0;
  for (const [index, row] of rows.entries()) {
    if (row.type !== 'ask') continue;
    const question = questions[count++];
    if (!question) return rows.slice(0, index);
    if (!isAskOf(row, question)) return rows;
  }
  return rows;
}

/** The same words may have been sent twice. */
function isAskOf({ text, turnId }: AskRow, message: CanonicalMessage) {
  const sentId = messageTurnId(message);
  return text === askText(message) && (!turnId || !sentId || turnId === sentId);
}

function sameMentions(mentions: TabMention[] | undefined, others: TabMention[]) {
  return (
    mentions?.length === others.length &&
    mentions.every(
      ({ fileName, fullPath }, index) =>
        fileName === others[index]!.fileName && fullPath === others[index]!.fullPath,
    )
  );
}
