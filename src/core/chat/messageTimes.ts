import { getMessageTime, type CanonicalMessage, type MessageLocalMeta } from '../../protocol/messages.ts';

function withMessageTime(localMeta: MessageLocalMeta | undefined, at: string): MessageLocalMeta {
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
