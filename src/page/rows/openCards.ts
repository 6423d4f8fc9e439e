import type { CanonicalMessage } from '../../protocol/conversation/messages.ts';
import { INTERRUPTED_CALL_ERROR } from '../../protocol/conversation/toolCalls.ts';
import { changeRows, withFields } from './rowList.ts';
import { hasCall, resultsOfRows } from './toolCalls.ts';
import { failedActivityRow } from './toolLabels.ts';
import type { NoticeRow, TranscriptRow } from './types.ts';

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
  const resultByRow = resultsOfRows(rows, isOpenCard, messages, conversationId);
  return changeRows(rows, row => {
    if (!isOpenCard(row)) return row;
    const result = resultByRow.get(row);
    if (result?.type === row.type) return { ...row, ...result, id: row.id } as TranscriptRow;
    return closedCard(row);
  });
}

function isOpenCard(row: TranscriptRow): row is TranscriptRow {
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
