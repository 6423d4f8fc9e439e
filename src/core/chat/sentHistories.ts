import { beginsTurn, type CanonicalMessage } from '../../protocol/conversation/messages.ts';
import type { EncodedJson } from '../service/backendClient.ts';
import type { ChatRequest } from '../service/chatRequest.ts';
import { RecentlyUsed } from '../storage/files/recentlyUsed.ts';
import { sanitizeMessagesForBackend } from './chatContext.ts';

const KEPT_BYTES = 16 * 1024 * 1024;
const COMMA = Buffer.from(',');

interface SentHistory {
  messages: CanonicalMessage[];
  /** The same as the service gets them: the items of a JSON list. */
  json: Buffer;
}

/**
 * Makes the requests for a reply. Each repeats the whole conversation, so the earlier turns are kept as they were sent
 * last, and only what is new has to be written out.
 */
export class SentHistories {
  readonly #recent = new RecentlyUsed<SentHistory>(KEPT_BYTES);

  /** For whoever knows already what the next request will begin with. */
  prepare(conversationId: string, messages: CanonicalMessage[]) {
    this.#settle(conversationId, messages, messages.length);
  }

  /** The body of the request; its messages are those of the conversation as it is stored. */
  encode(conversationId: string, { messages, ...others }: ChatRequest): EncodedJson {
    // The run makes the messages of its own turn; with the next turn they come anew from the disk.
    const latestTurn = messages.findLastIndex(beginsTurn);
    const settled = this.#settle(conversationId, messages, latestTurn);
    return Buffer.concat([
      Buffer.from('{"messages":['),
      ...listed([settled.json, jsonItems(messages.slice(settled.messages.length))]),
      Buffer.from(`],${JSON.stringify(others).slice(1)}`),
    ]);
  }

  forget(conversationId: string) {
    this.#recent.delete(conversationId);
  }

  /** So many of the messages as they are sent, or more, or those before the first picture. */
  #settle(conversationId: string, messages: CanonicalMessage[], turnStart: number): SentHistory {
    // Pictures are read anew for each turn, so they would only fill the memory.
    const firstPicture = messages.findIndex(({ images }) => images?.length);
    const count = firstPicture === -1 ? turnStart : Math.min(turnStart, firstPicture);
    const last = this.#recent.get(conversationId);
    const isContinued = last?.messages.every((message, index) => message === messages[index]);
    const known = isContinued ? last! : { messages: [], json: Buffer.alloc(0) };
    if (known.messages.length >= count) return known;
    const added = jsonItems(messages.slice(known.messages.length, count));
    const settled = { messages: messages.slice(0, count), json: Buffer.concat(listed([known.json, added])) };
    this.#recent.set(conversationId, settled, settled.json.length);
    return settled;
  }
}

function jsonItems(messages: CanonicalMessage[]) {
  return Buffer.from(JSON.stringify(sanitizeMessagesForBackend(messages)).slice(1, -1));
}

/** With a comma between any two that hold something. */
function listed(parts: Buffer[]): Buffer[] {
  return parts
    .filter(({ length }) => length > 0)
    .flatMap((part, index) => (index > 0 ? [COMMA, part] : [part]));
}
