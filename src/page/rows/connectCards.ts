/*
 * Walks the rows turn by turn, a turn reaching up to the next ask, and pairs sign-in cards with
 * the tool cards of the same call. This first pass just collects the rows to drop and the cards
 * whose sign-in failed; a second one removes and updates. Cards found in `liveRows`, by identity,
 * keep their phase.
 */
import type { QuestionRow, TranscriptRow } from './types.ts';
import { changeRows, withFields } from './rowList.ts';
import { isSameCall } from './toolCalls.ts';
import { MCP_SIGN_IN_TOOL } from './toolLabels.ts';

/**
 * A sign-in card stands for the tool call that needed the sign-in, so that call's own row goes. Once its turn is over,
 * the card says how it ended.
 */
export function settleConnectCards(rows: TranscriptRow[], liveRows: TranscriptRow[]): TranscriptRow[] {
  if (!rows.some(isConnectCard)) return rows;
  const replaced = new Set<TranscriptRow>();
  const failedCards = new Set<TranscriptRow>();
  let turnStart = 0;
  while (turnStart < rows.length) {
    // Starts one past the turn's first row, or the ask that opens a turn would end it at once.
    // Asks at 0 and 3 give one turn of rows 0 to 2 and another from 3 on.
    let turnEnd = turnStart + 1;
    while (turnEnd < rows.length && rows[turnEnd]!.type !== 'ask') turnEnd++;
    const turn = rows.slice(turnStart, turnEnd);
    turnStart = turnEnd;
    for (const card of turn.filter(isConnectCard)) {
      for (const row of turn) {
        if (row.type !== 'tool_card' || row.tool !== 'mcp_tool' || !isSameCall(card, row)) continue;
        replaced.add(row);
        if (isFailedSignIn(row)) failedCards.add(card);
      }
    }
  }
  return changeRows(rows, row => {
    if (replaced.has(row)) return null;
    if (!isConnectCard(row) || liveRows.includes(row)) return row;
    return withFields(row, { authPhase: finalPhase(row, failedCards.has(row)) });
  });
}

function finalPhase({ authPhase, submittedAnswers }: QuestionRow, hasFailed: boolean) {
  if (hasFailed) return 'failed';
  // A settled phase stays, so a later run still yields 'failed' when the row of the failed call is
  // already gone.
  if (authPhase === 'connected' || authPhase === 'failed' || authPhase === 'canceled') return authPhase;
  return submittedAnswers?.mcp_auth?.selected_option_ids?.[0] === 'skip' ? 'skipped' : 'archived';
}

const isConnectCard = (row: TranscriptRow): row is QuestionRow =>
  row.type === 'plan_question' && row.mcpAuthentication === true;

const isFailedSignIn = (row: TranscriptRow) =>
  row.type === 'tool_card' &&
  row.tool === 'mcp_tool' &&
  row.toolName === MCP_SIGN_IN_TOOL &&
  (Boolean(row.error) || row.status === 'rejected');
