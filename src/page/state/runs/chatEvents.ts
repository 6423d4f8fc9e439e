import type { ChatEvent } from '../../../protocol/conversation/chatEvent.ts';
import {
  isAuthFailure,
  type DesktopSession,
  type SentMessage,
} from '../../../protocol/conversation/conversation.ts';
import {
  fieldsOwnedBy,
  type SessionUiStatePatch,
} from '../../../protocol/conversation/conversationFields.ts';
import {
  getMessageTime,
  isSummaryMessage,
  type CanonicalMessage,
} from '../../../protocol/conversation/messages.ts';
import { isSummaryNotice } from '../../../protocol/conversation/summaryNotice.ts';
import { upsertCanonicalMessage } from '../../rows/canonicalMessages.ts';
import { lastAskIndex, upsertAskRow } from '../../rows/askRows.ts';
import { updateBackgroundCommands } from '../../rows/backgroundCommands.ts';
import { messageTurnId } from '../../rows/historyRows.ts';
import { isRestoredNotice, joinToHistory, rowsBeforeRetry } from '../../rows/joinToHistory.ts';
import { dropLoadingStatusRows } from '../../rows/liveRows.ts';
import { applyChatEvent, rollbackToCheckpoint } from '../../rows/liveTranscript.ts';
import { applyRemoteAnswers } from '../../rows/promptRows.ts';
import { stampReplyTime } from '../../rows/replyFooters.ts';
import { removeRows } from '../../rows/rowList.ts';
import { settleLiveRows } from '../../rows/settling.ts';
import type { AskRow, LimitCardRow, TranscriptRow } from '../../rows/types.ts';
import { conversationOf, type Conversation } from '../data/appState.ts';
import type { PageState } from '../store/pageState.ts';
import type { ComposerDraft } from '../messages/composerDraft.ts';
import type { ConversationList } from '../store/conversationList.ts';
import type { Preferences } from '../messages/preferences.ts';
import type { Prompts } from './prompts.ts';
import type { MessageQueue } from '../messages/messageQueue.ts';
import type { Runs } from './runs.ts';
import type { UiStateSaver } from '../store/uiStateSaver.ts';
import type { Selection } from './selection.ts';
import type { Submissions } from '../messages/submissions.ts';
import type { Summaries } from './summaries.ts';
import {
  IDLE,
  type ActiveRun,
  type Run,
  type RunChanges,
  type RunFacts,
} from '../data/conversationRecord.ts';
import { rollbackRule } from '../data/failures.ts';
import { endsInterrupted, interruptedNotice, recoverRows } from '../data/shownRows.ts';
import type { Drawing } from '../store/store.ts';
import { timeOf } from '../messages/submissions.ts';

type EventOf<Type extends ChatEvent['type']> = Extract<ChatEvent, { type: Type }>;

interface Page extends PageState {
  readonly files: { reload(options: { skipsImages: boolean }): Promise<void> };
  readonly composer: ComposerDraft;
  readonly conversations: ConversationList;
  readonly preferences: Preferences;
  readonly prompts: Prompts;
  readonly queue: MessageQueue;
  readonly runs: Runs;
  readonly saver: UiStateSaver;
  readonly selection: Selection;
  readonly submissions: Submissions;
  readonly summaries: Summaries;
}

/** Follows the runs of all conversations, shown or not, whoever has started them. */
export class ChatEvents {
  readonly #app: Page;

  constructor(app: Page) {
    this.#app = app;
  }

  readonly handleChatEvent = (event: ChatEvent) => {
    const handle = () => this.#handle(event);
    // Whoever has pressed Stop sees that first. To draw a long reply as ended can take a while.
    if (event.type === 'run_stopped') this.#app.afterFrame(handle);
    else this.#app.together(handle);
  };

  #handle(event: ChatEvent) {
    const { sessionId: id } = event;
    switch (event.type) {
      case 'token':
      case 'reasoning':
      case 'file_edit_progress':
        // They come by the hundred; nobody can read faster than frames are drawn.
        this.#applyLiveEvent(event, undefined, 'nextFrame');
        break;
      case 'tool_request':
      case 'tool_result':
      case 'assistant_message':
      case 'tool_activity':
        this.#applyLiveEvent(event);
        break;
      case 'file_edit':
        this.#applyLiveEvent(event);
        void this.#app.files.reload({ skipsImages: true });
        break;
      case 'retry_reset':
        this.#applyLiveEvent(event);
        this.#app.runs.setError(id, undefined);
        break;
      case 'history_append':
        this.#app.changeConversation(id, ({ messages }) => ({
          messages: upsertCanonicalMessage(messages, event.message),
        }));
        break;
      case 'context_usage':
        if (this.#readsMeter(id, event.requestId)) {
          this.#app.changeRecord(id, { contextUsage: event.usage });
        }
        break;
      case 'run_started':
        return this.#onRunStarted(event);
      case 'run_stopped':
        return this.#onRunStopped(event);
      case 'user_message':
        return this.#onUserMessage(event);
      case 'history_replace':
        return this.#onHistoryReplace(event);
      case 'status':
        return this.#onStatus(event);
      case 'summary_coming': {
        const chat = this.interruptedRows(id);
        if (chat) void this.#save(id, { chat, empty: false }, 'Failed to save an unfinished turn');
        break;
      }
      case 'summarizing':
        this.#app.summaries.onSummarizing(event);
        break;
      case 'summary':
        return this.#onSummary(event);
      case 'limit':
        return this.#onLimit(event);
      case 'error':
        return this.#onError(event);
      case 'complete':
        return this.#onComplete(event);
      case 'session_meta':
        return this.#onSessionMeta(event);
      case 'question_closed':
        this.#app.changeLiveRows(id, rows =>
          rows.filter(row => !('approvalId' in row) || row.approvalId !== event.approvalId),
        );
        break;
      case 'mcp_auth_progress':
        this.#app.changeLiveRows(id, rows =>
          rows.map(row =>
            row.type === 'plan_question' && row.mcpAuthentication && row.approvalId === event.approvalId
              ? { ...row, authPhase: event.phase }
              : row,
          ),
        );
        break;
      case 'prompt_answered': {
        const { approvalId, answer } = event;
        if ('approved' in answer) {
          this.#app.prompts.applyApprovalAnswer({ sessionId: id, approvalId, approved: answer.approved });
        } else {
          this.#app.changeLiveRows(id, rows => applyRemoteAnswers(rows, approvalId, answer.answers));
        }
        break;
      }
      case 'plan_decided':
        this.#app.prompts.markPlanDecision(id, event.planId, event.approved ? 'implement' : 'revise');
        break;
      default:
        event satisfies never;
    }
  }

  /** Takes over what the main process has stored; what the user is doing in the conversation stays. */
  takeSession(session: DesktopSession, chat: TranscriptRow[], changes: Partial<Conversation> = {}) {
    this.#app.changeConversation(session.id, current => {
      const { model, mode } = this.#app.recordOf(session.id).modelMode ?? current;
      const isNewer = timeOf(session.lastSubmittedAt) > timeOf(current.lastSubmittedAt);
      return {
        ...conversationOf(session),
        ...pageFieldsOf(current),
        // The user may have renamed it since.
        title: this.#app.recordOf(session.id).title ?? session.title,
        lastSubmittedAt: isNewer ? session.lastSubmittedAt : current.lastSubmittedAt,
        model,
        mode,
        chat,
        images: this.#app.get().composerImages,
        ...changes,
      };
    });
  }

  // ------------------------------------------------------------ begin and end of a run

  #onRunStarted(event: EventOf<'run_started'>) {
    const { sessionId: id, requestId, continuation = false, submission, model, mode } = event;
    const run: RunChanges = {
      ...this.#app.runOf(id),
      ...(submission && this.#resumedRun(id, submission)),
    };
    const isOwn = requestId === run.requestId;
    this.#app.changeRecord(id, {
      run: {
        ...run,
        kind: run.kind === 'stopping' ? 'stopping' : 'running',
        begun: { isContinuation: continuation, startedAt: event.toldAt ?? Date.now() },
        isComplete: false,
      },
      // The end of a background command answers nobody yet.
      ...(!continuation && { hasStarted: true, error: undefined, errorText: undefined }),
      ...(isOwn && { contextUsage: undefined }),
    });
    this.#app.submissions.confirmSubmission(id);
    if (model && mode) this.#app.saver.noteReplaced(id, { model, mode });
    this.#app.changeConversation(id, ({ turnFailure }) => ({
      interrupted: false,
      turnFailure: continuation ? turnFailure : undefined,
    }));
    this.#applyLiveEvent(event);
  }

  /**
   * A conversation that this page loads for the first time while a run goes on. What the run has added is among the live
   * rows already, so the transcript ends before it.
   */
  joinRun(conversation: Conversation): Conversation {
    const { id, chat, messages } = conversation;
    const notice = endsInterrupted(chat, id);
    const known = notice ? chat.slice(0, notice.continuedFrom ?? lastAskIndex(chat) + 1) : chat;
    const before = this.#messagesBeforeRun(id, messages);
    const rows = this.#withoutToldSummary(id, joinToHistory(known, before, id, this.#nameOf(id)));
    const { payload, begun } = this.#app.runOf(id) ?? {};
    if (!begun?.userMessage) {
      // Unless a new message is on its way, the service answers the last one once more.
      const isRetry = !payload && !begun?.isContinuation;
      return { ...conversation, chat: isRetry ? rowsBeforeRetry(rows, before, id) : rows };
    }
    const { message, messageIndex, replaceFromMessageIndex } = begun.userMessage;
    const withAsk = upsertAskRow(rows, message, messageIndex, replaceFromMessageIndex, id);
    // The conversation may have been read before the message was stored.
    const lastSaid = before.findLast(other => !isSummaryMessage(other));
    const isBehind = before.length === messages.length && !isSameQuestion(lastSaid, message);
    const end = lastAskIndex(withAsk) + 1;
    return {
      ...conversation,
      messages: isBehind ? [...messages.slice(0, messageIndex), message] : messages,
      chat: [...withAsk.slice(0, end), ...withAsk.slice(end).filter(isSummaryNotice)],
    };
  }

  /** The notice that was made up for a summary goes where the running turn tells of it in its own rows. */
  #withoutToldSummary(id: string, rows: TranscriptRow[]) {
    return this.#app.recordOf(id).liveRows.some(isSummaryNotice) ? removeRows(rows, isRestoredNotice) : rows;
  }

  /** Without what the running turn has added to them. */
  #messagesBeforeRun(id: string, messages: CanonicalMessage[]): CanonicalMessage[] {
    const { begun } = this.#app.runOf(id) ?? {};
    if (!begun) return messages;
    const question = messages.findLastIndex(({ role }) => role === 'user');
    const isAnswer = isSameQuestion(messages[question], begun.userMessage?.message);
    const isOfRun = (message: CanonicalMessage) =>
      isAnswer || timeOf(getMessageTime(message)) >= begun.startedAt;
    const first = messages.findIndex((message, index) => index > question && isOfRun(message));
    if (first === -1) return messages;
    // A summary behind the question stands for what was before it, too.
    return messages.filter((message, index) => index < first || isSummaryMessage(message));
  }

  /** Its page has gone; this one does what that one would have done. */
  #resumedRun(id: string, submission: SentMessage): RunFacts {
    const { requestId, text, images, tabs, references, replaceFromMessageIndex } = submission;
    const run = { payload: this.#app.composer.payloadOf(id, submission), ...(requestId && { requestId }) };
    if (replaceFromMessageIndex !== undefined) return run;
    const optimisticAsk: AskRow = {
      id: `${id}-sent`,
      type: 'ask',
      text: text.trim(),
      images,
      mentions: tabs,
      ...(references.length > 0 && { references }),
    };
    return { ...run, optimisticAsk };
  }

  /**
   * The transcript with what a running turn has shown so far, for the case that the page ends now. Null while its message
   * isn't part of the history.
   */
  interruptedRows(id: string): TranscriptRow[] | null {
    const { committedRows, liveRows } = this.#app.recordOf(id);
    const { begun, optimisticAsk, isComplete } = this.#app.runOf(id) ?? {};
    if (!committedRows || !begun || optimisticAsk || isComplete) return null;
    const notice = { ...interruptedNotice(id), continuedFrom: committedRows.length };
    return [...committedRows, ...settleLiveRows(liveRows), notice];
  }

  #onRunStopped(event: EventOf<'run_stopped'>, isLoaded = false) {
    const { sessionId: id, requestId, interrupted } = event;
    const { committedRows, liveRows } = this.#app.recordOf(id);
    const run = this.#app.runOf(id);
    const hasRows = run?.begun && dropLoadingStatusRows(liveRows).length > 0;
    if (hasRows && !isLoaded && !committedRows && !run.isComplete) {
      void this.#loadStopped(event);
      return;
    }
    const interruptedRows = interrupted ? this.interruptedRows(id) : null;
    // What waits in the queue would be cut off in the same way.
    if (interrupted) this.#app.queue.pause(id);
    this.#app.changeRecord(id, { run: run ? nextRun(run, requestId) : IDLE, liveRows: [] });
    if (run && !run.isComplete && committedRows) {
      const rows = interruptedRows ?? [...committedRows, ...settleLiveRows(liveRows)];
      this.#app.setCommittedRows(id, rows);
      void this.#save(id, { chat: rows, empty: rows.length === 0 }, 'Failed to save stopped chat snapshot');
    }
  }

  /** What a turn has said before it stopped is nowhere else, so it is joined to a transcript that was never shown, too. */
  async #loadStopped(event: EventOf<'run_stopped'>) {
    const { sessionId: id } = event;
    const { begun } = this.#app.runOf(id)!;
    this.#app.changeRun(id, { begun: { ...begun!, awaitsTranscript: true } });
    const session = await this.#app.desktop.loadSession(id).catch(error => {
      console.warn('[Desktop] Failed to load a stopped conversation:', error);
      return null;
    });
    // Meanwhile the next run may have begun.
    if (!this.#app.runOf(id)?.begun?.awaitsTranscript) return;
    if (session && !this.#app.recordOf(id).committedRows) {
      this.#app.changeRecord(id, { committedRows: this.joinRun(conversationOf(session)).chat });
    }
    this.#onRunStopped(event, true);
  }

  #onComplete({ sessionId: id, requestId, session }: EventOf<'complete'>) {
    const state = this.#app.get();
    const { messages } = session;
    if (requestId) {
      this.#app.changeRun(id, { isComplete: true });
      this.#app.queue.onReplyComplete(id);
    }
    this.#forgetPayload(id);
    this.#app.changeRun(id, { checkpoint: undefined, optimisticAsk: undefined });
    this.#app.set({
      openApprovals: new Map([...state.openApprovals].filter(([, prompt]) => prompt.sessionId !== id)),
    });
    // A summary answers nothing, and no run a message that was taken back.
    const isAnswered = requestId && this.#app.recordOf(id).error?.retry?.kind !== 'submission';
    if (isAnswered) this.#app.runs.setError(id, undefined);

    const rows = this.#rowsOfRun(session);
    this.#app.setCommittedRows(id, rows);

    const isUnseen = this.#app.conversations.isUnseen(id);
    if (isUnseen) this.#app.conversations.patchConversationSummary(id, { unread: true });
    if (requestId === this.#app.runOf(id)?.requestId) this.#app.changeRun(id, { requestId: undefined });
    this.#forgetLiveUsage(id);
    // The main process has stored the model and the reading, and knows what was chosen meanwhile.
    const patch = {
      chat: rows,
      hasSummary: messages.some(isSummaryMessage),
      empty: rows.length === 0,
      ...(isUnseen && { unread: true }),
    };
    const isBackground = this.#app.conversations.isBackgroundConversation(id);
    const { selection } = this.#app;
    if (!isBackground && (selection.mayLackFiles || this.#app.recordOf(id).liveRows.some(mayChangeFiles))) {
      // The reply names new files, which are to be links.
      void selection.refreshWorkspaceFilePaths();
    }
    const saved = this.#save(id, patch, 'Failed to save completed chat snapshot');
    if (isUnseen) this.#app.conversations.keepFlags(id, { unread: true }, saved);
    void saved.then(() => this.#app.refreshBootstrap({ keepsError: true }));
    // Another model's reading says nothing about the one that is chosen now.
    const { model = session.model } = this.#app.recordOf(id).modelMode ?? {};
    this.takeSession(session, rows, model === session.model ? {} : { contextUsage: null });
    this.#app.changeLiveRows(id, () => []);
  }

  /** The whole transcript, now that the run is complete. */
  #rowsOfRun(session: DesktopSession): TranscriptRow[] {
    const { liveRows } = this.#app.recordOf(session.id);
    const ending = stampReplyTime(settleLiveRows(liveRows), session.messages);
    return this.#rowsFor(session, [...this.#knownRows(session), ...ending]);
  }

  // ------------------------------------------------------------ history

  #onUserMessage(event: EventOf<'user_message'>) {
    const { sessionId: id, message, messageIndex, replaceFromMessageIndex } = event;
    const run = this.#app.runOf(id);
    this.#app.changeRun(id, {
      optimisticAsk: undefined,
      ...(run?.begun && { begun: { ...run.begun, userMessage: event } }),
    });
    const { committedRows } = this.#app.recordOf(id);
    const rows =
      committedRows && upsertAskRow(committedRows, message, messageIndex, replaceFromMessageIndex, id);
    this.#app.changeRecord(id, { committedRows: rows });
    this.#app.changeConversation(id, ({ messages, chat }) => ({
      // A conversation that has just been loaded may hold it already.
      messages: [...messages.slice(0, messageIndex), message],
      chat: rows ?? chat,
    }));
  }

  #onHistoryReplace({ sessionId: id, messages, reason }: EventOf<'history_replace'>) {
    const { committedRows } = this.#app.recordOf(id);
    if (committedRows) {
      // A message that was changed is as before, and so is all that had followed it.
      const known = reason === 'reset' && this.#app.runOf(id)?.rowsBeforeEdit;
      const before = reason === 'reset' ? messages : this.#messagesBeforeRun(id, messages);
      const rows = this.#rowsFor({ id, messages: before }, known || committedRows);
      this.#app.changeRecord(id, { committedRows: this.#withoutToldSummary(id, rows) });
    }
    // It is stored already.
    this.#app.changeConversation(id, ({ chat }) => ({
      messages,
      chat: this.#app.recordOf(id).committedRows ?? chat,
    }));
  }

  #onStatus(event: EventOf<'status'>) {
    const { sessionId: id, message, persist } = event;
    const isSummary = event.id === 'summary';
    const rowId = persist && isSummary ? `summary:${crypto.randomUUID()}` : event.id;
    const { committedRows } = this.#app.recordOf(id);
    const isIdle = !this.#app.runOf(id);
    if (persist && rowId && committedRows) {
      const text = message.trim();
      const isReplaced = (row: TranscriptRow) =>
        (row.type === 'status' || row.type === 'notice') &&
        (row.id === rowId || (isSummary && isRestoredNotice(row)));
      const rows = removeRows(committedRows, isReplaced);
      // During a run it belongs where that has come to.
      const noted = isIdle && text ? [...rows, { id: rowId, type: 'notice' as const, text }] : rows;
      this.#app.setCommittedRows(id, noted);
      if (isIdle) {
        const patch = { chat: noted, empty: noted.length === 0, ...(isSummary && { hasSummary: true }) };
        void this.#save(id, patch, 'Failed to save persisted status');
      }
    }
    if (persist && committedRows && isIdle) {
      // It stands in the transcript, in place of whatever told that it was under way.
      this.#app.changeLiveRows(id, dropLoadingStatusRows);
    } else {
      this.#applyLiveEvent(event, rowId);
    }
    if (/^retrying\b/i.test(message)) this.#app.runs.setError(id, undefined);
  }

  #onSummary({ sessionId: id, session, message }: EventOf<'summary'>) {
    this.#forgetLiveUsage(id);
    if (session) {
      const messages = this.#messagesBeforeRun(id, session.messages);
      const rows = this.#rowsFor({ id, messages }, this.#knownRows(session));
      this.#app.setCommittedRows(id, rows);
      this.takeSession(session, rows);
      void this.#app.refreshBootstrap({ keepsError: true });
    } else if (message) {
      this.#app.changeConversation(id, ({ messages }) => ({ messages: [...messages, message] }));
    }
  }

  #onSessionMeta({ sessionId: id, meta, expectedTitle }: EventOf<'session_meta'>) {
    const { model, mode, title } = meta as Partial<Conversation>;
    if (model || mode) {
      this.#app.preferences.mergeModelMode(id, { model, mode });
      if (model) this.#app.preferences.forgetContextUsage(id);
      // It comes from there, and sending it back could overtake the next choice.
      this.#app.saver.noteHeld(id, { ...(model && { model }), ...(mode && { mode }) });
    }
    const current = this.#app.get().currentConversation;
    const known = current?.id === id ? current : this.#app.conversations.findSessionSummary(id);
    // The user has named the conversation while a title was being made up for it. If it has just been loaded, it may know
    // that title already, but its entry in the sidebar doesn't.
    if (expectedTitle !== undefined && ![expectedTitle, title].includes(known?.title)) return;
    if (typeof title === 'string') this.#app.changeRecord(id, { title });
    if (model) this.#app.changeConversation(id, () => ({ contextUsage: null }));
    this.#app.conversations.patchConversationSummary(id, meta);
  }

  // ------------------------------------------------------------ failures

  #onLimit({ sessionId: id, payload, rollback }: EventOf<'limit'>) {
    const checkpoint = this.#app.runOf(id)?.checkpoint;
    const pendingPayload = this.#payloadOfRun(id);
    const { restore } = rollbackRule({ retryable: false, rollback, pendingPayload });
    this.#app.queue.pause(id);
    this.#giveBack(id, restore, rollback);
    this.#app.runs.setError(id, undefined);
    const card: LimitCardRow = {
      ...payload,
      id: `${id}-limit-${Date.now()}`,
      type: 'limit_card',
      text: payload.message ?? '',
      note: payload.note ?? '',
    };
    this.#app.changeLiveRows(id, rows => {
      const left = rollback ? rollbackToCheckpoint(rows, checkpoint) : settleLiveRows(rows);
      return [...dropLoadingStatusRows(left).filter(row => row.type !== 'limit_card'), card];
    });
  }

  #onError({ sessionId: id, message, retryable, statusCode, rollback }: EventOf<'error'>) {
    const checkpoint = this.#app.runOf(id)?.checkpoint;
    this.#app.submissions.rollbackSubmission(id);
    this.#app.queue.pause(id);
    const pendingPayload = this.#payloadOfRun(id);
    const { restore, retry } = rollbackRule({ retryable: retryable === true, rollback, pendingPayload });
    this.#giveBack(id, restore, rollback);
    this.#app.changeLiveRows(id, rows =>
      rollback ? rollbackToCheckpoint(rows, checkpoint) : settleLiveRows(rows),
    );
    if (isAuthFailure({ message, statusCode })) {
      this.#app.signOut();
      this.#app.runs.setError(id, undefined);
      this.#app.runs.askToSignInAgain(id);
      // Then the service can be asked once more, unless nothing is left of the turn.
      const turnFailure = rollback ? undefined : { message, retryable: true, statusCode };
      this.#app.changeConversation(id, () => ({ turnFailure }));
    } else {
      this.#app.runs.setError(id, {
        message,
        retryable: retry !== null,
        statusCode,
        ...(retry === 'turn' && { retry: { kind: 'turn' } }),
        ...(retry === 'submission' &&
          pendingPayload && { retry: { kind: 'submission', payload: pendingPayload } }),
      });
    }
    if (this.#app.conversations.isUnseen(id)) this.#app.conversations.markUnread(id);
  }

  /** Undoes what the page has done for a turn that isn't part of the history. */
  #giveBack(id: string, restore: 'none' | 'submission' | 'edit', rollback: boolean) {
    if (this.#app.runOf(id)?.start) return;
    if (restore === 'submission') {
      this.#app.composer.restoreFailedSubmission(id, this.#payloadOfRun(id));
    } else if (rollback) {
      this.#app.runs.restoreEditSnapshot(id, this.#payloadOfRun(id));
    } else {
      this.#app.changeRun(id, { rowsBeforeEdit: undefined });
    }
  }

  // ------------------------------------------------------------ shared steps

  #applyLiveEvent(event: ChatEvent, statusId?: string, drawing?: Drawing) {
    const { sessionId: id } = event;
    const run = this.#app.runOf(id);
    const live = { rows: this.#app.recordOf(id).liveRows, checkpoint: run?.checkpoint };
    const { rows, checkpoint } = applyChatEvent(live, event, this.#nameOf(id), statusId);
    const isNewStep = run && checkpoint !== live.checkpoint;
    // Both in one change, which may be drawn later.
    this.#app.changeRecord(
      id,
      { liveRows: rows, ...(isNewStep && { run: { ...run, checkpoint } }) },
      drawing,
    );
  }

  /** The transcript of finished turns; one that this page has never loaded starts from the stored one. */
  #knownRows(session: DesktopSession): TranscriptRow[] {
    const conversation = conversationOf(session);
    const { committedRows } = this.#app.recordOf(session.id);
    if (committedRows) return committedRows;
    return this.#app.runOf(session.id)?.begun ? this.joinRun(conversation).chat : conversation.chat;
  }

  #rowsFor(
    { id, messages }: Pick<DesktopSession, 'id' | 'messages'>,
    chat: TranscriptRow[],
  ): TranscriptRow[] {
    return updateBackgroundCommands(recoverRows({ id, chat, messages }, this.#nameOf(id)), messages, id);
  }

  #nameOf(id: string) {
    return this.#app.workspaceNameOf(id);
  }

  /** A message that is still on its way belongs to the next run. */
  #payloadOfRun(id: string) {
    const run = this.#app.runOf(id);
    return run?.start ? undefined : run?.payload;
  }

  #forgetPayload(id: string) {
    if (!this.#app.runOf(id)?.start) {
      this.#app.changeRun(id, { payload: undefined, rowsBeforeEdit: undefined });
    }
  }

  /** Whether this page has started the run, with the model that is chosen now. */
  #readsMeter(id: string, requestId: string | undefined): boolean {
    const run = this.#app.runOf(id);
    return Boolean(requestId) && requestId === run?.requestId && !run?.isOfEarlierModel;
  }

  #forgetLiveUsage(id: string) {
    this.#app.changeRecord(id, { contextUsage: undefined });
  }

  async #save(id: string, patch: SessionUiStatePatch, failure: string) {
    try {
      await this.#app.saver.saveUiState({ sessionId: id, patch });
    } catch (error) {
      // The next save carries all rows again.
      console.warn(`[Desktop] ${failure}:`, error);
    }
  }
}

const PAGE_FIELDS = fieldsOwnedBy('page', 'writing');

const pageFieldsOf = (conversation: Conversation): Partial<Conversation> =>
  Object.fromEntries(PAGE_FIELDS.map(name => [name, conversation[name]]));

/** What is left once a run has stopped: a message of the user's may be on its way already. */
function nextRun(
  { start, payload, rowsBeforeEdit, requestId, isOfEarlierModel }: ActiveRun,
  stoppedId: string | undefined,
): Run {
  if (!start) return IDLE;
  const isNext = requestId !== stoppedId;
  return { kind: 'starting', start, payload, rowsBeforeEdit, ...(isNext && { requestId, isOfEarlierModel }) };
}

function isSameQuestion(message: CanonicalMessage | undefined, other: CanonicalMessage | undefined) {
  if (!message || !other) return false;
  const isSame = message.text === other.text && getMessageTime(message) === getMessageTime(other);
  return isSame && messageTurnId(message) === messageTurnId(other);
}

const mayChangeFiles = ({ type }: TranscriptRow) => type === 'diff' || type === 'terminal_command';
