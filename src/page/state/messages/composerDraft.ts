import { normalizeMode, type SentMessage } from '../../../protocol/conversation/conversation.ts';
import type { SessionUiStatePatch } from '../../../protocol/conversation/conversationFields.ts';
import type { InlineImage, MessageReference } from '../../../protocol/conversation/messages.ts';
import type { QueuedMessage } from '../../rows/types.ts';
import type { Conversation } from '../data/appState.ts';
import type { EditDraft, QueueHold, RestorablePayload } from '../data/conversationRecord.ts';
import type { PageState } from '../store/pageState.ts';
import { repositoriesOf, workspaceRoot } from '../data/selectors.ts';
import type { ConversationList } from '../store/conversationList.ts';
import { isSameData } from '../data/isSameData.ts';
import { mentionOf, restoreRequestFor, withImages, withMention, withoutMention } from './messageDraft.ts';
import type { MessageEdits } from './messageEdits.ts';
import type { UiStateSaver } from '../store/uiStateSaver.ts';

export const EMPTY_DRAFT = {
  composerDraftText: '',
  composerDraftReferences: [],
  images: [],
  tabs: [],
} satisfies Partial<Conversation>;

interface Page extends PageState {
  readonly conversations: ConversationList;
  readonly edits: MessageEdits;
  readonly saver: UiStateSaver;
  readonly queue: {
    pause(id: string, hold: QueueHold): void;
    putFirst(conversation: Conversation, payload: RestorablePayload): QueuedMessage[];
  };
  readonly leftComposer: {
    addImage(image: InlineImage, id: string): void;
    addTyped(text: string, isSent: boolean, id: string): void;
  };
  readonly runs: {
    isOnItsWay(id: string, message: SentMessage): boolean;
    sendFromComposer(text: string): boolean;
  };
}

/** Stands for Enter in what is typed ahead, where a line break is one. */
const ENTER = '\r';
/** Would have opened a menu, whose choice nobody knows. */
const OPENS_MENU = /(^|\s)[/@]/;

/** The message that the user is writing in the shown conversation, and messages that come back to be written again. */
export class ComposerDraft {
  readonly #app: Page;
  /** What the user has typed for conversations that weren't there yet, by id; one that is being made has that of its project. */
  readonly #typedAhead = new Map<string, string>();

  constructor(app: Page) {
    this.#app = app;
  }

  // ------------------------------------------------------------ what the composer reports
  // Each says which conversation it means: the user may have left it meanwhile.

  readonly onDraftChange = (text: string, references: MessageReference[], sessionId: string | null) => {
    if (sessionId && this.#app.get().currentConversation?.id !== sessionId) {
      const patch = { composerDraftText: text, composerDraftReferences: references };
      this.#app.saver
        .saveUiState({ sessionId, patch })
        .catch(error =>
          console.warn('[Desktop] Failed to save the draft of a conversation that was left:', error),
        );
      return;
    }
    this.#app.conversations.updateDraftMarker(sessionId, text, this.#app.get().composerImages, references);
    this.#app.changeConversation(sessionId, () => ({
      composerDraftText: text,
      composerDraftReferences: references,
    }));
  };

  readonly findMentions = (query: string, isPatient: boolean) =>
    this.#app.desktop.findMentions({ workspaceRoot: workspaceRoot(this.#app.get()), query, isPatient });

  /** Answers the name that the mention is shown by. */
  readonly onAddMention = (path: string, sessionId: string | null): string => {
    const mention = mentionOf(path);
    this.#app.changeConversation(sessionId, ({ tabs }) => ({ tabs: withMention(tabs, mention) }));
    return mention.fileName;
  };

  readonly onRemoveMention = (fileName: string, sessionId: string | null, fullPath?: string) =>
    this.#app.changeConversation(sessionId, ({ tabs }) => ({
      tabs: withoutMention(tabs, fileName, fullPath),
    }));

  readonly onAddImage = (image: InlineImage, sessionId: string | null) => {
    const { composerImages, currentConversation } = this.#app.get();
    if (sessionId && currentConversation?.id !== sessionId) {
      this.#app.leftComposer.addImage(image, sessionId);
      return;
    }
    this.setImages(sessionId, withImages(composerImages, [image]));
  };

  readonly onRemoveImage = (index: number, sessionId: string | null) => {
    this.setImages(
      sessionId,
      this.#app.get().composerImages.filter((_, position) => position !== index),
    );
  };

  setImages(sessionId: string | null, images: InlineImage[]) {
    const conversation = this.#app.get().currentConversation;
    if (!conversation || conversation.id !== sessionId) return;
    this.#app.set({ composerImages: images });
    const { composerDraftText, composerDraftReferences } = conversation;
    this.#app.conversations.updateDraftMarker(sessionId, composerDraftText, images, composerDraftReferences);
  }

  readonly onComposerRestoreHandled = (requestId: string) => {
    const { composerRestoreRequest: request, currentConversation } = this.#app.get();
    if (request?.id === requestId && request.sessionId === currentConversation?.id) {
      this.#app.set({ composerRestoreRequest: null });
    }
  };

  readonly onComposerInsertHandled = (requestId: string) => {
    const { composerInsertRequests } = this.#app.get();
    this.#app.set({ composerInsertRequests: composerInsertRequests.filter(({ id }) => id !== requestId) });
  };

  // ------------------------------------------------------------ while the next conversation is on its way

  /** Whether the key was taken: who has asked for a conversation and types on means its composer. A space or Enter may mean the
   *  button that has the keyboard, unless it `isOfWord`. */
  readonly typeAhead = (key: string, isOfWord = false): boolean => {
    const id = this.#awaitedId;
    if (id === null) return false;
    const typed = [...(this.#typedAhead.get(id) ?? '')];
    // On a button these keys have a meaning of their own.
    if (typed.length === 0 && ((key.trim() === '' && !isOfWord) || [...key].length !== 1))
      return key === 'Enter' && isOfWord;
    if (key === 'Enter') typed.push(ENTER);
    else if ([...key].length === 1) typed.push(key);
    else if (key !== 'Backspace') return false;
    // What was sent can't be taken back.
    else if (typed.at(-1) !== ENTER) typed.pop();
    this.#typedAhead.set(id, typed.join(''));
    return true;
  };

  /** The same for what was pasted. */
  readonly pasteAhead = (text: string): boolean => {
    const id = this.#awaitedId;
    if (id !== null) this.#typedAhead.set(id, (this.#typedAhead.get(id) ?? '') + text);
    return id !== null;
  };

  get #awaitedId() {
    const { creatingConversationIn, currentConversation, loadingSessionId } = this.#app.get();
    return creatingConversationIn || (!currentConversation && loadingSessionId) || null;
  }

  /** The new conversation is there, or another one takes its place. */
  nameNewConversation(projectId: string, id: string) {
    const text = this.#typedAhead.get(projectId);
    if (!text) return;
    this.#typedAhead.delete(projectId);
    this.#typedAhead.set(id, (this.#typedAhead.get(id) ?? '') + text);
  }

  /** It couldn't be made. What was meant for it isn't sent in another one. */
  keepForNone(projectId: string) {
    const text = this.#typedAhead.get(projectId)?.replaceAll(ENTER, '\n');
    if (text) this.#typedAhead.set(projectId, text);
    this.nameNewConversation(projectId, this.#app.get().selectedConversationId || projectId);
    this.takeTypedAhead();
  }

  /** Sends what stands before each Enter in its conversation, which the user may have left before it was there, and adds the
   *  rest to its draft. */
  takeTypedAhead() {
    const { selectedConversationId, currentConversation } = this.#app.get();
    const projects = repositoriesOf(this.#app.get());
    for (const [id, text] of this.#typedAhead) {
      const isShown = id === currentConversation?.id;
      if (projects.some(project => project.id === id) || (id === selectedConversationId && !isShown))
        continue;
      this.#typedAhead.delete(id);
      const lines = text.split(ENTER);
      for (const [index, line] of lines.entries()) {
        const isSent = index < lines.length - 1 && line.trim() !== '' && !OPENS_MENU.test(line);
        const added = index > 0 ? `\n${line}` : line;
        if (isShown) this.addTyped(added, isSent);
        else this.#app.leftComposer.addTyped(added, isSent, id);
      }
    }
  }

  /** To the draft of the shown conversation. It `isSent` unless something else stands there. */
  addTyped(added: string, isSent: boolean) {
    const { currentConversation: conversation, composerImages } = this.#app.get();
    if (!conversation) return;
    const { id, tabs, composerDraftText: draft, composerDraftReferences: references } = conversation;
    const text = withWords(draft, added);
    if (text === draft) return;
    this.onDraftChange(text, references, id);
    const isAlone = draft === '' && composerImages.length === 0;
    const isGone = isSent && isAlone && this.#app.runs.sendFromComposer(text);
    this.fillEditor(id, { text: isGone ? '' : text, tabs, references });
  }

  // ------------------------------------------------------------ what is done to the composer

  fillEditor(sessionId: string, draft: Omit<EditDraft, 'images'>) {
    this.#app.set({ composerRestoreRequest: restoreRequestFor(sessionId, draft) });
  }

  /** Adds it to the draft of the shown conversation, with what was written about it. Another page may have the
   *  composer's place; whatever comes next, the draft has it. */
  insertReference(sessionId: string, reference: MessageReference, text = '') {
    const { currentConversation, composerInsertRequests } = this.#app.get();
    if (currentConversation?.id !== sessionId) return;
    const { composerDraftText: draft, composerDraftReferences: references } = currentConversation;
    const before = /\S$/.test(draft) ? `${draft} ` : draft;
    const placed = { ...reference, occurrence: countMarkers(before, reference) };
    this.onDraftChange(`${before}/${reference.slug} ${text.trim()}`, [...references, placed], sessionId);
    const request = { id: crypto.randomUUID(), sessionId, reference, text };
    this.#app.set({ composerInsertRequests: [...composerInsertRequests, request] });
  }

  clear(sessionId: string) {
    if (this.#app.get().currentConversation?.id === sessionId) this.#app.set({ composerImages: [] });
    this.#app.changeConversation(sessionId, () => EMPTY_DRAFT);
  }

  /** Whether the composer of the shown conversation holds this message, for whatever model. */
  holds(payload: RestorablePayload): boolean {
    const { currentConversation, composerImages } = this.#app.get();
    return (
      currentConversation !== null &&
      isSameMessage(this.#draftOf(currentConversation, composerImages), payload)
    );
  }

  /**
   * Gives a message that wasn't sent back to the user: into the composer, or, where something else is being written or
   * others wait behind it, to the front of the queue, which then waits. A change of an earlier message stays one: its
   * editor opens again. If the conversation isn't shown, this happens once it is. Answers whether there was a message.
   */
  restoreFailedSubmission(id: string, payload: RestorablePayload | undefined): boolean {
    this.#app.changeRun(id, { optimisticAsk: undefined });
    this.#app.queue.pause(id, payload ? 'unsentMessage' : 'failedTurn');
    if (!payload) return false;
    this.#app.changeRun(id, { payload: undefined });
    const { currentConversation } = this.#app.get();
    if (currentConversation?.id === id) {
      this.#giveBack(currentConversation, payload);
    } else {
      this.#app.changeRecord(id, { unsentMessage: payload });
      this.#save(id, { unsentMessages: [payload] });
    }
    return true;
  }

  /** Gives back what came to nothing while the conversation wasn't shown, or after an earlier page had sent it. */
  takeUnsent({ id, unsentMessages = [] }: Conversation) {
    const { unsentMessage: known } = this.#app.recordOf(id);
    this.#app.changeRecord(id, { unsentMessage: undefined });
    const messages = known
      ? [known]
      : unsentMessages
          // Its run will tell of the failure in a moment.
          .filter(message => !this.#app.runs.isOnItsWay(id, message))
          .map(message => this.payloadOf(id, message));
    for (const message of messages) {
      const { currentConversation } = this.#app.get();
      if (currentConversation?.id !== id) return;
      this.#app.queue.pause(id, 'unsentMessage');
      if (!this.#app.edits.hasUnsent(currentConversation, message)) {
        this.#giveBack(currentConversation, message);
      }
    }
  }

  /** Behind the draft of the shown conversation: nobody has asked to send this as a message of its own. */
  addToDraft({ id }: Pick<Conversation, 'id'>, added: EditDraft) {
    const { currentConversation: conversation, composerImages } = this.#app.get();
    if (conversation?.id !== id) return;
    const draft = this.#draftOf(conversation, composerImages);
    if (isSameMessage(draft, added)) return;
    const before = draft.text.trim() && `${draft.text}\n\n`;
    const placed = added.references.map(({ occurrence, ...reference }) => ({
      ...reference,
      ...(occurrence !== undefined && { occurrence: occurrence + countMarkers(before, reference) }),
    }));
    const text = before + added.text;
    const references = [...draft.references, ...placed];
    const tabs = added.tabs.reduce(withMention, draft.tabs);
    const images = withImages(draft.images, added.images);
    this.#app.set({ composerImages: images });
    this.#app.changeConversation(id, () => ({ tabs }));
    this.onDraftChange(text, references, id);
    const request = restoreRequestFor(id, { text, tabs, references });
    this.#app.set({ composerRestoreRequest: { ...request, isAddition: true } });
    this.#save(id, { composerDraftText: text, composerDraftReferences: references, images, tabs });
  }

  payloadOf(id: string, { requestId, model = '', mode, ...message }: SentMessage): RestorablePayload {
    const known = this.#app.conversations.findSessionSummary(id);
    return {
      id: crypto.randomUUID(),
      ...message,
      model: model || known?.model || '',
      mode: normalizeMode(mode ?? known?.mode),
    };
  }

  #giveBack(conversation: Conversation, payload: RestorablePayload) {
    const { id } = conversation;
    // Elsewhere it would be a new message, and not take the place of the earlier one.
    if (this.#app.edits.takeUnsent(conversation, payload)) this.#save(id, { unsentMessages: [payload] });
    else if (payload.replaceFromMessageIndex !== undefined) {
      this.#app.edits.takeLost(conversation, payload);
      this.#save(id, { unsentMessages: [] });
    } else if (!this.#restoreIntoDraft(conversation, payload))
      this.#save(id, { messageQueue: this.#app.queue.putFirst(conversation, payload), unsentMessages: [] });
  }

  /** False when something else stands there, or the message would be overtaken by those behind it. */
  #restoreIntoDraft(conversation: Conversation, payload: RestorablePayload): boolean {
    // A draft has no place for the plan, and without it the sentence would approve the latest one.
    if (payload.approvedPlan) return false;
    const { id } = conversation;
    const draft = this.#draftOf(conversation, this.#app.get().composerImages);
    const hasRoom = conversation.messageQueue.length === 0 && isFree(draft, payload);
    if (!hasRoom && !isSameMessage(draft, payload)) return false;
    const { text, images, tabs, references, model, mode } = payload;
    const fields = {
      composerDraftText: text,
      composerDraftReferences: references,
      images,
      tabs,
      model,
      mode,
    };
    this.#app.set({ composerImages: images });
    this.fillEditor(id, payload);
    this.#app.changeConversation(id, () => fields);
    this.#app.changeRecord(id, { modelMode: { model, mode } });
    this.#save(id, { ...fields, unsentMessages: [] });
    return true;
  }

  #save(sessionId: string, patch: SessionUiStatePatch) {
    this.#app.saver
      .saveUiState({ sessionId, patch })
      .catch(error => console.warn('[Desktop] Failed to restore draft:', error));
  }

  #draftOf(conversation: Conversation, images: InlineImage[]): EditDraft {
    const { composerDraftText, composerDraftReferences, tabs } = conversation;
    return { text: composerDraftText, images, tabs, references: composerDraftReferences };
  }
}

/** A message as it waits to be sent, and is stored. */
export function makeQueuedMessage({
  id,
  text,
  images,
  tabs,
  references,
  approvedPlan,
  model,
  mode,
}: RestorablePayload): QueuedMessage {
  const now = Date.now();
  return {
    id,
    text,
    images,
    tabs,
    references,
    approvedPlan,
    model,
    agent: mode,
    submittedAt: new Date(now).toISOString(),
    createdAt: now,
    updatedAt: now,
  };
}

/** No message begins with a space. */
export const withWords = (draft: string, added: string) => (draft ? draft + added : added.trimStart());

/** How often it stands there, as a chip or typed. */
const countMarkers = (text: string, { slug }: MessageReference) => text.split(`/${slug}`).length - 1;

function isFree(draft: EditDraft, payload: RestorablePayload) {
  return (
    draft.text.trim() === '' &&
    draft.images.length === 0 &&
    draft.references.length === 0 &&
    (draft.tabs.length === 0 || isSameData(draft.tabs, payload.tabs))
  );
}

function isSameMessage(draft: EditDraft, payload: EditDraft) {
  return (['text', 'images', 'tabs', 'references'] as const).every(name =>
    isSameData(draft[name], payload[name]),
  );
}
