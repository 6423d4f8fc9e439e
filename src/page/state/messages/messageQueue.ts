import { normalizeMode } from '../../../protocol/conversation/conversation.ts';
import type { QueuedMessage } from '../../rows/types.ts';
import type { Conversation } from '../data/appState.ts';
import type { QueueHold, RestorablePayload } from '../data/conversationRecord.ts';
import { remember } from '../../kit/storage/remember.ts';
import type { PageState } from '../store/pageState.ts';
import type { PageWindow } from '../store/pageWindow.ts';
import type { ComposerDraft } from './composerDraft.ts';
import type { Preferences } from './preferences.ts';
import type { UiStateSaver } from '../store/uiStateSaver.ts';
import type { Submissions } from './submissions.ts';
import { makeQueuedMessage } from './composerDraft.ts';
import { currentRecord, isCurrentBusy, isCurrentRunning } from '../data/selectors.ts';

interface Page extends PageState {
  readonly composer: ComposerDraft;
  readonly preferences: Preferences;
  readonly saver: UiStateSaver;
  readonly submissions: Submissions;
  readonly runs: {
    startRun(
      conversation: Conversation,
      message: RestorablePayload,
      options: { recordSubmission: boolean; clearComposer: boolean },
    ): boolean;
    stopRun(): void;
  };
}

const LOGGED_OUT_AT = 'orvanteel.loggedOutAt';
const LAST_ACCOUNT = 'orvanteel.lastAccount';

/** Whoever signs in next may be somebody else: each message that waits by now is sent only by the user's own click. */
export function holdQueues({ storage }: Pick<PageWindow, 'storage'>) {
  remember(storage, LOGGED_OUT_AT, String(Date.now()));
}

/** The messages that wait for the running reply to end. Each end of a run sends the next one. */
export class MessageQueue {
  readonly #app: Page;
  #wasSignedOut = false;

  constructor(app: Page) {
    this.#app = app;
    // Before anything is sent for them.
    app.react(
      state => [state.appState?.auth.signedIn, state.appState?.auth.user?.email],
      () => this.#holdAfterChangeOfAccount(),
    );
    app.react(
      state => [state.appState?.auth.signedIn],
      () => {
        for (const [id, { queueHold }] of app.get().conversations) {
          if (queueHold === 'signedOut') this.#unpause(id);
        }
      },
    );
    app.react(
      state => [
        state.currentConversation?.id,
        state.currentConversation?.messageQueue,
        state.appState?.auth.signedIn,
        isCurrentBusy(state),
        state.queueSendNowPendingId,
      ],
      () => this.#sendNext(),
    );
  }

  /** Until the user deals with what went wrong, or sends something. */
  pause(id: string, queueHold: QueueHold = 'failedTurn') {
    this.#app.changeRecord(id, { queueHold });
  }

  /** Whatever was in the way is gone, so the end of the run sends the next one. */
  onReplyComplete(id: string) {
    this.#unpause(id);
  }

  resume(id: string) {
    this.#unpause(id);
    this.#sendNext();
  }

  add(id: string, message: QueuedMessage) {
    this.#unpause(id);
    this.#app.changeConversation(id, ({ messageQueue }) => ({ messageQueue: [...messageQueue, message] }));
  }

  /** A message that came back and found no room in the composer. Answers the queue with it, which isn't stored yet. */
  putFirst(conversation: Conversation, payload: RestorablePayload): QueuedMessage[] {
    const { id } = conversation;
    const queued = makeQueuedMessage(payload);
    queued.submittedAt = this.#app.submissions.recordSubmission(conversation, queued, {
      trackValidation: false,
      persistImmediately: true,
    });
    const messageQueue = [queued, ...conversation.messageQueue.filter(other => other.id !== queued.id)];
    this.#app.changeConversation(id, () => ({ messageQueue }));
    return messageQueue;
  }

  /** Moves it into the composer; false when that isn't free. */
  readonly editQueuedMessage = (message: QueuedMessage): boolean => {
    const { currentConversation: conversation, composerImages, queueSendNowPendingId } = this.#app.get();
    if (!conversation) return false;
    if (conversation.composerDraftText.trim() || composerImages.length > 0) {
      this.#app.changeRecord(conversation.id, { errorText: 'Finish or clear the current draft first.' });
      return false;
    }
    const { id } = conversation;
    const model = message.model || conversation.model;
    const mode = normalizeMode(message.agent ?? conversation.mode);
    const isOtherModel = model !== conversation.model;
    this.#app.set({
      composerImages: message.images,
      queueSendNowPendingId: queueSendNowPendingId === message.id ? '' : queueSendNowPendingId,
    });
    const tabs = message.tabs ?? conversation.tabs;
    this.#app.composer.fillEditor(id, { ...message, tabs });
    this.#app.preferences.mergeModelMode(id, { model, mode });
    if (isOtherModel) {
      this.#app.preferences.forgetContextUsage(id);
      this.#app.saver
        .saveUiState({ sessionId: id, patch: { model, mode, contextUsage: null } })
        .catch(error => this.#app.showError(error, 'Failed to restore the queued model.', id));
    }
    this.#onEdited(id);
    this.#app.changeRecord(id, { errorText: undefined });
    this.#app.changeConversation(id, ({ messageQueue }) => ({
      model,
      mode,
      tabs,
      images: message.images,
      composerDraftText: message.text,
      composerDraftReferences: message.references,
      ...(isOtherModel && { contextUsage: null }),
      messageQueue: messageQueue.filter(queued => queued.id !== message.id),
    }));
    return true;
  };

  readonly removeQueuedMessage = (messageId: string) => {
    const { queueSendNowPendingId } = this.#app.get();
    if (queueSendNowPendingId === messageId) this.#app.set({ queueSendNowPendingId: '' });
    this.#edit(queue => queue.filter(({ id }) => id !== messageId));
  };

  readonly reorderQueuedMessage = (from: number, to: number) => {
    this.#edit(queue => {
      if (!(from in queue) || !(to in queue) || from === to) return queue;
      const others = queue.toSpliced(from, 1);
      return others.toSpliced(to, 0, queue[from]);
    });
  };

  readonly sendQueuedMessageNow = (messageId: string) => {
    const { currentConversation: conversation } = this.#app.get();
    const message = conversation?.messageQueue.find(({ id }) => id === messageId);
    if (!conversation || !message) return;
    if (isCurrentBusy(this.#app.get())) {
      this.#app.set({ queueSendNowPendingId: messageId });
      if (isCurrentRunning(this.#app.get())) this.#app.runs.stopRun();
      this.resume(conversation.id);
    } else {
      this.#unpause(conversation.id);
      this.#send(conversation, message);
    }
  };

  #unpause(id: string) {
    this.#app.changeRecord(id, { queueHold: undefined });
  }

  #edit(change: (queue: QueuedMessage[]) => QueuedMessage[]) {
    const { currentConversation: conversation } = this.#app.get();
    if (!conversation) return;
    const messageQueue = change(conversation.messageQueue);
    if (messageQueue === conversation.messageQueue) return;
    this.#onEdited(conversation.id);
    this.#app.changeConversation(conversation.id, () => ({ messageQueue }));
  }

  /** The message that couldn't be sent may be mended now. A failed turn is not: whoever tidies up behind it sends
   *  nothing yet. */
  #onEdited(id: string) {
    if (this.#app.recordOf(id).queueHold === 'unsentMessage') this.#unpause(id);
  }

  #sendNext() {
    const state = this.#app.get();
    const conversation = state.currentConversation;
    if (!conversation || isCurrentBusy(state) || currentRecord(state).queueHold) return;
    const { messageQueue } = conversation;
    const wanted = messageQueue.find(({ id }) => id === state.queueSendNowPendingId);
    if (!wanted && this.#isOfEarlierStart(conversation)) return;
    const next = wanted ?? messageQueue.find(message => !this.#isHeldByLogOut(message));
    if (next) this.#send(conversation, next);
  }

  /** Days may have passed, and whoever opens the conversation may only want to look: all waits until they send something. */
  #isOfEarlierStart({ id, messageQueue }: Conversation) {
    const { startedAt = 0 } = this.#app.get().appState ?? {};
    return !this.#app.recordOf(id).hasStarted && messageQueue.every(({ createdAt }) => createdAt < startedAt);
  }

  #isHeldByLogOut({ createdAt }: QueuedMessage) {
    return createdAt <= Number(this.#app.window.storage.getItem(LOGGED_OUT_AT) ?? 0);
  }

  /** A session can also end by itself, and somebody else sign in after it. */
  #holdAfterChangeOfAccount() {
    const { appState } = this.#app.get();
    if (!appState) return;
    const { signedIn, user } = appState.auth;
    const wasSignedOut = this.#wasSignedOut;
    this.#wasSignedOut = !signedIn;
    if (!signedIn) {
      // Whoever signs in next hasn't asked for that one.
      this.#app.set({ queueSendNowPendingId: '' });
      return;
    }
    const { storage } = this.#app.window;
    const last = storage.getItem(LAST_ACCOUNT);
    // The service may not tell, or not yet, who has signed in.
    const mayBeAnother = user?.email ? last !== user.email : wasSignedOut;
    if (last && mayBeAnother) holdQueues(this.#app.window);
    if (user?.email && last !== user.email) remember(storage, LAST_ACCOUNT, user.email);
  }

  #send(conversation: Conversation, message: QueuedMessage) {
    // It was recorded when it joined the queue. What the user is writing meanwhile stays.
    const options = { recordSubmission: false, clearComposer: false };
    const { agent: mode, createdAt: _created, updatedAt: _updated, ...sent } = message;
    if (!this.#app.runs.startRun(conversation, { ...sent, mode }, options)) {
      const isSignedIn = this.#app.get().appState?.auth.signedIn;
      this.pause(conversation.id, isSignedIn ? 'unsentMessage' : 'signedOut');
    }
  }
}
