/**
 * Finds a short title in the first line of a thought that is not blank.
 */
const MIN_LENGTH = 3;
const MAX_LENGTH = 80;
const MAX_WORDS = 10;

/** The heading that a thought begins with, or an empty text. */
export function reasoningTitle(text: string): string {
  const line = /\S.*/.exec(text)?.[0].trim() ?? '';
  // The bold marks must enclose the whole line, so "**Bold** at the beginning only" gives no
  // title.
  const heading = /^#{1,6}\s+(.+)$/.exec(line) ?? /^(?:\*\*(.+)\*\*|__(.+)__)$/.exec(line);
  const title = (heading?.[1] ?? heading?.[2] ?? '')
    .replace(/[`*_]/g, '')
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/[:：]\s*$/, '')
    .trim();
  const fits =
    title.length >= MIN_LENGTH && title.length <= MAX_LENGTH && title.split(' ').length <= MAX_WORDS;
  return fits ? title : '';
}
