import type { CanonicalMessage } from '../../protocol/conversation/messages.ts';
import { historyMessageToRows, messageTurnId, toolCallIndex, type BuiltRow } from './historyRows.ts';
import { historyRowId } from './rowIds.ts';
import type { CallMarks, TranscriptRow } from './types.ts';

// Some models number their calls anew in each turn, and even within one when the service goes on after a failure. So
// the id of a call finds nothing by itself. Each call has a key for that. What was stored before there were keys has
// none, and neither have results that were made up for a call in whose middle the application had ended: there the id
// counts, within its turn.

/** Whether another row or result of the same turn belongs to one of these calls. */
export function callsOf(marked: readonly CallMarks[]): (other: CallMarks) => boolean {
  const keys = new Set<string>();
  const ids = new Set<string>();
  const idsWithoutKey = new Set<string>();
  for (const marks of marked) {
    const id = callIdOf(marks);
    if (marks.callKey) keys.add(marks.callKey);
    if (!id) continue;
    ids.add(id);
    if (!marks.callKey) idsWithoutKey.add(id);
  }
  return other =>
    other.callKey ? keys.has(other.callKey) || idsWithoutKey.has(callIdOf(other)) : ids.has(callIdOf(other));
}

export const isSameCall = (marks: CallMarks, other: CallMarks): boolean => callsOf([marks])(other);

/** Whether it belongs to a call at all. */
export const hasCall = (marks: CallMarks): boolean => Boolean(marks.callKey || callIdOf(marks));

const callIdOf = ({ toolCallId, toolId }: CallMarks) => toolCallId || toolId || '';

/** What the history tells of the calls that these rows show, by row. */
export function resultsOfRows<Row extends TranscriptRow>(
  rows: readonly TranscriptRow[],
  isWanted: (row: TranscriptRow) => row is Row,
  messages: CanonicalMessage[],
  conversationId: string,
): Map<TranscriptRow, BuiltRow> {
  const wantedByTurn = new Map<string, Row[]>();
  const wantedByKey = new Map<string | undefined, Row[]>();
  let turn = '';
  for (const row of rows) {
    if (row.type === 'ask') turn = row.turnId || row.id || '';
    if (!isWanted(row)) continue;
    wantedByTurn.set(turn, [...(wantedByTurn.get(turn) ?? []), row]);
    if (row.callKey) wantedByKey.set(row.callKey, [row]);
  }
  const resultByRow = new Map<TranscriptRow, BuiltRow>();
  let wanted = wantedByTurn.get('') ?? [];
  for (const [index, { role, toolCallId, localMeta }] of messages.entries()) {
    if (role === 'user') {
      const askId = historyRowId(conversationId, index, 'user');
      wanted = wantedByTurn.get(messageTurnId(messages[index]!)) ?? wantedByTurn.get(askId) ?? [];
    }
    if (role !== 'tool') continue;
    const marks = { callKey: localMeta?.callKey, toolCallId };
    // A summary may have taken the question away.
    const shown = wantedByKey.get(marks.callKey) ?? wanted.filter(row => isSameCall(row, marks));
    const result = shown.length > 0 && resultRow(messages, index, conversationId);
    // Of results that only their id tells apart, the latest counts.
    if (result) for (const row of shown) resultByRow.set(row, result);
  }
  return resultByRow;
}

/** The row of the tool's result at this place, if it has one. */
export function resultRow(
  messages: CanonicalMessage[],
  index: number,
  conversationId: string,
): BuiltRow | undefined {
  let caller = index - 1;
  while (messages[caller]?.role === 'tool') caller--;
  const calls = toolCallIndex(messages.slice(Math.max(caller, 0), index));
  return historyMessageToRows(messages[index]!, index, conversationId, calls)[0];
}
