/*
 * Checks how a tool call and its result are put into the history: first the result message built
 * from an outcome, then the placing of that message behind its call. One request serves all tests,
 * so its id c1 links the two messages.
 */
import { expect, test } from 'vitest';
import type { ToolRequest } from '../../../protocol/conversation/toolCalls.ts';
import { appendToolHistoryMessage, buildRecoveredToolResultMessage } from './toolHistory.ts';

/**
 * The tool has to be read_file here, or the pictures would stay inside the JSON text.
 */
const request: ToolRequest = {
  toolId: 't',
  toolCallId: 'c1',
  tool: 'read_file',
  args: { target_file: 'a.png' },
  assistantText: 'Look',
  assistantTextStreamed: true,
};
const images = [{ data: 'data:', mimeType: 'image/png' }];

test.each([
  ['pictures', { result: { content: 'x', images } }, { text: '{"content":"x"}', images }],
  ['an empty list of pictures', { result: { images: [] } }, { text: '{}' }],
  ['nothing', { result: undefined }, { text: '{}' }],
  ['a failure', { error: 'No such file' }, { text: '{"error":"No such file"}' }],
])('a tool result kept here looks as if the service had sent it: %s', (_name, outcome, expected) => {
  // Strict equality also fails on a key that is present but undefined, so without pictures the
  // message must have no images key at all.
  expect(buildRecoveredToolResultMessage(request, { toolId: 't', ...outcome })).toStrictEqual({
    role: 'tool',
    toolCallId: 'c1',
    toolName: 'read_file',
    ...expected,
  });
});

test('a result comes with its call, unless the history has the call already', () => {
  const result = buildRecoveredToolResultMessage(request, { toolId: 't', result: {} });
  const completed = appendToolHistoryMessage([], request, result);
  expect(completed).toEqual([
    {
      role: 'assistant',
      text: 'Look',
      toolCalls: [
        { id: 'c1', type: 'function', function: { name: 'read_file', arguments: '{"target_file":"a.png"}' } },
      ],
    },
    result,
  ]);
  // With c1 already in the history, only the result may be added; a second call message would
  // repeat the id.
  const [call] = completed;
  expect(appendToolHistoryMessage([call], request, result)).toEqual([call, result]);
});
