/*
 * Turns the raw usage numbers of an account into the names, levels and sentences that are shown. A
 * window's `used` becomes a whole percent first, and the level is judged by that, while the alert
 * looks at the unrounded number. Functions that depend on the time take `now` as a parameter, so a
 * caller can fix it.
 */
import type { CodexUsageReading, CodexUsageWindow } from '../../../protocol/settings/codexAccounts.ts';
import { relativeTimeText } from '../../kit/text/relativeTime.ts';

const HOUR = 3600;
const DAY = 24 * HOUR;
/** From here on a weekday could be this one or the next. */
const WEEKDAY_RANGE_MS = 6 * DAY * 1000;

const timeOfDay = new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' });
const weekday = new Intl.DateTimeFormat(undefined, { weekday: 'short' });
const monthAndDay = new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric' });

/** An account's name, and the plan behind it. */
export function splitAccountLabel(label: string) {
  // Only the first separator divides: 'a • b • c' gives the name 'a' and the plan 'b • c'. Without
  // one the plan is empty.
  const [name = '', ...plan] = label.split(' • ');
  return { name, plan: plan.join(' • ') };
}

export function usageWindowName(seconds: number | null): string {
  // Zero is treated like null, or it would be called '0-day'.
  if (!seconds) return 'Usage';
  if (seconds === 7 * DAY) return 'Weekly';
  return seconds % DAY === 0 ? `${seconds / DAY}-day` : `${Math.round(seconds / HOUR)}-hour`;
}

export function usagePercent({ used }: CodexUsageWindow): number {
  return Math.min(100, Math.max(0, Math.round(used)));
}

export function usageLevel(percent: number): 'limit' | 'high' | undefined {
  if (percent >= 100) return 'limit';
  return percent >= 80 ? 'high' : undefined;
}

/** What one should know without opening the meters. */
export function codexUsageAlert(reading: CodexUsageReading | undefined) {
  // The leading 0 keeps the maximum of no windows at 0 instead of -Infinity.
  const highest = Math.max(0, ...(reading?.windows ?? []).map(({ used }) => used));
  if (highest >= 100) return { level: 'limit', text: 'Limit reached' };
  return highest >= 90 ? { level: 'low', text: 'Low' } : undefined;
}

/** `reset` is in seconds, as the service gives it. */
export function formatLimitReset(reset: number, now = Date.now()): string {
  const at = new Date(reset * 1000);
  if (at.toDateString() === new Date(now).toDateString()) return `Resets at ${timeOfDay.format(at)}`;
  if (at.getTime() - now < WEEKDAY_RANGE_MS) return `Resets ${weekday.format(at)} ${timeOfDay.format(at)}`;
  return `Resets ${monthAndDay.format(at)}`;
}

export function codexUsageCheckedText(reading: CodexUsageReading | undefined, now?: number): string {
  if (!reading) return '';
  const { checked, windows, unavailable } = reading;
  // This has to come before the check for no windows, since a first reading that fails has none
  // either.
  if (unavailable) return windows.length > 0 ? 'Couldn’t check · showing last' : 'Usage unavailable';
  if (windows.length === 0) return 'No limits reported';
  return `Checked ${relativeTimeText(new Date(checked).toISOString(), now)}`;
}
