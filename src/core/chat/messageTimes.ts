import type { CanonicalMessage, MessageLocalMeta } from '../../protocol/messages.ts';

/** The ISO 8601 text of when the message came, or an empty text. */
export function getMessageTime(message: CanonicalMessage | undefined): string {
  const at = message?.localMeta?.at;
  return typeof at === 'string' && !Number.isNaN(Date.parse(at)) ? at : '';
}

export function withMessageTime(localMeta: MessageLocalMeta | undefined, at: string): MessageLocalMeta {
  return { ...localMeta, at };
}

/** A reply keeps the time of its first appearance, however often the service sends it. */
export function stampAssistantMessageTime(
  message: CanonicalMessage,
  stored: CanonicalMessage | undefined,
  now: string,
): CanonicalMessage {
  if (message.role !== 'assistant' || getMessageTime(message)) return message;
  return { ...message, localMeta: withMessageTime(message.localMeta, getMessageTime(stored) || now) };
}
