import { randomUUID } from 'node:crypto';
import { isDrawn, type ChatEvent } from '../../../protocol/conversation/chatEvent.ts';
import type { DesktopSession } from '../../../protocol/conversation/conversation.ts';
import {
  findCanonicalHistoryMessageIndex,
  type CanonicalMessage,
} from '../../../protocol/conversation/messages.ts';
import type {
  SideMessage,
  SideTurnLiveUpdate,
  SideTurnView,
} from '../../../protocol/conversation/sideChats.ts';
import type { SideChatFile } from '../../storage/conversations/projectSessionFileStore.ts';
import type { SideRunHooks } from '../chatHost.ts';
import { withoutUnseen } from '../runEvents.ts';
import { lastSaid } from '../runs/toldWords.ts';
import { SESSION_EXPIRED } from '../../../protocol/conversation/conversation.ts';
import { saveSideHistory, type SideHistory } from './sideHistory.ts';
import { isSideInstructions, sideTranscript } from './sideTurnPreparation.ts';

interface SideTurnInput {
  /** The side chat's file. */
  file: SideChatFile;
  /** What the run works on: the messages before the question. */
  session: DesktopSession;
  /** The side chat before this turn; after an edit, what the edit has left of it. */
  previous: SideHistory;
  /** Stored again when the service takes the turn back. */
  rollbackHistory: SideHistory;
  question: string;
  /** The last question is answered again. */
  replay: boolean;
  edited: boolean;
  /** The id of the conversation that the side chat belongs to. */
  promptCacheKey: string;
  /** Called after every change of the view. */
  changed(): void;
}

/** One question of a side chat and its reply: what the page sees of it, and what its file keeps. */
export class SideTurn implements SideRunHooks {
  readonly session: DesktopSession;
  readonly promptCacheKey: string;
  readonly edited: boolean;
  readonly turnId: string;
  readonly view: SideTurnView;
  readonly reply: SideMessage = { role: 'assistant', text: '' };
  failed = false;
  rolledBack = false;
  /** The side chat's file has something of this turn. */
  wasSaved = false;
  readonly #input: SideTurnInput;
  readonly #events: ChatEvent[] = [];
  #sentEvents = 0;
  /** How much of the reply's text the page has. */
  #sentLength = 0;

  /** What the model reads, as the run saved it last. */
  #canonical: CanonicalMessage[];
  #codexConnection: string | undefined;
  #orvanteelGoogle: boolean | undefined;
  #brokenReply: string | undefined;
  readonly #earlier: CanonicalMessage[];
  /** This turn, from its question on. */
  #turnMessages: CanonicalMessage[] = [];
  /** Copies of turn messages, which a summary has put into the history in their place. */
  readonly #copies = new WeakSet<CanonicalMessage>();
  /** What the turn has ended with. A summary may have kept it out of the messages above. */
  #lastMessage: CanonicalMessage | undefined;
  /** A summary has swallowed the question: from now on new messages are taken from the events. */
  #detached = false;

  constructor(input: SideTurnInput) {
    const { session, previous, question, replay } = input;
    this.#input = input;
    this.session = session;
    this.promptCacheKey = input.promptCacheKey;
    this.edited = input.edited;
    this.#canonical = session.messages;
    this.#codexConnection = session.codexConnection;
    this.#orvanteelGoogle = session.orvanteelGoogle;
    this.#brokenReply = session.brokenReply;

    const transcript = sideTranscript(previous);
    const lastTurn = replay ? transcript.findLastIndex(({ role }) => role === 'user') : -1;
    this.turnId = (lastTurn !== -1 && turnIdOf(transcript[lastTurn])) || randomUUID();
    this.#earlier = lastTurn === -1 ? transcript : transcript.slice(0, lastTurn);
    if (lastTurn !== -1) this.#turnMessages = transcript.slice(lastTurn);

    const lastQuestion = previous.messages.findLastIndex(({ role }) => role === 'user');
    const questions: SideMessage[] = replay
      ? previous.messages.slice(0, lastQuestion + 1)
      : [...previous.messages, { role: 'user', text: question }];
    this.view = {
      messages: [...questions, this.reply],
      running: true,
      transcript: this.#earlier,
      events: this.#events,
      meter: previous.meter?.requestedModel === session.model ? previous.meter : undefined,
    };
  }

  // ------------------------------------------------------------ what the run tells

  async save(session: DesktopSession): Promise<DesktopSession> {
    this.#canonical = session.messages;
    this.captureTurn(session.messages);
    this.#codexConnection = session.codexConnection;
    this.#orvanteelGoogle ||= session.orvanteelGoogle;
    this.#brokenReply = session.brokenReply;
    if (session.contextUsage) {
      this.view.meter = { requestedModel: session.model, usage: session.contextUsage };
    }
    await this.#persist({ isRunning: true });
    this.wasSaved = true;
    return session;
  }

  emit(event: ChatEvent): void {
    if (isDrawn(event)) this.#addRowEvent(event);
    switch (event.type) {
      case 'token':
        this.reply.text += event.delta;
        break;
      case 'retry_reset':
        this.#replaceReply('');
        break;
      case 'assistant_message':
        this.#replaceReply(event.message.text ?? '');
        // Where a tool call follows it, it is among the messages above.
        if (event.message === lastSaid(this.#canonical)) this.#lastMessage = event.message;
        break;
      case 'summary':
        this.view.meter = undefined;
        break;
      case 'context_usage':
        this.view.meter = { requestedModel: this.session.model, usage: event.usage };
        break;
      case 'error':
        this.#fail(event.statusCode === 401 ? SESSION_EXPIRED : event.message, event.rollback);
        break;
      case 'limit':
        this.#fail(event.payload?.message, event.rollback);
        break;
      case 'history_append':
        this.#onHistoryAppend(event.message);
        return;
      case 'history_replace':
        this.#onHistoryReplace(event);
        return;
      case 'tool_request':
      case 'tool_activity':
      case 'run_started':
      case 'reasoning':
      case 'status':
      case 'tool_result':
      case 'file_edit':
      case 'file_edit_progress':
        break;
      case 'run_stopped':
      case 'summary_coming':
      case 'summarizing':
      case 'user_message':
      case 'complete':
      case 'session_meta':
      case 'mcp_auth_progress':
      case 'question_closed':
      case 'prompt_answered':
      case 'plan_decided':
        return;
      default:
        event satisfies never;
    }
    this.#input.changed();
  }

  #addRowEvent(event: ChatEvent) {
    const last = this.#events.at(-1);
    const isSent = this.#sentEvents === this.#events.length;
    // The next report holds all of this one, and whatever else follows ends it.
    if (last?.type === 'file_edit_progress' && (isSent || event.type === last.type)) {
      this.#events[this.#events.length - 1] = { ...last, progress: { ...last.progress, lines: [] } };
    }
    this.#events.push(event);
  }

  /** What the page lacks since the call before. */
  takeLiveUpdate(): SideTurnLiveUpdate {
    const { running, meter, error, messages } = this.view;
    const { text } = this.reply;
    const from = this.#sentLength;
    const eventsFrom = this.#sentEvents;
    const events = this.#events.slice(eventsFrom);
    this.#sentLength = text.length;
    this.#sentEvents = this.#events.length;
    // From now on they are only for a page that opens later.
    this.#events.splice(eventsFrom, events.length, ...events.map(withoutUnseen));
    return {
      count: messages.length,
      from,
      text: text.slice(from),
      state: { running, meter, error },
      events,
      eventsFrom,
    };
  }

  #replaceReply(text: string) {
    this.reply.text = text;
    this.#sentLength = 0;
  }

  #fail(message: unknown, rolledBack: boolean) {
    this.failed = true;
    this.rolledBack = rolledBack;
    this.view.error = typeof message === 'string' ? message : undefined;
  }

  #onHistoryAppend(message: CanonicalMessage) {
    if (this.#detached && !this.#turnMessages.includes(message)) {
      this.#turnMessages = [...this.#turnMessages, message];
    }
  }

  #onHistoryReplace({ messages, reason }: Extract<ChatEvent, { type: 'history_replace' }>) {
    if (reason !== 'backend' || !this.#detached) return;
    // The service sends a message again when there is more of it.
    this.#turnMessages = this.#turnMessages.map(
      known => messages[findCanonicalHistoryMessageIndex(messages, known)] ?? known,
    );
  }

  // ------------------------------------------------------------ the turn's messages in the history

  /** Finds the turn in the history; what a summary has removed from there stays in the transcript. */
  captureTurn(messages: CanonicalMessage[]): void {
    const known = this.#turnMessages;
    const isQuestion = (message: CanonicalMessage) =>
      message.role === 'user' && turnIdOf(message) === this.turnId;
    let start = messages.findLastIndex(isQuestion);
    if (start === -1 && this.#input.replay && !known.some(isQuestion)) {
      // Questions of older side chats have no id.
      start = messages.findLastIndex(message => message.role === 'user' && !isSideInstructions(message));
    }
    this.#detached = start === -1 && known.length > 0;
    if (start === -1) return;
    const turn = messages.slice(start);
    const isWhole = turn.length >= known.length && hasAllSteps(turn, known);
    if (isWhole || turn.every(message => known.includes(message))) this.#turnMessages = turn;
    else this.#addNewMessages(turn);
  }

  #addNewMessages(turn: CanonicalMessage[]) {
    const messages = [...this.#turnMessages];
    const isKnown = (message: CanonicalMessage) => messages.includes(message) || this.#copies.has(message);
    // Only when all the history has been replaced can a message be a copy. Otherwise the same words were said twice.
    const originals = isKnown(turn[0]) ? [] : [...messages];
    for (const message of turn) {
      if (isKnown(message)) continue;
      const original = originals.findIndex(other => isCopyOf(message, other));
      const repeated = findCanonicalHistoryMessageIndex(messages, message);
      if (original !== -1) {
        originals.splice(original, 1);
        this.#copies.add(message);
      } else if (repeated !== -1) {
        messages[repeated] = message;
      } else {
        messages.push(message);
      }
    }
    this.#turnMessages = messages;
  }

  #shownTurn(): CanonicalMessage[] {
    const messages = this.#lastMessage ? [...this.#turnMessages, this.#lastMessage] : this.#turnMessages;
    let previous: CanonicalMessage | undefined;
    return messages.filter(message => {
      const isRepeated = isSaidAgain(message, previous);
      // A summary may stand between the two.
      if (message.role !== 'system') previous = message;
      return !isRepeated;
    });
  }

  // ------------------------------------------------------------ the file

  /** To be called after the run when that has saved anything, or was stopped. */
  async finish(stopped: boolean): Promise<void> {
    if (this.rolledBack && !stopped) {
      await saveSideHistory(this.#input.file, this.#input.rollbackHistory);
      return;
    }
    if (stopped) this.#keepStoppedTurn();
    else if (!this.failed && this.reply.text) this.reply.completedAt = new Date().toISOString();
    await this.#persist();
  }

  /** The side chat can go on from a reply that was cut short, and even from a question without any. */
  #keepStoppedTurn() {
    this.reply.stopped = true;
    const { question, replay } = this.#input;
    const wasSaved = this.#canonical !== this.session.messages;
    if (replay || wasSaved) return;
    const message: CanonicalMessage = { role: 'user', text: question, localMeta: { turnId: this.turnId } };
    const broken: CanonicalMessage[] = this.#brokenReply
      ? [{ role: 'assistant', text: this.#brokenReply }]
      : [];
    this.#brokenReply = undefined;
    this.#canonical = [...this.#canonical, ...broken, message];
    this.#turnMessages = [message];
  }

  async #persist(state: Pick<SideHistory, 'isRunning'> = {}): Promise<void> {
    await saveSideHistory(this.#input.file, {
      ...state,
      codexConnection: this.#codexConnection,
      orvanteelGoogle: this.#orvanteelGoogle,
      brokenReply: this.#brokenReply,
      inherited: [],
      canonical: this.#canonical,
      messages: this.view.messages.filter(({ text, stopped }) => text || stopped),
      transcript: [...this.#earlier, ...this.#shownTurn()],
      meter: this.view.meter,
    });
  }
}

function turnIdOf({ localMeta }: CanonicalMessage) {
  return typeof localMeta?.turnId === 'string' ? localMeta.turnId : undefined;
}

/** What a summary has taken out of a turn is missing, however much has been said since. */
function hasAllSteps(turn: CanonicalMessage[], known: CanonicalMessage[]) {
  const callIds = new Set(turn.map(({ toolCallId }) => toolCallId));
  return known.every(({ toolCallId }) => callIds.has(toolCallId));
}

/** A reply that a summary has removed comes into the history once more. With nothing in between it was said once. */
function isSaidAgain(message: CanonicalMessage, previous: CanonicalMessage | undefined) {
  if (message === previous) return true;
  const { role, text, toolCalls } = message;
  const words = text?.trim();
  if (role !== 'assistant' || toolCalls?.length || !words) return false;
  return previous?.role === 'assistant' && previous.text?.trim() === words;
}

/** A summary takes the tool calls out of the replies that it keeps. */
function isCopyOf(message: CanonicalMessage, original: CanonicalMessage) {
  return (
    original.role === message.role &&
    original.text === message.text &&
    original.toolCallId === message.toolCallId &&
    (!message.toolCalls?.length || original.toolCalls?.[0]?.id === message.toolCalls[0]?.id)
  );
}
