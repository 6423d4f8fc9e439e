import type { ChatEvent } from '../../protocol/chatEvent.ts';
import type { ActiveTurn, TranscriptRow } from '../rows/types.ts';
import type { RestorablePayload } from './appState.ts';

export type UserMessageEvent = Extract<ChatEvent, { type: 'user_message' }>;

export interface PendingStart {
  turn: ActiveTurn;
  payload?: RestorablePayload;
  /** Until then a stop needs no word to anybody. */
  isRequested: boolean;
}

/**
 * What is remembered of running turns, by conversation id. None of it is shown, so it stands beside the page's state and
 * changes in place.
 */
export class TurnRecords {
  /** The transcript of every conversation that this page has loaded, as far as its turns are over. */
  readonly committedRows = new Map<string, TranscriptRow[]>();
  readonly activeTurns = new Map<string, ActiveTurn>();
  /** Turns that the main process hasn't taken yet. */
  readonly pendingStarts = new Map<string, PendingStart>();
  /** Conversations whose run has begun and not stopped, whoever started it. */
  readonly startedRuns = new Set<string>();
  /** What the live rows go back to when the service begins a step anew. */
  readonly liveCheckpoints = new Map<string, TranscriptRow[]>();
  readonly pendingPayloads = new Map<string, RestorablePayload>();
  /** The transcript as it was before an earlier message was sent anew. */
  readonly editSnapshots = new Map<string, TranscriptRow[]>();
  /** Runs that this page has started. */
  readonly runRequestIds = new Map<string, string>();
  /** Runs that are complete, but haven't stopped yet. */
  readonly completedRuns = new Set<string>();
  /** Runs that a finished background task has begun. They have no message of their own. */
  readonly continuations = new Set<string>();
  /** The user's messages of running turns. A conversation that is loaded now may have been read before them. */
  readonly userMessages = new Map<string, UserMessageEvent>();
}
