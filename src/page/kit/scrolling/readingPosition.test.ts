/*
 * Checks which conversations are forgotten, and in what order the rest stay, once more than twenty
 * have been left.
 */
import { expect, test } from 'vitest';
import { rememberReadingPosition, type ReadingPosition } from './readingPosition.ts';

test('the conversations left last keep their place', () => {
  const position: ReadingPosition = {
    followBottom: false,
    anchorKey: 'id:1',
    anchorOffset: -4,
    scrollTop: 100,
  };
  let positions: ReadonlyMap<string, ReadingPosition> = new Map();
  const leave = (id: string) => (positions = rememberReadingPosition(positions, id, position));
  for (let n = 0; n < 20; n++) leave(`c${n}`);
  // Moves c0 from first to last, so c1 is the one that c20 pushes out.
  leave('c0');
  // Changes nothing; if it were stored, c2 would be pushed out as well.
  leave('');
  leave('c20');
  expect([...positions.keys()].slice(0, 2)).toEqual(['c2', 'c3']);
  expect([...positions.keys()].slice(-2)).toEqual(['c0', 'c20']);
});
