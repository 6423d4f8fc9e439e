/*
 * Exercises the functions that reshape a transcript's rows after they have been built from the
 * message history: joining live rows, adding footers, replacing or trimming turns, and settling
 * sign-in cards. Fixture messages go through `historyToRows`, the result goes into the function
 * under test, and `outline` turns the rows into short strings for comparison. Where `toBe` is
 * used, the same object has to come back, not merely an equal one.
 */
import { expect, test } from 'vitest';
import type { TranscriptRow } from './types.ts';
import { trimRowsToHistory, upsertAskRow } from './askRows.ts';
import { settleConnectCards } from './connectCards.ts';
import { historyToRows } from './historyRows.ts';
import { attachReplyFooters, finalRepliesByTurn, type FooterCache } from './replyFooters.ts';
import { calls, conversationId, outline, reply, summary, toolResult, user } from './rowFixtures.ts';
import { mergeLiveRows } from './turnRows.ts';

/**
 * Four rows: ask one, First, ask two, Second. Several tests share them, so a function that changed
 * its input in place would upset the others.
 */
const answered = historyToRows(
  [user('one'), reply('First'), user('two'), reply('Second')],
  conversationId,
  'demo',
);
const authCard: TranscriptRow = { id: 'auth', type: 'auth_card', title: 'Sign in', text: 'Please', note: '' };
const notice: TranscriptRow = { id: 'interrupted', type: 'notice', text: 'Interrupted.' };
const live: TranscriptRow = { id: 'live', type: 'llm_message', text: 'Anew', streaming: true };

// The columns are name, stored rows, live rows, `isRunning` and the expected end. In the first
// case the last ask is at index 2, so rows 0 to 2 stay and Anew replaces Second. In the third,
// cutting behind the ask would lose the notice, since a notice doesn't count as an answer.
test.each<[string, TranscriptRow[], TranscriptRow[], boolean, string[]]>([
  ['a running turn stands for the last one', answered, [live], true, ['ask two', 'llm_message* Anew']],
  [
    'a card stands behind a finished turn',
    answered,
    [authCard],
    false,
    ['llm_message Second', 'auth_card Please'],
  ],
  [
    'a notice behind an unanswered ask stays',
    [...answered.slice(0, 3), notice],
    [],
    false,
    ['ask two', 'notice Interrupted.'],
  ],
])('%s', (_name, rows, liveRows, isRunning, expected) => {
  expect(outline(mergeLiveRows(rows, liveRows, isRunning)).slice(-2)).toEqual(expected);
});

test('each turn has a footer at its final reply', () => {
  const notified = {
    id: 'call_shell_notify_1',
    tool: 'await_shell_task',
    args: {},
    result: { task_id: 'x' },
  };
  // Old stands before the summary, and its fork is hidden in both states below. On the way gets no
  // footer because First follows in the same turn; the later call without text doesn't take that
  // place from First.
  const messages = [
    user('old'),
    reply('Old'),
    summary,
    user('one'),
    reply('On the way'),
    calls({ id: '1', tool: 'grep', args: {} }),
    reply('First', { localMeta: { at: '2024-05-01T10:00:00.000Z' } }),
    calls(notified),
    toolResult(notified),
    user('two'),
    reply('Second'),
  ];
  const rows = historyToRows(messages, conversationId, 'demo');
  const cache: FooterCache = new WeakMap();
  const attach = (isRunning: boolean) =>
    attachReplyFooters(
      rows,
      finalRepliesByTurn(messages),
      conversationId,
      { lastTurnRunning: isRunning, forkBlocked: isRunning },
      cache,
    );
  // A row without a footer gives an empty array, which `flatMap` drops.
  const footers = (isRunning: boolean) =>
    attach(isRunning).flatMap(row =>
      row.type === 'llm_message' && row.turnFooter ? `${row.text} ${row.turnFooter.fork}` : [],
    );
  // While the last turn runs, Second has no footer yet and First has to wait with its fork.
  expect(footers(true)).toEqual(['Old hidden', 'First waiting']);
  expect(footers(false)).toEqual(['Old hidden', 'First ready', 'Second ready']);
  // A repeated call with the same cache must return the identical row objects.
  const shown = attach(false);
  expect(attach(false).every((row, index) => row === shown[index])).toBe(true);
});

test('an edited message takes the place of all that followed the old one', () => {
  const edited = upsertAskRow(answered, user('one, better'), 0, 0, conversationId);
  expect(outline(edited)).toEqual(['ask one, better']);
  // With one turn id on every row, the id singles out no ask, so the rows come back untouched.
  const ambiguous = answered.map(row => ({ ...row, turnId: 'same' })) as TranscriptRow[];
  expect(upsertAskRow(ambiguous, user('x'), 0, 0, conversationId, 'same')).toBe(ambiguous);
});

test('a message never takes the row of another turn, also when both claim the same place', () => {
  const turn = (turnId: string) => user(turnId, { localMeta: { turnId } });
  const rows = historyToRows([turn('one'), reply('First')], conversationId, 'demo');
  // Turn two claims position 0, which turn one already holds, and must be appended instead of
  // replacing it.
  const grown = upsertAskRow(rows, turn('two'), 0, undefined, conversationId, 'two');
  expect(outline(grown)).toEqual(['ask one', 'llm_message First', 'ask two']);
  // A row may have lost its id, so its `key` counts in that case; the three rows must still be
  // distinguishable.
  expect(new Set(grown.map(({ id, key }) => key ?? id)).size).toBe(3);
  // The same message with position 2 updates its row and adds no second one. The first ask is then
  // without an id.
  const again = upsertAskRow(grown, turn('two'), 2, undefined, conversationId, 'two');
  expect(again.map(({ id }) => id)).toEqual([undefined, rows[1].id, 'desktop-msg:c1:2:user']);
});

test('stored rows lose the turns that the history has lost, but not others', () => {
  // The history holds only the first ask, yet the reply behind it stays; just the second turn
  // goes.
  expect(outline(trimRowsToHistory(answered, [user('one')]))).toEqual(['ask one', 'llm_message First']);
  expect(trimRowsToHistory(answered, [user('another')])).toBe(answered);
});

test.each([
  ['skip', undefined, 'skipped'],
  ['authenticate', 'connected', 'connected'],
  ['authenticate', 'waiting', 'archived'],
] as const)('a sign-in answered "%s" that came as far as %s ends as %s', (choice, authPhase, expected) => {
  const card: TranscriptRow = {
    id: 'question:1',
    type: 'plan_question',
    toolId: 'call',
    mcpAuthentication: true,
    questions: [],
    submittedAnswers: { mcp_auth: { selected_option_ids: [choice], selected_labels: [] } },
    authPhase,
  };
  // Its id equals the card's `toolId`, which ties the two together.
  const call = {
    id: 'call',
    tool: 'CallMcpTool',
    args: { toolName: 'search' },
    result: { error: 'Not run' },
  };
  const rows = [card, ...historyToRows([calls(call), toolResult(call)], conversationId, 'demo')];
  // The card takes its final phase and no row of the failed call remains. With the card in the
  // second list, its phase stays as it was.
  expect(settleConnectCards(rows, [])).toEqual([{ ...card, authPhase: expected }]);
  expect(settleConnectCards(rows, [card])).toEqual([card]);
});
