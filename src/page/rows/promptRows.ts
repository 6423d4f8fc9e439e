/*
 * Keeps the transcript in step with prompts that wait for the user, both approvals and questions.
 * A request first clears passing rows through cleanForPrompt, then marks the tool's row as pending
 * or adds a question card. Decisions and answers later find that row by approvalId, or by row id
 * for answers given on the page. An approval therefore has to be applied before its decision,
 * which otherwise changes nothing.
 */
import type { ApprovalPrompt, ApprovalRequest, QuestionPrompt } from '../../protocol/conversation/prompts.ts';
import type {
  AnswersByQuestion,
  McpToolRow,
  QuestionRow,
  TerminalCommandRow,
  TranscriptRow,
} from './types.ts';
import { dropBlankStreamingReplies, dropLoadingStatusRows } from './liveRows.ts';
import { changeRows, withFields } from './rowList.ts';
import { dropActivityItemOfTool } from './toolLabels.ts';

/** Makes the row of the tool ask for the user's consent. Its id becomes the one that the answer needs. */
export function applyApprovalRequest(
  rows: TranscriptRow[],
  { approvalId, toolId, request }: ApprovalPrompt,
): TranscriptRow[] {
  // Deleting a file is asked on a terminal_command row too, and the other kinds on an MCP card.
  const isCommand = request.kind === 'run_terminal_cmd' || request.kind === 'delete_file';
  const cleaned = cleanForPrompt(rows, toolId);
  const target = cleaned.find(
    row => row.callKey === toolId && (isCommand ? row.type === 'terminal_command' : isMcpToolRow(row)),
  ) as TerminalCommandRow | McpToolRow | undefined;
  // A request told twice leaves the row alone, so one that has been decided does not become
  // pending again.
  if (!target || target.approvalId === approvalId) return cleaned;
  // The fields of the request are spread after those of the row, so they win over what the model
  // wrote.
  return changeRows(cleaned, row =>
    row === target
      ? { ...target, ...askedFields(request), id: approvalId, approvalId, status: 'pending' }
      : row,
  );
}

/**
 * What the user agrees to is the request. The row was made of the call as the model wrote it, where ids can occur twice and
 * further arguments can stand that only look like the ones that count.
 */
function askedFields({ kind, title, body, details }: ApprovalRequest) {
  switch (kind) {
    case 'run_terminal_cmd':
      return { command: body };
    case 'delete_file':
      return { command: title.replace(/^Delete file /, 'Delete: ') };
    case 'mcp_tool':
      // "Call MCP tool search" gives "search" and "Server docs" gives "docs". A body that does not
      // begin with "Server " gives an empty server name. The details have to be valid JSON, as
      // JSON.parse throws otherwise.
      return {
        toolName: title.replace(/^Call MCP tool /, ''),
        server: body.startsWith('Server ') ? body.slice('Server '.length) : '',
        args: details ? JSON.parse(details) : {},
      };
    case 'mcp_resource':
      return { server: details?.replace(/^Server /, '') ?? '', args: { uri: body } };
  }
}

interface ApprovalDecision {
  status: 'approved' | 'session_allowed' | 'rejected';
  approvedForSession?: boolean;
  error?: string;
}

export function applyApprovalDecision(
  rows: TranscriptRow[],
  approvalId: string,
  decision: ApprovalDecision,
): TranscriptRow[] {
  return changeRows(rows, row => {
    if (row.type === 'terminal_command' && row.approvalId === approvalId) {
      // The status stands after the spread to override the decision's own: "approved" and
      // "session_allowed" both mean that the command now runs. A rejected command is "skipped",
      // whereas an MCP card below stays "rejected".
      return withFields(row, {
        ...decision,
        status: decision.status === 'rejected' ? 'skipped' : 'running',
      });
    }
    if (isMcpToolRow(row) && row.approvalId === approvalId) {
      return withFields(row, {
        ...decision,
        status: decision.status === 'rejected' ? 'rejected' : 'running',
      });
    }
    return row;
  });
}

export function questionRow(prompt: QuestionPrompt): QuestionRow {
  const { approvalId, toolId, toolCallId, mcpAuthentication, plugin, title, questions } = prompt;
  // The id is derived from the approval, so the same prompt yields the same row id. Optional
  // fields are left out entirely when they are empty, and null answers mean that the question is
  // still open.
  return {
    id: `question:${approvalId}`,
    type: 'plan_question',
    approvalId,
    callKey: toolId,
    ...(toolCallId && { toolCallId }),
    ...(prompt.fixedChoices && { fixedChoices: true }),
    ...(mcpAuthentication && { mcpAuthentication }),
    ...(plugin && { plugin }),
    title: title ?? '',
    questions: questions ?? [],
    submittedAnswers: null,
  };
}

export function applyQuestionRequest(rows: TranscriptRow[], prompt: QuestionPrompt): TranscriptRow[] {
  const cleaned = cleanForPrompt(rows, prompt.toolId);
  const asked = questionRow(prompt);
  const isAsked = (row: TranscriptRow) =>
    row.type === 'plan_question' && row.approvalId === prompt.approvalId;
  if (!cleaned.some(isAsked)) return [...cleaned, asked];
  // Asked again, the card stays in its place but is open anew: its answers return to null and its
  // id to the plain one, without a ":remote" or ":closed" ending.
  return changeRows(cleaned, row => (isAsked(row) ? { ...row, ...asked } : row));
}

export function recordQuestionAnswers(
  rows: TranscriptRow[],
  rowId: string,
  answers: AnswersByQuestion,
): TranscriptRow[] {
  return changeRows(rows, row =>
    row.type === 'plan_question' && row.id === rowId ? withFields(row, { submittedAnswers: answers }) : row,
  );
}

/** Answered elsewhere. The new id makes the card start again, in its answered state. */
export function applyRemoteAnswers(
  rows: TranscriptRow[],
  approvalId: string,
  answers: AnswersByQuestion,
): TranscriptRow[] {
  return changeRows(rows, row =>
    row.type === 'plan_question' && row.approvalId === approvalId
      ? { ...row, submittedAnswers: answers, id: `${row.id}:remote` }
      : row,
  );
}

/** Once its run is over, nobody waits for an answer, and one that is given would get lost. */
export function closeUnansweredQuestions(rows: TranscriptRow[]): TranscriptRow[] {
  return changeRows(rows, row =>
    row.type === 'plan_question' && !row.mcpAuthentication && !row.submittedAnswers
      ? { ...row, submittedAnswers: {}, id: `${row.id}:closed` }
      : row,
  );
}

const isMcpToolRow = (row: TranscriptRow): row is McpToolRow =>
  row.type === 'tool_card' && row.tool === 'mcp_tool';

/**
 * Clears what merely filled the wait: blank replies, loading statuses and the activity item of the
 * tool that now asks with a row of its own.
 */
function cleanForPrompt(rows: TranscriptRow[], callKey: string) {
  return dropActivityItemOfTool(dropLoadingStatusRows(dropBlankStreamingReplies(rows)), callKey);
}
