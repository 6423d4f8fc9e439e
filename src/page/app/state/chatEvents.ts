/*
 * Turns the events of running conversations into what the page shows and stores. While a run goes
 * on, its steps collect as live rows, apart from the committed rows of finished turns; when it
 * completes or stops, both are joined into one transcript, which is saved. The maps and sets in
 * the store's `turns` tell whose run it is, whether its beginning was seen and whether it has
 * completed. Handlers depend on the order of events: completing reads the live rows and the
 * running turn, and stopping clears them.
 */
import type { ChatEvent } from '../../../protocol/chatEvent.ts';
import type { DesktopSession } from '../../../protocol/conversation.ts';
import { isSummaryMessage, type CanonicalMessage } from '../../../protocol/messages.ts';
import { upsertCanonicalMessage } from '../../chat/rows/canonicalMessages.ts';
import { findTurnAskRow, tagTurnAskRow, trimRowsToHistory, upsertAskRow } from '../../chat/rows/askRows.ts';
import { historyToRows, messageTurnId } from '../../chat/rows/historyRows.ts';
import { dropLoadingStatusRows } from '../../chat/rows/liveRows.ts';
import { applyChatEvent, rollbackToCheckpoint } from '../../chat/rows/liveTranscript.ts';
import { applyRemoteAnswers } from '../../chat/rows/promptRows.ts';
import { historyRowId, newTurnId } from '../../chat/rows/rowIds.ts';
import { settleLiveRows } from '../../chat/rows/settling.ts';
import { foldShellNotifications } from '../../chat/rows/shellNotifications.ts';
import {
  isSummaryNotice,
  preserveRenderedTranscript,
  preserveTranscriptAfterReset,
} from '../../chat/rows/summaryRecovery.ts';
import { attachLiveRowsAtTurn, stampReplyTime } from '../../chat/rows/turnRows.ts';
import type { ActiveTurn, LimitCardRow, TranscriptRow } from '../../chat/types.ts';
import { withEntry, type Conversation } from './appState.ts';
import type { AppStore } from './appStore.ts';
import { isAuthFailureMessage, rollbackRule } from './failures.ts';
import { interruptedNotice, keepRows, renewLastTurn } from './shownRows.ts';
import type { Drawing } from './store.ts';
import { timeOf } from './submissions.ts';

/**
 * Picks the member of the event union with this `type`, so that each handler sees just the fields
 * of its own event.
 */
type EventOf<Type extends ChatEvent['type']> = Extract<ChatEvent, { type: Type }>;

/** Follows the runs of all conversations, shown or not, whoever has started them. */
export class ChatEvents {
  readonly #app: AppStore;

  constructor(app: AppStore) {
    this.#app = app;
  }

  /**
   * An arrow function in a field keeps its `this` when it is handed over as a bare callback.
   * Events that need a line or two are dealt with here, the others in a method of their own.
   */
  readonly handleChatEvent = (event: ChatEvent) => {
    const { sessionId: id } = event;
    switch (event.type) {
      case 'token':
      case 'reasoning':
        // They come by the hundred; nobody can read faster than frames are drawn.
        this.#joinRun(id);
        this.#applyLiveEvent(event, undefined, 'nextFrame');
        break;
      case 'tool_request':
      case 'tool_result':
        this.#joinRun(id);
        this.#applyLiveEvent(event);
        break;
      case 'file_edit_progress':
        this.#applyLiveEvent(event, undefined, 'nextFrame');
        break;
      case 'assistant_message':
      case 'tool_activity':
        this.#applyLiveEvent(event);
        break;
      case 'file_edit':
        this.#applyLiveEvent(event);
        // The value itself says nothing; a number that differs after each edit is enough for
        // whoever watches it to notice, even when the same file is edited twice.
        this.#app.set({ editRefreshToken: this.#app.get().editRefreshToken + 1 });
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
        // Several runs can report on one conversation, and only the one that this page has asked
        // for may set the live reading.
        if (event.requestId === this.#app.turns.runRequestIds.get(id)) {
          this.#app.set({ liveContextUsage: withEntry(this.#app.get().liveContextUsage, id, event.usage) });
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
        // Rows that have no `approvalId` at all must pass the filter, as they have nothing to do
        // with the question; only the row of the closed one goes.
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
        // The shape of the answer tells the two kinds apart: one with `approved` settles an
        // approval, any other carries the answers to questions and is written into the live rows.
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
    }
  };

  /** Takes over what the main process has stored; what the user is doing in the conversation stays. */
  takeSession(session: DesktopSession, chat: TranscriptRow[], changes: Partial<Conversation> = {}) {
    // The order of the spreads decides who wins: first the stored session, then what the page
    // holds about the conversation, and last the caller's `changes`. A field that the user can
    // change here must be named in between, or the stored value overwrites it.
    this.#app.changeConversation(session.id, current => {
      const { tabs, workbench, messageQueue, editBatches, pinned, archived, unread } = current;
      const { composerDraftText, composerDraftReferences } = current;
      const { model, mode } = this.#app.preferences.modelModeMemory.get(session.id) ?? current;
      // The later of the two times stays. If the page knows of a message sent at 10:05 and the
      // stored session still says 10:00, 10:05 is kept, so the conversation doesn't fall back in
      // the list.
      const isNewer = timeOf(session.lastSubmittedAt) > timeOf(current.lastSubmittedAt);
      return {
        ...(session as unknown as Conversation),
        // The user may have renamed it since.
        title: this.#app.submissions.titleOverrides.get(session.id) ?? session.title,
        lastSubmittedAt: isNewer ? session.lastSubmittedAt : current.lastSubmittedAt,
        model,
        mode,
        chat,
        tabs,
        workbench,
        composerDraftText,
        composerDraftReferences,
        messageQueue,
        editBatches,
        pinned,
        archived,
        unread,
        images: this.#app.get().composerImages,
        ...changes,
      };
    });
  }

  // ------------------------------------------------------------ begin and end of a run

  #onRunStarted(event: EventOf<'run_started'>) {
    const { sessionId: id, requestId, continuation } = event;
    const { turns } = this.#app;
    // A continuation goes on below the rows that are already committed, so these become its base.
    // For any other run the entry is set to undefined, so that no base of an earlier run is taken
    // for its own.
    const base = continuation ? turns.committedRows.get(id) : undefined;
    // The turn that this page is about to start is another one.
    if (continuation || requestId !== turns.runRequestIds.get(id)) turns.activeTurns.delete(id);
    turns.startedRuns.add(id);
    this.#app.set({ continuationBases: withEntry(this.#app.get().continuationBases, id, base) });
    // The main process sends this once more, without the id, to a page that opens while the run goes on.
    if (requestId) turns.joinedRuns.delete(id);
    else turns.joinedRuns.add(id);
    // From here on the submission counts as accepted, the conversation as running, and an earlier
    // error or interruption as over. The event itself is applied to the live rows last, when all
    // of that is in place.
    this.#app.submissions.confirmSubmission(id);
    if (requestId === turns.runRequestIds.get(id)) this.#forgetLiveUsage(id);
    this.#app.setRunning(id, true);
    this.#app.runs.setError(id, undefined);
    this.#app.changeConversation(id, () => ({ interrupted: false }));
    this.#applyLiveEvent(event);
  }

  /** Runs that had begun before this page, and that may tell nothing for a while. */
  joinRuns(ids: string[]) {
    for (const sessionId of ids) {
      // A run that is known already must not be started again, since that would drop its turn and
      // mark it as joined. For the others the empty request id is what makes `#onRunStarted` treat
      // them as joined.
      if (this.#app.get().runningConversations.has(sessionId)) continue;
      this.handleChatEvent({ type: 'run_started', sessionId, requestId: '' });
    }
  }

  /** What a joined run has done before is in the loaded transcript. It stays, unless steps told here would stand twice. */
  keepBeginning({ id, chat }: Conversation) {
    const { continuationBases, liveRows } = this.#app.get();
    // Only a joined run lacks its beginning, and a base that is set once isn't replaced: rows that
    // come later may already be told by the live ones.
    if (!this.#app.turns.joinedRuns.has(id) || continuationBases.has(id)) return;
    const told = dropLoadingStatusRows(liveRows.get(id) ?? []);
    // Waiting steps alone or reply text alone can't be in the loaded transcript yet, so both may
    // follow it. A mixture such as reasoning and then a pending command fails both checks, because
    // the reasoning may be stored by then. No live rows at all pass.
    if (!told.every(isUnanswered) && !told.every(isReplyText)) return;
    const base = chat.filter(row => row.id !== interruptedNotice(id).id);
    this.#app.set({ continuationBases: withEntry(continuationBases, id, base) });
  }

  /** After a reopened window, such an event may be the first that is heard of a run. */
  #joinRun(id: string) {
    // Marking the run as joined matters when it completes or stops: the history is then trusted
    // for the turn's beginning, instead of the live rows that began in the middle.
    if (this.#app.get().runningConversations.has(id)) return;
    this.#app.turns.joinedRuns.add(id);
    this.#app.setRunning(id, true);
  }

  /**
   * The transcript with what a running turn has shown so far, for the case that the page ends now. Null when its place
   * isn't known, or when its beginning is missing; the history tells more then.
   */
  interruptedRows(id: string): TranscriptRow[] | null {
    const { committedRows, activeTurns, joinedRuns, startedRuns, completedRuns } = this.#app.turns;
    const { continuationBases, liveRows } = this.#app.get();
    const committed = continuationBases.get(id) ?? committedRows.get(id);
    const turn = activeTurns.get(id);
    // Each condition stands for a transcript that would come out wrong: no rows to attach to, a
    // beginning that was never seen, a run that hasn't started, or one whose reply is committed
    // already and would be there twice.
    if (!committed || joinedRuns.has(id) || !startedRuns.has(id) || completedRuns.has(id)) return null;
    if (turn && findTurnAskRow(committed, turn) === -1) return null;
    const settled = settleLiveRows(liveRows.get(id) ?? []);
    return [...attachLiveRowsAtTurn(committed, settled, turn), interruptedNotice(id)];
  }

  #onRunStopped({ sessionId: id, requestId, interrupted }: EventOf<'run_stopped'>) {
    const { turns } = this.#app;
    const { continuationBases, liveRows, optimisticAsks, currentConversation } = this.#app.get();
    const turn = turns.activeTurns.get(id);
    // This has to come before the sets are cleared below, because `interruptedRows` looks the run
    // up in them and would return null afterwards.
    const interruptedRows = interrupted ? this.interruptedRows(id) : null;
    // What waits in the queue would be cut off in the same way.
    if (interrupted) this.#app.queue.pause(id);
    // `delete` answers whether the entry was there, so the flag is read and cleared in one step
    // and can't leak into the next run.
    const isComplete = turns.completedRuns.delete(id);
    const isJoined = turns.joinedRuns.delete(id);
    turns.startedRuns.delete(id);
    const committed = continuationBases.get(id) ?? turns.committedRows.get(id);
    // A newer run of this page may have registered its own id by now. Only the id of the run that
    // has stopped is taken away.
    if (requestId === turns.runRequestIds.get(id)) turns.runRequestIds.delete(id);
    this.#forgetPayload(id);
    turns.liveCheckpoints.delete(id);
    turns.activeTurns.delete(id);

    // A joined run that ended by itself and has a base can be put together like any other. If it
    // was interrupted, or never got a base, the rows are made to fit the messages instead.
    const lacksBeginning = isJoined && (interrupted || !continuationBases.has(id));
    if (!isComplete && lacksBeginning) {
      // The history has all of the turn but what it was saying when it stopped.
      turns.committedRows.delete(id);
      if (currentConversation?.id === id) {
        this.#app.runs.setCommittedRows(
          id,
          this.#rowsFor(currentConversation, currentConversation.chat, false).rows,
        );
      }
    } else if (!isComplete && committed) {
      // A completed run gets to neither branch, since `#onComplete` has committed its rows. For
      // the rest, the live rows are settled and put in at their turn, and the result is saved,
      // because no complete session will follow with it.
      const settled = settleLiveRows(liveRows.get(id) ?? []);
      const rows = interruptedRows ?? attachLiveRowsAtTurn(committed, settled, turn);
      this.#app.runs.setCommittedRows(id, rows);
      void this.#save(id, { chat: rows, empty: rows.length === 0 }, 'Failed to save stopped chat snapshot');
    }
    this.#app.set({
      continuationBases: withEntry(continuationBases, id, undefined),
      optimisticAsks: withEntry(optimisticAsks, id, undefined),
    });
    // The live rows can go now that they are part of the committed ones; left here, they would
    // show the same steps again below the transcript.
    this.#app.changeLiveRows(id, () => []);
    this.#app.setStopping(id, false);
    // A message of the user's may be on its way already.
    this.#app.setRunning(id, turns.pendingStarts.has(id));
  }

  #onComplete({ sessionId: id, requestId, session }: EventOf<'complete'>) {
    const { turns, preferences } = this.#app;
    const state = this.#app.get();
    const { messages } = session;
    // Without a request id there was no run of a turn to finish: nothing is marked as completed
    // and the queue isn't told. The live rows are then cleared at the end of this method, as they
    // are by `#onRunStopped` for a run.
    if (requestId) {
      turns.completedRuns.add(id);
      this.#app.queue.onReplyComplete(id);
    }
    this.#forgetPayload(id);
    turns.liveCheckpoints.delete(id);
    this.#app.set({
      optimisticAsks: withEntry(state.optimisticAsks, id, undefined),
      openApprovals: new Map([...state.openApprovals].filter(([, prompt]) => prompt.sessionId !== id)),
    });
    this.#app.runs.setError(id, undefined);

    // This reads the live rows, the base, the active turn and the joined mark, all of which
    // `#onRunStopped` clears. It works only as long as the run completes before it is reported as
    // stopped.
    const rows = this.#rowsOfRun(session, Boolean(requestId));
    this.#app.runs.setCommittedRows(id, rows);

    const isBackground = this.#app.conversations.isBackgroundConversation(id);
    if (isBackground) this.#app.conversations.patchConversationSummary(id, { unread: true });
    const current = state.currentConversation;
    // The remembered choice goes first, then that of the conversation on screen. For one in the
    // background without a remembered choice, model and mode stay out of the patch.
    const modelMode = preferences.modelModeMemory.get(id) ?? (current?.id === id ? current : undefined);

    const isOwn = !requestId || requestId === turns.runRequestIds.get(id);
    if (isOwn) {
      turns.runRequestIds.delete(id);
      this.#forgetLiveUsage(id);
    }
    // The reading of another's run doesn't count; one of our own that still goes on will bring a new one.
    const contextUsage = isOwn ? session.contextUsage : turns.runRequestIds.has(id) ? undefined : null;
    // Undefined and null differ here: undefined leaves the stored reading alone, null erases it.
    // If another's run completes while one of our own goes on, the key is left out; if none of
    // ours goes on, null is saved.
    const usage = contextUsage === undefined ? {} : { contextUsage };
    const patch = {
      chat: rows,
      hasSummary: messages.some(isSummaryMessage),
      empty: rows.length === 0,
      ...(modelMode && { model: modelMode.model, mode: modelMode.mode }),
      ...usage,
      ...(isBackground && { unread: true }),
    };
    const saved = this.#save(id, patch, 'Failed to save completed chat snapshot');
    // The refresh waits for the save to end, so that it doesn't fetch the state from before it. It
    // also runs after a failed save, as `#save` never rejects.
    void saved.then(() => this.#app.refreshBootstrap({ keepsError: true }));
    this.takeSession(session, rows, {
      contextUsage: contextUsage === undefined ? (current?.contextUsage ?? null) : contextUsage,
    });
    if (!requestId) this.#app.changeLiveRows(id, () => []);
  }

  /** The whole transcript, now that the run is complete. */
  #rowsOfRun(session: DesktopSession, isRun: boolean): TranscriptRow[] {
    const { id, messages } = session;
    const { turns } = this.#app;
    const { liveRows, continuationBases } = this.#app.get();
    const turn = turns.activeTurns.get(id);
    // Settled live rows are the end of the transcript, and where they go depends on what is known:
    // behind the base of a continuation, at the turn's question if it is found, or else at the
    // very end.
    const tail = stampReplyTime(settleLiveRows(liveRows.get(id) ?? []), messages);
    const isJoined = turns.joinedRuns.has(id);
    const { rows, isFromHistory } = this.#rowsFor(session, this.#knownRows(session), !isJoined);
    const base = continuationBases.get(id);
    // Live rows that miss the turn's beginning would only take away what the history tells of it.
    if (isJoined) return rows;
    if (tail.length === 0) return rows;
    if (base) return [...base, ...tail];
    // Without a place for it, the reply would stand there twice.
    const hasPlace = findTurnAskRow(rows, turn) !== -1;
    // Rows made anew from the messages hold the reply already. If the question can't be found
    // among them, the live rows would only repeat it.
    if (isRun && !hasPlace && isFromHistory) return rows;
    // The notice of a summary that was made meanwhile stands among the live rows.
    const isRestored = ({ id }: TranscriptRow) => id === 'summary:restored' && tail.some(isSummaryNotice);
    const others = rows.filter(row => !isRestored(row));
    return isRun && hasPlace ? attachLiveRowsAtTurn(others, tail, turn) : [...others, ...tail];
  }

  // ------------------------------------------------------------ history

  #onUserMessage({ sessionId: id, message, messageIndex, replaceFromMessageIndex }: EventOf<'user_message'>) {
    const { activeTurns, committedRows } = this.#app.turns;
    // The turn may be unknown here, for instance when the run was started elsewhere. It then takes
    // the turn id of the message, or a new one if the message has none.
    const turn = activeTurns.get(id) ?? { turnId: messageTurnId(message) || newTurnId(id) };
    turn.canonicalAskId = historyRowId(id, messageIndex, 'user');
    activeTurns.set(id, turn);
    const committed = committedRows.get(id);
    if (committed) {
      committedRows.set(
        id,
        upsertAskRow(committed, message, messageIndex, replaceFromMessageIndex, id, turn.turnId),
      );
    }
    // A message can replace the end of the history, as when an earlier question is edited. With
    // five messages and an index of 3, the first three stay and the new one becomes the fourth.
    this.#app.changeConversation(id, ({ messages, chat }) => ({
      messages: [...messages.slice(0, replaceFromMessageIndex), message],
      chat: committedRows.get(id) ?? chat,
    }));
    this.#app.set({ optimisticAsks: withEntry(this.#app.get().optimisticAsks, id, undefined) });
  }

  #onHistoryReplace({ sessionId: id, messages, reason }: EventOf<'history_replace'>) {
    const committed = this.#app.turns.committedRows.get(id);
    if (committed) {
      // The rows are brought up to date with the background commands first, because the replaced
      // messages may tell how these ended. After that the rows are either preserved around a
      // summary or trimmed to what the history still has.
      const name = this.#nameOf(id);
      const rows = withShellNotifications(committed, messages, id, name);
      let next: TranscriptRow[] | null;
      if (messages.some(isSummaryMessage)) {
        const preserve = reason === 'reset' ? preserveTranscriptAfterReset : preserveRenderedTranscript;
        // When the rendered rows can't be preserved, they are made of the messages, so the
        // transcript is never left without rows that match its history.
        next = preserve(rows, messages, id, name) ?? historyToRows(messages, id, name);
      } else {
        next = trimRowsToHistory(rows, messages);
      }
      this.#app.turns.committedRows.set(id, this.#tagTurn(id, next));
    }
    // It is stored already.
    this.#app.changeConversation(id, ({ chat }) => ({
      messages,
      chat: this.#app.turns.committedRows.get(id) ?? chat,
    }));
  }

  #onStatus(event: EventOf<'status'>) {
    const { sessionId: id, message, persist } = event;
    const isSummary = event.id === 'summary';
    // Each lasting summary notice gets an id of its own, so a second one doesn't replace the
    // first. Any other status keeps its id, and a later message with the same id takes its place.
    const rowId = persist && isSummary ? `summary:${crypto.randomUUID()}` : event.id;
    const committed = this.#app.turns.committedRows.get(id);
    if (persist && rowId && committed) {
      const text = message.trim();
      const isReplaced = (row: TranscriptRow) =>
        (row.type === 'status' || row.type === 'notice') &&
        (row.id === rowId || (isSummary && row.id === 'summary:restored'));
      // The old row goes even if the new text is blank, so an empty message with a known id simply
      // removes the notice.
      const rows = committed.filter(row => !isReplaced(row));
      if (text) rows.push({ id: rowId, type: 'notice', text });
      this.#app.runs.setCommittedRows(id, rows);
      const patch = { chat: rows, empty: rows.length === 0, ...(isSummary && { hasSummary: true }) };
      void this.#save(id, patch, 'Failed to save persisted status');
    }
    // While a run goes on, the status is still applied to the live rows, although the notice is
    // committed as well. Only between runs is it enough to drop the loading rows.
    const isSettled = persist && committed && !this.#app.get().runningConversations.has(id);
    if (isSettled) {
      // It stands in the transcript, in place of whatever told that it was under way.
      this.#app.changeLiveRows(id, dropLoadingStatusRows);
    } else {
      this.#applyLiveEvent(event, rowId);
    }
    // The word has to stand at the very start: "Retrying in 3 s" clears the error, "Not retrying"
    // leaves it. A new attempt makes the old failure obsolete.
    if (/^retrying\b/i.test(message)) this.#app.runs.setError(id, undefined);
  }

  #onSummary({ sessionId: id, session, message }: EventOf<'summary'>) {
    this.#forgetLiveUsage(id);
    if (session) {
      // The summary may have replaced most of the messages, so the known rows aren't taken as
      // whole; `#rowsFor` may then renew just the last turn before it falls back on the history.
      const { rows } = this.#rowsFor(session, this.#knownRows(session), false);
      this.#app.runs.setCommittedRows(id, rows);
      this.takeSession(session, rows);
      void this.#app.refreshBootstrap({ keepsError: true });
    } else if (message) {
      this.#app.changeConversation(id, ({ messages }) => ({ messages: [...messages, message] }));
    }
  }

  #onSessionMeta({ sessionId: id, meta, expectedTitle }: EventOf<'session_meta'>) {
    const { model, mode, title } = meta as Partial<Conversation>;
    // Model and mode are noted before the title is compared, so a title that comes too late
    // doesn't cost the conversation its new choice.
    if (model || mode) {
      this.#app.preferences.mergeModelMode(id, { model, mode });
      if (model) this.#app.preferences.forgetContextUsage(id);
      // It comes from there, and sending it back could overtake the next choice.
      this.#app.saver.noteHeld(id, { ...(model && { model }), ...(mode && { mode }) });
    }
    const current = this.#app.get().currentConversation;
    const known = current?.id === id ? current : this.#app.conversations.findSessionSummary(id);
    // The user has named the conversation while a title was being made up for it.
    if (expectedTitle !== undefined && known?.title !== expectedTitle) return;
    if (typeof title === 'string') this.#app.submissions.titleOverrides.set(id, title);
    if (model) this.#app.changeConversation(id, () => ({ contextUsage: null }));
    this.#app.conversations.patchConversationSummary(id, meta);
  }

  // ------------------------------------------------------------ failures

  #onLimit({ sessionId: id, payload, rollback }: EventOf<'limit'>) {
    const { pendingPayloads, liveCheckpoints } = this.#app.turns;
    const pendingPayload = pendingPayloads.get(id);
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
    // One card at most is shown: any earlier one is filtered out before the new one is added. With
    // a rollback the rows return to the checkpoint of the turn; without it, what was shown so far
    // stays in settled form.
    this.#app.changeLiveRows(id, rows => {
      const left = rollback ? rollbackToCheckpoint(rows, liveCheckpoints.get(id)) : settleLiveRows(rows);
      return [...dropLoadingStatusRows(left).filter(row => row.type !== 'limit_card'), card];
    });
  }

  #onError({ sessionId: id, message, retryable, statusCode, rollback }: EventOf<'error'>) {
    const { pendingPayloads, liveCheckpoints } = this.#app.turns;
    this.#app.submissions.rollbackSubmission(id);
    this.#app.queue.pause(id);
    // The payload is read before anything is given back, since both the rule and a later retry of
    // the submission need it.
    const pendingPayload = pendingPayloads.get(id);
    const { restore, retry } = rollbackRule({ retryable: retryable === true, rollback, pendingPayload });
    this.#giveBack(id, restore, rollback);
    this.#app.changeLiveRows(id, rows =>
      rollback ? rollbackToCheckpoint(rows, liveCheckpoints.get(id)) : settleLiveRows(rows),
    );
    // An expired session isn't something that a retry could mend. The page signs out and shows a
    // card for signing in, and the ordinary error is cleared so that the two don't stand side by
    // side.
    if (isAuthFailureMessage(message) || statusCode === 401) {
      this.#app.signOut();
      this.#app.runs.setError(id, undefined);
      this.#app.runs.showSignInCard(id, 'Session expired', 'Sign in again to continue using Orvanteel.');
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
    if (this.#app.conversations.isBackgroundConversation(id)) this.#app.conversations.markUnread(id);
  }

  /** Undoes what the page has done for a turn that isn't part of the history. */
  #giveBack(id: string, restore: 'none' | 'submission' | 'edit', rollback: boolean) {
    // A failed submission goes back to the composer. Otherwise a rollback restores the snapshot of
    // the edit, and without a rollback the turn stands, so its snapshot is of no more use.
    const { pendingPayloads, editSnapshots } = this.#app.turns;
    if (restore === 'submission') {
      this.#app.composer.restoreFailedSubmission(id, pendingPayloads.get(id));
    } else if (rollback) {
      this.#app.runs.restoreEditSnapshot(id, pendingPayloads.get(id));
    } else {
      editSnapshots.delete(id);
    }
  }

  // ------------------------------------------------------------ shared steps

  #applyLiveEvent(event: ChatEvent, statusId?: string, drawing?: Drawing) {
    const { sessionId: id } = event;
    const { liveCheckpoints } = this.#app.turns;
    this.#app.changeLiveRows(
      id,
      rows => {
        // The checkpoint is read inside the callback, together with the rows it belongs to, and a
        // new one is stored right there. A later rollback thus finds the state that fits these
        // rows.
        const live = { rows, checkpoint: liveCheckpoints.get(id) };
        const next = applyChatEvent(live, event, this.#nameOf(id), statusId);
        if (next.checkpoint) liveCheckpoints.set(id, next.checkpoint);
        return next.rows;
      },
      drawing,
    );
  }

  /** The transcript of finished turns; one that this page has never loaded starts from the stored one. */
  #knownRows(session: DesktopSession): TranscriptRow[] {
    return this.#app.turns.committedRows.get(session.id) ?? (session.chat as unknown as TranscriptRow[]);
  }

  /** These rows if they fit the messages, with whatever is missing; otherwise rows made of the messages. */
  #rowsFor(
    { id, messages }: Pick<DesktopSession, 'id' | 'messages'>,
    known: TranscriptRow[],
    isKnownWhole = true,
  ) {
    const name = this.#nameOf(id);
    // Known rows are tried first because they can show more than the messages tell.
    // `isFromHistory` is true only when neither attempt gave any rows, and `#rowsOfRun` relies on
    // it to avoid a doubled reply.
    const kept =
      keepRows(known, messages, id, name, isKnownWhole) ??
      (isKnownWhole ? null : renewLastTurn(known, messages, id, name));
    const rows = this.#tagTurn(id, kept ?? historyToRows(messages, id, name));
    return { rows, isFromHistory: kept === null };
  }

  /** Ties the running turn to its question, whose row may have got another id. */
  #tagTurn(id: string, rows: TranscriptRow[]): TranscriptRow[] {
    const turn: ActiveTurn | undefined = this.#app.turns.activeTurns.get(id);
    const tagged = tagTurnAskRow(rows, turn);
    // Without a match the index is -1, which gives undefined, and the turn keeps the id it had.
    // Only an id of this conversation's messages is taken over, not that of some temporary row.
    const ask = tagged[findTurnAskRow(tagged, turn)];
    if (turn && ask?.id?.startsWith(`desktop-msg:${id}:`)) turn.canonicalAskId = ask.id;
    return tagged;
  }

  #nameOf(id: string) {
    return this.#app.workspaceNameOf(id);
  }

  #forgetPayload(id: string) {
    this.#app.turns.pendingPayloads.delete(id);
    this.#app.turns.editSnapshots.delete(id);
  }

  #forgetLiveUsage(id: string) {
    this.#app.set({ liveContextUsage: withEntry(this.#app.get().liveContextUsage, id, undefined) });
  }

  /**
   * Failures end here as a warning, so callers may start a save without waiting for it or catching
   * anything.
   */
  async #save(id: string, patch: Parameters<AppStore['saver']['saveUiState']>[0]['patch'], failure: string) {
    try {
      await this.#app.saver.saveUiState({ sessionId: id, patch });
    } catch (error) {
      // The next save carries all rows again.
      console.warn(`[Desktop] ${failure}:`, error);
    }
  }
}

// The history has neither of these before the step is done.
const isReplyText = ({ type }: TranscriptRow) => type === 'llm_message' || type === 'reasoning';
/**
 * Questions count as unanswered whatever else they hold; other rows do so by a status of pending
 * or running. `keepBeginning` uses this to tell what the stored transcript can't contain yet.
 */
const isUnanswered = (row: TranscriptRow) =>
  row.type === 'plan_question' || ('status' in row && (row.status === 'pending' || row.status === 'running'));

/** Commands that went on in the background show what has become of them. */
function withShellNotifications(
  rows: TranscriptRow[],
  messages: CanonicalMessage[],
  id: string,
  name: string,
): TranscriptRow[] {
  // Collects the ids of the terminal calls whose result carries a background notification. These
  // are the only rows that can have changed, so without any of them the same array is returned and
  // no history has to be turned into rows.
  const notifiedCalls = new Set(
    foldShellNotifications(messages)
      .filter(({ role, toolName, text }) => {
        return (
          role === 'tool' && toolName === 'run_terminal_cmd' && text?.includes('"background_notification"')
        );
      })
      .map(({ toolCallId }) => toolCallId),
  );
  if (notifiedCalls.size === 0) return rows;
  const fresh = historyToRows(messages, id, name);
  if (rows.length === 0) return fresh;
  return rows.map(row => {
    if (row.type !== 'terminal_command' || !notifiedCalls.has(row.toolCallId)) return row;
    const update = fresh.find(other => other.type === row.type && other.toolCallId === row.toolCallId);
    // The fresh fields win over the old ones, but the row keeps its id and its place, so it is
    // still the same row to whatever refers to it. A command without a counterpart in the history
    // stays as it is.
    return update ? ({ ...row, ...update, id: row.id } as TranscriptRow) : row;
  });
}
