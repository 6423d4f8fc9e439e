/*
 * Checks the long and the short form of a passed time near the edges of the units, against a fixed
 * present, so that the computer's clock doesn't matter.
 */
import { expect, test } from 'vitest';
import { formatDateTime, relativeTimeText, shortRelativeTime } from './relativeTime.ts';

const now = Date.parse('2026-03-01T12:00:00Z');
const MINUTE = 60_000;
const HOUR = 60 * MINUTE;

// Counts are rounded down: 90 minutes are 1.5 hours and read as 1.
test.each([
  [-5 * MINUTE, 'just now', 'now'],
  [59_999, 'just now', 'now'],
  [MINUTE, '1 minute ago', '1m'],
  [90 * MINUTE, '1 hour ago', '1h'],
  [25 * HOUR, '1 day ago', '1d'],
  [48 * HOUR, '2 days ago', '2d'],
  [400 * 24 * HOUR, '1 year ago', '1y'],
])('%d ms ago reads %j', (passed, long, short) => {
  const at = new Date(now - passed).toISOString();
  expect(relativeTimeText(at, now)).toBe(long);
  expect(shortRelativeTime(at, now)).toBe(short);
});

test('what is no time has no text', () => {
  expect([relativeTimeText('soon'), shortRelativeTime(''), formatDateTime('soon')]).toEqual(['', '', '']);
});
