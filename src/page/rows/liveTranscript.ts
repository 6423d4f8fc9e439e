/*
 * Turns the events of a running turn into transcript rows, one event at a time. applyChatEvent
 * lets through the events that are drawn, starts afresh when a run starts and otherwise has
 * rowsAfter choose a handler by event type. The state passed along is the current rows and a
 * checkpoint, which says what rows a retry goes back to. A request and its result meet at one row
 * through their shared callKey, so a result can replace what its request has shown. The plan
 * functions work on the same rows but are called directly, not through events.
 */
import { isExploreTool } from '../../protocol/conversation/toolCalls.ts';
import { isDrawn, type ChatEvent, type DrawnEvent } from '../../protocol/conversation/chatEvent.ts';
import type { CanonicalMessage } from '../../protocol/conversation/messages.ts';
import type { ApprovedPlan } from '../../protocol/conversation/plans.ts';
import { isObject, trimmedText } from '../../protocol/values/values.ts';
import type {
  FileEditProgressRow,
  LiveTranscript,
  PlanDecision,
  PlanRow,
  ReasoningRow,
  TranscriptRow,
} from './types.ts';
import {
  addActivity,
  appendReasoningToGroup,
  continueThought,
  fillPendingExploreItem,
  finishActivityItem,
} from './activityRows.ts';
import {
  dropOrphanProvisionalEdits,
  fileEditKind,
  finishFileEdit,
  upsertFileEditProgress,
} from './fileEditRows.ts';
import { atEventTime, eventTime } from './eventTime.ts';
import {
  dropBlankStreamingReplies,
  dropLoadingStatusRows,
  lastSolidRowIndex,
  reasoningTiming,
  stopReasoningRows,
} from './liveRows.ts';
import { endsWithReply } from './replyTexts.ts';
import { nextReplyId } from './rowIds.ts';
import { changeRows, removeRows, withFields } from './rowList.ts';
import { checkpointRows, settleBeforeTool, settleLiveRows } from './settling.ts';
import { applyStatusText } from './statusTexts.ts';
import {
  failedActivityRow,
  firstNonBlank,
  ignoresActivityEvent,
  MCP_SIGN_IN_TOOL,
  toolActivityItem,
  type RowMarks,
  type ToolArguments,
} from './toolLabels.ts';
import { fileEditError, type ToolResult } from './toolResults.ts';
import { callEnd, isShownAsEdit, shownCall } from './toolRows.ts';

type ToolRequestEvent = Extract<ChatEvent, { type: 'tool_request' }>;
type ToolResultEvent = Extract<ChatEvent, { type: 'tool_result' }>;

/**
 * The running turn after one more event. Events that don't concern it leave it as it is. `statusId` takes the
 * place of a status event's own id.
 */
export function applyChatEvent(
  live: LiveTranscript,
  event: ChatEvent,
  workspaceName: string,
  statusId?: string,
): LiveTranscript {
  if (!isDrawn(event)) return live;
  if (event.type === 'run_started') {
    // The rows so far are dropped. The empty checkpoint still counts as one, so a retry before the
    // first step goes back to no rows at all.
    const id = `${event.sessionId}-thinking`;
    return { rows: [{ id, type: 'status', text: 'Thinking', loading: true }], checkpoint: [] };
  }
  // "Thinking" and "thinking about it" both begin a step, but "Thinkingly" does not, as the word
  // has to end there.
  const startsStep = event.type === 'status' && /^thinking\b/i.test(event.message ?? '');
  // The rows are computed inside atEventTime because handlers such as appendReasoning ask
  // eventTime() for the time. The checkpoint is made of the rows before this event, so the status
  // that begins the step is not part of what a retry restores.
  return withFields(live, {
    rows: atEventTime(event.toldAt, () => rowsAfter(live, event, workspaceName, statusId)),
    checkpoint: startsStep ? checkpointRows(live.rows) : live.checkpoint,
  });
}

/**
 * There is no default case: under strict checks, a new kind of drawn event without a case here
 * fails to compile.
 */
function rowsAfter(
  { rows, checkpoint }: LiveTranscript,
  event: Exclude<DrawnEvent, { type: 'run_started' }>,
  workspaceName: string,
  statusId: string | undefined,
): TranscriptRow[] {
  switch (event.type) {
    case 'token':
      return appendAssistantText(rows, event.delta);
    case 'reasoning':
      return appendReasoning(rows, event.delta ?? '', event.done === true);
    case 'retry_reset':
      return rollbackToCheckpoint(rows, checkpoint);
    case 'status': {
      const { message, id, persist, loading } = event;
      // An empty statusId also gives way to the event's own id, because of || instead of ??.
      return applyStatusText(rows, message ?? '', workspaceName, { id: statusId || id, persist, loading });
    }
    case 'tool_request':
      return applyToolRequest(rows, event, workspaceName);
    case 'tool_result':
      return applyToolResult(rows, event, workspaceName);
    case 'tool_activity': {
      const { tool, args, toolCallId } = event.activity;
      if (ignoresActivityEvent(tool)) return rows;
      // This first item is built just to learn the target and pattern that go into the key below.
      const { target, pattern } = toolActivityItem(tool, argumentsIn(args), workspaceName);
      // A step that the service runs itself has no key. Told again it does the same; another one may have its id.
      const step = toolCallId && [toolCallId, target, pattern].filter(Boolean).join(' ');
      // With the id "c1", target "src" and pattern "foo" the key is "c1 src foo". Parts that are
      // missing leave no gap, and without an id there is no key.
      const item = toolActivityItem(tool, argumentsIn(args), workspaceName, step);
      return addActivity(rows, { ...item, streaming: false });
    }
    case 'file_edit': {
      const { tool, callKey, toolId, preview, lines } = event;
      if (!isShownAsEdit(tool)) return rows;
      const call = { callKey, toolId, toolCallId: toolId };
      const { filePath } = preview;
      return upsertFileEditProgress(rows, { ...call, tool, filePath, lines, preview, preferFilePath: true });
    }
    case 'file_edit_progress':
      return upsertFileEditProgress(dropLoadingStatusRows(rows), event.progress);
    case 'assistant_message':
      // The order matters: withWholeReply may add the reply as a streaming row, which settling
      // then ends.
      return settleLiveRows(withWholeReply(rows, event.message));
  }
}

/** Goes back to where the latest step began. Without that knowledge, what is still unfinished goes. */
export function rollbackToCheckpoint(
  rows: TranscriptRow[],
  checkpoint: TranscriptRow[] | undefined,
): TranscriptRow[] {
  // An empty checkpoint is truthy and is returned as it is. The fallback below is for an undefined
  // one.
  if (checkpoint) return checkpoint;
  // Cuts just the unfinished tail. Of a question, a tool card, a thought and a reply, the last
  // solid row is at 1, so end is 2 and the first two stay. If every row is live, findLastIndex
  // gives -1, end is 0 and nothing stays.
  const end = rows.findLastIndex(row => !isLiveRow(row)) + 1;
  return end === rows.length ? rows : rows.slice(0, end);
}

/**
 * Replies, thoughts and edits in progress count as live even when they no longer stream, since a
 * retry would produce them again.
 */
function isLiveRow(row: TranscriptRow) {
  if (row.type === 'status') return row.loading === true;
  if (row.type === 'plan_stream') return row.streaming;
  return row.type === 'file_edit_progress' || row.type === 'reasoning' || row.type === 'llm_message';
}

/** The plan that has this as the id of its row, or as the key of its call. Old plans can share an id: the latest counts. */
export const findPlan = (rows: readonly TranscriptRow[], planId: string): PlanRow | undefined =>
  rows.findLast(
    (row): row is PlanRow => row.type === 'plan_created' && (row.id === planId || row.callKey === planId),
  );

export const approvedPlanOf = ({ artifact: { path, markdown } }: PlanRow): ApprovedPlan => ({
  path,
  markdown,
});

/** Marks what the user has decided about a plan. */
export function applyPlanDecision(
  rows: TranscriptRow[],
  planId: string,
  decision: PlanDecision,
): TranscriptRow[] {
  const plan = findPlan(rows, planId);
  if (!plan) return rows;
  // Compares the row object and not the id, so that an older plan with the same id keeps its own
  // decision.
  return changeRows(rows, row => {
    if (row !== plan) return row;
    // Any decision other than "implement" keeps the plan unapproved. Approval also clears the
    // error text that an earlier rejection left.
    return withFields(
      plan,
      decision === 'implement'
        ? { approvalStatus: 'approved', approvalError: '' }
        : { approvalStatus: 'rejected', approvalError: 'Plan kept in planning mode.' },
    );
  });
}

/** Shows the plan as its file says it now. */
export function applyPlanText(rows: TranscriptRow[], planId: string, markdown: string): TranscriptRow[] {
  const plan = findPlan(rows, planId);
  // With the same text the very same array goes back, so callers can tell by identity that nothing
  // changed.
  if (!plan || plan.artifact.markdown === markdown) return rows;
  const artifact = { ...plan.artifact, markdown };
  return changeRows(rows, row => (row === plan ? withFields(plan, { artifact }) : row));
}

/**
 * Adds text to the reply at the very end if it still streams, and otherwise opens a new one: "Hel"
 * and then "lo" make one row "Hello", but a row between them makes two.
 */
function appendAssistantText(rows: TranscriptRow[], delta: unknown): TranscriptRow[] {
  if (typeof delta !== 'string' || !delta) return rows;
  const last = rows.at(-1);
  if (last?.type === 'llm_message' && last.streaming) {
    return rows.with(-1, { ...last, text: last.text + delta });
  }
  return [
    ...settleBeforeTool(rows),
    { id: nextReplyId(), type: 'llm_message', text: delta, streaming: true },
  ];
}

/** The service may give its reply in one piece at the end, without having streamed it. */
function withWholeReply(rows: TranscriptRow[], { text, toolCalls }: CanonicalMessage): TranscriptRow[] {
  const last = rows[lastSolidRowIndex(rows)];
  const isStreaming = last?.type === 'llm_message' && last.streaming;
  // Text beside tool calls is left to applyToolRequest, and a reply that is still streaming has
  // been drawn from its tokens already.
  if (!text?.trim() || toolCalls?.length || isStreaming) return rows;
  // The end lies just past the last reply row, or at 0 without one. The comparison covers the rows
  // up to there, because a thought may have split one reply over several rows.
  const end = rows.findLastIndex(({ type }) => type === 'llm_message') + 1;
  return endsWithReply(rows, 0, end, text) ? rows : appendAssistantText(rows, text);
}

function appendReasoning(rows: TranscriptRow[], delta: string, done: boolean): TranscriptRow[] {
  // A thought that belongs to an activity group is continued there. What follows is for thoughts
  // with a row of their own.
  const grouped = appendReasoningToGroup(rows, delta, done);
  if (grouped) return grouped;
  const cleaned = dropLoadingStatusRows(dropBlankStreamingReplies(rows));
  // The index has to be taken after the cleaning, which can shift positions.
  const index = lastSolidRowIndex(cleaned);
  const last = cleaned[index];
  if (last?.type === 'reasoning') {
    const continued: ReasoningRow = withFields(last, continueThought(last, delta, done));
    return continued === last ? cleaned : cleaned.with(index, continued);
  }
  // An end without text has nothing to show, so it stops the thoughts that are there and adds no
  // empty row.
  if (!delta && done) return stopReasoningRows(cleaned);
  const thought = { text: delta, streaming: !done };
  const id = `reasoning-${eventTime()}`;
  return [...cleaned, { id, type: 'reasoning', ...thought, ...reasoningTiming(thought) }];
}

function applyToolRequest(rows: TranscriptRow[], event: ToolRequestEvent, workspaceName: string) {
  const { tool, sessionId, assistantText, callKey } = event;
  const call = marksOf(event);
  const args = argumentsIn(event.args);
  // Text that came as tokens is in the rows already and would appear twice. Otherwise it goes in
  // first, so that it stands above the tool it introduces.
  const replied = event.assistantTextStreamed ? rows : appendAssistantText(rows, trimmedText(assistantText));

  if (isExploreTool(tool)) {
    const cleaned = dropOrphanProvisionalEdits(replied);
    const item = toolActivityItem(tool, args, workspaceName, callKey);
    // An item that is already waiting for its details is filled in, and a new one is added when
    // there is none.
    return fillPendingExploreItem(cleaned, item) ?? addActivity(cleaned, item);
  }
  const shown = shownCall({ tool, args, sessionId });
  if (shown === 'edit') {
    // The announced edit is looked up in the rows as they were before settling, and its id lets
    // the real call take over that row.
    return upsertFileEditProgress(settleBeforeTool(replied), {
      ...call,
      tool,
      provisionalId: provisionalEditId(replied, tool),
      filePath: editedPath(args),
      label: tool === 'write_file' ? 'Writing file' : 'Editing file',
      preferFilePath: true,
    });
  }

  // Unclaimed announcements are dropped on this path alone, since the edit branch above may still
  // need one.
  const settled = dropOrphanProvisionalEdits(settleBeforeTool(replied));
  if (shown === 'nothing') return settled;
  if (shown === 'step') return addActivity(settled, toolActivityItem(tool, args, workspaceName, callKey));
  return upsertToolRow(settled, call, shown);
}

function applyToolResult(rows: TranscriptRow[], event: ToolResultEvent, workspaceName: string) {
  const { tool, sessionId, callKey } = event;
  const call = marksOf(event);
  const isOfCall = (row: TranscriptRow) => row.callKey === callKey;
  const args = argumentsIn(event.args);
  const envelope: Record<string, unknown> = isObject(event.result) ? event.result : {};
  const result: ToolResult = isObject(envelope.result) ? envelope.result : {};
  // The first error that is not blank wins: that of the envelope, then that of the event, then
  // that of the inner result.
  const end = callEnd(tool, result, firstNonBlank(envelope.error, event.error, result.error));

  const shown = shownCall({ tool, args, sessionId, end });
  if (shown === 'edit') {
    const error = end.error || fileEditError(result);
    return finishFileEdit(rows, { tool, callKey, filePath: editedPath(args), error });
  }
  // What a call shows can depend on its outcome, so a row made at its request may have to go
  // again.
  if (shown === 'nothing') return removeRows(rows, isOfCall);
  if (shown !== 'step') {
    // A page that opened after the answer has never been asked. In any other the card tells it already.
    const card = rows.find(row => row.type === 'plan_question' && isOfCall(row));
    const isOfCard = shown.type === 'plan_question' || isMcpSignIn(shown);
    return card && isOfCard ? rows : upsertToolRow(rows, call, shown);
  }
  const { failure } = end;
  // The request may have drawn a row of its own, such as a card, although the outcome is shown as
  // a step. The failure then takes that row's place and id.
  const replaced = failure && rows.find(row => row.type !== 'tool_activity' && isOfCall(row));
  if (replaced) {
    const failed = failedActivityRow({ ...call, id: replaced.id }, tool, args, failure, workspaceName);
    return changeRows(rows, row => (row === replaced ? failed : row));
  }
  // For the callKey "k" the id is "tool:k:failure", which keeps it apart from "tool:k", the id of
  // the call's own row.
  const failureRow = { ...call, id: `${call.id}:failure` };
  return finishActivityItem(rows, tool, args, failure, workspaceName, callKey, failureRow);
}

const isMcpSignIn = (row: TranscriptRow) =>
  row.type === 'tool_card' && row.tool === 'mcp_tool' && row.toolName === MCP_SIGN_IN_TOOL;

/** Puts the row where an earlier row of the call stands, under that row's id; else at the end. */
function upsertToolRow(rows: TranscriptRow[], call: RowMarks, row: TranscriptRow): TranscriptRow[] {
  // The marks come last so that they override those the row was built with.
  const next: TranscriptRow = { ...row, ...call };
  const index = rows.findIndex(({ callKey }) => callKey === call.callKey);
  const known = rows[index];
  if (!known) return [...rows, next];
  // A draft that becomes a plan must not keep what only a draft has.
  const kept = known.type === next.type ? known : {};
  // The id has to stay, because applyApprovalRequest may have replaced it by the approval's id.
  // Between rows of the same type, fields that the new one lacks, such as approvalId, survive too.
  return rows.with(index, { ...kept, ...next, id: known.id } as TranscriptRow);
}

/** Without an id from the model, that of the service's request says which call it is. */
function marksOf({ callKey, toolCallId, toolId }: ToolRequestEvent | ToolResultEvent) {
  const id = firstNonBlank(toolCallId, toolId);
  // The row id comes from callKey and not from the model's id, so the request and the result of a
  // call arrive at the same one.
  return { id: `tool:${callKey}`, callKey, toolId: id, toolCallId: id };
}

const argumentsIn = (args: unknown): ToolArguments => (isObject(args) ? args : {});

const editedPath = (args: ToolArguments) => firstNonBlank(args.file_path, args.path, args.target_file);

/** The announced edit that the call belongs to, when there is only one that it can be. */
function provisionalEditId(rows: TranscriptRow[], tool: string) {
  const announced = rows.filter(
    row =>
      row.type === 'file_edit_progress' &&
      row.kind === fileEditKind(tool) &&
      row.provisional &&
      row.status === 'in_progress',
  ) as FileEditProgressRow[];
  // With two or more candidates the right one can't be told, so none is claimed.
  return announced.length === 1 ? announced[0]!.id : undefined;
}
