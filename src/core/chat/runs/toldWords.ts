import type { CanonicalMessage } from '../../../protocol/conversation/messages.ts';
import type { ToolActivity, ToolRequest } from '../../../protocol/conversation/toolCalls.ts';
import { trimmedText } from '../../../protocol/values/values.ts';

/** The words of a reply as they are streamed, and what the history still lacks of them. */
export class StreamedWords {
  /** What no message of the history has yet. */
  untold = '';
  /** What the service has told of the reply in the history, behind its last tool call. A summary may have removed it since. */
  toldReply = '';
  /** What `untold` begins with, if the history has it in other words. */
  #toldOtherwise = '';
  /** Words before a tool call, if the service may not tell them with it. */
  #saidBeforeCall = '';
  /** Calls that came before all of `untold`. */
  readonly #earlierCallIds = new Set<string>();
  /** Calls of the service's own tools whose words may still be there. */
  readonly #ownCallIds = new Set<string>();

  add(delta: string) {
    this.untold += delta;
  }

  clear() {
    this.untold = this.#toldOtherwise = this.#saidBeforeCall = '';
  }

  /** What has to be kept of it if nothing more will come. */
  get leftByStop(): string {
    return this.#saidBeforeCall + this.untold.slice(this.#toldOtherwise.length);
  }

  onToolRequest({ toolCallId, assistantText }: ToolRequest) {
    const left = this.leftByStop;
    // It belongs to the message of the call, or to earlier ones.
    this.clear();
    if (!toolCallId || assistantText === undefined) this.#saidBeforeCall = left;
    this.toldReply = '';
    for (const id of this.#ownCallIds) this.#earlierCallIds.add(id);
    if (toolCallId) this.#earlierCallIds.add(toolCallId);
  }

  onToolActivity(activity: ToolActivity) {
    const isUnstreamed = hasUnstreamedWords(activity, this.untold);
    if (activity.toolCallId)
      (isUnstreamed ? this.#earlierCallIds : this.#ownCallIds).add(activity.toolCallId);
  }

  /** Answers the messages that the service has told just now of what was streamed. */
  onHistoryTold(before: CanonicalMessage[], after: CanonicalMessage[], isAdded = false): CanonicalMessage[] {
    const { left, told } = takeToldWords(this.untold, before, after, this.#earlierCallIds);
    const last = lastSaid(after);
    // A step may be told in other words than it was streamed in.
    const isOtherwise =
      after.length > before.length &&
      told.length === 0 &&
      last?.role === 'assistant' &&
      textOf(last) !== '' &&
      !last.toolCalls?.some(({ id }) => this.#earlierCallIds.has(id));
    if (isOtherwise) this.#toldOtherwise = left;
    else if (!left.startsWith(this.#toldOtherwise)) this.#toldOtherwise = '';
    this.untold = left;
    this.#saidBeforeCall = takeToldWords(this.#saidBeforeCall, before, after).left;
    // What a summary ends with may also be an earlier step, whose tool call it has removed.
    if (!isAdded && (!last || !told.includes(last))) return told;
    const isReply = last?.role === 'assistant' && !last.toolCalls?.length;
    this.toldReply = isReply ? textOf(last) : '';
    return told;
  }
}

/**
 * What the history still lacks of the words that were streamed, now that it has changed, and its new messages that say the
 * others. The next words may have begun before the service tells of a step.
 */
function takeToldWords(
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
function hasUnstreamedWords(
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
