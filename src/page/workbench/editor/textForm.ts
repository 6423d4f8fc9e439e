import type { Text } from '@codemirror/state';

/** What an editor doesn't show of a text, and must give back as it was. */
export interface TextForm {
  byteOrderMark: string;
  /** Null when not all lines end alike; then "\r" stays in the lines. */
  lineBreak: string | null;
}

const BYTE_ORDER_MARK = '\ufeff';

export function textFormOf(text: string): TextForm {
  const breaks = [/\r\n/, /(?<!\r)\n/, /\r(?!\n)/].flatMap(each => each.exec(text)?.[0] ?? []);
  return {
    byteOrderMark: text.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : '',
    lineBreak: breaks.length > 1 ? null : (breaks[0] ?? '\n'),
  };
}

export const shownText = (text: string, { byteOrderMark }: TextForm) => text.slice(byteOrderMark.length);

export const fileText = (shown: Text, { byteOrderMark, lineBreak }: TextForm) =>
  byteOrderMark + joinedLines(shown, lineBreak ?? '\n');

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
