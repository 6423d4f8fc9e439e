import { trimmedText } from '../values/values.ts';

// The end of a background command reaches the model as if it had asked for it: a call and its result.

interface MessageLike {
  role: string;
  text?: unknown;
  toolCallId?: unknown;
  toolCalls?: unknown;
}

export function isShellNotificationCall(id: unknown): boolean {
  return typeof id === 'string' && id.startsWith('call_shell_notify_');
}

/** A message that no model and no user wrote. */
export function isShellNotificationRecord({ role, text, toolCallId, toolCalls }: MessageLike): boolean {
  if (role === 'tool') return isShellNotificationCall(toolCallId);
  return (
    role === 'assistant' &&
    !trimmedText(text) &&
    Array.isArray(toolCalls) &&
    toolCalls.length > 0 &&
    toolCalls.every(call => isShellNotificationCall(call?.id))
  );
}
