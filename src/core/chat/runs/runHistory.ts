import { randomUUID } from 'node:crypto';
import type { ChatEvent } from '../../../protocol/conversation/chatEvent.ts';
import type { DesktopSession } from '../../../protocol/conversation/conversation.ts';
import {
  findCanonicalHistoryMessageIndex,
  findLatestTurn,
  findLastSummaryMessageIndex,
  getMessageTime,
  isSummaryMessage,
  type CanonicalMessage,
} from '../../../protocol/conversation/messages.ts';
import { isShellNotificationRecord } from '../../../protocol/conversation/shellNotifications.ts';
import type { FileEditPreview } from '../../../protocol/conversation/toolCalls.ts';
import type { RunWriteOptions } from '../../storage/conversations/desktopSessionStore.ts';
import { isStoredHistoryMessage, sanitizeRunningHistory } from '../../storage/conversations/historyLog.ts';
import type { ChangeOptions } from '../../storage/conversations/projectSessionFileStore.ts';
import type { SessionFields } from '../../storage/conversations/sessionRecord.ts';
import type { ChatHost, SideRunHooks } from '../chatHost.ts';
import { withoutUnreadImages } from '../chatContext.ts';
import { stampPersistedSession } from '../sessionWrites.ts';
import { lastSaid, repliesOfLatestTurn } from './toldWords.ts';
import { findFinalAssistantMessage } from './turnOutcome.ts';

interface TurnStart {
  /** The conversation with the user message at the end of its messages. */
  session: DesktopSession;
  /** What was before the message has changed too. */
  replaceHistory: boolean;
  /** What the user typed. */
  displayText: string;
}

/** Goes with the result of a tool call. */
type CallNote = { callKey: string; fileEdit?: FileEditPreview; filePlace?: string; fileId?: string };

/**
 * The conversation of one run, kept on disk in step with what the service tells of it. Each write begins
 * with what the one before has left, and takes its place among the conversation's other writes.
 */
export class RunHistory {
  /** As it was saved last. */
  session: DesktopSession;
  /** The first write that failed. What came after it was built on the last good state. */
  writeFailure: unknown;
  /** What is known here of tool calls whose result has not been written yet, by the id that the model gave to the call. */
  readonly callNotes = new Map<string, CallNote>();
  readonly #host: Pick<ChatHost, 'state' | 'sessions'>;
  readonly #side: SideRunHooks | undefined;
  readonly #publish: (event: ChatEvent) => void;
  /** Before anything of this turn; nothing in it is ever changed in place. */
  readonly #originalSession: DesktopSession;
  #lastWrite: Promise<void> = Promise.resolve();
  #isRolledBack = false;
  /** The service has told nothing of the history since it was asked last. */
  #isReplyNew = true;
  // Services differ in whether, when and how they tell question and reply in the history. Both are stored here in any case.
  /** The last question, as long as the service may begin with it. */
  #question: string | undefined;
  /** What the turn has ended with. A history that the service sends after that may lack it. */
  #reply = '';
  /** Finds it there. */
  #findReply = findReplyAtEnd;
  /** It was stored without the service, which may still add it. */
  #isReplyUntold = false;
  /** The steps that the last summary has taken out. The service may tell them again. */
  #summarisedSteps: CanonicalMessage[] = [];

  constructor(
    host: Pick<ChatHost, 'state' | 'sessions'>,
    session: DesktopSession,
    publish: (event: ChatEvent) => void,
    side?: SideRunHooks,
  ) {
    this.#host = host;
    this.session = session;
    this.#originalSession = { ...session };
    this.#publish = publish;
    this.#side = side;
  }

  /** The conversation once all writes asked for so far are over. Never fails. */
  async latest(): Promise<DesktopSession> {
    await this.#lastWrite;
    return this.session;
  }

  /** The service is asked for a reply. What it was sent it doesn't repeat, so calls with the same ids are others. */
  beginReply() {
    this.#isReplyNew = true;
    const question = this.session.messages.findLast(({ role }) => role === 'user');
    this.#question = question && textOf(withoutUnreadImages(question));
  }

  /** What that reply has added so far, and perhaps its question. */
  async messagesOfReply(): Promise<CanonicalMessage[]> {
    const { messages } = await this.latest();
    return this.#isReplyNew ? [] : messages.slice(findLatestTurn(messages));
  }

  startTurn({ session, ...options }: TurnStart): Promise<DesktopSession> {
    return this.#enqueue(() =>
      this.#save(session, (stamped, known) =>
        this.#host.sessions.startSessionTurn(stamped, { ...options, ...known }),
      ),
    );
  }

  /** Begins a turn without a new user message. */
  continueTurn(session: DesktopSession): Promise<DesktopSession> {
    return this.#enqueue(() =>
      this.#save(session, (stamped, known) => this.#host.sessions.continueSessionTurn(stamped, known)),
    );
  }

  /** Stores messages that have come up between two turns. */
  addMessages(messages: CanonicalMessage[], fields: SessionFields = {}): Promise<DesktopSession> {
    return this.#enqueue(session =>
      this.#save({ ...session, ...fields, messages }, (stamped, known) =>
        this.#host.sessions.saveSession(stamped, 'backend', { ...known, preserveRendererState: true }),
      ),
    );
  }

  /** What a reply had said until it failed still stands there, and what follows may be about it. */
  async takeInBrokenReply(): Promise<void> {
    const { id: sessionId, messages, brokenReply: text } = this.session;
    if (!text) return;
    const message: CanonicalMessage = { role: 'assistant', text };
    await this.addMessages([...messages, message], { brokenReply: undefined });
    this.#publish({ type: 'history_append', sessionId, message });
  }

  /** Stores fields of the record; the messages are not touched. */
  saveFields(fields: SessionFields, options?: ChangeOptions): Promise<DesktopSession> {
    return this.#enqueue(session =>
      this.#save({ ...session, ...fields }, async stamped => {
        const changes = { ...fields, updatedAt: stamped.updatedAt };
        // How full the context is was measured with the model of the turn. Another one may be chosen by now.
        const { contextUsage, ...others } = changes;
        const changesFor = (model: unknown) => (model && model !== session.model ? others : changes);
        await this.#host.sessions.updateSession(session.id, ({ model }) => changesFor(model), options);
        return stamped;
      }),
    );
  }

  /** Takes over what the service adds. What was stored here before it is not added again. */
  async commit(message: CanonicalMessage): Promise<void> {
    const text = textOf(message);
    const isQuestion = message.role === 'user' && text === this.#question;
    this.#question = undefined;
    // The stored one has the pictures.
    if (isQuestion) return;
    const isUntoldReply = this.#isReplyUntold && message.role === 'assistant' && text === this.#reply;
    if (isUntoldReply) this.#isReplyUntold = false;
    await this.appendCanonicalMessage(
      message,
      isUntoldReply ? messages => messages.indexOf(findFinalAssistantMessage(messages, text)!) : undefined,
    );
  }

  /**
   * Stores what the turn ends with, unless the history has it, and answers that message. `response` may also hold what was
   * said before the turn's tool calls; `streamed` is what no message has yet, and `told` what the service has told of the
   * reply in the history.
   */
  async endReply(response: string, streamed: string, told: string): Promise<CanonicalMessage | null> {
    const said = streamed || told;
    const text = said && (!response || response.endsWith(said)) ? said : response;
    const { messages } = await this.latest();
    let reply: CanonicalMessage | null = null;
    if (text && text === told) reply = findReplyAtEnd(messages, text);
    // What was streamed is new, also where it says the same as an earlier step.
    else if (!streamed) reply = findFinalAssistantMessage(messages, text) ?? lastOfSteps(messages, text);
    if (!reply && text) {
      const session = await this.appendCanonicalMessage({ role: 'assistant', text });
      reply = findFinalAssistantMessage(session.messages, text);
      this.#isReplyUntold = true;
    }
    this.#reply = reply?.toolCalls?.length ? '' : textOf(reply);
    // Where a tool call follows it, it was an earlier step that said the last words.
    this.#findReply = reply === lastSaid(this.session.messages) ? findReplyAtEnd : findFinalAssistantMessage;
    return reply;
  }

  /** Adds a message, or puts it in the place of the one that it repeats. */
  async appendCanonicalMessage(
    incoming: CanonicalMessage,
    findRepeated = findCanonicalHistoryMessageIndex,
  ): Promise<DesktopSession> {
    const appended = attachCallNote(normalizeCanonicalHistoryMessage(incoming), this.callNotes);
    let event: ChatEvent | undefined;
    const saved = await this.#enqueue(async session => {
      const message = this.#beginsAttempt(appended, session.messages)
        ? { ...appended, localMeta: { ...appended.localMeta, attempt: randomUUID() } }
        : appended;
      if (message.role === 'assistant') this.#isReplyNew = false;
      const index = findRepeated(session.messages, message);
      const replaced = index === -1 ? undefined : session.messages[index];
      const stamped = stampAssistantMessageTime(withLocalMeta(message, replaced));
      if (replaced && JSON.stringify(replaced) === JSON.stringify(stamped)) return session;

      const hasSummary = isSummaryMessage(stamped) || session.hasSummary;
      if (replaced) {
        const messages = session.messages.with(index, stamped);
        event = { type: 'history_replace', sessionId: session.id, messages, reason: 'backend' };
        return this.#save({ ...session, messages, hasSummary }, (changed, known) =>
          this.#host.sessions.updateCanonicalHistoryMessage(changed, index, stamped, known),
        );
      }
      event = { type: 'history_append', sessionId: session.id, message: stamped };
      const messages = [...session.messages, stamped];
      return this.#save({ ...session, messages, hasSummary, empty: false }, (changed, known) =>
        this.#host.sessions.appendCanonicalHistoryMessage(changed, stamped, known),
      );
    });
    if (event) this.#publish(event);
    return saved;
  }

  /** Whether the reply begins with this message, and the turn has steps of an earlier one. */
  #beginsAttempt({ role }: CanonicalMessage, messages: CanonicalMessage[]) {
    if (!this.#isReplyNew || role !== 'assistant') return false;
    return messages
      .slice(findLatestTurn(messages))
      .some(message => message.toolCalls?.length && !isShellNotificationRecord(message));
  }

  /**
   * Notes that a tool call waits for the user's consent, or no longer. If the application ends meanwhile, nobody else
   * can tell whether anything was run.
   */
  async noteUndecidedCall(callId: string, isUndecided: boolean): Promise<void> {
    await this.#enqueue(async session => {
      const index = session.messages.findLastIndex(({ toolCalls }) =>
        toolCalls?.some(call => call?.id === callId),
      );
      const message = session.messages[index];
      const { undecidedCallIds = [], ...localMeta } = message?.localMeta ?? {};
      if (!message || undecidedCallIds.includes(callId) === isUndecided) return session;
      const ids = isUndecided ? [...undecidedCallIds, callId] : undecidedCallIds.filter(id => id !== callId);
      const noted = {
        ...message,
        localMeta: { ...localMeta, ...(ids.length > 0 && { undecidedCallIds: ids }) },
      };
      return this.#save({ ...session, messages: session.messages.with(index, noted) }, (changed, known) =>
        this.#host.sessions.updateCanonicalHistoryMessage(changed, index, noted, known),
      );
    });
  }

  async replaceCanonicalMessages(
    incoming: CanonicalMessage[],
    reason: 'backend' | 'summary',
    /** Those that say what was streamed last. */
    told: CanonicalMessage[] = [],
  ): Promise<DesktopSession> {
    this.#question = undefined;
    const lacksReply = this.#reply && !this.#findReply(incoming, this.#reply);
    const reply: CanonicalMessage[] = lacksReply ? [{ role: 'assistant', text: this.#reply }] : [];
    if (lacksReply) this.#isReplyUntold = true;
    const newMessages = new Set<CanonicalMessage>();
    // What waits belongs to the latest call with its id.
    const normalized = [...incoming, ...reply]
      .filter(isStoredHistoryMessage)
      .toReversed()
      .map(message => {
        const noted = attachCallNote(normalizeCanonicalHistoryMessage(message), this.callNotes);
        if (!told.includes(message)) return noted;
        const stamped = stampAssistantMessageTime(noted);
        newMessages.add(stamped);
        return stamped;
      })
      .reverse();
    const saved = await this.#enqueue(session => {
      this.#isReplyNew = false;
      // Loading would leave out the rest, and positions would no longer mean the same to all.
      const earlier = [...this.#summarisedSteps, ...session.messages];
      const messages = sanitizeRunningHistory(withLocalMetaOf(normalized, earlier, newMessages));
      // The service may tell its reply here first.
      const last = lastSaid(messages);
      if (last) messages[messages.indexOf(last)] = stampAssistantMessageTime(last);
      if (reason === 'summary') {
        this.#summarisedSteps = session.messages.filter(step => step.toolCallId || step.toolCalls?.length);
      }
      const changed: DesktopSession = {
        ...session,
        messages,
        hasSummary: messages.some(isSummaryMessage),
        empty: messages.length === 0,
        contextUsage: reason === 'summary' ? null : session.contextUsage,
      };
      return this.#save(changed, (stamped, known) =>
        this.#host.sessions.replaceCanonicalHistory(stamped, reason, known),
      );
    });
    this.#publish({ type: 'history_replace', sessionId: saved.id, messages: saved.messages, reason });
    return saved;
  }

  /** Puts back the history from before the turn; false when that has been done already. */
  async rollbackPendingTurn(): Promise<boolean> {
    if (this.#isRolledBack) return false;
    const original = this.#originalSession;
    let expectedTitle = '';
    const saved = await this.#enqueue(session => {
      expectedTitle = session.title;
      const keepsTitle = original.messages.length === 0 && Boolean(session.lastSubmittedAt);
      const restored: DesktopSession = {
        ...session,
        messages: original.messages,
        hasSummary: original.hasSummary,
        brokenReply: original.brokenReply,
        empty: original.empty ?? original.messages.length === 0,
        title: keepsTitle ? session.title : original.title,
      };
      return this.#save(restored, (stamped, known) =>
        this.#host.sessions.replaceCanonicalHistory(stamped, 'reset', known),
      );
    });
    this.#isRolledBack = true;
    const { id: sessionId, messages, title } = saved;
    this.#publish({ type: 'history_replace', sessionId, messages, reason: 'reset' });
    if (title !== expectedTitle) {
      this.#publish({ type: 'session_meta', sessionId, expectedTitle, meta: { title } });
    }
    return true;
  }

  /** Sets a title that was made up for the conversation, unless the user or a rollback came first. */
  async applyGeneratedTitle(title: string, apply: () => Promise<boolean>): Promise<void> {
    await this.#enqueue(async session => {
      const isApplied = !this.#isRolledBack && (await apply());
      return isApplied ? { ...session, title } : session;
    });
  }

  #enqueue(operation: (session: DesktopSession) => Promise<DesktopSession>): Promise<DesktopSession> {
    const result = this.#lastWrite.then(async () => {
      const write = () => operation(this.session);
      this.session = this.#side
        ? await write()
        : await this.#host.sessions.serializeSessionTurnStartWrite(this.session.id, write);
      return this.session;
    });
    this.#lastWrite = result.then(
      () => {},
      error => {
        this.writeFailure ??= error;
        console.error('[Desktop] Failed to persist session update:', error);
      },
    );
    return result;
  }

  #save(
    session: DesktopSession,
    write: (stamped: DesktopSession, options: RunWriteOptions) => Promise<DesktopSession>,
  ): Promise<DesktopSession> {
    const stamped = stampPersistedSession(this.#host, session);
    return this.#side ? this.#side.save(stamped) : write(stamped, { knownTitle: this.session.title });
  }
}

/** The messages that an edited user message keeps before it. */
export function truncateMessagesForEditedUserTurn(
  messages: CanonicalMessage[],
  index: number,
): CanonicalMessage[] {
  const edited = index >= 0 ? messages[index] : undefined;
  if (!edited) throw new Error('Edited message was not found.');
  if (edited.role !== 'user') throw new Error('Only user messages can be edited.');
  if (index < findLastSummaryMessageIndex(messages)) {
    throw new Error('This session has been summarized. Only messages after the summary can be edited.');
  }
  return messages.slice(0, index);
}

const textOf = (message: CanonicalMessage | null | undefined) => message?.text?.trim() ?? '';

/** The last step, if the turn has ended with these words step by step. */
function lastOfSteps(messages: CanonicalMessage[], text: string): CanonicalMessage | null {
  const steps = repliesOfLatestTurn(messages);
  const isEnd = (index: number) =>
    withoutSpace(steps.slice(index).map(textOf).join('')) === withoutSpace(text);
  return steps.some((_, index) => isEnd(index)) ? steps.at(-1)! : null;
}

const withoutSpace = (text: string) => text.replace(/\s+/g, '');

/** An earlier step may have said the same. */
function findReplyAtEnd(messages: CanonicalMessage[], text: string): CanonicalMessage | null {
  const last = lastSaid(messages);
  return last?.role === 'assistant' && textOf(last) === text ? last : null;
}

function normalizeCanonicalHistoryMessage(message: CanonicalMessage): CanonicalMessage {
  const copy = structuredClone(message);
  return copy.role === 'user' ? { ...copy, input: true } : copy;
}

/** Moves what is known of this tool call into the message. */
function attachCallNote(message: CanonicalMessage, notes: Map<string, CallNote>): CanonicalMessage {
  const { role, toolCallId } = message;
  const note = role === 'tool' && typeof toolCallId === 'string' ? notes.get(toolCallId) : undefined;
  if (!note) return message;
  notes.delete(toolCallId!);
  return { ...message, localMeta: { ...message.localMeta, ...note } };
}

function stampAssistantMessageTime(message: CanonicalMessage): CanonicalMessage {
  if (message.role !== 'assistant' || getMessageTime(message)) return message;
  return { ...message, localMeta: { ...message.localMeta, at: new Date().toISOString() } };
}

/** The service repeats messages without what only this machine knows of them, such as when they first came. */
function withLocalMeta(message: CanonicalMessage, replaced: CanonicalMessage | undefined): CanonicalMessage {
  if (!replaced?.localMeta) return message;
  return { ...message, localMeta: { ...replaced.localMeta, ...message.localMeta } };
}

/**
 * The same for a whole history: messages that stayed keep their times, references and edits. Of messages that say
 * the same, the earlier ones are those that a summary has removed, so they are matched from the end. New ones have been
 * none of the earlier, whatever they say.
 */
function withLocalMetaOf(
  messages: CanonicalMessage[],
  earlier: CanonicalMessage[],
  newMessages: Set<CanonicalMessage>,
): CanonicalMessage[] {
  const earlierByKey = new Map<string, CanonicalMessage[]>();
  for (const message of earlier) {
    if (!message.localMeta) continue;
    const key = keyOf(withoutUnreadImages(message));
    earlierByKey.set(key, [...(earlierByKey.get(key) ?? []), message]);
  }
  return messages
    .toReversed()
    .map(message => {
      if (newMessages.has(message)) return message;
      const known = earlierByKey.get(keyOf(message))?.pop();
      if (!known) return message;
      const { text, images, localMeta } = known;
      const sent = withoutUnreadImages(known);
      // The service knows a picture that is lost here only by a note. Its file may come back.
      const own = sent !== known && sent.text === message.text ? { text, images } : {};
      return { ...message, ...own, localMeta: { ...localMeta, ...message.localMeta } };
    })
    .reverse();
}

function keyOf({ role, text, toolCallId, toolCalls }: CanonicalMessage) {
  return JSON.stringify(toolCallId ? [role, toolCallId] : [role, text, toolCalls?.map(call => call.id)]);
}
