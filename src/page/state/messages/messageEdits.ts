import type { CanonicalMessage } from '../../../protocol/conversation/messages.ts';
import { isUserMessageAfterSummary } from '../../rows/canonicalMessages.ts';
import { messageTurnId } from '../../rows/historyRows.ts';
import { historyRowId, userIndexFromRowId } from '../../rows/rowIds.ts';
import type { AppShellState, Conversation, MessageEdit } from '../data/appState.ts';
import type { EditDraft, RestorablePayload } from '../data/conversationRecord.ts';
import type { PageState } from '../store/pageState.ts';
import { isCurrentBusy } from '../data/selectors.ts';
import type { UiStateSaver } from '../store/uiStateSaver.ts';

interface Page extends PageState {
  readonly saver: UiStateSaver;
  readonly composer: { addToDraft(conversation: Conversation, draft: EditDraft): void };
}

export type ChangedMessage = Pick<MessageEdit, 'sessionId' | 'messageId' | 'turnId'>;

/**
 * The changes of sent messages that the user has begun, in conversations and side chats. Each stays until it is sent or
 * given up.
 */
export class MessageEdits {
  readonly #app: Page;

  constructor(app: Page) {
    this.#app = app;
    app.react(
      state => [state.currentConversation?.messages],
      () => this.#follow(),
    );
  }

  readonly start = (messageId: string) => {
    const state = this.#app.get();
    const conversation = state.currentConversation;
    if (!conversation || isCurrentBusy(state)) return;
    const { id: sessionId, messages } = conversation;
    const index = userIndexFromRowId(messageId, sessionId);
    if (!isUserMessageAfterSummary(messages, index)) return;
    const turnId = messageTurnId(messages[index]);
    this.open({ sessionId, messageId, turnId }, edit => isFor(conversation, edit));
  };

  /** The same for any transcript. `isThere` tells whether it still has the message of a change. */
  open(message: ChangedMessage, isThere: (message: ChangedMessage) => boolean) {
    const { sessionId, messageId } = message;
    const edits = this.#app.get().messageEdits.filter(edit => edit.sessionId !== sessionId || isThere(edit));
    const known = edits.find(edit => edit.messageId === messageId);
    const others = edits
      .filter(edit => edit !== known)
      .map(edit => (edit.sessionId === sessionId ? { ...edit, isOpen: false } : edit));
    this.#app.set({ messageEdits: [...others, { ...message, ...known, isOpen: true }] });
  }

  /** Answers those that were forgotten. */
  forget(isForgotten: (edit: MessageEdit) => boolean): MessageEdit[] {
    const { messageEdits } = this.#app.get();
    const forgotten = messageEdits.filter(isForgotten);
    if (forgotten.length > 0) {
      this.#app.set({ messageEdits: messageEdits.filter(edit => !forgotten.includes(edit)) });
    }
    return forgotten;
  }

  /** Its editor is closed, and nothing that was written there is kept. */
  readonly end = () => {
    const edit = openEdit(this.#app.get());
    if (!edit) return;
    this.forget(other => other === edit);
    this.#forgetStored(edit);
  };

  #forgetStored({ sessionId, isUnsent }: MessageEdit) {
    // What a running turn answers is kept in the same place.
    if (!isUnsent || this.#app.runOf(sessionId)) return;
    this.#app.saver
      .saveUiState({ sessionId, patch: { unsentMessages: [] } })
      .catch(error => console.warn('[Desktop] Failed to forget an unsent message:', error));
  }

  /** The editor goes out of view, and will show this when it comes back; without it, the message as it was sent. */
  readonly keepDraft = (messageId: string, draft: EditDraft | undefined) => {
    const { messageEdits } = this.#app.get();
    const edits = messageEdits.filter(edit => edit.messageId === messageId);
    // Where its message has gone, that of another change may stand in the same place by now.
    const edit = edits.find(({ isOpen }) => isOpen) ?? edits[0];
    if (!edit) return;
    this.#app.set({ messageEdits: messageEdits.with(messageEdits.indexOf(edit), { ...edit, draft }) });
    // An editor that goes with its message does so in the middle of a word. The next letter belongs behind it.
    queueMicrotask(() => void this.#giveBackLost());
  };

  /** Takes back a change that wasn't sent, and shows it if no other editor is open. False when its message has gone. */
  takeUnsent({ id: sessionId, messages }: Conversation, payload: RestorablePayload): boolean {
    const { text, images, tabs, references } = payload;
    const index = placeOf(messages, payload);
    if (index === -1) return false;
    const turnId = messageTurnId(messages[index]);
    const messageId = historyRowId(sessionId, index, 'user');
    const others = this.#app.get().messageEdits.filter(edit => edit.messageId !== messageId);
    const edit: MessageEdit = {
      sessionId,
      messageId,
      turnId,
      isOpen: !others.some(other => other.sessionId === sessionId && other.isOpen),
      draft: { text, images, tabs, references },
      isUnsent: true,
    };
    this.#app.set({ messageEdits: [...others, edit] });
    return true;
  }

  /** Takes back a change whose message has gone. It comes into the composer. */
  takeLost({ id: sessionId }: Conversation, { text, images, tabs, references }: EditDraft) {
    const draft = { text, images, tabs, references };
    const edit = { sessionId, messageId: '', turnId: '', isOpen: false, draft };
    this.#app.set({ messageEdits: [...this.#app.get().messageEdits, edit] });
    void this.#giveBackLost();
  }

  /** Whether the user has this change back already, even if its message has moved or gone since. */
  hasUnsent(conversation: Conversation, payload: RestorablePayload): boolean {
    const { id, messages } = conversation;
    const messageId = historyRowId(id, placeOf(messages, payload), 'user');
    return this.#app.get().messageEdits.some(edit => {
      if (!edit.isUnsent || edit.sessionId !== id) return false;
      return edit.turnId
        ? edit.turnId === payload.turnId
        : edit.messageId === messageId && isFor(conversation, edit);
    });
  }

  /** Some messages may have moved, and others gone. */
  #follow() {
    const { currentConversation: conversation, messageEdits } = this.#app.get();
    if (!conversation) return;
    const { id, messages } = conversation;
    const moved = messageEdits.map(edit => {
      if (edit.sessionId !== id || !edit.turnId || isFor(conversation, edit)) return edit;
      const index = findTurn(messages, edit.turnId);
      return index === -1 ? edit : { ...edit, messageId: historyRowId(id, index, 'user') };
    });
    if (moved.some((edit, index) => edit !== messageEdits[index])) this.#app.set({ messageEdits: moved });
    // An editor that goes with its message tells only then what was written there last.
    if (moved.some(edit => isLost(conversation, edit))) setTimeout(() => void this.#giveBackLost());
  }

  /** What was written for a message that has gone, for whatever reason, becomes a part of the next one. */
  async #giveBackLost() {
    await this.#app.window.untilWordEnds();
    const { currentConversation: conversation } = this.#app.get();
    if (!conversation) return;
    for (const edit of this.forget(edit => isLost(conversation, edit))) {
      if (edit.draft) this.#app.composer.addToDraft(conversation, edit.draft);
      this.#forgetStored(edit);
    }
  }
}

/** Where the message stands that this one was to replace, or -1. */
function placeOf(
  messages: CanonicalMessage[],
  { replaceFromMessageIndex: index = -1, turnId = '' }: RestorablePayload,
): number {
  if (index === -1) return -1;
  const known = findTurn(messages, turnId);
  const place = known === -1 && !messageTurnId(messages[index]) ? index : known;
  return isUserMessageAfterSummary(messages, place) ? place : -1;
}

const findTurn = (messages: CanonicalMessage[], turnId: string) =>
  messages.findIndex(message => message.role === 'user' && messageTurnId(message) === turnId);

/** The change whose editor stands in the shown transcript. */
export function openEdit({ messageEdits, currentConversation }: AppShellState): MessageEdit | undefined {
  if (!currentConversation) return undefined;
  const edit = messageEdits.find(({ sessionId, isOpen }) => isOpen && sessionId === currentConversation.id);
  return edit && isFor(currentConversation, edit) ? edit : undefined;
}

/** False when the message that was to be changed has gone, or another has taken its place. */
function isFor({ id, messages }: Conversation, { messageId, turnId }: ChangedMessage): boolean {
  const message = messages[userIndexFromRowId(messageId, id)];
  return message?.role === 'user' && messageTurnId(message) === turnId;
}

const isLost = (conversation: Conversation, edit: MessageEdit) =>
  edit.sessionId === conversation.id && !isFor(conversation, edit);
