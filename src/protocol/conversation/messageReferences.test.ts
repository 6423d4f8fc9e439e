/*
 * Runs one list of sound and damaged references through `normalizeReferences` and compares the
 * whole result, which pins the surviving entries, their order and their exact fields.
 */
import { expect, test } from 'vitest';
import { normalizeReferences } from './messageReferences.ts';

test('stored references are cleaned, and those that stand for nothing are dropped', () => {
  // ' My Cmd!! ' is trimmed and lowercased, becomes 'my-cmd-' and loses the last hyphen; '!!'
  // shrinks to '-' and then to nothing, so that command is dropped.
  expect(
    normalizeReferences([
      { kind: 'command', slug: ' My Cmd!! ', occurrence: -1 },
      { kind: 'command', slug: '!!' },
      { kind: 'skill', id: ' s1 ', name: ' ', source: 'agents', scope: 'elsewhere' },
      { kind: 'skill', slug: 'no-id' },
      { kind: 'quote', id: 'q1', quote: { text: ' x ', role: 'user', messageId: 5 } },
      { kind: 'quote', id: 'q2', quote: { text: '' } },
      { kind: 'element', id: 'e1', label: 'div', element: 'damaged', occurrence: 2 },
      { kind: 'action', slug: 'plugins' },
      null,
    ]),
  ).toEqual([
    { kind: 'command', slug: 'my-cmd', label: 'my-cmd' },
    { kind: 'skill', id: 's1', slug: 'skill', label: 'skill', source: 'agents' },
    { kind: 'quote', id: 'q1', slug: 'quote', label: 'x', quote: { text: ' x ', role: 'user' } },
    { kind: 'element', id: 'e1', slug: 'element', label: 'div', element: {}, occurrence: 2 },
  ]);
});
