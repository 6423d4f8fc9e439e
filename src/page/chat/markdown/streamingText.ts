// A text that streams in ends anywhere, often in the middle of its markup. Drawn as it stands, the text above a list
// would first be a heading, a link would show its address, and a table its bars. So markup that has no end yet gets one,
// and what can't be read yet waits for the rest of it.

/** Of a longer paragraph only the last line is looked at. */
const LONG_PARAGRAPH = 4000;

/** The part of an unfinished text that can be shown; a code block only once it is complete. */
export function readableText(text: string): string {
  const fence = openFenceStart(text);
  return fence === -1 ? withWholeMarkup(text) : text.slice(0, fence).trimEnd();
}

/** Where a code block begins that has no end yet, or -1. */
function openFenceStart(text: string): number {
  let fences = 0;
  let last = -1;
  for (let at = text.indexOf('```'); at >= 0; at = text.indexOf('```', at + 3)) {
    fences++;
    last = at;
  }
  return fences % 2 === 1 ? last : -1;
}

/** What may still become a list, a line, a fence, or the underline of a heading. */
const onlyMarkers = /^[ \t]*(?:[-*+>#=|:~`_ \t]+|[-*+> \t]*\d{1,9}[.)][ \t]*)$/;

/** After these a number is most likely that of a list's next item. */
const beforeItem = /(?::|(?:^|\n)[ \t>]*(?:[-*+]|\d{1,9}[.)])[ \t].*)$/;

/** The same with unfinished code blocks. */
export function withWholeMarkup(text: string): string {
  const paragraphStart = text.lastIndexOf('\n\n') + 1;
  const isLong = text.length - paragraphStart > LONG_PARAGRAPH;
  const start = isLong ? text.length - LONG_PARAGRAPH : paragraphStart;
  const paragraph = text.slice(start);
  const tableStart = startOfUnknownTable(paragraph);
  if (tableStart !== -1) return text.slice(0, start + tableStart);

  const inlineStart = startOfInline(paragraph);
  const isWhole = isLong && inlineStart === 0;
  const readable = isWhole
    ? paragraph
    : paragraph.slice(0, inlineStart) + closeInline(paragraph.slice(inlineStart));
  const lineStart = start + readable.lastIndexOf('\n') + 1;
  const shown = text.slice(0, start) + readable;
  const line = shown.slice(lineStart);
  const waits =
    onlyMarkers.test(line) ||
    (/^[ \t]*\d{1,2}$/.test(line) && beforeItem.test(shown.slice(0, lineStart).slice(-500).trimEnd()));
  return waits ? shown.slice(0, lineStart) : shown;
}

/** A table is one only from its second line on, which tells its columns. */
function startOfUnknownTable(paragraph: string): number {
  const lines = paragraph.split('\n');
  const end = lines.at(-1) ? lines.length : lines.length - 1;
  let head = end;
  while (head > 0 && lines[head - 1]!.trimStart().startsWith('|')) head--;
  const completeRows = lines.length - 1 - head;
  return head === end || completeRows >= 2 ? -1 : paragraph.length - lines.slice(head).join('\n').length;
}

/** Behind the last marker of a list's item, a heading or a table's cell: markup doesn't reach over it. */
function startOfInline(paragraph: string): number {
  const markers = /^[ \t>]*(?:(?:[-*+]|\d{1,9}[.)]|#{1,6})[ \t]+|\|(?:.*\|)?)/gm;
  const last = [...paragraph.matchAll(markers)].at(-1);
  return last ? last.index + last[0].length : 0;
}

const wholeCode = /(?<!`)(`+)(?!`)[^]*?[^`]\1(?!`)/g;
const wholeLink = /!?\[[^[\]]*\](?:\([^()]*(?:\([^()]*\)[^()]*)*\)|(?=\s*[^\s(]))/g;
const openLink = /!?\[(?:[^[\]\n]{0,60}|[^[\]\n]*\](?:\(\S*(?:\s+["'(][^"')]*["']?)?)?\s*)$/;
/** It may still become emphasis, a character reference or an escaped character. */
const openEnd = /(?:[*_~]+|&#?\w{0,8}|\\|(?<!\S)!)$/;

function closeInline(text: string): string {
  const blank = (part: string) => 'x'.repeat(part.length);
  // Of the same length as the text, without the markup that is complete.
  const masked = text.replace(/\\[^]/g, blank).replace(wholeCode, blank).replace(wholeLink, blank);
  const code = masked.indexOf('`');
  if (code !== -1) {
    const [ticks] = /^`+/.exec(masked.slice(code))!;
    const content = text.slice(code + ticks.length).replace(/`+$/, '');
    const before = masked.slice(0, code);
    return text.slice(0, code) + (content.trim() && ticks + content + ticks) + openEmphasis(before);
  }
  const end = masked.replace(openLink, '').replace(openEnd, '').length;
  const closing = openEmphasis(masked.slice(0, end));
  const readable = text.slice(0, end);
  return closing ? readable.trimEnd() + closing : readable;
}

const letter = /[\p{L}\p{N}]/u;

/** What ends the emphasis that the text leaves open. */
function openEmphasis(text: string): string {
  const open: string[] = [];
  for (const { 0: run, index } of text.matchAll(/\*+|_+|~~/g)) {
    const before = text[index - 1] ?? ' ';
    const after = text[index + run.length] ?? ' ';
    const opens =
      run === '**' ? /\D/.test(before) && /\S/.test(after) : !letter.test(before) && letter.test(after);
    if (open.at(-1) === run && /\S/.test(before)) open.pop();
    else if (opens) open.push(run);
  }
  return open.reverse().join('');
}
