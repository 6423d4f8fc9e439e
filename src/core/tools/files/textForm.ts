const BYTE_ORDER_MARK = '\uFEFF';

/**
 * A new text for a file as that file writes texts: with its byte order mark, and with line ends as in the lines that stay.
 * Models see neither. A text that has Windows line ends itself is meant so.
 */
export function inFormOf(before: string, text: string): string {
  const hasMark = before.startsWith(BYTE_ORDER_MARK) && !text.startsWith(BYTE_ORDER_MARK);
  return (hasMark ? BYTE_ORDER_MARK : '') + withLineEndsOf(before, text);
}

function withLineEndsOf(before: string, text: string): string {
  if (!before.includes('\r\n') || text.includes('\r\n')) return text;
  const lineEnds = before.match(/\r?\n/g)!;
  const oldLines = before.replace(BYTE_ORDER_MARK, '').split(/\r?\n/);
  const lines = text.replace(BYTE_ORDER_MARK, '').split('\n');
  const shorter = Math.min(oldLines.length, lines.length);
  let same = 0;
  while (same < shorter && oldLines[same] === lines[same]) same++;
  let sameAtEnd = 0;
  while (sameAtEnd < shorter - same && oldLines.at(-1 - sameAtEnd) === lines.at(-1 - sameAtEnd)) sameAtEnd++;
  // A file may hold both kinds: new lines end as the first of those whose place they take.
  const newLineEnd = lineEnds[same] ?? lineEnds.at(-1)!;
  const lineEndOf = (index: number) => {
    if (index < same) return lineEnds[index] ?? newLineEnd;
    const fromEnd = lines.length - index;
    return fromEnd <= sameAtEnd ? lineEnds[oldLines.length - fromEnd]! : newLineEnd;
  };
  let index = 0;
  return text.replace(/\n/g, () => lineEndOf(index++));
}
