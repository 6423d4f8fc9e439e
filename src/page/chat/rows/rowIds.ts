import type { MessageRole } from '../../../protocol/messages.ts';

const countByPrefix = new Map<string, number>();

export const nextReplyId = () => nextId('assistant-live');
export const nextActivityRowId = () => nextId('tool-activity');
export const nextFileEditRowId = () => nextId('file-edit');

/** The id of the rows made from a message. Forks and edits find messages by it. */
export function historyRowId(conversationId: string, messageIndex: number, role: MessageRole): string {
  return `desktop-msg:${conversationId || 'session'}:${messageIndex}:${role}`;
}

/** The position of the user's message that the row was made from, or -1. */
export function userIndexFromRowId(rowId: string | undefined, conversationId?: string): number {
  if (!rowId?.startsWith('desktop-msg:')) return -1;
  const [, conversation, index = '', role] = rowId.split(':');
  const isWanted = role === 'user' && (!conversationId || conversation === conversationId);
  return isWanted && /^\d+$/.test(index) ? Number(index) : -1;
}

function nextId(prefix: string) {
  const count = (countByPrefix.get(prefix) ?? 0) + 1;
  countByPrefix.set(prefix, count);
  return `${prefix}:${Date.now()}:${count}`;
}
