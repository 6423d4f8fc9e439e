import type { CanonicalMessage } from '../../protocol/messages.ts';
import { INTERRUPTED_CALL_ERROR } from '../../protocol/toolCalls.ts';
import { historyMessageToRows, messageTurnId, toolCallIndex } from './historyRows.ts';
import { changeRows, withFields } from './rowList.ts';
import type { TranscriptRow } from './types.ts';

/**
 * Once a turn is over, nothing in it runs or waits for consent any more, whatever its cards said last: the application
 * may have ended before they could hear of it. What the history knows of a tool counts more than its card.
 */
export function settleOpenCards(
  rows: TranscriptRow[],
  messages: CanonicalMessage[],
  conversationId: string,
): TranscriptRow[] {
  if (!rows.some(isOpenCard)) return rows;
  const resultByCall = resultRows(messages, conversationId);
  let turnId = '';
  return changeRows(rows, row => {
    if (row.type === 'ask') turnId = row.turnId ?? '';
    if (!isOpenCard(row)) return row;
    const result = resultByCall.get(callKey(turnId, row.toolCallId ?? row.toolId));
    if (result?.type === row.type) return { ...row, ...result, id: row.id } as TranscriptRow;
    return closedCard(row);
  });
}

function isOpenCard(row: TranscriptRow) {
  if (row.type === 'plan_stream') return row.streaming;
  const canWait = row.type === 'terminal_command' || row.type === 'tool_card';
  return canWait && (row.status === 'running' || row.status === 'pending');
}

function closedCard(row: TranscriptRow): TranscriptRow {
  switch (row.type) {
    case 'plan_stream':
      return withFields(row, { streaming: false });
    case 'terminal_command':
      return row.status === 'pending'
        ? withFields(row, { status: 'skipped' })
        : withFields(row, { status: 'failed', error: INTERRUPTED_CALL_ERROR });
    case 'tool_card':
      return { ...row, status: 'rejected', error: INTERRUPTED_CALL_ERROR };
    default:
      return row;
  }
}

/** Some models number their calls anew in each turn. */
const callKey = (turnId: string, callId: string | undefined) => JSON.stringify([turnId, callId]);

function resultRows(messages: CanonicalMessage[], conversationId: string) {
  const rowByCall = new Map<string, TranscriptRow>();
  const calls = toolCallIndex(messages);
  let turnId = '';
  for (const [index, message] of messages.entries()) {
    if (message.role === 'user') turnId = messageTurnId(message);
    if (message.role !== 'tool') continue;
    for (const row of historyMessageToRows(message, index, conversationId, calls)) {
      if (row.type !== 'tool_failure') rowByCall.set(callKey(turnId, message.toolCallId), row);
    }
  }
  return rowByCall;
}
