import { isLossMessage, isSummaryMessage, type CanonicalMessage } from '../../protocol/messages.ts';
import {
  dropAwaitShellItems,
  dropCancelledNotices,
  dropStoppedErrorDuplicates,
} from '../rows/displayFilters.ts';
import { lastAskIndex, rowsMatchHistory } from '../rows/askRows.ts';
import { askText, historyToRows, messageTurnId } from '../rows/historyRows.ts';
import {
  dropStaleSummaryNotices,
  preserveRenderedTranscript,
  restoreToolFailures,
} from '../rows/summaryRecovery.ts';
import { isUserMessageAfterSummary } from '../rows/canonicalMessages.ts';
import { settleConnectCards } from '../rows/connectCards.ts';
import { settleOpenCards } from '../rows/openCards.ts';
import { closeUnansweredQuestions } from '../rows/promptRows.ts';
import { mergeLiveRows } from '../rows/turnRows.ts';
import { applyFailedLabels } from '../rows/toolLabels.ts';
import type { AskRow, NoticeRow, TranscriptRow } from '../rows/types.ts';
import type { AppShellState, Conversation } from './appState.ts';
import { activeRun } from './conversationRecord.ts';
import { dedupeExploreItems } from './exploreItems.ts';
import { currentRecord, derive, isCurrentRunning, workspaceName } from './selectors.ts';

const LOSS_NOTICE_ID = 'summary:damaged';
const NO_ROWS: TranscriptRow[] = [];
const NO_MESSAGES: CanonicalMessage[] = [];

/** The rows that a conversation's transcript had, as long as they fit its messages; otherwise rows made of these. */
export function recoverRows(
  { id, chat, messages, interrupted }: Pick<Conversation, 'id' | 'chat' | 'messages' | 'interrupted'>,
  name: string,
): TranscriptRow[] {
  const isCutOff = endsInterrupted(chat, id);
  const rows = isCutOff && isBehind(chat, messages) ? chat.slice(0, lastAskIndex(chat)) : chat;
  const known = rows.length > 0 ? withLossNotice(rows, messages) : rows;
  return (
    keepRows(known, messages, id, name, Boolean(isCutOff) || !interrupted) ??
    renewLastTurn(known, messages, id, name) ??
    withLossNotice(historyToRows(messages, id, name), messages)
  );
}

/** Tells behind which rows the history was damaged. Its id has it treated like the notice of a summary. */
function withLossNotice(rows: TranscriptRow[], messages: CanonicalMessage[]): TranscriptRow[] {
  const loss = messages.find(isLossMessage);
  if (!loss || rows.some(({ id }) => id === LOSS_NOTICE_ID)) return rows;
  const kept = loss.localMeta?.damagedFile && ` The damaged file was kept as ${loss.localMeta.damagedFile}.`;
  const text = `The stored history of this conversation was damaged. You can go on, but the agent no longer knows all that was said up to here.${kept || ''}`;
  return [...rows, { id: LOSS_NOTICE_ID, type: 'notice', text }];
}

/** The notice behind rows that were stored in the middle of a turn, as the page or the application ended. */
export function endsInterrupted(rows: TranscriptRow[], conversationId: string): NoticeRow | undefined {
  const last = rows.at(-1);
  return last?.id === interruptedNotice(conversationId).id ? (last as NoticeRow) : undefined;
}

/** The turn has gone on without the page, so that the messages tell more of it than its rows. */
function isBehind(rows: TranscriptRow[], messages: CanonicalMessage[]) {
  const asked = [...messages.keys()].filter(index => messages[index]!.role === 'user');
  const lastAsk = rows[lastAskIndex(rows)] as AskRow | undefined;
  const known = asked.findIndex(
    index => lastAsk?.turnId && messageTurnId(messages[index]!) === lastAsk.turnId,
  );
  // Others may have followed it. A summary has removed earlier ones, so that there are fewer than asks.
  const position =
    known === -1 ? Math.min(rows.filter(({ type }) => type === 'ask').length, asked.length) - 1 : known;
  const turn = messages.slice((asked[position] ?? -1) + 1, asked[position + 1]);
  const reply = turn.findLast(({ role, text }) => role === 'assistant' && text?.trim())?.text?.trim();
  const shown = rows.slice(lastAskIndex(rows) + 1);
  return reply !== undefined && !shown.some(row => row.type === 'llm_message' && row.text.includes(reply));
}

/**
 * When the application ends while a turn runs, the rows end before that turn. They still show what the messages don't
 * hold, such as how far a stopped reply had come. Null when something else is wrong with them.
 */
function withUnsavedTurns(chat: TranscriptRow[], messages: CanonicalMessage[], id: string, name: string) {
  const askCount = chat.filter(({ type }) => type === 'ask').length;
  let count = 0;
  const start = messages.findIndex(({ role }) => role === 'user' && ++count > askCount);
  if (start <= 0 || !rowsMatchHistory(chat, messages.slice(0, start))) return null;
  return [...chat, ...historyToRows(messages.slice(start), id, name, start)];
}

/** The last turn is made anew of the messages; the turns before it keep their rows. Null when these don't fit. */
export function renewLastTurn(chat: TranscriptRow[], messages: CanonicalMessage[], id: string, name: string) {
  const turnCount = messages.filter(({ role }) => role === 'user').length;
  let count = 0;
  const last = chat.findIndex(({ type }) => type === 'ask' && ++count === turnCount);
  return withUnsavedTurns(last === -1 ? chat : chat.slice(0, last), messages, id, name);
}

/** Null when the rows don't fit the messages. `isWhole` is false when turns may lack a part of their rows. */
export function keepRows(
  chat: TranscriptRow[],
  messages: CanonicalMessage[],
  id: string,
  name: string,
  isWhole: boolean,
): TranscriptRow[] | null {
  const rows = dropStaleSummaryNotices(chat, messages);
  return (
    preserveRenderedTranscript(withLaterTurns(rows, messages, id, name), messages, id, name) ??
    (isWhole && rowsMatchHistory(rows, messages) ? rows : null)
  );
}

/**
 * After a summary, turns are joined to the transcript behind one that stands there already. When none does, because all
 * of them went on without this page, they are added here.
 */
function withLaterTurns(rows: TranscriptRow[], messages: CanonicalMessage[], id: string, name: string) {
  const start = messages.findIndex((_, index) => isUserMessageAfterSummary(messages, index));
  if (rows.length === 0 || start <= 0 || !messages.some(isSummaryMessage)) return rows;
  const later = messages.slice(start).filter(({ role }) => role === 'user');
  const turnIds = new Set(later.map(messageTurnId));
  const texts = new Set(later.map(askText));
  const isThere = rows.some(
    row => row.type === 'ask' && (row.turnId ? turnIds.has(row.turnId) : texts.has(row.text)),
  );
  if (isThere || turnIds.has('')) return rows;
  return [...rows, ...historyToRows(messages.slice(start), id, name, start)];
}

const currentId = (state: AppShellState) => state.currentConversation?.id ?? '';

let lastChecked: Pick<Conversation, 'chat' | 'messages'> = { chat: NO_ROWS, messages: NO_MESSAGES };

/** Those that the transcript has to fit. While a turn runs, each of its steps adds one, but nothing before it changes. */
function checkedMessages(state: AppShellState): CanonicalMessage[] {
  const { chat, messages } = state.currentConversation ?? { chat: NO_ROWS, messages: NO_MESSAGES };
  if (!isCurrentRunning(state) || lastChecked.chat !== chat) lastChecked = { chat, messages };
  return lastChecked.messages;
}

const committedRows = derive(
  [
    currentId,
    state => state.currentConversation?.chat ?? NO_ROWS,
    checkedMessages,
    state => state.currentConversation?.interrupted ?? false,
    workspaceName,
  ],
  (id, chat, messages, interrupted, name) => {
    // What an interrupted turn has left was made of the history when the conversation was loaded.
    let rows = recoverRows({ id, chat, messages, interrupted: false }, name);
    const isInterrupted = interrupted || Boolean(endsInterrupted(rows, id));
    rows = settleOpenCards(restoreToolFailures(rows, messages, id, name), messages, id);
    rows = dropStoppedErrorDuplicates(rows, messages, id);
    rows = dropCancelledNotices(rows);
    rows = rows.filter(row => row.id !== `${id}-interrupted`);
    rows = applyFailedLabels(dedupeExploreItems(dropAwaitShellItems(rows)));
    return isInterrupted ? [...rows, interruptedNotice(id)] : rows;
  },
);

const currentRun = (state: AppShellState) => activeRun(currentRecord(state));

const withOptimisticAsk = derive(
  [
    committedRows,
    state => currentRun(state)?.optimisticAsk,
    state => currentRun(state)?.rowsBeforeEdit !== undefined,
  ],
  (rows, ask, isEdit) => {
    const index = ask ? rows.findLastIndex(({ id }) => id === ask.id) : -1;
    if (!ask || (index !== -1 && !isEdit)) return rows;
    // It stands in the place of the earlier message, and what followed that one has gone.
    return [...(index === -1 ? rows : rows.slice(0, index)), ask];
  },
);

const liveRows = (state: AppShellState) => currentRecord(state).liveRows;

/** Such as a summary that is being made. It lasts no longer than the work, so it never becomes part of the transcript. */
const isUnderWay = (row: TranscriptRow) => row.type === 'status' && row.loading === true;

const settledLiveRows = derive([isCurrentRunning, liveRows], (isRunning, live) =>
  isRunning ? NO_ROWS : live.filter(row => !isUnderWay(row)),
);
const continuationBase = (state: AppShellState) => currentRun(state)?.begun?.base;

/**
 * The rows that stand still. While a turn runs, they end with what the user has asked, and the turn's own rows follow.
 * So a word that arrives costs nothing here, however long the conversation is.
 */
export const settledRows = derive(
  [withOptimisticAsk, continuationBase, isCurrentRunning, settledLiveRows],
  (rows, base, isRunning, live) => {
    const settled = base ?? mergeLiveRows(rows, live, isRunning);
    return closeUnansweredQuestions(settleConnectCards(settled, live));
  },
);

/** The rows of the turn that runs, or of other work on the conversation. */
export const runningRows = derive([isCurrentRunning, liveRows], (isRunning, live) =>
  isRunning ? settleConnectCards(live, live) : live.filter(isUnderWay),
);

/** The whole transcript of the shown conversation. */
export const shownRows = derive([settledRows, runningRows], (settled, running) =>
  running.length > 0 ? [...settled, ...running] : settled,
);

export function interruptedNotice(conversationId: string): NoticeRow {
  return {
    id: `${conversationId}-interrupted`,
    type: 'notice',
    text: 'The previous request was interrupted. Send a message to continue.',
  };
}
