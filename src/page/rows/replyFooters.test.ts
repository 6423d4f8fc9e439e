/*
 * Checks which reply of each turn gets the footer and what the footer offers. Rows come from the
 * history or from played events, the final replies from the messages, and attachReplyFooters joins
 * the two.
 */
import { expect, test } from 'vitest';
import { historyToRows } from './historyRows.ts';
import { attachReplyFooters, finalRepliesByTurn, type FooterCache } from './replyFooters.ts';
import {
  calls,
  conversationId,
  play,
  reasoning,
  reply,
  summary,
  token,
  toolResult,
  user,
} from './rowFixtures.ts';
import { settleLiveRows } from './settling.ts';

test('each turn has a footer at its final reply', () => {
  // The record of a background command that ended after the reply. It must not cost "First" its
  // place as the final reply of its turn.
  const notified = {
    id: 'call_shell_notify_1',
    tool: 'await_shell_task',
    args: {},
    result: { task_id: 'x' },
  };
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
  const footers = (isRunning: boolean) =>
    attach(isRunning).flatMap(row =>
      row.type === 'llm_message' && row.turnFooter ? `${row.text} ${row.turnFooter.fork}` : [],
    );
  // "Old" lies before the summary and can't be forked in either state. While the last turn runs,
  // "Second" has no footer yet and "First" has to wait.
  expect(footers(true)).toEqual(['Old hidden', 'First waiting']);
  expect(footers(false)).toEqual(['Old hidden', 'First ready', 'Second ready']);
  const shown = attach(false);
  // With the shared cache, a second pass returns the same row objects, not equal copies.
  expect(attach(false).every((row, index) => row === shown[index])).toBe(true);
});

test('a reply with a thought in its middle has its footer, which copies all of it', () => {
  const messages = [user('one'), reply('The first half. The second.')];
  // The thought splits the live reply into two rows, while the history holds it as one message.
  const live = play([token('The first half.'), reasoning('Hm.', true), token(' The second.')]).rows;
  const rows = [...historyToRows(messages.slice(0, 1), conversationId, 'demo'), ...settleLiveRows(live)];
  const idle = { lastTurnRunning: false, forkBlocked: false };
  const shown = attachReplyFooters(rows, finalRepliesByTurn(messages), conversationId, idle);
  // The four rows are the question, the first half, the thought and the second half. The last one
  // carries the whole text.
  expect(shown.map(row => 'turnFooter' in row && row.turnFooter)).toEqual([
    false,
    false,
    false,
    expect.objectContaining({ text: 'The first half. The second.', fork: 'ready' }),
  ]);
});
