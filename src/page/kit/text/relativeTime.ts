/**
 * Turns a time given as text into words for how long ago it was, or into a date in the user's
 * locale. Both relative forms take unit and count from the same function, so they can't disagree,
 * and text that is no time gives an empty string in all of them.
 */
const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
/**
 * Leap days don't count, and there are no weeks or months: 364 days read "364 days ago", 365 read
 * "1 year ago".
 */
const YEAR = 365 * DAY;

type Unit = 'now' | 'minute' | 'hour' | 'day' | 'year';

/** How long ago it was, in the largest unit that fits; what lies ahead counts as now. */
function relativeTimeParts(at: string, now: number): { unit: Unit; count: number } | null {
  const passed = now - Date.parse(at);
  if (Number.isNaN(passed)) return null;
  // The checks run from the smallest unit up, each relying on the ones before it. A negative
  // difference ends here, so no count is ever negative.
  if (passed < MINUTE) return { unit: 'now', count: 0 };
  if (passed < HOUR) return { unit: 'minute', count: Math.floor(passed / MINUTE) };
  if (passed < DAY) return { unit: 'hour', count: Math.floor(passed / HOUR) };
  if (passed < YEAR) return { unit: 'day', count: Math.floor(passed / DAY) };
  return { unit: 'year', count: Math.floor(passed / YEAR) };
}

/** "2 days ago"; empty when the text is no time. */
export function relativeTimeText(at: string, now = Date.now()): string {
  const parts = relativeTimeParts(at, now);
  if (!parts) return '';
  const { unit, count } = parts;
  return unit === 'now' ? 'just now' : `${count} ${unit}${count === 1 ? '' : 's'} ago`;
}

/** "2d" */
export function shortRelativeTime(at: string, now = Date.now()): string {
  const parts = relativeTimeParts(at, now);
  if (!parts) return '';
  // The first letter is enough while no two counted units share one; a month would clash with the
  // minute.
  return parts.unit === 'now' ? 'now' : `${parts.count}${parts.unit[0]}`;
}

const dateTimeFormat = new Intl.DateTimeFormat(undefined, {
  year: 'numeric',
  month: 'short',
  day: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
});

export function formatDateTime(at: string): string {
  const date = new Date(at);
  // Formatting an invalid date would throw a RangeError.
  return Number.isNaN(date.getTime()) ? '' : dateTimeFormat.format(date);
}
