// The browser takes seconds to lay out a text of 100 kB in one node, above all when it has no blanks.

/** No part of a text that still grows is as long. */
const LONG_TEXT = 2500;
const LINES_OF_PART = 100;
/** So many characters have room in a line, roughly. */
const LINE_LENGTH = 90;

/** The text in parts between which a line may end. */
export function partsOfLongText(text: string): string[] {
  if (text.length < LONG_TEXT) return [text];
  // Between words, unless there are none.
  return text.match(/[^]{500,1000}?\s|[^]{500}|[^]+/gu) ?? [];
}

/** The text in parts of whole lines, with the lines that each will take. */
export function partsOfManyLines(text: string): { text: string; lines: number }[] {
  const lines = text.match(/.*\n|.+/g) ?? [];
  const parts: { text: string; lines: number }[] = [];
  for (let start = 0; start < lines.length; start += LINES_OF_PART) {
    const some = lines.slice(start, start + LINES_OF_PART);
    const shown = some.reduce((sum, line) => sum + Math.max(1, Math.ceil(line.length / LINE_LENGTH)), 0);
    parts.push({ text: some.join(''), lines: shown });
  }
  return parts;
}
