/*
 * Checks how rows that were already shown survive a summary of their conversation. Rows built from
 * a full history are handed to the recovery together with a summarized one, and the outcome is
 * compared by outline, id, key and object identity. The tests share `watched` as their starting
 * point, so it must not be changed in place.
 */
import { expect, test, vi } from 'vitest';
import type { CanonicalMessage } from '../../protocol/messages.ts';
import type { TranscriptRow } from './types.ts';
import { historyToRows } from './historyRows.ts';
import {
  calls,
  conversationId,
  outline,
  reply,
  summary,
  toolResult,
  user,
  type Step,
} from './rowFixtures.ts';
import { preserveRenderedTranscript, preserveTranscriptAfterReset } from './summaryRecovery.ts';

/**
 * Recovery finds the shown ask by this turn id, as the message's position changes with a summary.
 */
const turn = (name: string) => user(name, { localMeta: { turnId: `turn-${name}` } });
const command = (id: string): Step => ({
  id,
  tool: 'run_terminal_cmd',
  args: { command: `make ${id}` },
  result: { exitCode: 0 },
});
const commandMessages = (id: string) => [calls(command(id)), toolResult(command(id))];
/**
 * Takes null so that the outcome of an earlier call can be passed straight in.
 */
const preserve = (rows: TranscriptRow[] | null, ...messages: CanonicalMessage[]) =>
  preserveRenderedTranscript(rows ?? [], messages, conversationId, 'demo');

const watched = historyToRows(
  [turn('one'), ...commandMessages('1'), reply('First'), turn('two'), ...commandMessages('2')],
  conversationId,
  'demo',
);
const outlineOfOne = ['ask one', 'approved $ make 1', 'llm_message First'];

test('a summary keeps what the user has watched, and the next turn grows', () => {
  // Turn two was message 4 in the full history and is message 1 here, right behind the summary.
  const summarized = [summary, turn('two'), ...commandMessages('2')];
  const kept = preserve(watched, ...summarized);
  const notice = 'notice Chat context summarized.';
  expect(outline(kept!)).toEqual([...outlineOfOne, notice, 'ask two', 'approved $ make 2']);
  // Editing and forking find the message by the id of its row.
  expect(kept![4]!.id).toBe('desktop-msg:c1:1:user');
  // The first ask has no message left, so its old id, encoded, lives on in the key.
  expect(kept![0]).toMatchObject({ id: undefined, key: 'desktop-transcript:c1:desktop-msg%3Ac1%3A0%3Auser' });

  const grown = preserve(kept, ...summarized, ...commandMessages('3'), reply('Second'));
  expect(outline(grown!).slice(4)).toEqual([
    'ask two',
    'approved $ make 2',
    'approved $ make 3',
    'llm_message Second',
  ]);
  const putTogether = (rows: TranscriptRow[]) =>
    preserve(rows, ...summarized, ...commandMessages('3'), reply('Second'))!;
  // Neither the same input again nor the outcome fed back in may create new row objects, or the
  // rows would be drawn again.
  const shown = putTogether(grown!);
  for (const same of [putTogether(grown!), putTogether(shown)]) {
    expect(same.every((row, index) => row === shown[index])).toBe(true);
  }
});

test('rows from before two summaries are told apart, though their messages had the same places', () => {
  // Turn three is message 4 here, as turn two was in `watched`, so both asks start from the same
  // id.
  const later = [summary, reply('1'), reply('2'), reply('3'), turn('three')];
  const grown = [...preserve(watched, summary)!, ...historyToRows(later, conversationId, 'demo').slice(-1)];
  const keysOf = (rows: TranscriptRow[]) => rows.map(({ id, key }) => id ?? key);
  const twice = preserve(grown, summary)!;
  expect(new Set(keysOf(twice)).size).toBe(twice.length);
  // Another pass must not lengthen keys that are already distinct.
  expect(keysOf(preserve(twice, summary)!)).toEqual(keysOf(twice));
});

test('what cannot be placed for certain is not added', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Command 0 isn't shown but stands before command 2, which is. Only what follows the last shown
  // row may be added.
  const withGap = [summary, turn('two'), ...commandMessages('0'), ...commandMessages('2')];
  expect(outline(preserve(watched, ...withGap)!).slice(4)).toEqual(['ask two', 'approved $ make 2']);
  expect(warn).toHaveBeenLastCalledWith(expect.stringContaining('rendered response has a gap'));
  // No turn of this history is on screen, so nothing tells where turn three belongs. Below, turn
  // two serves as the anchor and turn three follows it.
  const unknown = [summary, turn('three'), reply('Third')];
  expect(outline(preserve(watched, ...unknown)!)).not.toContain('ask three');
  expect(warn).toHaveBeenLastCalledWith(expect.stringContaining('1 turn(s) had no anchor'));
  expect(outline(preserve(watched, summary, turn('two'), turn('three'))!).at(-1)).toBe('ask three');
  warn.mockRestore();
});

test('a turn that is taken back goes, and nothing is kept without a summary', () => {
  // The reset cuts the rows from the last ask on, which takes turn two away.
  const reset = preserveTranscriptAfterReset(watched, [summary], conversationId, 'demo');
  expect(outline(reset!)).toEqual([...outlineOfOne, 'notice Chat context summarized.']);
  expect(preserve(watched, turn('one'))).toBeNull();
});
