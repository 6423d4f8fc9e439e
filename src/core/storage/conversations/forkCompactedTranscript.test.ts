/*
 * Checks which transcript rows a fork copies, with sessions built in memory. The two turns in chat
 * are the common base; the sessions differ mainly in the turn id of their question, which decides
 * where the copy ends.
 */
import { expect, test } from 'vitest';
import type { DesktopSession, StoredTranscriptRow } from '../../../protocol/conversation/conversation.ts';
import { forkCompactedTranscript } from './forkCompactedTranscript.ts';

const chat: StoredTranscriptRow[] = [
  { type: 'ask', id: 'a', turnId: 't1', canonicalMessageIndex: 0 },
  { type: 'reply', id: 'r' },
  { type: 'ask', id: 'b', key: 'kept', turnId: 't2' },
  { type: 'reply', id: 's' },
];
const source = (turnId?: string, rows = chat) =>
  ({ chat: rows, messages: [{ role: 'user' as const, localMeta: { turnId } }] }) as DesktopSession;

/**
 * The id of a question becomes its key and its index is dropped, while 'b' in the next turn keeps
 * the key it already has.
 */
const first = [{ type: 'ask', key: 'a', turnId: 't1' }, chat[1]];
const second = [{ type: 'ask', key: 'kept', turnId: 't2' }, chat[3]];

test.each([
  ['the first turn', source('t1'), false, first],
  ['a turn that no question follows', source('t2'), false, [...first, ...second]],
  ['the last turn, matched or not', source(), true, [...first, ...second]],
  ['an empty transcript', source(undefined, []), false, []],
])('a fork at %s copies the rows up to its end', (_, session, isLastTurn, rows) => {
  expect(forkCompactedTranscript(session, 0, isLastTurn)).toEqual(rows);
});

test('a fork has the notice of the summary before the first question that is left, wherever that stood', () => {
  const question = (turnId: string) => ({ role: 'user' as const, localMeta: { turnId } });
  const summary = { role: 'system' as const, meta: { kind: 'conversation_summary' } };
  const notice = { type: 'notice', id: 'summary:1', text: 'Summarized.' };
  const last = { type: 'ask', turnId: 't3' };
  // The fork is at t2, so the copy ends before row 4, the question of t3. The notice lies behind
  // that, at row 5, and must still come along, ahead of t2.
  const session = { chat: [...chat, last, notice], messages: [summary, question('t2'), question('t3')] };
  const fork = forkCompactedTranscript(session as unknown as DesktopSession, 1, false);
  expect(fork).toEqual([...first, notice, ...second]);
});

// Exactly one question has to match: the first session gives none, the second gives two.
test.each([
  ['without a turn id', source()],
  ['with two questions of that turn', source('t1', [chat[0], chat[0]])],
])('a fork %s is refused', (_, session) => {
  expect(() => forkCompactedTranscript(session, 0, false)).toThrow(
    'The selected turn could not be matched to the saved transcript.',
  );
});
