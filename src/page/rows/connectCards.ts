import type { QuestionRow, TranscriptRow } from './types.ts';
import { changeRows, withFields } from './rowList.ts';
import { MCP_SIGN_IN_TOOL } from './toolLabels.ts';

/**
 * A sign-in card stands for the tool call that needed the sign-in, so that call's own row goes. Once its turn is over,
 * the card says how it ended.
 */
export function settleConnectCards(rows: TranscriptRow[], liveRows: TranscriptRow[]): TranscriptRow[] {
  const toolIds = new Set<string | undefined>();
  for (const row of rows) if (isConnectCard(row)) toolIds.add(toolIdOf(row));
  if (toolIds.size === 0) return rows;
  toolIds.delete(undefined);

  const isReplaced = (row: TranscriptRow) =>
    row.type === 'tool_card' && row.tool === 'mcp_tool' && toolIds.has(toolIdOf(row));
  const failedIds = new Set(rows.filter(row => isReplaced(row) && isFailedSignIn(row)).map(toolIdOf));
  return changeRows(rows, row => {
    if (isReplaced(row)) return null;
    if (!isConnectCard(row) || liveRows.includes(row)) return row;
    return withFields(row, { authPhase: finalPhase(row, failedIds.has(toolIdOf(row))) });
  });
}

function finalPhase({ authPhase, submittedAnswers }: QuestionRow, hasFailed: boolean) {
  if (hasFailed) return 'failed';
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

const toolIdOf = ({ toolCallId, toolId }: TranscriptRow) => toolCallId || toolId;
