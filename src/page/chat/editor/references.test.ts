/*
 * Checks which limit is reported for a message, with counts on both sides of the limits and
 * repeated references that must count once.
 */
import { expect, test } from 'vitest';
import { checkReferenceLimits } from './references.ts';

/**
 * Numbering starts at 0 on each call, so a second call repeats the slugs and ids of the first: 16
 * and 3 commands make 19 references but 16 distinct ones.
 */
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
  // Two of these skills make 200,000 bytes and fit, three make 300,000 and don't. Nine are too
  // large as well, yet their number is reported first.
  const skills = some(10, 'skill').map(({ id }) => ({ id, bytes: 100_000 }));
  expect(checkReferenceLimits(references, skills)).toBe(expected);
});
