import type { TranscriptRow } from './types.ts';

/**
 * Whether the rows from one place up to another end with just this reply. A thought or a step of the service's own parts
 * the words of one reply into several rows.
 */
export function endsWithReply(
  rows: readonly TranscriptRow[],
  start: number,
  end: number,
  reply: string,
): boolean {
  if (rows[end - 1]?.type !== 'llm_message') return false;
  let left = withoutSpace(reply);
  for (let index = end - 1; index >= start && left; index--) {
    const row = rows[index]!;
    if (row.type !== 'llm_message') continue;
    const words = withoutSpace(row.text);
    if (!left.endsWith(words)) return false;
    left = left.slice(0, left.length - words.length);
  }
  return !left;
}

const withoutSpace = (text: string) => text.replace(/\s+/g, '');
