import type { Text } from '@codemirror/state';

/** What an editor doesn't show of a text, and must give back as it was. */
export interface TextForm {
  byteOrderMark: string;
  lineEnds: LineEnds;
}

/** One for all lines, or that of each line but the last when they differ. */
export type LineEnds = string | readonly string[];

const BYTE_ORDER_MARK = '\ufeff';

export function textFormOf(text: string): TextForm {
  const kinds = [/\r\n/, /(?<!\r)\n/, /\r(?!\n)/].flatMap(each => each.exec(text)?.[0] ?? []);
  return {
    byteOrderMark: text.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : '',
    lineEnds: kinds.length > 1 ? text.match(/\r\n?|\n/g)! : (kinds[0] ?? '\n'),
  };
}

export const shownText = (text: string, { byteOrderMark }: TextForm) => text.slice(byteOrderMark.length);

export const fileText = (shown: Text, { byteOrderMark, lineEnds }: TextForm) =>
  byteOrderMark + (typeof lineEnds === 'string' ? joinedLines(shown, lineEnds) : endedLines(shown, lineEnds));

/** Other programs, and with them all line numbers from elsewhere, count no line that ends with "\r" among others. */
export function shownLineNumber(line: number, { lineEnds }: TextForm): number {
  if (typeof lineEnds === 'string') return line;
  let index = 0;
  for (let left = line - 1; left > 0 && index < lineEnds.length; index++)
    if (lineEnds[index] !== '\r') left--;
  return index + 1;
}

/** An edit leaves most parts of a text as they are, and their strings too: with each letter, a long one would take longer
 *  than everything else. */
const joinedParts = new WeakMap<Text, { lineBreak: string; joined: string }>();

function joinedLines(text: Text, lineBreak: string): string {
  const known = joinedParts.get(text);
  if (known?.lineBreak === lineBreak) return known.joined;
  const joined = text.children
    ? text.children
        .map(part => joinedLines(part, lineBreak))
        .reduce((before, part) => before + lineBreak + part)
    : text.sliceString(0, undefined, lineBreak);
  joinedParts.set(text, { lineBreak, joined });
  return joined;
}

const endedParts = new WeakMap<Text, { ends: readonly string[]; before: number; ended: string }>();

/** Each line with its own end; `before` counts the lines before this part of the text. */
function endedLines(text: Text, ends: readonly string[], before = 0): string {
  const known = endedParts.get(text);
  if (known?.ends === ends && known.before === before) return known.ended;
  let ended = '';
  let index = before;
  if (text.children) {
    for (const part of text.children) {
      ended += endedLines(part, ends, index);
      index += part.lines;
    }
  } else {
    for (const line of text.iterLines()) {
      // With nothing between them, "\r" and "\n" would be read as one end.
      const isCut = line === '' && ends[index] === '\n' && ends[index - 1] === '\r';
      ended += line + (isCut ? '\r\n' : (ends[index] ?? ''));
      index++;
    }
  }
  endedParts.set(text, { ends, before, ended });
  return ended;
}
