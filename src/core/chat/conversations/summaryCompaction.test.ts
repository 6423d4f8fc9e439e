/*
 * Checks the history that buildCompactedMessages makes: which messages stay, how the summary is
 * worded and what working state is put behind it. The helpers build messages in the shape the
 * scans expect, and preservedStateOf cuts the working state out of the summary's text. Several
 * cases sit exactly on a limit, so a changed constant shows up here.
 */
import { expect, test } from 'vitest';
import type { CanonicalMessage } from '../../../protocol/conversation/messages.ts';
import { buildCompactedMessages } from './summaryCompaction.ts';

/**
 * Repeated because the module keeps its headline to itself; both have to change together.
 */
const HEADLINE =
  'This session is being continued from a previous conversation that ran out of context. The summary below covers the earlier portion of the conversation.';

const user = (text: string): CanonicalMessage => ({ role: 'user', text });
const call = (name: string, args: object, text = ''): CanonicalMessage => ({
  role: 'assistant',
  text,
  toolCalls: [{ id: 'c', type: 'function', function: { name, arguments: JSON.stringify(args) } }],
});
/**
 * The scan for failures needs both the tool's name and an error inside the JSON text.
 */
const toolError = (toolName: string, error: unknown): CanonicalMessage => ({
  role: 'tool',
  toolName,
  text: JSON.stringify({ error }),
});
/** What a summary of these messages says beside the summary itself. */
const preservedStateOf = (messages: CanonicalMessage[]) => {
  const text = buildCompactedMessages(messages, 'S')[0].text!;
  // Undefined when there is no state to preserve, as the whole block is then left out.
  return /<preserved_working_state>\n([\s\S]*)\n<\/preserved_working_state>$/.exec(text)?.[1];
};

test('a summary takes the place of the history, but for the latest six messages with content', () => {
  const [earlierSummary] = buildCompactedMessages([], 'Old');
  const reply: CanonicalMessage = {
    ...call('list_dir', {}, 'Reply'),
    reasoningItems: [{ id: 'r' }],
    localMeta: { at: '2026-01-01T00:00:00.000Z' },
  };
  const picture: CanonicalMessage = { role: 'user', images: [{ data: 'data:', mimeType: 'image/png' }] };
  // Seven of these count: the five numbered ones, the reply and the picture. The latest six stay,
  // so "1" goes. The earlier summary, the call without text and the result are not counted.
  const history = [
    earlierSummary,
    user('1'),
    user('2'),
    user('3'),
    user('4'),
    user('5'),
    reply,
    call('list_dir', {}),
    { role: 'tool', text: '{}' } as const,
    picture,
  ];
  // Compared at the end, since the caller's messages must not be altered when calls and reasoning
  // are removed.
  const before = structuredClone(history);
  // The results have gone, and the service refuses calls without them.
  const { reasoningItems: _reasoning, toolCalls: _calls, ...replyAlone } = reply;
  expect(buildCompactedMessages(history, ' New ')).toEqual([
    {
      role: 'system',
      text: `<conversation_summary>\n${HEADLINE}\n\nSummary:\n\nNew\n</conversation_summary>`,
      meta: { kind: 'conversation_summary' },
    },
    user('2'),
    user('3'),
    user('4'),
    user('5'),
    replyAlone,
    picture,
  ]);
  expect(history).toEqual(before);
});

test('a summary that is made during a tool call leaves that call its place', () => {
  // The result answers another id, so call "c" is still open. From there on all is kept as it is,
  // while the earlier reply "Then" loses its call.
  const open = [call('list_dir', {}, 'Now'), { role: 'tool', toolCallId: 'other', text: '{}' } as const];
  expect(
    buildCompactedMessages([user('1'), call('grep', {}, 'Then'), user('2'), ...open], 'S').slice(1),
  ).toEqual([user('1'), { role: 'assistant', text: 'Then' }, user('2'), ...open]);
});

// An empty summary leaves the headline alone, and one that already begins with it gets no second.
test.each([
  ['', HEADLINE],
  [`${HEADLINE} More.`, `${HEADLINE} More.`],
])('the headline of the summary %j stands once', (summary, body) => {
  expect(buildCompactedMessages([], summary)[0].text).toBe(
    `<conversation_summary>\n${body}\n</conversation_summary>`,
  );
});

test('a summary names the files last worked on, and the last failure that matters', () => {
  // Read from the end. The edit of a.ts comes first, so its earlier reading is passed over; d.ts,
  // c.ts, b.ts and src make five, and six.ts is not reached. Of the failures, text that is no
  // JSON, a blank error and a denial are skipped until "No such folder".
  const state = preservedStateOf([
    call('read_file', { target_file: 'six.ts' }),
    call('read_file', { target_file: 'a.ts' }),
    toolError('grep', 'No such folder'),
    call('codebase_search', { target_directories: ['src'] }),
    call('write_file', { path: ' b.ts ' }),
    call('read_file', { target_file: 'c.ts' }),
    call('read_file', { target_file: 'd.ts' }),
    call('search_replace', { file_path: 'a.ts' }),
    toolError('delete_file', 'User denied: no'),
    toolError('grep', ' '),
    { role: 'tool', toolName: 'grep', text: 'error' },
  ]);
  expect(state).toBe(
    [
      'Important files:',
      '- a.ts (edited, via search_replace)',
      '- d.ts (read, via read_file)',
      '- c.ts (read, via read_file)',
      '- b.ts (edited, via write_file)',
      '- src (searched, via codebase_search)',
      '',
      'Critical unresolved tool outcome:',
      '- grep: No such folder',
    ].join('\n'),
  );
});

test('a summary looks for files in 20 messages, and for failures in 20 results of tools', () => {
  const old = [call('read_file', { target_file: 'a.ts' }), toolError('grep', 'Broken')];
  // These have neither a tool name nor an error, so they fill up the scans without adding
  // anything.
  const results = (count: number) => Array<CanonicalMessage>(count).fill({ role: 'tool', text: '{}' });
  // With 18 results there are 20 messages, and both are found. With 19 the reading is the 21st
  // from the end and drops out, while the failure is still the 20th result. With 20 that is gone,
  // too.
  expect(preservedStateOf([...old, ...results(18)])).toMatch(/a\.ts[\s\S]*Broken/);
  expect(preservedStateOf([...old, ...results(19)])).toBe(
    'Critical unresolved tool outcome:\n- grep: Broken',
  );
  expect(preservedStateOf([...old, ...results(20)])).toBeUndefined();
});
