import type { ChatEvent } from './chatEvent.ts';
import type { DesktopSession } from './conversation.ts';

type Complete = Extract<ChatEvent, { type: 'complete' }>;
type Lists = Pick<DesktopSession, 'messages' | 'chat'>;

/** As it crosses the bridge: `kept` of the messages and rows are the first ones of the turn that was complete before. */
type SentChatEvent = ChatEvent & { kept?: { messages: number; chat: number } };

const KEPT_CONVERSATIONS = 4;

/**
 * Each turn ends with its whole conversation, of which the page got nearly everything with the turn before. The main
 * process leaves that out, and the bridge puts it back: each of them has one of these.
 */
export class CompletedTurns {
  readonly #lastById = new Map<string, Lists>();
  #hasListener = false;

  /** Nothing for a page that is still loading: it hears of the runs that go on as it begins to listen, and loads all else
   *  after that. What came before would be joined to a conversation that it doesn't know. */
  shorten(event: ChatEvent): SentChatEvent | undefined {
    if (!this.#hasListener) return undefined;
    if (event.type !== 'complete') return event;
    const last = this.#lastById.get(event.sessionId);
    this.#keep(event);
    if (!last) return event;
    const { session } = event;
    const kept = {
      messages: sameStart(last.messages, session.messages),
      chat: sameStart(last.chat, session.chat),
    };
    const messages = session.messages.slice(kept.messages);
    const chat = session.chat.slice(kept.chat);
    return { ...event, session: { ...session, messages, chat }, kept };
  }

  restore({ kept, ...event }: SentChatEvent): ChatEvent {
    if (event.type !== 'complete') return event;
    const last = this.#lastById.get(event.sessionId);
    if (kept && !last) throw new Error('The end of a turn came without the conversation that it belongs to.');
    const { session } = event;
    if (kept && last) {
      session.messages = [...last.messages.slice(0, kept.messages), ...session.messages];
      session.chat = [...last.chat.slice(0, kept.chat), ...session.chat];
    }
    this.#keep(event);
    return event;
  }

  /** From now on the page has what it is sent. */
  onListening() {
    this.#hasListener = true;
  }

  /** The next page has nothing yet. */
  onPageEnded() {
    this.#hasListener = false;
    this.#lastById.clear();
  }

  /** Both sides keep the same ones, since they see the same turns. */
  #keep({ sessionId, session: { messages, chat } }: Complete) {
    this.#lastById.delete(sessionId);
    this.#lastById.set(sessionId, { messages, chat });
    if (this.#lastById.size <= KEPT_CONVERSATIONS) return;
    const [oldest] = this.#lastById.keys();
    this.#lastById.delete(oldest!);
  }
}

/** Stored messages and rows are never changed in place, so the same object is the same data. */
function sameStart(before: unknown[], now: unknown[]) {
  const change = now.findIndex((item, index) => item !== before[index]);
  return change === -1 ? now.length : change;
}
