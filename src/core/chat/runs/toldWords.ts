import type { CanonicalMessage } from '../../../protocol/messages.ts';
import type { ToolActivity } from '../../../protocol/toolCalls.ts';
import { trimmedText } from '../../../protocol/values.ts';

/**
 * What the history still lacks of the words that were streamed, now that it has changed, and its new messages that say the
 * others. The next words may have begun before the service tells of a step.
 */
export function takeToldWords(
  streamed: string,
  before: CanonicalMessage[],
  after: CanonicalMessage[],
  /** Tool calls that came before all of these words. Their own words are not among them. */
  earlierCallIds: ReadonlySet<string> = new Set(),
): { left: string; told: CanonicalMessage[] } {
  const known = repliesOfLatestTurn(before);
  const told: CanonicalMessage[] = [];
  let left = streamed;
  for (const reply of repliesOfLatestTurn(after)) {
    const index = known.findIndex(earlier => isSameReply(earlier, reply));
    const [earlier] = index === -1 ? [] : known.splice(index, 1);
    if (reply.toolCalls?.some(({ id }) => earlierCallIds.has(id))) continue;
    const rest = earlier ? behind(left, addedText(earlier, reply)) : behindOrBefore(left, textOf(reply));
    if (rest === undefined) continue;
    left = rest;
    if (!earlier) told.push(reply);
  }
  const last = lastSaid(after);
  // An earlier reply has said the same, and the history has only one of them. These may also be the first of more words.
  const isLast = last?.role === 'assistant' && textOf(last) !== '' && textOf(last) === left.trim();
  return { left, told: told.length === 0 && isLast ? [last] : told };
}

/** Whether a tool call came with words that were never streamed. Not every service says it. */
export function hasUnstreamedWords(
  { assistantText, assistantTextStreamed }: Pick<ToolActivity, 'assistantText' | 'assistantTextStreamed'>,
  streamed: string,
): boolean {
  const text = trimmedText(assistantText);
  return text !== '' && !(assistantTextStreamed ?? streamed.trimEnd().endsWith(text));
}

/** A summary may stand behind it. */
export const lastSaid = (messages: CanonicalMessage[]) => messages.findLast(({ role }) => role !== 'system');

export function repliesOfLatestTurn(messages: CanonicalMessage[]) {
  const question = messages.findLastIndex(({ role }) => role === 'user');
  return messages.slice(question + 1).filter(({ role }) => role === 'assistant');
}

/** A summary takes the tool calls out of the replies that it keeps. */
function isSameReply(earlier: CanonicalMessage, reply: CanonicalMessage) {
  if (!earlier.toolCalls?.length || !reply.toolCalls?.length) return textOf(earlier) === textOf(reply);
  return earlier.toolCalls.some(({ id }) => reply.toolCalls!.some(call => call.id === id));
}

/** The service sends a message again when there is more of it. */
function addedText(earlier: CanonicalMessage, reply: CanonicalMessage) {
  const text = textOf(reply);
  return text.startsWith(textOf(earlier)) ? text.slice(textOf(earlier).length) : '';
}

function behind(streamed: string, words: string): string | undefined {
  const text = streamed.trimStart();
  const start = words.trimStart();
  return start && text.startsWith(start) ? text.slice(start.length) : undefined;
}

/** The service may have kept an earlier step to itself. */
function behindOrBefore(streamed: string, words: string): string | undefined {
  return behind(streamed, words) ?? (words && streamed.trimEnd().endsWith(words) ? '' : undefined);
}

const textOf = ({ text }: CanonicalMessage) => trimmedText(text);
