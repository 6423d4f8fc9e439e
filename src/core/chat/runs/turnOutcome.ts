import type { CanonicalMessage } from '../../../protocol/conversation/messages.ts';

/** Only an edited turn that has changed nothing yet can be taken back. */
export function shouldRollbackPendingTurn(turn: {
  retry: boolean;
  committedToolHistory: boolean;
  fileEdit: boolean;
  editedTurn: boolean;
}): boolean {
  return turn.editedTurn && !turn.retry && !turn.committedToolHistory && !turn.fileEdit;
}

/** Whether the history has to say where the turn stopped, for the model to know it in the next one. */
export function shouldAppendErrorBoundary(turn: {
  rolledBack: boolean;
  retryable: boolean;
  committedToolHistory: boolean;
  fileEdit: boolean;
}): boolean {
  return !turn.rolledBack && !turn.retryable && (turn.committedToolHistory || turn.fileEdit);
}

function buildBackendErrorBoundary(message: string): string {
  return `Stopped with error: ${message.trim() || 'Unknown error'}`;
}

/** Sent to the service, and left out of the visible transcript. */
export function buildBackendErrorBoundaryMessage(message: string): CanonicalMessage {
  return {
    role: 'assistant',
    text: buildBackendErrorBoundary(message),
    localMeta: { desktopInternalBoundary: 'backend_error' },
  };
}

export function isToolTimeoutError(message: string): boolean {
  return /tool request timeout/i.test(message);
}

export function isTurnLimitError(message: string): boolean {
  return /max iterations reached|maximum number of turns|max turns/i.test(message);
}

/** The service has forgotten the stream that asked for the tool; a new one can go on with the result. */
export function isRecoverableToolDispatchFailure(reason: string): boolean {
  return /session not found|tool request not found|tool request timeout/i.test(reason);
}

/** The turn's last reply, when it says this; with an empty text whatever it says. */
export function findFinalAssistantMessage(
  messages: CanonicalMessage[],
  finalText: string,
): CanonicalMessage | null {
  for (const message of messages.toReversed()) {
    if (message.role === 'user') return null;
    if (message.role !== 'assistant') continue;
    if (!finalText || message.text?.trim() === finalText) return message;
  }
  return null;
}

/** It says no more than that the sign-in was refused. */
export function isRefusedSignInMessage(message: string): boolean {
  return /not authenticated|unauthorized|session expired|\b401\b/i.test(message);
}
