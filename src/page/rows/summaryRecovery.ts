import {
  findLastSummaryMessageIndex,
  isSummaryMessage,
  type CanonicalMessage,
} from '../../protocol/messages.ts';
import type { NoticeRow, TranscriptRow } from './types.ts';
import { lastAskIndex } from './askRows.ts';
import { dropStoppedErrorDuplicates } from './displayFilters.ts';
import { historyToRows, messageTurnId } from './historyRows.ts';
import { historyRowId } from './rowIds.ts';
import { changeRows, removeRows, withFields } from './rowList.ts';
import { callsOf, hasCall, resultsOfRows } from './toolCalls.ts';
import { failedActivityRow } from './toolLabels.ts';

// A summary replaces the messages before it. The rows that the user has watched stay: they are all that is left of
// those messages, and they say more than the history does. Only what they lack is added to them.

const restoredNotice: NoticeRow = {
  id: 'summary:restored',
  type: 'notice',
  text: 'Chat context summarized.',
};

/** The shown rows beside a summarized history. Nothing when there is no summary, or nothing to keep. */
export function preserveRenderedTranscript(
  rows: TranscriptRow[],
  messages: CanonicalMessage[],
  conversationId: string,
  workspaceName: string,
): TranscriptRow[] | null {
  if (!conversationId || rows.length === 0 || !messages.some(isSummaryMessage)) return null;
  const kept = removeRows(
    dropStoppedErrorDuplicates(rows, messages, conversationId),
    ({ type }) => type === 'summary',
  );
  if (kept.length === 0) return null;
  const start = findLastSummaryMessageIndex(messages) + 1;
  const turns = turnsFromHistory(messages, start, conversationId, workspaceName);
  const askIdByTurn = new Map(
    turns.map(({ turnId, askIndex }) => [turnId, historyRowId(conversationId, askIndex, 'user')]),
  );
  const rekeyed = changeRows(kept, row => {
    // An ask that has been through this before has both its key and its place in the history.
    const isAnchored =
      row.type === 'ask' && row.key && row.id && row.id === askIdByTurn.get(row.turnId ?? '');
    return isAnchored ? row : rekeyRenderedRow(row, conversationId);
  });
  const recovered = anchorRecoveredTurns(withUniqueKeys(rekeyed), turns, conversationId);
  if (recovered.some(isSummaryNotice)) return recovered;
  return insertSummaryNotice(recovered, messages, start, conversationId);
}

/** The same after the last turn was taken back: its rows go. */
export function preserveTranscriptAfterReset(
  rows: TranscriptRow[],
  messages: CanonicalMessage[],
  conversationId: string,
  workspaceName: string,
): TranscriptRow[] | null {
  if (rows.length === 0 || !messages.some(isSummaryMessage)) return null;
  const lastAsk = lastAskIndex(rows);
  const kept = lastAsk === -1 ? rows : rows.slice(0, lastAsk);
  const preserved = preserveRenderedTranscript(kept, messages, conversationId, workspaceName);
  return preserved ?? (lastAsk === -1 ? null : kept);
}

/** Ids tell the positions of messages, which a summary changes. What has lost its message gets a key instead. */
function rekeyRenderedRow(row: TranscriptRow, conversationId: string): TranscriptRow {
  const keyPrefix = `desktop-transcript:${conversationId}:`;
  const { id, key, transcriptId } = row;
  if (id?.startsWith(keyPrefix)) {
    return changedRow(row, {
      id: undefined,
      key: key ?? id,
      transcriptId: transcriptId ?? decodedOr(id.slice(keyPrefix.length), id),
    });
  }
  if (!id?.startsWith(`desktop-msg:${conversationId}:`)) return row;
  const originalId = transcriptId || id;
  return changedRow(row, {
    id: undefined,
    key: keyPrefix + encodeURIComponent(originalId),
    transcriptId: originalId,
  });
}

/** Each summary counts the messages anew, so rows from before different ones may have had the same id. */
function withUniqueKeys(rows: TranscriptRow[]): TranscriptRow[] {
  const known = new Set<string>();
  return changeRows(rows, row => {
    if (row.id || !row.key) return row;
    let { key } = row;
    for (let count = 2; known.has(key); count++) key = `${row.key}:${count}`;
    known.add(key);
    return changedRow(row, { key });
  });
}

function decodedOr(text: string, fallback: string) {
  try {
    return decodeURIComponent(text);
  } catch {
    return fallback;
  }
}

const changedByRow = new WeakMap<TranscriptRow, TranscriptRow>();

/** The same row and fields give the same object again, so that the row isn't drawn anew. */
function changedRow<Row extends TranscriptRow>(row: Row, fields: Partial<Row>): Row {
  const known = changedByRow.get(row) as Row | undefined;
  if (known && withFields(known, fields) === known) return known;
  const changed = withFields(row, fields);
  if (changed !== row) changedByRow.set(row, changed);
  return changed;
}

interface RebuiltTurn {
  turnId: string;
  /** The position of the user's message in the history. */
  askIndex: number;
  rows: TranscriptRow[];
}

/** The turns from a message on, each with its rows. What no known turn began belongs to none. */
function turnsFromHistory(
  messages: CanonicalMessage[],
  start: number,
  conversationId: string,
  workspaceName: string,
): RebuiltTurn[] {
  const turns: RebuiltTurn[] = [];
  let end = messages.length;
  for (let index = messages.length - 1; index >= Math.max(0, start); index--) {
    const message = messages[index]!;
    if (message.role !== 'user') continue;
    const turnId = messageTurnId(message);
    if (turnId) {
      const own = messages.slice(index, end);
      turns.push({ turnId, askIndex: index, rows: rowsOfTurn(own, conversationId, workspaceName, index) });
    }
    end = index;
  }
  return turns.reverse();
}

interface BuiltTurn {
  messages: CanonicalMessage[];
  origin: string;
  rows: TranscriptRow[];
}

const builtTurnByAsk = new WeakMap<CanonicalMessage, BuiltTurn>();

/** Only the turn that has changed is built anew. */
function rowsOfTurn(
  messages: CanonicalMessage[],
  conversationId: string,
  workspaceName: string,
  askIndex: number,
): TranscriptRow[] {
  const origin = JSON.stringify([conversationId, workspaceName, askIndex]);
  const built = builtTurnByAsk.get(messages[0]!);
  const isUnchanged =
    built?.origin === origin &&
    built.messages.length === messages.length &&
    built.messages.every((message, index) => message === messages[index]);
  if (isUnchanged) return built.rows;
  const rows = historyToRows(messages, conversationId, workspaceName, askIndex);
  builtTurnByAsk.set(messages[0]!, { messages, origin, rows });
  return rows;
}

/** Ties the shown turns to their messages again, and adds what they lack of them. */
function anchorRecoveredTurns(
  rows: TranscriptRow[],
  turns: RebuiltTurn[],
  conversationId: string,
): TranscriptRow[] {
  const asks = rows.flatMap((row, index) => (row.type === 'ask' ? { row, index } : []));
  const addedBefore = new Map<number, TranscriptRow[]>();
  const notes: string[] = [];
  let anchored = rows;
  let hasAnchor = false;
  let unplaced: RebuiltTurn[] = [];
  for (const turn of turns) {
    const { turnId, askIndex } = turn;
    const position = asks.findIndex(({ row }) => row.turnId === turnId);
    const ask = asks[position];
    if (!ask) {
      unplaced.push(turn);
      continue;
    }
    if (unplaced.length > 0) {
      notes.push(`${unplaced.length} turn(s) could not be placed before an existing turn`);
      unplaced = [];
    }
    hasAnchor = true;
    const tied = changedRow(ask.row, { id: historyRowId(conversationId, askIndex, 'user'), turnId });
    if (tied !== ask.row) anchored = anchored.with(ask.index, tied);
    const end = asks[position + 1]?.index ?? rows.length;
    const rebuilt = turn.rows.filter(({ type }) => type !== 'ask');
    const { rows: missing, limitation } = missingTurnRows(rows.slice(ask.index + 1, end), rebuilt);
    if (missing.length > 0) addedBefore.set(end, missing);
    if (limitation) notes.push(`turn ${turnId}: ${limitation}`);
  }
  if (unplaced.length > 0 && !hasAnchor) {
    notes.push(`${unplaced.length} turn(s) had no anchor in the transcript`);
    unplaced = [];
  }
  warnAbout(notes);
  if (addedBefore.size === 0 && unplaced.length === 0) return anchored;
  return [
    ...anchored.flatMap((row, index) => [...(addedBefore.get(index) ?? []), row]),
    ...(addedBefore.get(rows.length) ?? []),
    ...unplaced.flatMap(turn => turn.rows),
  ];
}

let lastWarning = '';

/** Once for each finding, as it comes up again whenever the transcript is put together. */
function warnAbout(notes: string[]) {
  const warning = notes.join('; ');
  if (warning && warning !== lastWarning) {
    console.warn(`[Desktop] Transcript recovery kept the rendered transcript: ${warning}`);
  }
  lastWarning = warning || lastWarning;
}

/** What the shown rows of a turn lack at their end. In doubt they stay as they are: a gap is better than a repetition. */
function missingTurnRows(
  rendered: TranscriptRow[],
  rebuilt: TranscriptRow[],
): { rows: TranscriptRow[]; limitation?: string } {
  const isKnown = callsOf(rendered);
  const hasReply = rendered.some(({ type }) => type === 'llm_message');
  const isShown = (row: TranscriptRow) =>
    hasCall(row) ? isKnown(row) : row.type === 'llm_message' && hasReply;
  const lastShown = rebuilt.findLastIndex(isShown);
  if (!rebuilt.slice(0, lastShown + 1).every(isShown)) {
    return { rows: [], limitation: 'rendered response has a gap, so nothing was added' };
  }
  const missing = rebuilt.slice(lastShown + 1);
  if (missing.every(row => row.type === 'llm_message' || hasCall(row))) return { rows: missing };
  return { rows: [], limitation: 'part of the response could not be placed, so nothing was added' };
}

function insertSummaryNotice(
  rows: TranscriptRow[],
  messages: CanonicalMessage[],
  start: number,
  conversationId: string,
) {
  const askIds = new Set<string | undefined>();
  for (let index = start; index < messages.length; index++) {
    if (messages[index]!.role === 'user') askIds.add(historyRowId(conversationId, index, 'user'));
  }
  const next = rows.findIndex(row => row.type === 'ask' && askIds.has(row.id));
  return rows.toSpliced(next === -1 ? rows.length : next, 0, restoredNotice);
}

export function isSummaryNotice({ type, id }: TranscriptRow): boolean {
  return type === 'notice' && (id === 'summary' || id?.startsWith('summary:') === true);
}

export function dropStaleSummaryNotices(
  rows: TranscriptRow[],
  messages: CanonicalMessage[],
): TranscriptRow[] {
  return messages.some(isSummaryMessage) ? rows : removeRows(rows, isSummaryNotice);
}

/** Edits whose result was unknown when their turn ended show as failed once the history knows of the error. */
export function restoreToolFailures(
  rows: TranscriptRow[],
  messages: CanonicalMessage[],
  conversationId: string,
  workspaceName: string,
): TranscriptRow[] {
  const isUncertain = (row: TranscriptRow): row is NoticeRow => row.type === 'notice' && hasCall(row);
  if (!rows.some(isUncertain)) return rows;
  const resultByRow = resultsOfRows(rows, isUncertain, messages, conversationId);
  return changeRows(rows, row => {
    const result = resultByRow.get(row);
    if (result?.type !== 'tool_failure') return row;
    return failedActivityRow(row, result.tool, result.args, result.error, workspaceName);
  });
}
