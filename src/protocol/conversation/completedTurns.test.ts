/*
 * Passes completed turns through two instances with JSON between them, and checks that the second
 * rebuilds the whole conversation and how few items crossed.
 */
import { expect, test } from 'vitest';
import type { ChatEvent } from './chatEvent.ts';
import { CompletedTurns } from './completedTurns.ts';

const listOf = (...texts: string[]) => texts.map(text => ({ role: 'user' as const, text }));

test('the page gets whole conversations, though only what is new is sent', () => {
  const main = new CompletedTurns();
  main.onListening();
  let bridge = new CompletedTurns();
  const sentLengths: number[] = [];
  const complete = (sessionId: string, messages: object[], chat: object[]) => {
    const event = { type: 'complete', sessionId, session: { id: sessionId, messages, chat } };
    const text = JSON.stringify(main.shorten(event as unknown as ChatEvent));
    const sent = JSON.parse(text);
    sentLengths.push(sent.session.messages.length + sent.session.chat.length);
    expect(bridge.restore(sent)).toEqual(event);
  };
  // The turns share these objects because `shorten` compares by identity: an equal copy would
  // count as changed and be sent again.
  const [a, b, c, d, e] = listOf('a', 'b', 'c', 'd', 'e');
  complete('one', [a!, b!], []);
  complete('one', [a!, b!, c!], [a!]);
  // Only `a` is kept of the messages: `c` is unchanged but follows the changed `d`, so three
  // messages and one row cross, 4 in all.
  complete('one', [a!, d!, c!, e!], [a!, b!]);
  complete('one', [a!], []);
  // The others push it out on both sides alike.
  for (const id of ['two', 'three', 'four', 'five', 'one']) complete(id, [a!, b!], [a!]);
  main.onPageEnded();
  bridge = new CompletedTurns();
  // It would overtake what the next page is told of the running turns.
  expect(main.shorten({ type: 'token', sessionId: 'one', delta: 'a' })).toBeUndefined();
  main.onListening();
  // Both sides start empty again, so the first turn crosses whole, as 3 items, and its repetition
  // as 0.
  for (let turn = 0; turn < 2; turn++) complete('one', [a!, b!], [a!]);
  expect(sentLengths).toEqual([2, 2, 4, 0, 3, 3, 3, 3, 3, 3, 0]);
});
