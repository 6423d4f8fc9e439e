import type { ReferenceKind } from './messageReferences.ts';
import type { MarkedReference } from './referenceMarkers.ts';
import { isShellNotificationRecord } from './shellNotifications.ts';

/** A picture as it travels through the application. */
export interface InlineImage {
  /** A data URL; empty when the stored picture could not be read. */
  data: string;
  mimeType: string;
  name?: string;
  missing?: true;
}

/** The kinds that models read, and how their files begin. A conversation that sends any other may be refused, with every
 *  message that follows. */
export const READ_IMAGE_TYPES: Readonly<Record<string, RegExp>> = {
  'image/png': /^\x89PNG/,
  'image/jpeg': /^\xff\xd8\xff/,
  'image/gif': /^GIF8/,
  'image/webp': /^RIFF[^]{4}WEBP/,
};

/** A picture as it is stored: its bytes lie once per project under their digest. */
export interface ImageBlobReference {
  /** "sha256:" and 64 hex digits. */
  ref: string;
  mimeType: string;
  bytes: number;
  name?: string;
}

export interface ToolCall {
  id: string;
  type: 'function';
  /** `arguments` is JSON text, as the model wrote it. */
  function: { name: string; arguments: string };
}

export type MessageRole = 'user' | 'assistant' | 'tool' | 'system';

/** What only this application keeps of a message; the service never gets it. */
export interface MessageLocalMeta {
  turnId?: string;
  at?: string;
  /** Names another attempt at a turn's reply, on its first message. */
  attempt?: string;
  references?: MessageReference[];
  /** The path of the plan that the message approves. */
  approvedPlan?: string;
  fileEdit?: unknown;
  /** On the result of a tool call: names the call for good. Some models use the ids of their calls again. */
  callKey?: string;
  /** On the result of a call that was about a file: where that lies, with no link in the path. */
  filePlace?: string;
  /** Names the same file on its disk, also once it lies elsewhere. */
  fileId?: string;
  /** On a message of the user: it was edited, and what had come after it is gone. */
  edited?: true;
  /** The message's tool calls that wait for the user's consent. */
  undecidedCallIds?: string[];
  sideChatInstructions?: unknown;
  excludeFromBackend?: boolean;
  renderStyle?: string;
  desktopInternalBoundary?: string;
  /** Set on the message that stands for lost ones: where the damaged file that held them was kept. */
  damagedFile?: string;
  [key: string]: unknown;
}

/** One message of a conversation's history. */
export interface CanonicalMessage {
  role: MessageRole;
  text?: string;
  displayText?: string;
  images?: InlineImage[];
  toolCalls?: ToolCall[];
  toolCallId?: string;
  toolName?: string;
  reasoningItems?: unknown[];
  /** Set on the user's messages that came back from the service; stays on this machine. */
  input?: true;
  /** `kind` "conversation_summary" marks a summary of the messages before it. */
  meta?: { kind?: string; [key: string]: unknown };
  localMeta?: MessageLocalMeta;
}

/** Something that the user put into a message beside its text. */
export interface MessageReference extends MarkedReference {
  kind: ReferenceKind;
}

/** A file or folder attached to a message; a folder's names end in "/". */
export interface TabMention {
  fileName: string;
  fullPath: string;
  /** "<start>-<end>": the lines that the user attached. */
  range?: string;
}

/** Whether the message stands for all that came before it. */
export function isSummaryMessage({ role, meta }: CanonicalMessage): boolean {
  return role === 'system' && meta?.kind === 'conversation_summary';
}

/** Whether the message stands for others that a damaged file has lost. */
export function isLossMessage({ localMeta }: CanonicalMessage): boolean {
  return localMeta?.damagedFile !== undefined;
}

export function findLastSummaryMessageIndex(messages: CanonicalMessage[]): number {
  return messages.findLastIndex(isSummaryMessage);
}

/** The ISO 8601 text of when the message came, or an empty text. */
export function getMessageTime(message: CanonicalMessage | undefined): string {
  const at = message?.localMeta?.at;
  return typeof at === 'string' && !Number.isNaN(Date.parse(at)) ? at : '';
}

/**
 * Whether a turn begins here: with the user's message, with the end of a background command, or with another attempt at
 * a reply. Some models number their tool calls anew each time, so the ids of calls say something only within one.
 */
export function beginsTurn(message: CanonicalMessage): boolean {
  if (message.role !== 'assistant') return message.role === 'user';
  return message.localMeta?.attempt !== undefined || isShellNotificationRecord(message);
}

/** The position of the message of the latest turn that this one repeats, or -1. */
export function findCanonicalHistoryMessageIndex(
  history: CanonicalMessage[],
  message: CanonicalMessage,
): number {
  const callIds = message.role === 'assistant' ? callIdsOf(message) : [];
  const isRepeated = (earlier: CanonicalMessage) =>
    message.role === 'tool'
      ? earlier.role === 'tool' && Boolean(message.toolCallId) && earlier.toolCallId === message.toolCallId
      : earlier.role === 'assistant' && callIdsOf(earlier).some(id => callIds.includes(id));
  const attempt = message.localMeta?.attempt;
  const turnStart = attempt
    ? history.findLastIndex(({ localMeta }) => localMeta?.attempt === attempt)
    : findLatestTurn(history);
  if (turnStart === -1) return -1;
  const position = history.slice(turnStart).findIndex(isRepeated);
  return position === -1 ? -1 : turnStart + position;
}

/** The position of its first message. */
export function findLatestTurn(history: CanonicalMessage[]): number {
  return Math.max(0, history.findLastIndex(beginsTurn));
}

function callIdsOf(message: CanonicalMessage): string[] {
  return Array.isArray(message.toolCalls) ? message.toolCalls.map(call => call?.id).filter(Boolean) : [];
}
