import {
  getMessageTime,
  isSummaryMessage,
  type CanonicalMessage,
} from '../../protocol/conversation/messages.ts';
import { isShellNotificationRecord } from '../../protocol/conversation/shellNotifications.ts';
import type { ReplyRow, TranscriptRow, TurnFooter } from './types.ts';
import { isHiddenAssistantMessage, messageTurnId } from './historyRows.ts';
import { endsWithReply } from './replyTexts.ts';
import { historyRowId, userIndexFromRowId } from './rowIds.ts';
import { withFields } from './rowList.ts';

interface TurnReply {
  turnId: string;
  /** Trimmed. */
  text: string;
  /** ISO 8601, or empty. */
  at: string;
  /** The reply's position in the history, when the end of a background command followed it. */
  settledIndex?: number;
}

interface TurnReplies {
  /** By the position of the user's message. */
  replies: Map<number, TurnReply>;
  /** The position of the last summary, or -1. */
  lastSummary: number;
}

export function finalRepliesByTurn(messages: CanonicalMessage[]): TurnReplies {
  const replies = new Map<number, TurnReply>();
  let lastSummary = -1;
  let ask = -1;
  let latest = -1;
  let beforeNotification = -1;
  const closeTurn = () => {
    const isLatest = isFinalReply(messages, latest);
    const index = isLatest ? latest : beforeNotification;
    if (ask === -1 || !isFinalReply(messages, index)) return;
    replies.set(ask, {
      turnId: messageTurnId(messages[ask]!),
      text: messages[index]!.text!.trim(),
      at: getMessageTime(messages[index]),
      ...(!isLatest && { settledIndex: index }),
    });
  };
  for (const [index, message] of messages.entries()) {
    if (message.role === 'system') {
      if (isSummaryMessage(message)) lastSummary = index;
    } else if (message.role === 'user') {
      closeTurn();
      ask = index;
      latest = beforeNotification = -1;
    } else if (isShellNotificationRecord(message)) {
      if (isFinalReply(messages, latest)) beforeNotification = latest;
    } else {
      latest = index;
    }
  }
  closeTurn();
  return { replies, lastSummary };
}

/** Whether the message at this place is what a turn ends with. */
export function isFinalReply(messages: CanonicalMessage[], index: number): boolean {
  const message = messages[index];
  return (
    message?.role === 'assistant' &&
    !message.toolCalls?.length &&
    Boolean(message.text?.trim()) &&
    !isHiddenAssistantMessage(message, messages[index - 1])
  );
}

/**
 * By the row without a footer: the one with it, and what it was found to show. With it rows stay the same objects as
 * long as their footers do, and no text is compared twice.
 */
export type FooterCache = WeakMap<TranscriptRow, { reply: TurnReply; row: ReplyRow }>;

/** Puts copying, forking and the time under the final reply of each turn. */
export function attachReplyFooters(
  rows: TranscriptRow[],
  { replies, lastSummary }: TurnReplies,
  conversationId: string,
  { lastTurnRunning, forkBlocked }: { lastTurnRunning: boolean; forkBlocked: boolean },
  cache?: FooterCache,
): TranscriptRow[] {
  if (replies.size === 0) return rows;
  let result = rows;
  let end = rows.length;
  for (let index = rows.length - 1; index >= 0; index--) {
    const ask = rows[index]!;
    if (ask.type !== 'ask') continue;
    const isLastTurn = end === rows.length;
    const turnEnd = end;
    end = index;
    if (isLastTurn && lastTurnRunning) continue;
    const askIndex = userIndexFromRowId(ask.id, conversationId);
    const reply = replies.get(askIndex);
    if (!reply || (ask.turnId && reply.turnId && ask.turnId !== reply.turnId)) continue;
    const replyIndex = findReplyRow(rows, index, turnEnd, reply, conversationId, cache);
    if (replyIndex === -1) continue;
    const fork = askIndex <= lastSummary ? 'hidden' : forkBlocked ? 'waiting' : 'ready';
    if (result === rows) result = rows.slice();
    result[replyIndex] = withFooter(rows[replyIndex] as ReplyRow, ask.id!, fork, reply, cache);
  }
  return result;
}

/** The position of the row that shows the turn's reply, or -1. */
function findReplyRow(
  rows: TranscriptRow[],
  askPosition: number,
  end: number,
  reply: TurnReply,
  conversationId: string,
  cache: FooterCache | undefined,
) {
  const { text, at, settledIndex } = reply;
  for (let index = end - 1; index > askPosition; index--) {
    const row = rows[index]!;
    if (row.type !== 'llm_message' || row.streaming) continue;
    if (cache?.get(row)?.reply === reply) return index;
    const shown = row.text.trim();
    if (!shown) continue;
    const isSettled =
      settledIndex === undefined ||
      (at && row.messageAt
        ? row.messageAt === at
        : row.id === historyRowId(conversationId, settledIndex, 'assistant'));
    if (isSettled) return endsWithReply(rows, askPosition, index + 1, text) ? index : -1;
  }
  return -1;
}

function withFooter(
  row: ReplyRow,
  forkFromId: string,
  fork: TurnFooter['fork'],
  reply: TurnReply,
  cache?: FooterCache,
): ReplyRow {
  const known = cache?.get(row);
  const footer = known?.row.turnFooter;
  const isSame =
    footer?.forkFromId === forkFromId &&
    footer.fork === fork &&
    (reply === known?.reply || (footer.at === reply.at && footer.text === reply.text));
  const { at, text } = reply;
  const shown = known && isSame ? known.row : { ...row, turnFooter: { forkFromId, fork, at, text } };
  if (shown !== known?.row || reply !== known.reply) cache?.set(row, { reply, row: shown });
  return shown;
}

/** Gives the reply that has just ended the time under which the history keeps it. */
export function stampReplyTime(rows: TranscriptRow[], messages: CanonicalMessage[]): TranscriptRow[] {
  const last = messages.at(-1);
  const messageAt = getMessageTime(last);
  const text = last?.text?.trim();
  if (!messageAt || last?.role !== 'assistant' || last.toolCalls?.length || !text) return rows;
  const index = rows.findLastIndex(({ type }) => type === 'llm_message');
  const reply = rows[index] as ReplyRow | undefined;
  if (!reply || reply.streaming || !endsWithReply(rows, 0, index + 1, text)) return rows;
  const stamped = withFields(reply, { messageAt });
  return stamped === reply ? rows : rows.with(index, stamped);
}
