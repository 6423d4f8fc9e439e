// The browser takes seconds to lay out a text of 100 kB in one node, above all when it has no blanks, has letters of many
// scripts, or changes its direction often.

/** No part of a text that still grows is as long. */
const LONG_TEXT = 2500;
/** So many characters have room in a line, roughly. */
const LINE_LENGTH = 90;
/** A text with fewer lines is laid out as a whole. */
const MANY_LINES = 200;
const LINES_OF_PART = 25;

/** A part of a text that is laid out by itself, and the lines that it will take. */
export interface TextPart {
  text: string;
  lines: number;
}

/** The text in parts between which a line may end. */
export function partsOfLongText(text: string): string[] {
  if (text.length < LONG_TEXT) return [text];
  // Between words, unless there are none.
  return text.match(/[^]{500,1000}?\s|[^]{500}|[^]+/gu) ?? [];
}

/** The text in parts that each begin a new line, when it has many. */
export function partsOfManyLines(text: string): TextPart[] {
  const pieces = text.match(/[^\n]*\n|[^\n]+/g) ?? [];
  const lines = pieces.reduce((sum, piece) => sum + linesFor(piece.length), 0);
  if (lines <= MANY_LINES) return [{ text, lines }];
  const parts: TextPart[] = [];
  let part: TextPart = { text: '', lines: 0 };
  for (const piece of pieces.flatMap(partsOfLongText)) {
    if (part.lines >= LINES_OF_PART) {
      parts.push(part);
      part = { text: '', lines: 0 };
    }
    part.text += piece;
    part.lines += linesFor(piece.length);
  }
  return [...parts, part];
}

export const linesFor = (length: number) => Math.max(1, Math.ceil(length / LINE_LENGTH));
