import type { ActiveTurn, TranscriptRow } from '../../chat/types.ts';
import type { RestorablePayload } from './appState.ts';

/**
 * What is remembered of running turns, by conversation id. None of it is shown, so it stands beside the page's state and
 * changes in place.
 */
export class TurnRecords {
  /** The transcript of every conversation that this page has loaded, as far as its turns are over. */
  readonly committedRows = new Map<string, TranscriptRow[]>();
  readonly activeTurns = new Map<string, ActiveTurn>();
  /** Turns whose request hasn't gone out yet, so that a stop needs no word to anybody. */
  readonly pendingStarts = new Map<string, ActiveTurn>();
  /** What the live rows go back to when the service begins a step anew. */
  readonly liveCheckpoints = new Map<string, TranscriptRow[]>();
  readonly pendingPayloads = new Map<string, RestorablePayload>();
  /** The transcript as it was before an earlier message was sent anew. */
  readonly editSnapshots = new Map<string, TranscriptRow[]>();
  /** Runs that this page has started. */
  readonly runRequestIds = new Map<string, string>();
  /** Runs that are complete, but haven't stopped yet. */
  readonly completedRuns = new Set<string>();
  /** Runs that had begun before this page; their live rows miss the beginning. */
  readonly joinedRuns = new Set<string>();
}
