/*
 * Checks what `trimCommand` strips and keeps, and that a long gap inside a command costs little
 * time.
 */
import { expect, test } from 'vitest';
import { processorTime } from '../../../testing/processorTime.ts';
import { trimCommand } from './prompts.ts';

test('a command loses the blanks around it, and 100,000 empty lines within it hold up nobody', () => {
  expect(trimCommand(' \n\tls  -l\u00A0\n ')).toBe('ls  -l\u00A0');
  expect(trimCommand(' \n')).toBe('');
  // The `b` keeps the gap from being a trailing one, so a pattern retrying at each newline would
  // need quadratic time.
  const long = `a${'\n'.repeat(100_000)}b`;
  const begin = processorTime();
  expect(trimCommand(`${long}\n`)).toBe(long);
  // It takes less than a millisecond.
  expect(processorTime() - begin).toBeLessThan(1000);
});
