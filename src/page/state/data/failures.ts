import type { RestorablePayload } from './conversationRecord.ts';

/** Why an earlier message can't be changed now. */
export const STOP_RESPONSE_FIRST = 'Stop the current response first.';
export const WAIT_FOR_SUMMARY = 'Wait for the summary first.';

/** What the page does after a run has failed. */
interface RollbackDecision {
  /** What it gives back: the message, or the transcript from before an earlier message was sent anew. */
  restore: 'none' | 'submission' | 'edit';
  /** What "Retry" would do; null for no such button. */
  retry: 'turn' | 'submission' | null;
}

/** `rollback`: the turn isn't part of the stored history. */
export function rollbackRule({
  retryable,
  rollback,
  pendingPayload,
}: {
  retryable: boolean;
  rollback: boolean;
  pendingPayload: RestorablePayload | undefined;
}): RollbackDecision {
  if (!rollback) return { restore: 'none', retry: retryable ? 'turn' : null };
  if (!pendingPayload) return { restore: 'none', retry: null };
  if (Number.isInteger(pendingPayload.replaceFromMessageIndex)) return { restore: 'edit', retry: null };
  return { restore: 'submission', retry: retryable ? 'submission' : null };
}
