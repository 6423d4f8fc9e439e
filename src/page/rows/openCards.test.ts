/*
 * Checks how settleOpenCards closes command cards that were still pending or running when their
 * turn ended. Each case puts such a card beside a history that may or may not hold the call's
 * result. The first test covers single cards, the second the matching of results to turns.
 */
import { expect, test } from 'vitest';
import { INTERRUPTED_CALL_ERROR, UNDECIDED_CALL_ERROR } from '../../protocol/conversation/toolCalls.ts';
import { settleOpenCards } from './openCards.ts';
import { calls, conversationId, outline, toolResult, user, type Step } from './rowFixtures.ts';
import type { TranscriptRow } from './types.ts';

const command = (status: 'running' | 'pending', toolCallId = 'call'): TranscriptRow => ({
  id: 'approval',
  type: 'terminal_command',
  sessionId: conversationId,
  toolCallId,
  command: 'make',
  explanation: '',
  status,
});
const ask = (turnId: string): TranscriptRow => ({
  type: 'ask',
  turnId,
  text: turnId,
  mentions: [],
  images: [],
});
const asked = (turnId: string) => user(turnId, { localMeta: { turnId } });
/**
 * The call and its result share the id "call", which is also the default toolCallId of a card, so
 * the two match unless a test passes another id.
 */
const made = (result: Step['result']) => {
  const step = { id: 'call', tool: 'run_terminal_cmd', args: { command: 'make' }, result };
  return [calls(step), toolResult(step)];
};

test.each<[string, TranscriptRow, object, object]>([
  [
    'nobody had allowed',
    command('pending'),
    { error: UNDECIDED_CALL_ERROR },
    { status: 'skipped', error: '' },
  ],
  [
    'was running',
    command('running'),
    { error: INTERRUPTED_CALL_ERROR },
    { status: 'failed', error: 'Interrupted.' },
  ],
  [
    'was allowed after its card had been stored',
    command('pending'),
    { exitCode: 0, stdout: 'ok' },
    { status: 'approved', output: 'ok' },
  ],
  ['nobody had allowed, and that has no result', command('pending', 'other'), {}, { status: 'skipped' }],
  ['was running, and that has no result', command('running', 'other'), {}, { status: 'failed' }],
])('a command that %s', (_, card, result, expected) => {
  const rows = settleOpenCards(
    [ask('t'), card],
    [asked('t'), ...made(result as Step['result'])],
    conversationId,
  );
  // The question is at 0 and the card at 1. The card keeps its own id, even where the result
  // supplies the rest.
  expect(rows[1]).toMatchObject({ id: 'approval', command: 'make', ...expected });
});

test('a result belongs to its own turn, as models may number their calls anew', () => {
  // All three cards carry the id "call". Exit code 0 makes the first approved, 2 makes the second
  // failed, and the third turn has no messages, so its pending card is skipped.
  const messages = [asked('one'), ...made({ exitCode: 0 }), asked('two'), ...made({ exitCode: 2 })];
  const rows = [
    ask('one'),
    command('running'),
    ask('two'),
    command('running'),
    ask('three'),
    command('pending'),
  ];
  expect(outline(settleOpenCards(rows, messages, conversationId))).toEqual([
    'ask one',
    'approved $ make',
    'ask two',
    'failed $ make',
    'ask three',
    'skipped $ make',
  ]);
});
