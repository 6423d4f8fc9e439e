import {
  findCanonicalHistoryMessageIndex,
  findLastSummaryMessageIndex,
  type CanonicalMessage,
} from '../../protocol/conversation/messages.ts';

/** Adds a message, or puts it in the place of the one that it repeats, just as the stored history does. */
export function upsertCanonicalMessage(
  messages: CanonicalMessage[],
  message: CanonicalMessage,
): CanonicalMessage[] {
  const index = findCanonicalHistoryMessageIndex(messages, message);
  return index === -1 ? [...messages, message] : messages.with(index, message);
}

/** Only these can be edited or forked from: the others are no longer there but for their summary. */
export function isUserMessageAfterSummary(messages: CanonicalMessage[], index: number): boolean {
  return messages[index]?.role === 'user' && index > findLastSummaryMessageIndex(messages);
}
