/*
 * Checks the wording and rounding of the usage texts at the numbers where they change over.
 */
import { expect, test } from 'vitest';
import {
  codexUsageAlert,
  codexUsageCheckedText,
  formatLimitReset,
  usageLevel,
  usagePercent,
  usageWindowName,
} from './usageTexts.ts';

// The third row shows that percent and alert part ways: 99.6 rounds to 100 and so has the level
// 'limit', but the alert compares the raw 99.6 and still says 'Low'. In the fourth, 5400 seconds
// are 1.5 hours, rounded to 2.
test.each([
  [93.6, 18_000, '5-hour', 94, 'high', 'Low'],
  [100.4, 604_800, 'Weekly', 100, 'limit', 'Limit reached'],
  [99.6, 259_200, '3-day', 100, 'limit', 'Low'],
  [79.5, 5400, '2-hour', 80, 'high', undefined],
  [-3, null, 'Usage', 0, undefined, undefined],
])('%s percent of a window of %s seconds', (used, seconds, name, percent, level, alert) => {
  const window = { used, seconds, reset: null };
  expect(usageWindowName(seconds)).toBe(name);
  expect(usagePercent(window)).toBe(percent);
  expect(usageLevel(percent)).toBe(level);
  expect(codexUsageAlert({ checked: 1, windows: [window] })?.text).toBe(alert);
});

test('a reset is told as precisely as it matters', () => {
  const now = new Date(2026, 2, 2, 10).getTime();
  // Resets are given in seconds but `now` in milliseconds, hence the division.
  const resetIn = (hours: number) => formatLimitReset(now / 1000 + hours * 3600, now);
  expect(resetIn(3)).toMatch(/^Resets at 0?1:00/);
  expect(resetIn(3 * 24)).toMatch(/^Resets Thu 10:00/);
  expect(resetIn(7 * 24)).toBe('Resets Mar 9');
});

test('a failed reading says whether there is an earlier one', () => {
  const windows = [{ used: 1, seconds: null, reset: null }];
  expect(codexUsageCheckedText({ checked: 0, windows: [], unavailable: true })).toBe('Usage unavailable');
  expect(codexUsageCheckedText({ checked: 1, windows, unavailable: true })).toContain('showing last');
  // 240,000 less 60,000 milliseconds makes the 3 minutes.
  expect(codexUsageCheckedText({ checked: 60_000, windows }, 240_000)).toBe('Checked 3 minutes ago');
});
