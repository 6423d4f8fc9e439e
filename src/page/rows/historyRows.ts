import {
  getMessageTime,
  type CanonicalMessage,
  type MessageReference,
  type TabMention,
  type ToolCall,
} from '../../protocol/conversation/messages.ts';
import {
  normalizeToolName,
  UNSTARTED_CALL_ERROR,
  type FileEditPreview,
} from '../../protocol/conversation/toolCalls.ts';
import { isObject, trimmedText } from '../../protocol/values/values.ts';
import type { AskRow, ToolActivityRow, TranscriptRow } from './types.ts';
import { addActivity, completeActivityRows, finishActivityItem } from './activityRows.ts';
import { fileEditDiffRow } from './fileEditRows.ts';
import { historyRowId } from './rowIds.ts';
import { foldShellNotifications } from './shellNotifications.ts';
import { toolActivityItem, type RowMarks, type ToolArguments } from './toolLabels.ts';
import { fileEditError, parseToolArguments, parseToolResultText } from './toolResults.ts';
import { callEnd, isShownAsStep, shownCall } from './toolRows.ts';

/** A failed call that has no row of its own; it becomes an activity item. */
interface ToolFailureRow extends RowMarks {
  type: 'tool_failure';
  /** By which the call's own item is found. */
  itemId?: string;
  tool: string;
  args: ToolArguments;
  error: string;
}

export type BuiltRow = TranscriptRow | ToolFailureRow;

const UNSTARTED_RESULT = JSON.stringify({ error: UNSTARTED_CALL_ERROR });

type ToolCallIndex = Map<string, { args: ToolArguments; itemId: string }>;

/** The transcript of a history, grouped as it was while it happened. */
export function historyToRows(
  messages: CanonicalMessage[],
  conversationId: string,
  workspaceName: string,
  indexOffset = 0,
): TranscriptRow[] {
  const calls = toolCallIndex(messages);
  const rows = foldShellNotifications(messages).flatMap((message, index, folded) => {
    if (isHiddenAssistantMessage(message, folded[index - 1]) || isUnstarted(message)) return [];
    // Some models count their calls anew in every turn: a result belongs to the latest call before it.
    if (message.toolCalls) addToolCalls(calls, message, index);
    const begun = withoutUnstartedCalls(message, folded, index);
    return historyMessageToRows(begun, index + indexOffset, conversationId, calls, workspaceName);
  });
  return regroupActivityRows(rows, workspaceName);
}

const isUnstarted = ({ role, text }: CanonicalMessage) => role === 'tool' && text === UNSTARTED_RESULT;

/** Of several calls in one message, the user hears of each as it begins. */
function withoutUnstartedCalls(
  message: CanonicalMessage,
  messages: CanonicalMessage[],
  index: number,
): CanonicalMessage {
  const unstarted = new Set<string | undefined>();
  for (let next = index + 1; message.toolCalls && messages[next]?.role === 'tool'; next++) {
    if (isUnstarted(messages[next]!)) unstarted.add(messages[next]!.toolCallId);
  }
  if (unstarted.size === 0) return message;
  return { ...message, toolCalls: message.toolCalls!.filter(call => !unstarted.has(call?.id)) };
}

export function toolCallIndex(messages: CanonicalMessage[]): ToolCallIndex {
  const calls: ToolCallIndex = new Map();
  for (const [index, message] of messages.entries()) addToolCalls(calls, message, index);
  return calls;
}

function addToolCalls(calls: ToolCallIndex, { role, toolCalls }: CanonicalMessage, index: number) {
  if (role !== 'assistant' || !Array.isArray(toolCalls)) return;
  for (const call of toolCalls) {
    const id = trimmedText(call?.id);
    if (!id) continue;
    const args = parseToolArguments(call.function?.arguments);
    calls.set(id, { args, itemId: calls.has(id) ? `${id} ${index}` : id });
  }
}

export function historyMessageToRows(
  message: CanonicalMessage,
  index: number,
  conversationId: string,
  calls: ToolCallIndex = new Map(),
  workspaceName = 'workspace',
): BuiltRow[] {
  if (isBackendErrorBoundary(message) || message.role === 'system') return [];
  const id = historyRowId(conversationId, index, message.role);
  if (message.role === 'user') return [askRow(message, id)];
  if (message.role === 'assistant') return assistantRows(message, id, workspaceName, calls);
  const row = toolResultRow(message, id, conversationId, calls);
  return row ? [row] : [];
}

/** The row of what the user has sent. */
export function askRow(message: CanonicalMessage, id: string): AskRow {
  const turnId = messageTurnId(message);
  const references = messageReferences(message);
  const sentAt = getMessageTime(message);
  return {
    id,
    type: 'ask',
    text: askText(message),
    mentions: mentionsFromText(message),
    images: message.images ?? [],
    ...(turnId && { turnId }),
    ...(sentAt && { sentAt }),
    ...(references.length > 0 && { references }),
  };
}

export const askText = ({ displayText, text }: CanonicalMessage): string => displayText ?? text ?? '';

/** Empty without a message, too: a place in the history may no longer hold one. */
export const messageTurnId = (message: CanonicalMessage | undefined): string =>
  trimmedText(message?.localMeta?.turnId);

function messageReferences({ localMeta }: CanonicalMessage): MessageReference[] {
  return Array.isArray(localMeta?.references) ? localMeta.references.filter(isObject) : [];
}

/** The files and folders attached to a message, from the tags that tell the model of them. */
export function mentionsFromText({ text }: CanonicalMessage): TabMention[] {
  const mentionByPath = new Map<string, TabMention>();
  // Most messages have none, and there may be thousands.
  if (!text?.includes('path="')) return [];
  for (const [, tag, tagPath] of text.matchAll(/<(file_ref|dir_list)\s+path="(.*?)">/g)) {
    const path = tagPath!.replaceAll('\\', '/');
    if (!path || mentionByPath.has(path)) continue;
    const plainPath = path.replace(/\/+$/, '');
    const name = plainPath.slice(plainPath.lastIndexOf('/') + 1);
    mentionByPath.set(
      path,
      tag === 'file_ref'
        ? { fileName: name, fullPath: path }
        : { fileName: `${name}/`, fullPath: `${plainPath}/` },
    );
  }
  return [...mentionByPath.values()];
}

function assistantRows(
  message: CanonicalMessage,
  id: string,
  workspaceName: string,
  calls: ToolCallIndex,
): TranscriptRow[] {
  const { text = '', toolCalls, meta } = message;
  const rows: TranscriptRow[] = [];
  if (text.trim()) {
    const type = meta?.kind === 'conversation_summary' ? 'summary' : 'llm_message';
    const messageAt = getMessageTime(message);
    rows.push({ id, type, text, streaming: false, ...(messageAt && { messageAt }) });
  }
  const activity = Array.isArray(toolCalls) && toolCallActivityRow(id, toolCalls, workspaceName, calls);
  if (activity) rows.push(activity);
  return rows;
}

/** The calls of a message that show as activity items; nothing when there are none. */
function toolCallActivityRow(
  rowId: string,
  toolCalls: ToolCall[],
  workspaceName: string,
  calls: ToolCallIndex,
): ToolActivityRow | undefined {
  const items = toolCalls.flatMap(call => {
    const tool = normalizeToolName(call?.function?.name ?? '');
    if (!tool || !isShownAsStep(tool)) return [];
    const args = parseToolArguments(call?.function?.arguments);
    const itemId = calls.get(trimmedText(call?.id))?.itemId ?? call?.id;
    return { ...toolActivityItem(tool, args, workspaceName, itemId), streaming: false };
  });
  if (items.length === 0) return undefined;
  return {
    id: `${rowId}:tools`,
    type: 'tool_activity',
    status: 'completed',
    group: items.some(({ group }) => group === 'explore') ? 'explore' : null,
    items,
  };
}

/** Successful steps show in the activity of their call, so not every result has a row. */
function toolResultRow(
  message: CanonicalMessage,
  id: string,
  sessionId: string,
  calls: ToolCallIndex,
): BuiltRow | undefined {
  const { text, toolCallId, toolName, localMeta } = message;
  const callKey = localMeta?.callKey;
  const marks = { id, ...(callKey && { callKey }), toolCallId };
  const tool = normalizeToolName(toolName || 'tool');
  const result = parseToolResultText(text);
  const { args = {}, itemId } = calls.get(trimmedText(toolCallId)) ?? {};
  const end = callEnd(tool, result, trimmedText(result.error));
  const failure = (message: string): ToolFailureRow | undefined =>
    message ? { ...marks, type: 'tool_failure', itemId, tool, args, error: message } : undefined;

  const shown = shownCall({ tool, args, sessionId, end });
  switch (shown) {
    case 'edit': {
      const preview = localMeta?.fileEdit;
      const failed = failure(fileEditError(result));
      return failed ?? (isFileEditPreview(preview) ? fileEditDiffRow(marks, tool, preview) : undefined);
    }
    case 'nothing':
      return undefined;
    case 'step':
      return failure(end.error);
    default:
      return { ...shown, ...marks };
  }
}

const isFileEditPreview = (value: unknown): value is FileEditPreview =>
  isObject(value) && Array.isArray(value.rows);

/** Marks for the model where a turn stopped; the user has seen the error itself. */
const isBackendErrorBoundary = ({ localMeta }: CanonicalMessage): boolean =>
  localMeta?.desktopInternalBoundary === 'backend_error';

const stoppedWithError = /^Stopped with error: .+$/;

export const isStoppedWithErrorText = (text: string | undefined): boolean =>
  stoppedWithError.test(text?.trim() ?? '');

/** Also recognises such marks from before they were marked as what they are. */
export function isHiddenAssistantMessage(
  message: CanonicalMessage,
  previous: CanonicalMessage | undefined,
): boolean {
  if (isBackendErrorBoundary(message)) return true;
  const { role, toolCalls, reasoningItems, images, text } = message;
  return (
    role === 'assistant' &&
    previous?.role === 'tool' &&
    !toolCalls?.length &&
    !reasoningItems?.length &&
    !images?.length &&
    isStoppedWithErrorText(text)
  );
}

/** Puts the activity of a history through the same steps as that of a running turn. */
function regroupActivityRows(rows: BuiltRow[], workspaceName: string): TranscriptRow[] {
  const regrouped: TranscriptRow[] = [];
  // Nothing reaches back over an ask, and only a failure over any other row. So a long history is not walked
  // through again for each of its rows.
  let turnStart = 0;
  let open: TranscriptRow[] = [];
  const closeActivity = () => {
    for (const row of completeActivityRows(open)) regrouped.push(row);
    open = [];
  };
  for (const row of rows) {
    if (row.type === 'tool_activity') {
      for (const item of row.items) open = addActivity(open, { ...item, streaming: false });
    } else if (row.type === 'tool_failure') {
      const { tool, args, error, itemId } = row;
      const turn = [...regrouped.splice(turnStart), ...open];
      open = finishActivityItem(turn, tool, args, error, workspaceName, itemId, row);
    } else {
      closeActivity();
      if (row.type === 'ask') turnStart = regrouped.length;
      regrouped.push(row);
    }
  }
  closeActivity();
  return regrouped;
}
