/*
 * Carries reports about background commands, which stand in the history as tool messages of their
 * own, over to the terminal calls that began those commands. A first pass gathers the reports by
 * task id, and a second rewrites the results with a matching id. The reports themselves stay in
 * the list, and messages with nothing to fold remain the same objects.
 */
import type { CanonicalMessage } from '../../protocol/conversation/messages.ts';
import { isShellNotificationCall } from '../../protocol/conversation/shellNotifications.ts';
import { isObject, parseJsonObject, textOf } from '../../protocol/values/values.ts';

/** Puts what became of the background commands into the results of the calls that started them. */
export function foldShellNotifications(messages: CanonicalMessage[]): CanonicalMessage[] {
  const notificationByTask = new Map<string, ReturnType<typeof readNotification>>();
  for (const { role, toolCallId, text } of messages) {
    if (role !== 'tool' || !isShellNotificationCall(toolCallId)) continue;
    const result = parseJsonObject(text);
    // Ids are compared as strings, so 7 and `7` meet. A later report on the same task replaces the
    // earlier one.
    if (result?.task_id) notificationByTask.set(String(result.task_id), readNotification(result));
  }
  if (notificationByTask.size === 0) return messages;

  return messages.map(message => {
    if (message.role !== 'tool' || message.toolName !== 'run_terminal_cmd') return message;
    const result = parseJsonObject(message.text);
    const notification = result?.task_id && notificationByTask.get(String(result.task_id));
    if (!notification) return message;
    const { reason, status, exit_code, output_tail } = notification;
    // Later spreads win, so the report overrides the stored result. A completed command succeeds
    // only with exit code 0; one still running counts as a success unless its monitor failed.
    const folded = {
      ...result,
      ...notification,
      success: reason !== 'monitor_error' && (status !== 'completed' || exit_code === 0),
      stdout: `${shellNotificationLabel(reason, exit_code)}\n${output_tail}`,
      background_notification: { reason },
      // Tells how the command went on when nobody waited for it any longer.
      ...(status === 'completed' && { note: undefined }),
    };
    // JSON.stringify leaves out undefined fields, which is what removes `note`.
    return { ...message, text: JSON.stringify(folded) };
  });
}

/**
 * Optional fields are added only when their type fits, so a missing one doesn't overwrite what the
 * call's result already holds.
 */
function readNotification(result: Record<string, any>) {
  const { background_notification, exit_code, pattern_matched, monitor_error } = result;
  const reason = isObject(background_notification) ? background_notification.reason : undefined;
  return {
    task_id: String(result.task_id),
    reason: typeof reason === 'string' && reason ? reason : 'process_exited',
    status: result.status === 'completed' ? 'completed' : 'running',
    output_tail: textOf(result.output_tail),
    output_file_path: textOf(result.output_file_path),
    ...(typeof exit_code === 'number' && { exit_code }),
    ...(typeof pattern_matched === 'string' && { pattern_matched }),
    ...(typeof monitor_error === 'string' && { error: monitor_error }),
  };
}

function shellNotificationLabel(reason: string, exitCode: number | undefined) {
  if (reason === 'output_matched') return 'Background output matched';
  if (reason === 'monitor_error') return 'Background notification monitor failed';
  return `Background process exited (${exitCode ?? 'unknown'})`;
}
