/*
 * Checks how a user's message enters rows built by `historyToRows`. A replacement cuts the rows
 * from the old message on, while a plain insert looks for its turn id before its place in the
 * history. Where nothing may change, `toBe` asks for the very same array.
 */
import { expect, test } from 'vitest';
import type { TranscriptRow } from './types.ts';
import { upsertAskRow } from './askRows.ts';
import { historyToRows } from './historyRows.ts';
import { joinToHistory } from './joinToHistory.ts';
import { conversationId, outline, reply, summary, user } from './rowFixtures.ts';

test('an edited message takes the place of all that followed the old one', () => {
  const answered = historyToRows(
    [user('one'), reply('First'), user('two'), reply('Second')],
    conversationId,
    'demo',
  );
  const edited = upsertAskRow(answered, user('one, better'), 0, 0, conversationId);
  expect(outline(edited)).toEqual(['ask one, better']);
  // With one turn id on all rows, two asks match, so the place to cut is not unique.
  const ambiguous = answered.map(row => ({ ...row, turnId: 'same' })) as TranscriptRow[];
  expect(upsertAskRow(ambiguous, user('x', { localMeta: { turnId: 'same' } }), 0, 0, conversationId)).toBe(
    ambiguous,
  );
});

test('an edited message that a summary has left can be changed again', () => {
  const messages = [summary, user('two'), reply('Second'), user('three'), reply('Third')];
  const notice: TranscriptRow = { type: 'notice', id: 'summary:1', text: 'Summarized.' };
  const rows = [
    { type: 'ask', text: 'one' } as TranscriptRow,
    ...historyToRows(messages, conversationId, ''),
  ];
  // The notice stands last here, yet it has to outlive the cut at 'three' and end up before 'two'.
  const shown = [...rows.filter(({ type }) => type !== 'summary'), notice];
  const edited = upsertAskRow(shown, user('3'), 3, 3, conversationId);
  expect(outline(edited)).toEqual([
    'ask one',
    'notice Summarized.',
    'ask two',
    'llm_message Second',
    'ask 3',
  ]);
  expect(joinToHistory(edited, [...messages.slice(0, 3), user('3')], conversationId, '')).toBe(edited);
});

test('a message never takes the row of another turn, also when both claim the same place', () => {
  const turn = (turnId: string) => user(turnId, { localMeta: { turnId } });
  const rows = historyToRows([turn('one'), reply('First')], conversationId, 'demo');
  // Turn 'one' holds place 0 already; its row gives up the id for a key, so the three rows stay
  // distinct.
  const grown = upsertAskRow(rows, turn('two'), 0, undefined, conversationId);
  expect(outline(grown)).toEqual(['ask one', 'llm_message First', 'ask two']);
  expect(new Set(grown.map(({ id, key }) => key ?? id)).size).toBe(3);
  // The turn id finds the row although its place is now 2, so it is replaced rather than added.
  const again = upsertAskRow(grown, turn('two'), 2, undefined, conversationId);
  expect(again.map(({ id }) => id)).toEqual([undefined, rows[1].id, 'desktop-msg:c1:2:user']);
});
