/*
 * Takes out replies that repeat a turn's error, cancellation notices and items that wait for a
 * shell task. The filters don't depend on one another; the first also reads the messages, as they
 * tell which replies are hidden.
 */
import type { CanonicalMessage } from '../../protocol/conversation/messages.ts';
import type { TranscriptRow } from './types.ts';
import { isHiddenAssistantMessage, isStoppedWithErrorText } from './historyRows.ts';
import { historyRowId } from './rowIds.ts';
import { changeRows, removeRows } from './rowList.ts';

// Stored rows may hold what is not shown, or no longer.

const toolRowTypes = new Set<TranscriptRow['type']>([
  'tool_activity',
  'terminal_command',
  'tool_card',
  'diff',
  'file_edit_progress',
]);

/** Removes replies that only repeat the error which ended a turn. */
export function dropStoppedErrorDuplicates(
  rows: TranscriptRow[],
  messages: CanonicalMessage[],
  conversationId: string,
): TranscriptRow[] {
  const hiddenIds = new Set<string | undefined>();
  // A row whose id matches no hidden message can still be recognised by its trimmed text.
  const hiddenTexts = new Set<string>();
  for (const [index, message] of messages.entries()) {
    if (!isHiddenAssistantMessage(message, messages[index - 1])) continue;
    hiddenIds.add(historyRowId(conversationId, index, 'assistant'));
    hiddenTexts.add(message.text?.trim() ?? '');
  }
  return changeRows(rows, (row, index) => {
    if (row.type !== 'llm_message') return row;
    // Read from the rows as they came in, so a neighbour that is dropped in the same pass still
    // counts.
    const previous = rows[index - 1];
    const isDuplicate =
      hiddenIds.has(row.id) ||
      (hiddenTexts.size > 0 && hiddenTexts.has(row.text.trim())) ||
      (previous && toolRowTypes.has(previous.type) && isStoppedWithErrorText(row.text));
    return isDuplicate ? null : row;
  });
}

/** Nothing makes these notices any more. */
export function dropCancelledNotices(rows: TranscriptRow[]): TranscriptRow[] {
  // Text and id must both match, so a notice with the same words but another kind of id stays.
  return removeRows(
    rows,
    row =>
      row.type === 'notice' &&
      row.text.trim() === 'Request cancelled.' &&
      row.id?.endsWith('-cancelled') === true,
  );
}

export function dropAwaitShellItems(rows: TranscriptRow[]): TranscriptRow[] {
  return changeRows(rows, row => {
    if (row.type !== 'tool_activity') return row;
    const items = row.items.filter(({ kind }) => kind !== 'await_shell_task');
    if (items.length === row.items.length) return row;
    // A row that held nothing else goes as a whole, rather than staying behind without items.
    return items.length > 0 ? { ...row, items } : null;
  });
}
