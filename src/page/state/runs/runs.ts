import {
  isAuthFailure,
  normalizeMode,
  type ChatMode,
  type SentMessage,
} from '../../../protocol/conversation/conversation.ts';
import type { InlineImage, MessageReference } from '../../../protocol/conversation/messages.ts';
import { isSummaryMessage } from '../../../protocol/conversation/messages.ts';
import type { ApprovedPlan } from '../../../protocol/conversation/plans.ts';
import { findModelEntry, imageLimitMessage } from '../data/modelValues.ts';
import { isUserMessageAfterSummary } from '../../rows/canonicalMessages.ts';
import { findUniqueAskRow } from '../../rows/askRows.ts';
import { messageTurnId } from '../../rows/historyRows.ts';
import { rowsBeforeRetry } from '../../rows/joinToHistory.ts';
import { dropLoadingStatusRows } from '../../rows/liveRows.ts';
import { historyRowId, newTurnId, userIndexFromRowId } from '../../rows/rowIds.ts';
import { settleStoppingRows } from '../../rows/settling.ts';
import type { ActiveTurn, AskRow, ModelValue, TranscriptRow } from '../../rows/types.ts';
import type { Conversation } from '../data/appState.ts';
import type { PageState } from '../store/pageState.ts';
import type { ComposerDraft } from '../messages/composerDraft.ts';
import type { ConversationList } from '../store/conversationList.ts';
import type { Preferences } from '../messages/preferences.ts';
import type { MessageEdits } from '../messages/messageEdits.ts';
import type { MessageQueue } from '../messages/messageQueue.ts';
import type { UiStateSaver } from '../store/uiStateSaver.ts';
import type { NewWorktrees } from './newWorktrees.ts';
import type { SettingsClient } from '../store/SettingsClient.ts';
import type { Submissions } from '../messages/submissions.ts';
import {
  IDLE,
  type ActiveRun,
  type ConversationError,
  type EditDraft,
  type PendingStart,
  type RestorablePayload,
  type RunFacts,
} from '../data/conversationRecord.ts';
import { makeQueuedMessage } from '../messages/composerDraft.ts';
import { invokeErrorMessage } from '../../kit/requests/invokeErrorMessage.ts';
import { plainErrorText } from '../../kit/text/plainErrorText.ts';
import {
  enabledModels,
  isCurrentBusy,
  isCurrentRunning,
  modelCatalog,
  newWorktreeBaseBranch,
  obstacleToChanges,
  selectedRepository,
  shownConversation,
} from '../data/selectors.ts';
import { shownRows } from '../data/shownRows.ts';
import { timeOf } from '../messages/submissions.ts';

/** The keyring may ask for one. */
const PASSWORD_PATIENCE_MS = 600_000;

interface SendOptions {
  references?: MessageReference[];
  /** The conversation that the composer belongs to. */
  sessionId?: string | null;
}

interface Page extends PageState {
  readonly composer: ComposerDraft;
  readonly edits: MessageEdits;
  readonly conversations: ConversationList;
  readonly preferences: Preferences;
  readonly queue: MessageQueue;
  readonly newWorktrees: NewWorktrees;
  readonly saver: UiStateSaver;
  readonly settings: SettingsClient;
  readonly submissions: Submissions;
}

/** Starts, stops and repeats the agent's turns. What a running turn tells of itself goes to `ChatEvents`. */
export class Runs {
  readonly #app: Page;

  constructor(app: Page) {
    this.#app = app;
    app.react(
      state => [state.currentConversation?.id, state.appState?.auth.signedIn, isCurrentRunning(state)],
      () => this.#showStoredFailure(),
    );
    app.react(
      state => [state.appState?.auth.signedIn],
      () => {
        if (app.get().appState?.auth.signedIn) this.#dropAuthCards();
      },
    );
  }

  // ------------------------------------------------------------ sending

  /** False when the message stays in the composer. */
  readonly sendFromComposer = (text: string, { references = [], sessionId }: SendOptions = {}): boolean => {
    const state = this.#app.get();
    const conversation = state.currentConversation;
    if (!conversation || state.creatingWorktree || (sessionId && sessionId !== conversation.id)) return false;
    const { id, tabs, model, mode } = conversation;
    const images = state.composerImages;
    if (!text.trim() && images.length === 0) return false;
    const message = { id: crypto.randomUUID(), text: text.trim(), images, tabs, references, model, mode };
    const sendStill = () => {
      const { composer } = this.#app;
      if (!composer.holds(message) || !this.sendFromComposer(text, { references, sessionId: id })) return;
      composer.fillEditor(id, { text: '', tabs: [], references: [] });
    };
    if (!this.#canSend(id, images, model, sendStill)) return false;

    const repository = selectedRepository(state);
    const baseBranch = newWorktreeBaseBranch(state);
    if (repository && baseBranch) {
      this.#app.set({ creatingWorktree: true, errorText: '' });
      this.#app.changeRecord(id, { errorText: undefined });
      this.#app.composer.clear(id);
      // In one write: should the application end before the worktree is there, the message is back in this composer.
      this.#app.saver.queueUiState(id, { unsentMessages: [message] });
      void this.#app.newWorktrees.sendInNewWorktree(conversation, repository, baseBranch, message);
      return true;
    }
    if (isCurrentBusy(state) || conversation.messageQueue.length > 0) {
      this.#enqueue(conversation, message);
      this.#app.composer.clear(id);
      return true;
    }
    return this.startRun(conversation, message);
  };

  /** Sends words that the user hasn't typed; what stands in the composer stays there. */
  sendBesideDraft(text: string, mode: ChatMode, approvedPlan?: ApprovedPlan): boolean {
    const state = this.#app.get();
    const conversation = state.currentConversation;
    if (!conversation || state.creatingWorktree || !this.#canSend(conversation.id, [], '')) return false;
    const { model } = conversation;
    const id = crypto.randomUUID();
    const message = { id, text, images: [], tabs: [], references: [], approvedPlan, model, mode };
    if (isCurrentBusy(state) || conversation.messageQueue.length > 0) {
      this.#enqueue(conversation, message);
      return true;
    }
    return this.startRun(conversation, message, { clearComposer: false });
  }

  /** Prepares everything here, so that the page shows the turn at once; the request follows. False when refused. */
  startRun(
    conversation: Conversation,
    payload: RestorablePayload,
    { recordSubmission = true, clearComposer = true } = {},
  ): boolean {
    const { id } = conversation;
    const { images } = payload;
    const model = payload.model || conversation.model;
    const mode = normalizeMode(payload.mode ?? conversation.mode);
    if (!this.#canSend(id, images, model)) return false;
    this.#app.together(() =>
      this.#start(conversation, { ...payload, model, mode }, recordSubmission, clearComposer),
    );
    return true;
  }

  #start(
    conversation: Conversation,
    payload: RestorablePayload,
    recordSubmission: boolean,
    clearComposer: boolean,
  ) {
    const { id, messages } = conversation;
    const turn: ActiveTurn = {
      turnId: newTurnId(id),
      canonicalAskId: historyRowId(id, messages.length, 'user'),
    };
    const sent: RestorablePayload = {
      ...payload,
      turnId: turn.turnId,
      submittedAt: recordSubmission
        ? this.#app.submissions.recordSubmission(conversation, payload)
        : new Date(timeOf(payload.submittedAt) || Date.now()).toISOString(),
    };
    const { forkBanner } = this.#app.recordOf(id);
    this.#app.changeRecord(id, {
      forkBanner: forkBanner === null ? turn.canonicalAskId : forkBanner,
      hasStarted: true,
    });
    this.#app.set({ queueSendNowPendingId: '' });
    this.#beginTurn(id, { payload: sent, optimisticAsk: askRowOf(turn, sent) });
    if (clearComposer) this.#app.composer.clear(id);
    this.#app.changeConversation(id, ({ messageQueue }) => ({
      messageQueue: messageQueue.some(queued => queued.id === sent.id)
        ? messageQueue.filter(queued => queued.id !== sent.id)
        : messageQueue,
    }));

    void this.#requestStart(id, sent, 'Failed to start request.');
  }

  readonly stopRun = () => {
    const id = this.#app.get().currentConversation?.id;
    if (!id) return;
    const cancelled = this.#app.desktop.cancelRun(id);
    this.#app.together(() => {
      this.#app.changeLiveRows(id, settleStoppingRows);
      this.#app.changeRun(id, { kind: 'stopping' });
    });
    cancelled.catch(error => {
      this.#app.changeRun(id, { kind: this.#app.runOf(id)?.begun ? 'running' : 'starting' });
      this.#app.showError(error, 'Failed to stop the response.', id);
    });
  };

  // ------------------------------------------------------------ trying again

  /** "Retry" beside a conversation's error. */
  readonly retryTurn = () => {
    const state = this.#app.get();
    const conversation = state.currentConversation;
    if (!conversation || isCurrentBusy(state)) return;
    const { error } = this.#app.recordOf(conversation.id);
    if (!error?.retryable) return;
    if (error.retry?.kind === 'submission') this.#retrySubmission(conversation, error.retry.payload);
    else void this.#retryStoredTurn(conversation);
  };

  readonly dismissError = () => {
    const id = shownConversation(this.#app.get())?.id ?? '';
    const { error, errorText, summaryError } = this.#app.recordOf(id);
    this.#app.changeRecord(id, { summaryError: undefined });
    if (!error) {
      // It isn't what holds the queue.
      if (errorText || summaryError) this.#app.changeRecord(id, { errorText: undefined });
      else this.#app.set({ errorText: '' });
      return;
    }
    this.setError(id, undefined);
    this.#forgetStoredFailure(id);
    // Nothing came of the first message, so the conversation looks new again.
    if (shownRows(this.#app.get()).length === 0) this.#app.changeRecord(id, { hasStarted: false });
    this.#app.queue.resume(id);
  };

  setError(id: string, failure: ConversationError | undefined) {
    const error = failure && { ...failure, message: plainErrorText(failure.message) };
    this.#app.changeRecord(id, { error, errorText: undefined });
  }

  /** The last turn failed before this page was there, or before the user had signed in again. */
  #showStoredFailure() {
    const state = this.#app.get();
    const { currentConversation: conversation, appState } = state;
    const failure = conversation?.turnFailure;
    if (!failure || !appState || isCurrentRunning(state) || this.#app.recordOf(conversation.id).error) return;
    const { id } = conversation;
    if (!isAuthFailure(failure)) {
      this.setError(id, { ...failure, retry: { kind: 'turn' } });
    } else if (appState.auth.signedIn) {
      this.#dropCards(id, isAuthCard);
      const message = 'This message was not answered, because your session had expired.';
      this.setError(id, { message, retryable: failure.retryable, retry: { kind: 'turn' } });
    } else if (!shownRows(state).some(isAuthCard)) {
      this.askToSignInAgain(id);
    }
  }

  #forgetStoredFailure(id: string) {
    if (!this.#app.get().currentConversation?.persisted) return;
    this.#app.changeConversation(id, () => ({ turnFailure: undefined }));
    this.#app.saver
      .saveUiState({ sessionId: id, patch: { turnFailure: null } })
      .catch(error => console.warn('[Desktop] Failed to forget a failure:', error));
  }

  #retrySubmission(conversation: Conversation, payload: RestorablePayload) {
    const { id } = conversation;
    if (conversation.messageQueue.some(queued => queued.id === payload.id)) {
      // It found no room in the composer and waits in the queue.
      this.setError(id, undefined);
      this.#app.queue.sendQueuedMessageNow(payload.id);
      return;
    }
    const clearComposer = this.#app.composer.holds(payload);
    // Perhaps another model has been chosen because this one had failed.
    const { model, mode } = conversation;
    const message = { ...payload, model, mode, submittedAt: undefined };
    const isSent = this.startRun(conversation, message, { clearComposer });
    if (isSent && clearComposer) this.#app.composer.fillEditor(id, { text: '', tabs: [], references: [] });
  }

  /** Has the service answer the last message of the history once more. */
  async #retryStoredTurn(conversation: Conversation) {
    const { id, messages, model, mode } = conversation;
    const rows = this.#app.recordOf(id).committedRows ?? conversation.chat;
    const rowsBefore = rowsBeforeRetry(rows, messages, id);
    this.#app.changeRecord(id, { run: { kind: 'starting' }, queueHold: undefined });
    this.#app.setCommittedRows(id, rowsBefore);
    const submittedAt = this.#app.submissions.recordSubmission(conversation, {});
    this.setError(id, undefined);
    this.#app.changeLiveRows(id, rows => [
      ...dropLoadingStatusRows(rows),
      { id: `${id}-retrying`, type: 'status', text: 'Retrying', loading: true },
    ]);
    try {
      await this.#request(id, requestId =>
        this.#app.desktop.retryChat({ sessionId: id, requestId, model, mode, submittedAt }),
      );
    } catch (error) {
      if (this.#app.recordOf(id).committedRows === rowsBefore) this.#app.setCommittedRows(id, rows);
      this.setError(id, { message: invokeErrorMessage(error, 'Failed to retry request.'), retryable: true });
    }
  }

  // ------------------------------------------------------------ changing an earlier message

  /** Sends it in place of what it was. All that followed goes. False when its editor stays open, with all that was
   *  written there. */
  readonly editAndResend = (rowId: string, edit: EditDraft): boolean => {
    const state = this.#app.get();
    const conversation = state.currentConversation;
    if (!conversation) return false;
    const { id, messages, model, mode } = conversation;
    const refuse = (errorText: string) => {
      this.#app.changeRecord(id, { errorText });
      return false;
    };
    const obstacle = obstacleToChanges(state);
    if (obstacle) return refuse(obstacle);
    const { text, images, tabs, references } = edit;
    if (!text.trim() && images.length === 0) return false;
    if (!this.#canSend(id, images, model)) return false;

    const rows = this.#app.recordOf(id).committedRows ?? conversation.chat;
    const index = userIndexFromRowId(rowId, id);
    const knownTurnId = messageTurnId(messages[index]);
    const position = findUniqueAskRow(rows, rowId, knownTurnId);
    const isKnown = knownTurnId
      ? messages.filter(message => message.role === 'user' && messageTurnId(message) === knownTurnId)
          .length === 1
      : !messages.some(isSummaryMessage);
    // Meanwhile a summary may have taken the message's place.
    if (position === -1 || !isKnown || !isUserMessageAfterSummary(messages, index)) {
      return refuse('Could not match this message to the conversation. The edit was not sent.');
    }

    const submittedAt = this.#app.submissions.recordSubmission(conversation, { text });
    this.#app.edits.end();
    const turnId = knownTurnId || newTurnId(id);
    const turn: ActiveTurn = { turnId, canonicalAskId: rowId };
    const message = { id: crypto.randomUUID(), text, images, tabs, references, model, mode };
    const sent = { ...message, turnId, submittedAt, replaceFromMessageIndex: index };
    const optimisticAsk = askRowOf(turn, sent);
    const { forkBanner } = this.#app.recordOf(id);
    // A copied message that is changed is the first one of the fork's own.
    if (forkBanner === null || userIndexFromRowId(forkBanner, id) > index)
      this.#app.changeRecord(id, { forkBanner: rowId });
    this.#beginTurn(id, { payload: sent, optimisticAsk, rowsBeforeEdit: rows });
    this.#app.setCommittedRows(id, rows.with(position, { ...(rows[position] as AskRow), turnId }));
    void this.#requestStart(id, sent, 'Failed to update message.');
    return true;
  };

  /** Brings back the transcript from before an earlier message was changed, and gives the new words to the user. */
  restoreEditSnapshot(id: string, payload: RestorablePayload | undefined) {
    const rows = this.#app.runOf(id)?.rowsBeforeEdit;
    if (rows) this.#app.setCommittedRows(id, rows);
    this.#app.changeRun(id, { rowsBeforeEdit: undefined });
    this.#app.composer.restoreFailedSubmission(id, payload);
  }

  // ------------------------------------------------------------ cards in the transcript

  showSignInCard(
    id: string,
    title = 'Sign in to continue',
    text = 'Sign in to your Orvanteel account to keep chatting.',
  ) {
    this.#app.set({ errorText: '' });
    this.#app.changeRecord(id, { errorText: undefined });
    this.#dropCards(id, isAuthCard);
    this.#app.changeLiveRows(id, rows => [
      ...dropLoadingStatusRows(rows),
      { id: `${id}-auth-${Date.now()}`, type: 'auth_card', title, text, note: '' },
    ]);
  }

  askToSignInAgain(id: string) {
    this.showSignInCard(id, 'Session expired', 'Sign in again to continue using Orvanteel.');
  }

  readonly dismissAuthCard = (rowId?: string) => this.#dismissCard(rowId, isAuthCard);
  readonly dismissLimitCard = (rowId?: string) => {
    this.#dismissCard(rowId, row => row.type === 'limit_card');
    this.#app.queue.resume(this.#app.get().currentConversation?.id ?? '');
  };

  readonly switchToAuto = (rowId?: string) => {
    // The messages that wait would only meet the same limit with the model that they were written for.
    this.#app.changeConversation(this.#app.get().currentConversation?.id ?? '', ({ messageQueue }) => ({
      messageQueue: messageQueue.map(message => ({ ...message, model: 'auto' })),
    }));
    // Before the next of them begins: the change of the model is none for its run.
    void this.#app.preferences.switchToAuto();
    this.dismissLimitCard(rowId);
  };

  /** Once the user has signed in, here or in the settings, no conversation asks for it any longer. */
  #dropAuthCards() {
    for (const id of this.#app.get().conversations.keys()) this.#dropCards(id, isAuthCard);
  }

  #dismissCard(rowId: string | undefined, isCard: (row: TranscriptRow) => boolean) {
    const id = this.#app.get().currentConversation?.id;
    if (id) this.#dropCards(id, row => isCard(row) && (!rowId || row.id === rowId));
  }

  #dropCards(id: string, isDropped: (row: TranscriptRow) => boolean) {
    const withoutCards = (rows: TranscriptRow[]) =>
      rows.some(isDropped) ? rows.filter(row => !isDropped(row)) : rows;
    const { committedRows } = this.#app.recordOf(id);
    if (committedRows) this.#app.setCommittedRows(id, withoutCards(committedRows));
    this.#app.changeLiveRows(id, withoutCards);
  }

  // ------------------------------------------------------------ what all starts share

  /** `sendStill` runs should the user turn out to be signed in after all. */
  #canSend(id: string, images: InlineImage[], model: ModelValue, sendStill?: () => void) {
    const message = this.#imageProblem(images, model);
    if (message) {
      this.setError(id, { message, retryable: false });
      return false;
    }
    if (this.#app.get().appState?.auth.signedIn) return true;
    this.showSignInCard(id);
    void this.askWhetherSignedIn(sendStill);
    return false;
  }

  /** The page knows only how it was: the keyring may have been unlocked since, or the clock put right. What it hears
   *  changes the state by itself. */
  async askWhetherSignedIn(sendStill?: () => void) {
    try {
      const timeoutMs = PASSWORD_PATIENCE_MS;
      const { answer } = this.#app.settings.ask({ type: 'settings:getAuthProfile' }, { timeoutMs });
      if ((await answer).authProfile.signedIn) sendStill?.();
    } catch (error) {
      console.warn('[Desktop] Could not ask whether somebody is signed in:', error);
    }
  }

  #imageProblem(images: InlineImage[], model: ModelValue) {
    const state = this.#app.get();
    const entry = findModelEntry(enabledModels(state), modelCatalog(state), model);
    return imageLimitMessage(images.length, entry?.supportsImages === true, entry?.maxImages ?? 0);
  }

  #enqueue(conversation: Conversation, message: RestorablePayload) {
    const queued = makeQueuedMessage(message);
    const submittedAt = this.#app.submissions.recordSubmission(conversation, queued, {
      trackValidation: false,
      persistImmediately: true,
    });
    this.#app.queue.add(conversation.id, { ...queued, submittedAt });
  }

  #beginTurn(id: string, facts: RunFacts) {
    this.#app.changeRecord(id, {
      run: { kind: 'starting', ...this.#app.runOf(id), ...facts, checkpoint: [] } as ActiveRun,
      error: undefined,
      errorText: undefined,
      queueHold: undefined,
    });
    this.#app.changeLiveRows(id, () => []);
  }

  async #requestStart(id: string, message: RestorablePayload, fallback: string) {
    try {
      await this.#request(id, requestId => {
        this.#app.saver.noteSubmission(id);
        return this.#app.desktop.startChat({ sessionId: id, requestId, ...message });
      });
    } catch (error) {
      const message = invokeErrorMessage(error, fallback);
      if (isAuthFailure({ message })) {
        this.#app.signOut();
        this.showSignInCard(id);
      } else {
        this.setError(id, { message, retryable: false });
      }
    }
  }

  /** Rejects when nothing comes of the turn, and has then taken it back. */
  async #request(id: string, send: (requestId: string) => Promise<unknown>) {
    const requestId = crypto.randomUUID();
    const start: PendingStart = { payload: this.#app.runOf(id)?.payload };
    const isPending = () => this.#app.runOf(id)?.start === start;
    this.#app.changeRun(id, { requestId, isOfEarlierModel: false, start });
    try {
      const answer = send(requestId);
      // Behind it, but at once: the main process keeps the message from now on, and stores with it that the composer is
      // empty. If the application ends before the turn has begun, the message goes back to the user.
      void this.#app.saver.flushUiState();
      await answer;
      if (isPending()) this.#app.changeRun(id, { start: undefined });
    } catch (error) {
      if (!isPending()) return;
      if (this.#queueBehindOtherRun(id, start)) return;
      this.#takeBackStart(id);
      throw error;
    }
  }

  /** A finished background task or the dashboard was quicker. So the message was sent while a run goes on, and waits. */
  #queueBehindOtherRun(id: string, { payload }: PendingStart) {
    const { currentConversation } = this.#app.get();
    if (!this.#app.runOf(id)?.begun || !payload || payload.replaceFromMessageIndex !== undefined)
      return false;
    if (currentConversation?.id !== id) return false;
    this.#app.changeRun(id, {
      start: undefined,
      payload: undefined,
      requestId: undefined,
      optimisticAsk: undefined,
    });
    const messageQueue = this.#app.queue.putFirst(currentConversation, payload);
    this.#app.saver.queueUiState(id, { messageQueue, unsentMessages: [] });
    return true;
  }

  /** The page as it was before a start that came to nothing, with the message back in the user's hands. */
  #takeBackStart(id: string) {
    const start = this.#app.runOf(id)?.start;
    this.#app.changeRun(id, { start: undefined, requestId: undefined });
    this.#app.submissions.rollbackSubmission(id);
    if (start?.payload?.replaceFromMessageIndex === undefined) {
      this.#app.composer.restoreFailedSubmission(id, start?.payload);
    } else {
      this.restoreEditSnapshot(id, start.payload);
    }
    if (this.#app.runOf(id)?.begun) return;
    this.#app.changeLiveRows(id, dropLoadingStatusRows);
    this.#app.changeRecord(id, { run: IDLE });
  }

  /** Whether the stored message, which would otherwise go back to the user, is still on its way to the agent. */
  isOnItsWay(conversationId: string, { id, requestId }: SentMessage): boolean {
    if (this.#app.newWorktrees.isWaiting(id)) return true;
    return Boolean(requestId) && requestId === this.#app.runOf(conversationId)?.requestId;
  }
}

/** The message as it stands in the transcript until the main process has taken it. */
function askRowOf(
  { turnId, canonicalAskId }: ActiveTurn,
  { text, images, tabs, references }: EditDraft,
): AskRow {
  return {
    id: canonicalAskId,
    type: 'ask',
    turnId,
    text: text.trim(),
    images,
    mentions: tabs,
    ...(references.length > 0 && { references }),
  };
}

const isAuthCard = (row: TranscriptRow) => row.type === 'auth_card';
