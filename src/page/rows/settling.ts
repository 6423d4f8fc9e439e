import type { TranscriptRow } from './types.ts';
import { completeActivityRows } from './activityRows.ts';
import { markFileEditRowsCompleted, settleFileEditRows } from './fileEditRows.ts';
import {
  dropBlankStreamingReplies,
  dropLoadingStatusRows,
  stopReasoningRows,
  stopReplyRows,
} from './liveRows.ts';

// Each of these brings live rows to rest at another moment of a turn.

/** What a step that is started again goes back to: exploration may go on in it. */
export function checkpointRows(rows: TranscriptRow[]): TranscriptRow[] {
  const stopped = stopReasoningRows(dropBlankStreamingReplies(rows));
  const kept = completeActivityRows(stopped, { keepStreamingProgress: true, keepExploreProgress: true });
  return dropLoadingStatusRows(markFileEditRowsCompleted(kept));
}

/** Before a tool's row, and before a new piece of the reply. */
export function settleBeforeTool(rows: TranscriptRow[]): TranscriptRow[] {
  return settleForEditProgress(markFileEditRowsCompleted(rows));
}

/** Like before a tool, but the announced edits go on. */
export function settleForEditProgress(rows: TranscriptRow[]): TranscriptRow[] {
  const stopped = stopReasoningRows(dropBlankStreamingReplies(rows));
  return dropLoadingStatusRows(stopReplyRows(completeActivityRows(stopped)));
}

/** The turn is being stopped. The last words of its reply may still be on their way. */
export function settleStoppingRows(rows: TranscriptRow[]): TranscriptRow[] {
  return dropLoadingStatusRows(settleFileEditRows(completeActivityRows(stopReasoningRows(rows))));
}

/** The turn has ended, wherever it stood. */
export function settleLiveRows(rows: TranscriptRow[]): TranscriptRow[] {
  return stopReplyRows(settleStoppingRows(rows));
}
