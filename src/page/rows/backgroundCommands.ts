/*
 * Folds the shell notifications of the history into its messages, then lays the changed results
 * over the terminal rows of the same background task. Without a row that has such a task, the rows
 * come back as they are.
 */
import type { CanonicalMessage } from '../../protocol/conversation/messages.ts';
import { parseJsonObject } from '../../protocol/values/values.ts';
import type { TranscriptRow } from './types.ts';
import { changeRows } from './rowList.ts';
import { foldShellNotifications } from './shellNotifications.ts';
import { resultRow } from './toolCalls.ts';

/** Commands that went on in the background show what has become of them, as far as the history tells. */
export function updateBackgroundCommands(
  rows: TranscriptRow[],
  messages: CanonicalMessage[],
  conversationId: string,
): TranscriptRow[] {
  if (!rows.some(row => taskOf(row))) return rows;
  const folded = foldShellNotifications(messages);
  const updateByTask = new Map<unknown, TranscriptRow>();
  for (const [index, message] of folded.entries()) {
    // A message that is still the same object after folding brings nothing new.
    if (message === messages[index]) continue;
    const update = resultRow(folded, index, conversationId);
    if (update?.type === 'terminal_command') {
      updateByTask.set(parseJsonObject(message.text)?.task_id, update);
    }
  }
  return changeRows(rows, row => {
    // The row's own task is checked first, since an update without a `task_id` is stored under
    // undefined.
    const update = taskOf(row) && updateByTask.get(taskOf(row));
    return update ? ({ ...row, ...update, id: row.id } as TranscriptRow) : row;
  });
}

const taskOf = (row: TranscriptRow) => (row.type === 'terminal_command' ? row.backgroundTaskId : undefined);
