import type { MessageRole } from '../../protocol/conversation/messages.ts';

const countByPrefix = new Map<string, number>();

export const nextReplyId = () => nextId('assistant-live');
export const nextActivityRowId = () => nextId('tool-activity');
export const nextRowKey = () => nextId('transcript');
export const nextFileEditRowId = () => nextId('file-edit');

/** The id of the rows made from a message. Forks and edits find messages by it. */
export function historyRowId(conversationId: string, messageIndex: number, role: MessageRole): string {
  return `desktop-msg:${conversationId || 'session'}:${messageIndex}:${role}`;
}

/** The position of the user's message that the row was made from, or -1. */
export function userIndexFromRowId(rowId: string | undefined, conversationId: string): number {
  const [, conversation, index] = /^desktop-msg:([^:]*):(\d+):user$/.exec(rowId ?? '') ?? [];
  return index === undefined || (conversationId && conversation !== conversationId) ? -1 : Number(index);
}

function nextId(prefix: string) {
  const count = (countByPrefix.get(prefix) ?? 0) + 1;
  countByPrefix.set(prefix, count);
  return `${prefix}:${Date.now()}:${count}`;
}

/** Names a turn, so that its rows are found again after a summary has moved its messages. */
export const newTurnId = (conversationId: string) => `desktop-turn:${conversationId}:${crypto.randomUUID()}`;
