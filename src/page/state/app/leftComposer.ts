import type { InlineImage, MessageReference } from '../../../protocol/conversation/messages.ts';
import { isNeverSubmittedSummary, previewOf } from '../../../protocol/conversation/sidebarEntries.ts';
import type { Conversation } from '../data/appState.ts';
import { EMPTY_DRAFT, makeQueuedMessage, withWords, type ComposerDraft } from '../messages/composerDraft.ts';
import type { ConversationList } from '../store/conversationList.ts';
import { withImages } from '../messages/messageDraft.ts';
import type { PageState } from '../store/pageState.ts';
import type { Runs } from '../runs/runs.ts';
import type { UiStateSaver } from '../store/uiStateSaver.ts';

interface Page extends PageState {
  readonly composer: ComposerDraft;
  readonly conversations: ConversationList;
  readonly runs: Runs;
  readonly saver: UiStateSaver;
}

/**
 * Finishes what a composer had begun when the user went elsewhere: pictures take a moment to be made ready, and a
 * message may wait for them.
 */
export class LeftComposer {
  readonly #app: Page;
  /** Pictures keep their order, and the message comes behind them. */
  #last: Promise<void> = Promise.resolve();

  constructor(app: Page) {
    this.#app = app;
  }

  readonly addImage = (image: InlineImage, id: string) =>
    this.#finish(id, conversation => {
      if (!conversation) return this.#app.composer.onAddImage(image, id);
      this.#addToDraft(conversation, { images: withImages(conversation.images, [image]) });
    });

  /** Behind what is written there. It `isSent` unless something else stands there. */
  readonly addTyped = (added: string, isSent: boolean, id: string) =>
    this.#finish(id, conversation => {
      if (!conversation) return this.#app.composer.addTyped(added, isSent);
      const { composerDraftText: draft, images } = conversation;
      const text = withWords(draft, added);
      const isAlone = draft === '' && images.length === 0;
      if (text === draft || (isSent && isAlone && this.#send(conversation, text.trim(), []))) return;
      this.#addToDraft(conversation, { composerDraftText: text });
    });

  /** Nothing happens when the draft is another one by now. */
  readonly send = (text: string, references: MessageReference[], id: string) =>
    this.#finish(id, conversation => {
      const { runs, composer } = this.#app;
      const draft = conversation ?? this.#app.get().currentConversation!;
      if (draft.composerDraftText.trim() !== text) return;
      if (!conversation) {
        if (runs.sendFromComposer(text, { references, sessionId: id }))
          composer.fillEditor(id, { text: '', tabs: [], references: [] });
        return;
      }
      this.#send(conversation, text, references);
    });

  /** False when the message can't be sent. */
  #send(conversation: Conversation, text: string, references: MessageReference[]): boolean {
    const { id, images, tabs, messageQueue } = conversation;
    const { model, mode } = this.#app.recordOf(id).modelMode ?? conversation;
    const message = { id: crypto.randomUUID(), text, images, tabs, references, model, mode };
    if (this.#app.runOf(id) || messageQueue.length > 0) {
      this.#save(id, { ...EMPTY_DRAFT, messageQueue: [...messageQueue, makeQueuedMessage(message)] });
    } else if (this.#app.runs.startRun(conversation, message)) {
      this.#save(id, EMPTY_DRAFT);
    } else return false;
    return true;
  }

  #addToDraft(
    { id, title, messages, lastSubmittedAt }: Conversation,
    patch: Partial<Pick<Conversation, 'images' | 'composerDraftText'>>,
  ) {
    this.#save(id, { ...patch, empty: false });
    if (!isNeverSubmittedSummary({ title, messageCount: messages.length, lastSubmittedAt })) return;
    const draftPreview = previewOf(patch.composerDraftText);
    this.#app.conversations.patchConversationSummary(id, {
      draft: true,
      ...(draftPreview && { draftPreview }),
    });
  }

  /** Gives the stored conversation, or nothing when the user has come back to it. */
  #finish(id: string, change: (stored: Conversation | null) => void) {
    this.#last = this.#last.then(async () => {
      try {
        const stored = await this.#load(id);
        if (stored !== undefined) change(stored);
      } catch (error) {
        this.#app.showError(error, 'Failed to save the draft.', id);
      }
    });
  }

  /** Null when it is shown, undefined when it is gone. */
  async #load(id: string): Promise<Conversation | null | undefined> {
    const isShown = () => this.#app.get().currentConversation?.id === id;
    for (;;) {
      // What the user is about to be shown was read without this.
      await this.#untilOpened(id);
      if (isShown()) return null;
      await this.#app.saver.flushUiState();
      const session = await this.#app.desktop.loadSession(id);
      if (isShown()) return null;
      if (!session) return undefined;
      if (this.#app.get().loadingSessionId !== id) return this.#app.saver.withUnsaved(session);
    }
  }

  /** Until the conversation is no longer on its way, as it is there, can't be loaded or another one was chosen. */
  #untilOpened(id: string): Promise<void> {
    return new Promise(resolve => {
      const check = () => {
        if (this.#app.get().loadingSessionId === id) return;
        stop();
        resolve();
      };
      const stop = this.#app.subscribe(check);
      check();
    });
  }

  #save(sessionId: string, patch: Parameters<UiStateSaver['saveUiState']>[0]['patch']) {
    this.#app.saver
      .saveUiState({ sessionId, patch })
      .catch(error => this.#app.showError(error, 'Failed to save the draft.', sessionId));
  }
}
