/** A part of a text as it is drawn. */
export type TextPart =
  | { kind: 'text' | 'rightToLeft'; text: string }
  /** Stands for what would not be seen. */
  | { kind: 'mark'; text: string }
  /** The rest of a text with very many signs: marks stand in it as words, and all of it runs from left to right. */
  | { kind: 'asWritten'; text: string };

/** Runs of empty lines, which push what follows out of view. */
const BLANK_LINES = /\n(?:[ \t]*\n){2,}/;
/** Control characters, signs that turn the direction of a text, blanks of other kinds, and all that has no shape of its own:
 *  two files could differ in nothing else. */
const HIDDEN = /[^\P{C}\n\t]|[^\S \n\t]|[\p{Default_Ignorable_Code_Point}\u2800\uFFFC]/u;
/** Letters that would draw what stands around them to their other side. */
export const RIGHT_TO_LEFT =
  /[\u0590-\u08FF\uFB1D-\uFDFF\uFE70-\uFEFC\u{10800}-\u{10FFF}\u{1E800}-\u{1EFFF}]+/u;
/** Unicode's own set of pictographs lacks some that keyboards write. */
const PICTOGRAPH = String.raw`[\p{Emoji}&&\p{Extended_Pictographic}]\p{Emoji_Modifier}?\uFE0F?`;
const EMOJI = String.raw`\p{Emoji_Keycap_Sequence}|\p{RGI_Emoji_Tag_Sequence}|${PICTOGRAPH}(?:\u200D${PICTOGRAPH})*`;
/** Those whose words have joiners. */
const SCRIPTS = 'Arab Syrc Mong Deva Beng Guru Gujr Orya Taml Telu Knda Mlym Sinh Mymr Khmr'.split(' ');
const JOINED_LETTER = String.raw`[[\p{L}\p{M}]&&[${SCRIPTS.map(script => `\\p{scx=${script}}`).join('')}]]`;
const JOINER = String.raw`[\u200C\u200D](?<=${JOINED_LETTER}.)(?=${JOINED_LETTER})`;
/** Hidden signs that no name needs. Others are common: macOS puts a narrow blank into the names of screenshots, and words of
 *  some languages have a joiner. */
const MISLEADING = /([\p{Cc}\p{Bidi_Control}\u00AD\u200B\u2028\u2029\u2060-\u2064\uFEFF\uFFFC])\1*/gu;
/** The browser takes seconds for tens of thousands. */
const MOST_PARTS = 500;
/** Apart, the halves of a word would change places. */
const RIGHT_TO_LEFT_WORD = `${RIGHT_TO_LEFT.source}(?:${JOINER}${RIGHT_TO_LEFT.source})*`;
const PARTS = new RegExp(
  `(${BLANK_LINES.source})|${EMOJI}|${JOINER}|(${HIDDEN.source})\\2*|(${RIGHT_TO_LEFT_WORD})`,
  'gv',
);

/** Takes apart a text that somebody has to agree to, so that it shows all that it holds, in the order it has. */
export function revealHidden(text: string): TextPart[] {
  const parts: TextPart[] = [];
  let end = 0;
  const addText = (to: number) => {
    if (to > end) parts.push({ kind: 'text', text: text.slice(end, to) });
  };
  for (const match of text.matchAll(PARTS)) {
    const [found, blankLines, hidden, rightToLeft] = match;
    // An emoji, or a joiner within a word: neither is taken out of the text around it.
    if (!blankLines && !hidden && !rightToLeft) continue;
    addText(match.index);
    if (parts.length > MOST_PARTS) return [...parts, asWritten(text.slice(match.index))];
    end = match.index + found.length;
    if (blankLines) {
      parts.push({ kind: 'text', text: '\n' }, { kind: 'mark', text: nameOf(found, hidden) });
      parts.push({ kind: 'text', text: '\n' });
    } else if (hidden) {
      parts.push({ kind: 'mark', text: nameOf(found, hidden) });
    } else {
      parts.push({ kind: 'rightToLeft', text: found });
    }
  }
  addText(text.length);
  return parts;
}

function asWritten(text: string): TextPart {
  const written = text.replace(PARTS, (found: string, blankLines?: string, hidden?: string) => {
    if (blankLines) return `\n[${nameOf(found, hidden)}]\n`;
    return hidden ? `[${nameOf(found, hidden)}]` : found;
  });
  return { kind: 'asWritten', text: written };
}

/** Of a hidden character, or of blank lines. */
function nameOf(found: string, hidden: string | undefined) {
  if (!hidden) return `${found.split('\n').length - 2} blank lines`;
  const code = hidden.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0');
  const count = found.length / hidden.length;
  return `U+${code}${count > 1 ? ` × ${count}` : ''}`;
}

/** Signs that make code read as something else than it does; all of them are visible in an editor. */
const MISLEADING_IN_CODE = new RegExp(`(?:(?![\\t\\n\\r])${MISLEADING.source})+`, 'gu');

/** Names such signs in highlighted code. They stay in it, for whoever copies it, but turn nothing around any more. Those
 *  that follow each other share one mark: there can be a hundred thousand. */
export function markSigns(html: string): string {
  return html.replace(MISLEADING_IN_CODE, found => {
    const names = found.replace(MISLEADING, (same: string, sign: string) => `${nameOf(same, sign)} `);
    return `<span class="marked-sign" data-name="${names.trimEnd()}">${found}</span>`;
  });
}

/** Such a name where there is room for plain text alone. */
export const nameInWords = (name: string) =>
  name.replace(MISLEADING, (found: string, sign: string) => `[${nameOf(found, sign)}]`);

/** Takes apart a name so that it can't pass for another one. */
export function revealSigns(name: string): TextPart[] {
  const parts: TextPart[] = [];
  let end = 0;
  for (const { 0: found, 1: sign, index } of name.matchAll(MISLEADING)) {
    if (index > end) parts.push({ kind: 'text', text: name.slice(end, index) });
    parts.push({ kind: 'mark', text: nameOf(found, sign) });
    end = index + found.length;
  }
  if (end < name.length) parts.push({ kind: 'text', text: name.slice(end) });
  return parts;
}
