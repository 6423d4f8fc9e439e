import { expect, test } from 'vitest';
import type { TranscriptRow } from './types.ts';
import { upsertAskRow } from './askRows.ts';
import { historyToRows } from './historyRows.ts';
import { conversationId, outline, reply, user } from './rowFixtures.ts';

test('an edited message takes the place of all that followed the old one', () => {
  const answered = historyToRows(
    [user('one'), reply('First'), user('two'), reply('Second')],
    conversationId,
    'demo',
  );
  const edited = upsertAskRow(answered, user('one, better'), 0, 0, conversationId);
  expect(outline(edited)).toEqual(['ask one, better']);
  const ambiguous = answered.map(row => ({ ...row, turnId: 'same' })) as TranscriptRow[];
  expect(upsertAskRow(ambiguous, user('x', { localMeta: { turnId: 'same' } }), 0, 0, conversationId)).toBe(
    ambiguous,
  );
});

test('a message never takes the row of another turn, also when both claim the same place', () => {
  const turn = (turnId: string) => user(turnId, { localMeta: { turnId } });
  const rows = historyToRows([turn('one'), reply('First')], conversationId, 'demo');
  const grown = upsertAskRow(rows, turn('two'), 0, undefined, conversationId);
  expect(outline(grown)).toEqual(['ask one', 'llm_message First', 'ask two']);
  expect(new Set(grown.map(({ id, key }) => key ?? id)).size).toBe(3);
  const again = upsertAskRow(grown, turn('two'), 2, undefined, conversationId);
  expect(again.map(({ id }) => id)).toEqual([undefined, rows[1].id, 'desktop-msg:c1:2:user']);
});
