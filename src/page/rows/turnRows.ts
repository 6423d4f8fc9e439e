import { getMessageTime, type CanonicalMessage } from '../../protocol/messages.ts';
import type { ActiveTurn, ActivityItem, ReplyRow, TranscriptRow } from './types.ts';
import { reasoningItemFromRow } from './activityRows.ts';
import { findTurnAskRow, lastAskIndex } from './askRows.ts';
import { withFields } from './rowList.ts';

/** Joins the rows of a turn that is over to the transcript, in the place of what stands behind its ask. */
export function attachLiveRowsAtTurn(
  rows: TranscriptRow[],
  liveRows: TranscriptRow[],
  turn: ActiveTurn | undefined,
): TranscriptRow[] {
  if (liveRows.length === 0) return rows;
  const ask = findTurnAskRow(rows, turn);
  return [...(ask === -1 ? rows : rows.slice(0, ask + 1)), ...liveRows];
}

const answerTypes = new Set<TranscriptRow['type']>([
  'llm_message',
  'tool_activity',
  'terminal_command',
  'tool_card',
  'plan_created',
  'plan_question',
  'diff',
]);

/** The transcript together with the live rows, which stand for the last turn while that one isn't answered. */
export function mergeLiveRows(
  rows: TranscriptRow[],
  liveRows: TranscriptRow[],
  isRunning: boolean,
): TranscriptRow[] {
  // Then nothing takes the place of what stands behind the last ask, such as a notice.
  if (!isRunning && liveRows.length === 0) return rows;
  const lastAsk = lastAskIndex(rows);
  if (isRunning || !rows.slice(lastAsk + 1).some(({ type }) => answerTypes.has(type))) {
    const committed = lastAsk === -1 || lastAsk === rows.length - 1 ? rows : rows.slice(0, lastAsk + 1);
    return liveRows.length === 0 ? committed : [...committed, ...liveRows];
  }
  const cards = liveRows.filter(({ type }) => ['notice', 'auth_card', 'limit_card'].includes(type));
  const placed = placeFinalReasoning(rows, lastAsk, finalReasoningItems(liveRows));
  return cards.length === 0 ? placed : [...placed, ...cards];
}

/** The thoughts of a turn that is over. */
function finalReasoningItems(liveRows: TranscriptRow[]): ActivityItem[] {
  return liveRows
    .flatMap(row => {
      if (row.type === 'reasoning') return reasoningItemFromRow(row);
      return row.type === 'tool_activity' ? row.items.filter(({ kind }) => kind === 'reasoning') : [];
    })
    .filter(({ text }) => text?.trim())
    .map(item => withFields(item, { streaming: false }));
}

function placeFinalReasoning(
  rows: TranscriptRow[],
  askIndex: number,
  items: ActivityItem[],
): TranscriptRow[] {
  if (items.length === 0) return rows;
  const groupIndex = rows.findIndex(
    (row, index) => index > askIndex && row.type === 'tool_activity' && row.group === 'explore',
  );
  const group = rows[groupIndex];
  if (group?.type === 'tool_activity') {
    const hasThoughts = group.items.some(({ kind }) => kind === 'reasoning');
    return hasThoughts ? rows : rows.with(groupIndex, { ...group, items: [...items, ...group.items] });
  }
  const thoughts = items.map(({ key, text = '', startedAt, durationMs }, position): TranscriptRow => ({
    id: key ?? `reasoning-final-${position}`,
    type: 'reasoning',
    text,
    streaming: false,
    startedAt,
    durationMs,
  }));
  return rows.toSpliced(askIndex + 1, 0, ...thoughts);
}

/** Gives the reply that has just ended the time under which the history keeps it. */
export function stampReplyTime(rows: TranscriptRow[], messages: CanonicalMessage[]): TranscriptRow[] {
  const last = messages.at(-1);
  const messageAt = getMessageTime(last);
  const text = last?.text?.trim();
  if (!messageAt || last?.role !== 'assistant' || last.toolCalls?.length || !text) return rows;
  const index = rows.findLastIndex(({ type }) => type === 'llm_message');
  const reply = rows[index] as ReplyRow | undefined;
  if (!reply || reply.streaming || reply.text.trim() !== text) return rows;
  const stamped = withFields(reply, { messageAt });
  return stamped === reply ? rows : rows.with(index, stamped);
}
