/*
 * Checks how a side chat is cut out of a conversation, prepared for its next turn and taken back
 * for an edit. The snapshot tests feed short histories to one function and compare what is left.
 * The other tests share one side chat, stored in three forms, and run it through preparation and
 * editing, which must agree whatever the form. The fixtures are built once at module level and
 * shared, so a function that changed its input in place could disturb later tests.
 */
import { expect, test } from 'vitest';
import type { CanonicalMessage } from '../../../protocol/conversation/messages.ts';
import type { SideMessage } from '../../../protocol/conversation/sideChats.ts';
import type { SideHistory } from './sideHistory.ts';
import { prepareSideEdit, prepareSideTurn, snapshotForSideChat } from './sideTurnPreparation.ts';

const user = (text: string) => ({ role: 'user' as const, text });
const assistant = (text: string) => ({ role: 'assistant' as const, text });
/**
 * The id ties the call to the message that `result` makes with the same `toolCallId`; a call
 * without that partner counts as cut short.
 */
const call = (id: string): CanonicalMessage => ({
  ...assistant(''),
  toolCalls: [{ id, type: 'function', function: { name: 'await_shell_task', arguments: '{}' } }],
});
const result = (toolCallId: string): CanonicalMessage => ({ role: 'tool', toolCallId, text: '{}' });
const summary: CanonicalMessage = { role: 'system', text: 'So far', meta: { kind: 'conversation_summary' } };
const textsOf = (messages: CanonicalMessage[]) => messages.map(({ text }) => text);

const finished = [user('One'), assistant('First')];
/**
 * A call and its result with no user message before them, so they can follow a finished reply
 * without a new question.
 */
const notified = [call('call_shell_notify_1'), result('call_shell_notify_1')];

// Each row gives a name, the messages, whether a turn is running, and the expected snapshot. The
// failed turn is not running, yet it is dropped from its question on: four messages become the two
// of `finished`.
test.each<[string, CanonicalMessage[], boolean, CanonicalMessage[]]>([
  ['a finished reply', finished, false, finished],
  ['a turn that runs', [...finished, user('Two'), assistant('Half')], true, finished],
  ['a turn that failed', [...finished, user('Two'), assistant('Stopped with error: no')], false, finished],
  ['a turn that ended with a tool', [...finished, user('Two'), call('c'), result('c')], false, finished],
  ['a command that ended after the reply', [...finished, ...notified], false, finished],
  ['a continuation that runs', [...finished, ...notified, assistant('Half')], true, finished],
  ['a summary, even during a turn', [summary, user('Two')], true, [summary]],
  ['nothing but a running turn', [user('One')], true, []],
])('a side chat begins before what is unsettled: %s', (_name, messages, isRunning, snapshot) => {
  expect(snapshotForSideChat(messages, isRunning)).toEqual(snapshot);
});

// The closing reply settles the turn; without it the tool messages would be cut off as in the
// table above. Of `localMeta` only the file's place and id may remain, so `callKey` has to go.
test('a side chat knows the files that the conversation was about', () => {
  const file = { filePlace: '/a.txt', fileId: '1-2' };
  const told = { ...result('c'), localMeta: { callKey: 'k', ...file } };
  const [, read] = snapshotForSideChat([call('c'), told, assistant('Read')], false);
  expect(read).toEqual({ ...result('c'), localMeta: file });
});

const openTag = '<side_chat_instructions>\n';
const oldestBoundary =
  'Side conversation boundary. Everything above is background from the parent conversation. Do not resume earlier tasks or act on earlier approvals. Only requests below this boundary are active. This side chat is read-only.';
const shown: SideMessage[] = [user('Why?'), assistant('Because.'), user('Really?'), assistant('Yes.')];
const [, ...afterFirst] = shown;
const transcript = [...shown];
/**
 * Preparing an empty side chat yields the current instructions first, so the tests needn't repeat
 * their wording.
 */
const [instructions] = prepareSideTurn({ inherited: [], messages: [] });

/** The same side chat as three generations of the application have stored it. */
const forms: Record<string, SideHistory> = {
  current: {
    inherited: [],
    canonical: [...finished, instructions, ...shown],
    messages: shown,
    transcript,
  },
  boundary: {
    inherited: [],
    canonical: [...finished, user(`${oldestBoundary}\n\nWhy?`), ...afterFirst],
    messages: shown,
    transcript,
  },
  snapshot: { inherited: finished, messages: shown },
};

test('side chats of all generations go on with the rules of today', () => {
  expect(prepareSideTurn(forms.current)).toEqual(forms.current.canonical);
  const [boundary, snapshot] = [forms.boundary, forms.snapshot].map(prepareSideTurn);
  // One form has the old boundary inside its first question, the other has no `canonical` at all;
  // both must give the same six messages, with today's instructions joined to "Why?".
  expect(boundary).toEqual(snapshot);
  expect(textsOf(boundary)).toEqual([
    'One',
    'First',
    expect.stringMatching(/^<side_chat_instructions>\n[^\n]* Use the tools permitted [^\n]*\n<.*>\n\nWhy\?$/),
    'Because.',
    'Really?',
    'Yes.',
  ]);
});

test.each(Object.entries(forms))('a question of the %s form can be edited', (_name, history) => {
  const second = prepareSideEdit(history, { index: 2, original: 'Really?' });
  expect(second.messages).toEqual(shown.slice(0, 2));
  // Editing "Really?" removes that question and its reply: seven messages become five in the
  // current form, six become four in the others.
  expect(prepareSideTurn(second)).toHaveLength(prepareSideTurn(history).length - 2);
  if (history.transcript) expect(second.transcript).toEqual(transcript.slice(0, 2));

  const first = prepareSideEdit(history, { index: 0, original: 'Why?' });
  const base = prepareSideTurn(first);
  expect(textsOf(base)).toEqual(['One', 'First', expect.stringContaining(`${openTag}The messages above`)]);
  // In the older forms the instructions share a message with the first question, so they must
  // outlive its removal as a message of their own.
  expect(base.at(-1)).toEqual(instructions);
});

const changed = 'This message has changed. Reopen the side chat to edit it.';
const lost = 'The original context for this message is no longer available.';
// The first three rows fail on the position or the text, the last three because `canonical` no
// longer matches the shown questions. In "a question less", two questions are shown but only
// "Really?" is left there.
test.each<[string, Partial<SideHistory>, unknown, string]>([
  ['a text that has changed', {}, { index: 0, original: 'Who?' }, changed],
  ['a reply', {}, { index: 1, original: 'Because.' }, changed],
  ['no position', {}, { index: 0.5, original: 'Why?' }, changed],
  ['a summary', { canonical: [instructions, summary, ...shown] }, { index: 0, original: 'Why?' }, lost],
  ['a question less', { canonical: [instructions, ...afterFirst] }, { index: 0, original: 'Why?' }, lost],
  ['no first question', { canonical: shown }, { index: 0, original: 'Why?' }, lost],
])('an edit is refused: %s', (_name, changes, edit, message) => {
  const history = { ...forms.current, ...changes };
  expect(() => prepareSideEdit(history, edit as { index: number })).toThrow(message);
});

// The call "c1" has no result, so its message is left out, while the half reply after it stays.
test('a tool call that was cut short is not sent again', () => {
  const canonical = [instructions, user('Look'), call('c1'), assistant('Half')];
  expect(prepareSideTurn({ ...forms.current, canonical })).toEqual([
    instructions,
    user('Look'),
    assistant('Half'),
  ]);
});
