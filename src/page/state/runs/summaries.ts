/*
 * Asks the main process to summarize the shown conversation and reflects the progress in its
 * record and live rows. `summarizeConversation` follows a request of this page from start to end,
 * while `onSummarizing` takes the events of summaries that it didn't ask for; `#asked` keeps the
 * two from handling the same one. In both, a failure is recorded before the summarizing mark goes,
 * because queued messages are sent after that.
 */
import type { ChatEvent } from '../../../protocol/conversation/chatEvent.ts';
import { isAuthFailure, type DesktopSession } from '../../../protocol/conversation/conversation.ts';
import { invokeErrorMessage } from '../../kit/requests/invokeErrorMessage.ts';
import { applyStatusText } from '../../rows/statusTexts.ts';
import type { TranscriptRow } from '../../rows/types.ts';
import { conversationOf } from '../data/appState.ts';
import type { PageState } from '../store/pageState.ts';
import type { Runs } from './runs.ts';
import { isCurrentBusy, isCurrentRunning } from '../data/selectors.ts';
import { recoverRows } from '../data/shownRows.ts';
import type { UiStateSaver } from '../store/uiStateSaver.ts';

interface Page extends PageState {
  readonly runs: Runs;
  readonly saver: UiStateSaver;
  readonly events: { takeSession(session: DesktopSession, chat: TranscriptRow[]): void };
}

/** Shortens what the agent reads of a conversation, as its user asks for it. */
export class Summaries {
  readonly #app: Page;
  /** Conversations whose summary this page waits for. */
  readonly #asked = new Set<string>();

  constructor(app: Page) {
    this.#app = app;
  }

  readonly summarizeConversation = async () => {
    const conversation = this.#app.get().currentConversation;
    if (!conversation) return;
    const { id } = conversation;
    if (isCurrentRunning(this.#app.get())) {
      this.#app.changeRecord(id, { errorText: 'Stop the active run before summarizing.' });
      return;
    }
    // It is being done already.
    if (isCurrentBusy(this.#app.get())) return;
    if (!this.#app.get().appState?.auth.signedIn) {
      this.#askToSignInForSummary(id);
      void this.#app.runs.askWhetherSignedIn();
      return;
    }
    // From here on `onSummarizing` ignores events for this id, until the `finally` below takes it
    // out again.
    this.#asked.add(id);
    this.#app.changeRecord(id, { summaryError: undefined, errorText: undefined });
    this.#showSummarizing(id, true);
    try {
      await this.#app.saver.flushUiState();
      const session = await this.#app.desktop.summarizeSession(id);
      // The user may have moved to another conversation meanwhile; the transcript is only replaced
      // while this one is shown.
      if (this.#app.get().currentConversation?.id === id) {
        // The session may hold little more than the summary, so the rows known to the page are
        // kept, or else those shown when the summary was asked for.
        const chat = recoverRows(
          {
            ...conversationOf(session),
            chat: this.#app.recordOf(id).committedRows ?? conversation.chat,
          },
          this.#app.workspaceNameOf(id),
        );
        this.#app.events.takeSession(session, chat);
      }
      // Ends the status before the refresh, which would else keep it up longer. The `finally`
      // repeats this for the path through a failure.
      this.#showSummarizing(id, false);
      await this.#app.refreshBootstrap({ keepsError: true });
    } catch (error) {
      this.#showSummaryFailure(id, invokeErrorMessage(error, 'Failed to summarize conversation.'));
    } finally {
      this.#asked.delete(id);
      this.#showSummarizing(id, false);
    }
  };

  /** An earlier page may have asked for the summary. */
  onSummarizing({ sessionId: id, isUnderWay, failure }: Extract<ChatEvent, { type: 'summarizing' }>) {
    // An end counts only if a start was seen; otherwise there is nothing to take back.
    const isNews = isUnderWay || this.#app.recordOf(id).isSummarizing;
    if (!isNews || this.#asked.has(id)) return;
    // First, as what waits for the summary is sent once that has ended.
    if (failure) this.#showSummaryFailure(id, failure);
    this.#showSummarizing(id, isUnderWay);
  }

  #showSummaryFailure(id: string, message: string) {
    // An expired session leads to the sign-in card instead of an error text.
    if (isAuthFailure({ message })) {
      this.#app.signOut();
      this.#askToSignInForSummary(id);
    } else {
      // Kept apart from `errorText`, so that the failure can outlast the runs that the queue
      // starts afterwards.
      this.#app.changeRecord(id, { summaryError: message });
    }
  }

  #askToSignInForSummary(id: string) {
    this.#app.runs.showSignInCard(
      id,
      'Sign in to summarize',
      'Sign in to summarize this chat with Orvanteel.',
    );
  }

  #showSummarizing(id: string, isSummarizing: boolean) {
    // The flag and the status row change together. When it ends, only the row with the id
    // `summary` goes; other status rows stay.
    this.#app.changeRecord(id, { isSummarizing });
    this.#app.changeLiveRows(id, rows =>
      isSummarizing
        ? applyStatusText(rows, 'Summarizing chat context...', this.#app.workspaceNameOf(id), {
            id: 'summary',
          })
        : rows.filter(row => row.type !== 'status' || row.id !== 'summary'),
    );
  }
}
