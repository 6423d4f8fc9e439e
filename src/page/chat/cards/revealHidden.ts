/** A part of a text as it is drawn. */
export type TextPart =
  | { kind: 'text' | 'rightToLeft'; text: string }
  /** Stands for what would not be seen. */
  | { kind: 'mark'; text: string };

/** Runs of empty lines, which push what follows out of view. */
const BLANK_LINES = /\n(?:[ \t]*\n){2,}/;
/** Control characters, signs that turn the direction of a text, blanks of other kinds, and letters without a shape. */
const HIDDEN =
  /(?!(?<=\p{Extended_Pictographic}\uFE0F?)\u200D)(?:[^\P{C}\n\t]|[^\S \n\t]|[\u034F\u115F\u1160\u17B4\u17B5\u180B-\u180F\u2800\u3164\uFFA0])/u;
/** Letters that would draw what stands around them to their other side. */
const RIGHT_TO_LEFT = /[\u0590-\u08FF\uFB1D-\uFDFF\uFE70-\uFEFC\u{10800}-\u{10FFF}\u{1E800}-\u{1EFFF}]+/u;
const PARTS = new RegExp(`(${BLANK_LINES.source})|(${HIDDEN.source})\\2*|(${RIGHT_TO_LEFT.source})`, 'gu');

/** Takes apart a text that somebody has to agree to, so that it shows all that it holds, in the order it has. */
export function revealHidden(text: string): TextPart[] {
  const parts: TextPart[] = [];
  let end = 0;
  const addText = (to: number) => {
    if (to > end) parts.push({ kind: 'text', text: text.slice(end, to) });
  };
  for (const match of text.matchAll(PARTS)) {
    const [found, blankLines, hidden] = match;
    addText(match.index);
    end = match.index + found.length;
    if (blankLines) {
      const count = blankLines.split('\n').length - 2;
      parts.push({ kind: 'text', text: '\n' }, { kind: 'mark', text: `${count} blank lines` });
      parts.push({ kind: 'text', text: '\n' });
    } else if (hidden) {
      const code = hidden.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0');
      const count = found.length / hidden.length;
      parts.push({ kind: 'mark', text: `U+${code}${count > 1 ? ` × ${count}` : ''}` });
    } else {
      parts.push({ kind: 'rightToLeft', text: found });
    }
  }
  addText(text.length);
  return parts;
}
