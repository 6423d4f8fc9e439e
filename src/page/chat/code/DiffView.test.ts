/*
 * Draws each diff as a string of signs, one for each line, and checks how many lines are shown
 * first.
 */
import { expect, test } from 'vitest';
import type { DiffContent, DiffLine } from '../../rows/types.ts';
import { linesToFirstChange } from './DiffView.tsx';

const types = { ' ': 'context', '-': 'del', '+': 'add', '…': 'gap' } as const;

test.each([
  ['   -+   ', 6, 'to the line after the first change'],
  [' -+ -+', 4, 'four lines at least'],
  ['   ++++++++++++   ', 11, 'the beginning of a long change'],
  ['   -', 4, 'to the end, where the first change is the last line'],
])('of the diff "%s" the first %i lines are shown: %s', (signs, shown) => {
  const diffLines: DiffLine[] = [...signs].map(sign => ({
    type: types[sign as keyof typeof types],
    content: 'x',
  }));
  // The cast is enough because linesToFirstChange reads nothing but diffLines.
  expect(linesToFirstChange({ diffLines } as DiffContent)).toBe(shown);
});
