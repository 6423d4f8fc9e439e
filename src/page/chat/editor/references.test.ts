import { expect, test } from 'vitest';
import { checkReferenceLimits, normalizeReferences } from './references.ts';

test('stored references are cleaned, and those that stand for nothing are dropped', () => {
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
    { kind: 'quote', id: 'q1', slug: 'quote', label: 'quote', quote: { text: ' x ', role: 'user' } },
    { kind: 'element', id: 'e1', slug: 'element', label: 'div', element: {}, occurrence: 2 },
  ]);
});

const some = (count: number, kind: string) =>
  Array.from({ length: count }, (_, index) => ({ kind, slug: `s${index}`, id: `id${index}` }));

test.each([
  ['16 commands, some twice', [...some(16, 'command'), ...some(3, 'command')], ''],
  ['17 commands', some(17, 'command'), 'Use up to 16 commands in one message.'],
  ['9 skills', some(9, 'skill'), 'Attach up to 8 skills in one message.'],
  ['11 elements', some(11, 'element'), 'Add up to 10 browser elements to one message.'],
  ['one large skill twice and another', [...some(2, 'skill'), ...some(2, 'skill')], ''],
  [
    'three large skills',
    some(3, 'skill'),
    'Attached skills are too large to send together (limit 200 KB). Remove a skill and send again.',
  ],
])('limits of a message: %s', (_name, references, expected) => {
  const skills = some(10, 'skill').map(({ id }) => ({ id, bytes: 100_000 }));
  expect(checkReferenceLimits(references, skills)).toBe(expected);
});
