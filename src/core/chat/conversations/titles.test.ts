/*
 * Checks how titles are cut to length and cleaned, both from a first message and from a model's
 * answer.
 */
import { expect, test } from 'vitest';
import { sanitizeGeneratedTitle, truncateTitle } from './titles.ts';

test.each([
  ['  Fix   the\nlogin  bug ', 'Fix the login bug'],
  [' \n ', 'New Session'],
  ['a'.repeat(100), 'a'.repeat(60)],
  ['a'.repeat(59) + '😀', 'a'.repeat(59)],
])('the first message %j gives the title %j', (message, title) => {
  expect(truncateTitle(message)).toBe(title);
});

// Quotes go before final punctuation: a "!" behind the closing quote keeps the quotes. An emoji
// across the cut is dropped whole.
test.each([
  ['\n Title: x', 'Title: x'],
  ['TITLE : `Fix the login bug.`\r\nBecause...', 'Fix the login bug'],
  ['"\'Say hello\'"!', '"\'Say hello\'"'],
  ['one two three four five six seven', 'one two three four five'],
  ['b'.repeat(70), 'b'.repeat(57) + '...'],
  ['b'.repeat(56) + '😀' + 'b'.repeat(9), 'b'.repeat(56) + '...'],
  ['"...!"', ''],
  ['', ''],
])('the generated title %j becomes %j', (generated, title) => {
  expect(sanitizeGeneratedTitle(generated)).toBe(title);
});
