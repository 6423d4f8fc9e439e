import type { ChatEvent } from '../../../protocol/conversation/chatEvent.ts';
import type { DesktopSession } from '../../../protocol/conversation/conversation.ts';
import {
  isSummaryMessage,
  type CanonicalMessage,
  type ToolCall,
} from '../../../protocol/conversation/messages.ts';
import { parseJsonObject, trimmedText } from '../../../protocol/values/values.ts';
import { findOpenExchange, sanitizeProtocolHistory } from '../../storage/conversations/historyLog.ts';

const SUMMARY_CONTINUATION_HEADLINE =
  'This session is being continued from a previous conversation that ran out of context. The summary below covers the earlier portion of the conversation.';
const SUMMARY_RECENT_MESSAGE_COUNT = 6;
const SUMMARY_IMPORTANT_FILE_LIMIT = 5;
const SUMMARY_IMPORTANT_FILE_SCAN_LIMIT = 20;
const SUMMARY_TOOL_SCAN_LIMIT = 20;

/** These say nothing about the state of the work. */
const IGNORED_TOOL_ERROR_PATTERNS = [
  /^Unknown or unsupported tool:/i,
  /^Tool use is not allowed during compaction\b/i,
  /^User canceled\b/i,
  /^User denied\b/i,
];

/** What a summary easily forgets, and the model needs to go on. */
interface PreservedSummaryState {
  importantFiles: ImportantFile[];
  unresolvedToolOutcome?: { toolName: string; message: string };
}

interface ImportantFile {
  path: string;
  reason: 'read' | 'edited' | 'searched';
  toolName: string;
}

/** A new history: the summary, and behind it the latest messages of the user and the model. */
export function buildCompactedMessages(messages: CanonicalMessage[], summary: string): CanonicalMessage[] {
  const open = findOpenExchange(messages);
  const recent = messages.slice(0, open).filter(isSaidByEitherSide).slice(-SUMMARY_RECENT_MESSAGE_COUNT);
  const summaryMessage: CanonicalMessage = {
    role: 'system',
    text: buildSummaryText(summary.trim(), buildPreservedSummaryState(messages)),
    meta: { kind: 'conversation_summary' },
  };
  // The results of the tools are gone, so their calls have to go, too.
  const replies = sanitizeProtocolHistory(stripReasoningFromMessages(recent));
  // A turn that is still running will get these results.
  return [summaryMessage, ...replies, ...structuredClone(messages.slice(open))];
}

/** The conversation has a summary now. */
export function tellSummary(
  publish: (event: ChatEvent) => void,
  session: DesktopSession,
  details: Pick<Extract<ChatEvent, { type: 'summary' }>, 'reason' | 'model' | 'loading'>,
): void {
  const { id: sessionId, messages } = session;
  const message = messages.findLast(isSummaryMessage) ?? messages.at(-1);
  publish({ type: 'summary', sessionId, message, session, ...details });
  publish({
    type: 'status',
    sessionId,
    id: 'summary',
    message: 'Chat context summarized.',
    persist: true,
    loading: details.loading,
  });
}

/** Copies. Reasoning only makes sense to the service behind the exact messages that led to it. */
function stripReasoningFromMessages(messages: CanonicalMessage[]): CanonicalMessage[] {
  return messages.map(message => {
    const copy = structuredClone(message);
    if (copy.reasoningItems?.length) delete copy.reasoningItems;
    return copy;
  });
}

/** Not what tools say, nor a reply that only calls them. */
export function isSaidByEitherSide({ role, text, images }: CanonicalMessage) {
  return (role === 'user' || role === 'assistant') && Boolean(trimmedText(text) || images?.length);
}

function buildSummaryText(summary: string, preserved: PreservedSummaryState) {
  const state = buildPreservedStateText(preserved);
  return [
    '<conversation_summary>',
    buildSummaryBody(summary),
    '</conversation_summary>',
    ...(state ? ['', '<preserved_working_state>', state, '</preserved_working_state>'] : []),
  ].join('\n');
}

function buildSummaryBody(summary: string) {
  if (!summary) return SUMMARY_CONTINUATION_HEADLINE;
  if (summary.startsWith(SUMMARY_CONTINUATION_HEADLINE)) return summary;
  return `${SUMMARY_CONTINUATION_HEADLINE}\n\nSummary:\n\n${summary}`;
}

function buildPreservedSummaryState(messages: CanonicalMessage[]): PreservedSummaryState {
  return {
    importantFiles: collectImportantFiles(messages),
    unresolvedToolOutcome: findCriticalToolOutcome(messages),
  };
}

function buildPreservedStateText({ importantFiles, unresolvedToolOutcome }: PreservedSummaryState) {
  const sections: string[] = [];
  if (importantFiles.length > 0) {
    const files = importantFiles.map(
      ({ path, reason, toolName }) => `- ${path} (${reason}, via ${toolName})`,
    );
    sections.push(['Important files:', ...files].join('\n'));
  }
  if (unresolvedToolOutcome) {
    const { toolName, message } = unresolvedToolOutcome;
    sections.push(`Critical unresolved tool outcome:\n- ${toolName}: ${message}`);
  }
  return sections.join('\n\n');
}

/** The files that the latest messages worked with, each as it was last used. */
function collectImportantFiles(messages: CanonicalMessage[]): ImportantFile[] {
  const fileByPath = new Map<string, ImportantFile>();
  for (const { toolCalls } of messages.slice(-SUMMARY_IMPORTANT_FILE_SCAN_LIMIT).reverse()) {
    for (const call of Array.isArray(toolCalls) ? toolCalls : []) {
      const file = extractPathEntryFromTool(call);
      if (file && !fileByPath.has(file.path)) fileByPath.set(file.path, file);
      if (fileByPath.size === SUMMARY_IMPORTANT_FILE_LIMIT) return [...fileByPath.values()];
    }
  }
  return [...fileByPath.values()];
}

function extractPathEntryFromTool(call: ToolCall): ImportantFile | undefined {
  const toolName = trimmedText(call?.function?.name);
  const args = parseJsonObject(call?.function?.arguments) ?? {};
  const entry = (path: unknown, reason: ImportantFile['reason']) =>
    trimmedText(path) ? { path: trimmedText(path), reason, toolName } : undefined;
  switch (toolName) {
    case 'read_file':
      return entry(args.target_file, 'read');
    case 'write_file':
    case 'search_replace':
    case 'default_api_search_replace':
      return entry(trimmedText(args.file_path) || args.path, 'edited');
    case 'codebase_search':
      return entry(args.target_directories?.[0], 'searched');
    default:
      return undefined;
  }
}

/** The latest failure of a tool that the model may still have to deal with. */
function findCriticalToolOutcome(messages: CanonicalMessage[]) {
  const toolMessages = messages.filter(({ role }) => role === 'tool').slice(-SUMMARY_TOOL_SCAN_LIMIT);
  for (const message of toolMessages.reverse()) {
    const toolName = trimmedText(message.toolName);
    const error = trimmedText(parseJsonObject(message.text)?.error);
    if (toolName && error && !IGNORED_TOOL_ERROR_PATTERNS.some(pattern => pattern.test(error))) {
      return { toolName, message: error };
    }
  }
  return undefined;
}
