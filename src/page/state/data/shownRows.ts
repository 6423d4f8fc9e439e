import type { CanonicalMessage } from '../../../protocol/conversation/messages.ts';
import { isSummaryNotice } from '../../../protocol/conversation/summaryNotice.ts';
import { lastAskIndex } from '../../rows/askRows.ts';
import {
  dropAwaitShellItems,
  dropCancelledNotices,
  dropStoppedErrorDuplicates,
} from '../../rows/displayFilters.ts';
import { settleConnectCards } from '../../rows/connectCards.ts';
import { joinToHistory } from '../../rows/joinToHistory.ts';
import { restoreToolFailures, settleOpenCards } from '../../rows/openCards.ts';
import { closeUnansweredQuestions } from '../../rows/promptRows.ts';
import { isFinalReply } from '../../rows/replyFooters.ts';
import { endsWithReply } from '../../rows/replyTexts.ts';
import { applyFailedLabels } from '../../rows/toolLabels.ts';
import type { NoticeRow, TranscriptRow } from '../../rows/types.ts';
import type { AppShellState, Conversation } from './appState.ts';
import { activeRun } from './conversationRecord.ts';
import { dedupeExploreItems } from './exploreItems.ts';
import { currentRecord, derive, isCurrentRunning, workspaceName } from './selectors.ts';

const NO_ROWS: TranscriptRow[] = [];
const NO_MESSAGES: CanonicalMessage[] = [];

type Stored = Pick<Conversation, 'id' | 'chat' | 'messages' | 'brokenReply' | 'turnFailure'>;

/** The transcript of a loaded conversation. */
export function recoverRows(conversation: Stored, name: string): TranscriptRow[] {
  const { id, chat, messages } = conversation;
  const rows = joinToHistory(chat, messages, id, name);
  if (!endsInterrupted(rows, id)) {
    const unseen = unseenWords(rows, conversation);
    return unseen ? [...joinToHistory(chat, [...messages, unseen], id, name), interruptedNotice(id)] : rows;
  }
  // The page ended in the middle of the turn, but the turn didn't. Once a summary has removed its tool calls, a step looks
  // like a reply, too, but the rows go on behind it.
  const shown = rows.slice(0, -1);
  const end = shown.findLastIndex(row => !isSummaryNotice(row)) + 1;
  const isWhole =
    isFinalReply(messages, messages.length - 1) &&
    endsWithReply(shown, lastAskIndex(shown) + 1, end, messages.at(-1)!.text!);
  return isWhole ? shown : rows;
}

/** What a reply had said when the browser ended, as it does when a user logs out, before its page could store that. */
function unseenWords(rows: TranscriptRow[], { brokenReply, turnFailure }: Stored): CanonicalMessage | null {
  // Those of a failed reply are there, and stay when its error is dismissed. A thought or a step may stand behind them.
  if (!brokenReply || turnFailure) return null;
  const end = rows.findLastIndex(({ type }) => type === 'llm_message') + 1;
  const isThere = endsWithReply(rows, lastAskIndex(rows) + 1, end, brokenReply);
  return isThere ? null : { role: 'assistant', text: brokenReply };
}

/** The notice behind rows that were stored in the middle of a turn, as the page or the application ended. */
export function endsInterrupted(rows: TranscriptRow[], conversationId: string): NoticeRow | undefined {
  const last = rows.at(-1);
  return last?.id === interruptedNotice(conversationId).id ? (last as NoticeRow) : undefined;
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
    const isInterrupted = interrupted || Boolean(endsInterrupted(chat, id));
    let rows = settleOpenCards(restoreToolFailures(chat, messages, id, name), messages, id);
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

/**
 * The rows that stand still. While a turn runs, its own rows follow them. So a word that arrives costs nothing here,
 * however long the conversation is.
 */
export const settledRows = derive([withOptimisticAsk, settledLiveRows], (rows, live) => {
  const settled = live.length > 0 ? [...rows, ...live] : rows;
  return closeUnansweredQuestions(settleConnectCards(settled, live));
});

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
