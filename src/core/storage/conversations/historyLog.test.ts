/*
 * Exercises a conversation's log both as lines of JSON and as the message list that they replay
 * into. Small builders make the messages, and line() wraps an event body in its stored form, so
 * the parsing tests feed the replay with text that they join themselves. Other tests hand message
 * lists straight to the repair, title, display text and position functions. Sequence numbers are
 * written by hand because the replay stops at the first line whose number doesn't fit.
 */
import { expect, test } from 'vitest';
import type { CanonicalMessage } from '../../../protocol/conversation/messages.ts';
import {
  buildHistoryTitle,
  createHistoryEvent,
  historyAfter,
  loadableMessages,
  parseSessionHistory,
  reconcileDisplayTexts,
  sanitizeProtocolHistory,
  storedHistoryIndex,
  type HistoryEventBody,
} from './historyLog.ts';

const user = (text: string): CanonicalMessage => ({ role: 'user', text });
const calls = (...ids: string[]): CanonicalMessage => ({
  role: 'assistant',
  text: 'Looking',
  toolCalls: ids.map(id => ({ id, type: 'function', function: { name: 'read', arguments: '{}' } })),
});
const result = (toolCallId: string): CanonicalMessage => ({ role: 'tool', toolCallId, text: 'done' });

function line(seq: number, body: HistoryEventBody, sessionId = 'c') {
  return JSON.stringify(createHistoryEvent(sessionId, seq, body));
}
const message = (seq: number, text: string, displayText?: string) =>
  line(seq, { type: 'message', message: user(text), displayText });
const texts = (raw: string) => parseSessionHistory(raw, 'c').history.messages.map(({ text }) => text);

test('replays messages, updates, replacements, turns and metadata', () => {
  // Turn t1 stays open, because the end of 'another' doesn't match the active turn. The empty
  // display text must survive as '' and not become undefined, and the update at index 0 leaves
  // 'typed first' in place.
  const raw = [
    line(1, { type: 'meta', patch: { title: 'One', kept: true }, turnId: 't1' }),
    line(2, { type: 'turn', status: 'started', turnId: 't1' }),
    message(3, 'first', 'typed first'),
    message(4, 'second', ''),
    line(5, { type: 'update_message', index: 0, message: user('FIRST') }),
    line(6, { type: 'turn', status: 'completed', turnId: 'another' }),
    line(7, { type: 'meta', patch: { title: 'Two' } }),
  ];
  // The replay trims blank lines, carriage returns and indentation away, so validContent has plain
  // line feeds, with one even after the last line, which had none.
  const open = parseSessionHistory(raw.join('\r\n\r\n  '), 'c');
  expect(open.validContent).toBe(raw.join('\n') + '\n');
  expect(open.history).toMatchObject({
    messages: [user('FIRST'), user('second')],
    displayTexts: ['typed first', ''],
    meta: { title: 'Two', kept: true },
    interrupted: true,
    activeTurnId: 't1',
    lastSequence: 7,
    hasInvalidSuffix: false,
  });

  // The replacement brings no display texts, so they are matched by content: FIRST moves from
  // index 0 to 1 and takes 'typed first' along, while 'new' gets undefined.
  raw.push(
    line(8, { type: 'turn', status: 'completed', turnId: 't1' }),
    line(9, { type: 'replace_messages', reason: 'backend', messages: [user('new'), user('FIRST')] }),
  );
  const closed = parseSessionHistory(raw.join('\n'), 'c').history;
  expect(closed).toMatchObject({ interrupted: false, displayTexts: [undefined, 'typed first'] });
  expect(closed.activeTurnId).toBeUndefined();
});

const compact: HistoryEventBody = { type: 'replace_messages', reason: 'compact', messages: [user('old')] };
// The last column says whether whole lines are lost, and is left out where the log is accepted to
// its end. Only the half-written line gives false: it has no line feed, doesn't parse and starts
// like an event. 'null' does parse, so it counts as whole.
test.each([
  ['a half-written line', [message(1, 'a'), '{"type":"mess'], ['a'], false],
  ['a bad line in the middle', [message(1, 'a'), 'null', message(2, 'b')], ['a'], true],
  ['a repeated number', [message(1, 'a'), message(1, 'b')], ['a'], true],
  ['a gap in the numbers', [message(1, 'a'), message(3, 'b')], ['a'], true],
  ['a first line that is not the first', [message(2, 'a')], [], true],
  ['a compacted log, which goes on from the old one', [line(900, compact), message(901, 'b')], ['old', 'b']],
  ["another conversation's line", [line(1, { type: 'message', message: user('x') }, 'd')], [], true],
  [
    'an update behind the end',
    [message(1, 'a'), line(2, { type: 'update_message', index: 1, message: user('b') })],
    ['a'],
    true,
  ],
  [
    'display texts that do not match the messages',
    [message(1, 'a'), line(2, { ...compact, displayTexts: [] })],
    ['a'],
    true,
  ],
] as [string, string[], string[], boolean?][])('stops at %s', (_, lines, expected, losesWholeLines) => {
  const raw = lines.join('\n');
  expect(texts(raw)).toEqual(expected);
  expect(parseSessionHistory(raw, 'c').history).toMatchObject({
    hasInvalidSuffix: losesWholeLines !== undefined,
    losesWholeLines: losesWholeLines ?? false,
  });
});

// An id that was already answered in the same turn marks a repeat. With the same text the message
// is dropped entirely; with 'Again' only its call and result go. A user message clears the known
// ids, so 'a' may return after it. In the first row the reasoning goes because the set of calls
// has changed.
test.each<[string, CanonicalMessage[], CanonicalMessage[]]>([
  [
    'a call without its result, but neither the words beside it nor the other calls',
    [user('q'), { ...calls('a', 'b'), reasoningItems: [1] }, result('a'), calls('c'), user('r')],
    [user('q'), calls('a'), result('a'), { role: 'assistant', text: 'Looking' }, user('r')],
  ],
  ['a wordless call without its result', [{ ...calls('a'), text: ' ' }, user('r')], [user('r')]],
  ['a result without its call', [user('q'), result('a')], [user('q')]],
  ['a second result', [calls('a'), result('a'), result('a')], [calls('a'), result('a')]],
  [
    'a message that was stored twice',
    [calls('a'), result('a'), calls('a'), result('a')],
    [calls('a'), result('a')],
  ],
  [
    'a call whose id is taken, but not the words beside it',
    [calls('a'), result('a'), { ...calls('a'), text: 'Again' }, result('a')],
    [calls('a'), result('a'), { role: 'assistant', text: 'Again' }],
  ],
  [
    'no call id that comes back in a later turn',
    [user('q'), calls('a'), result('a'), user('r'), calls('a'), result('a')],
    [user('q'), calls('a'), result('a'), user('r'), calls('a'), result('a')],
  ],
  ['calls that share an id', [calls('a', 'a'), result('a')], [{ role: 'assistant', text: 'Looking' }]],
  ['what is no message', [null as never, user('q')], [user('q')]],
])('drops %s', (_, messages, kept) => {
  expect(sanitizeProtocolHistory(messages)).toEqual(kept);
});

test('a text that is none can be read all the same', () => {
  const odd = [7, ['Hi'], null].map(text => ({ role: 'assistant', text }) as unknown as CanonicalMessage);
  const raw = [
    line(1, { type: 'replace_messages', reason: 'compact', messages: odd }),
    line(2, { type: 'message', message: odd[0]! }),
  ];
  expect(texts(raw.join('\n'))).toEqual(['7', '["Hi"]', '', '7']);
});

test('a whole history is returned as it is', () => {
  const messages = [user('q'), calls('a', 'b'), result('b'), result('a'), { role: 'assistant' } as const];
  // Identity matters, not just equality: loadableMessages takes getting the same list back as the
  // sign that nothing needed repair.
  expect(sanitizeProtocolHistory(messages)).toBe(messages);
});

test.each<[string, HistoryEventBody[]]>([
  [
    'more turns',
    [calls('b'), result('b'), user('s'), calls('c')].map(message => ({ type: 'message', message })),
  ],
  ['a change of an earlier message', [{ type: 'update_message', index: 1, message: calls('other') }]],
  ['another history', [{ type: 'replace_messages', messages: [calls('a'), user('q')], reason: 'sync' }]],
])('a history that was whole is repaired again after %s', (_, bodies) => {
  const log = [user('q'), calls('a'), result('a'), user('r')].map((message, index) =>
    line(index + 1, { type: 'message', message }),
  );
  const { history } = parseSessionHistory(log.join('\n'), 'c');
  // This call is also part of the setup: it notes that the 3 messages before the last question are
  // settled. The next loading skips those, unless an update below index 3 or a replacement has set
  // the count back to 0.
  expect(loadableMessages(history)).toBe(history.messages);
  const events = bodies.map((body, index) => createHistoryEvent('c', index + 5, body));
  const next = historyAfter(history, events);
  const repaired = sanitizeProtocolHistory(next.messages);
  expect(repaired).not.toBe(next.messages);
  expect(loadableMessages(next)).toEqual(repaired);
});

test('each typed text goes to one unchanged message, in order', () => {
  const [same, other] = [user('same'), user('other')];
  // The first 'same' takes position 0 and the second takes 2. Position 1 is passed by then, so
  // 'other' gets nothing, and no position is left for the last 'same'.
  expect(reconcileDisplayTexts([same, other, same], ['1', '2', '3'], [same, same, other, same])).toEqual([
    '1',
    '3',
    undefined,
    undefined,
  ]);
});

test.each([
  ['\n \t\n  Fix \t the  bug \nsoon', 'Fix the bug'],
  ['x'.repeat(48), 'x'.repeat(48)],
  ['x'.repeat(49), `${'x'.repeat(45)}...`],
  [' \n ', 'Recovered Chat'],
])('the title for %j is %j', (text, title) => {
  expect(buildHistoryTitle(text)).toBe(title);
});

test('positions skip the instructions that the log never keeps', () => {
  const summary: CanonicalMessage = { role: 'system', meta: { kind: 'conversation_summary' } };
  // Of the four messages before index 4, the two plain system ones don't count but the summary
  // does: 4 - 2 = 2.
  expect(storedHistoryIndex([{ role: 'system' }, summary, user('a'), { role: 'system' }, user('b')], 4)).toBe(
    2,
  );
});
