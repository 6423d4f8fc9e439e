// A text that streams in ends anywhere, often in the middle of its markup. Drawn as it stands, the text above a list
// would first be a heading, a link would show its address, and a table its bars. So markup that has no end yet gets one,
// and what can't be read yet waits for the rest of it.

/** Of a longer paragraph only the last line is looked at. */
const LONG_PARAGRAPH = 4000;

/** The part of an unfinished text that can be shown; a code block only once it is complete. */
export function readableText(text: string): string {
  const fence = openFenceStart(text);
  return fence === -1 ? completeMarkup(text) : text.slice(0, fence).trimEnd();
}

/** The same with unfinished code blocks. */
export function withWholeMarkup(text: string): string {
  return openFenceStart(text) === -1 ? completeMarkup(text) : text;
}

/** What can stand in front of a code block in its line. */
const beforeFence = /^[ \t>]*(?:(?:[-*+]|\d{1,9}[.)])[ \t]+)*$/;

/** Where the line begins that opens a code block without an end, or -1. */
function openFenceStart(text: string): number {
  let open = { at: -1, length: 0 };
  let end = 0;
  for (let at = text.indexOf('```'); at >= 0; at = text.indexOf('```', end)) {
    end = at + 3;
    while (text[end] === '`') end++;
    const lineStart = text.lastIndexOf('\n', at) + 1;
    const lineEnd = text.indexOf('\n', end);
    const behind = text.slice(end, lineEnd === -1 ? undefined : lineEnd);
    if (behind.includes('`') || !beforeFence.test(text.slice(lineStart, at))) continue;
    const length = end - at;
    if (open.at === -1) open = { at: lineStart, length };
    // One of fewer marks, or with a language, belongs to the code.
    else if (length >= open.length && behind.trim() === '') open = { at: -1, length: 0 };
  }
  return open.at;
}

/** What may still become a list, a line, a fence, or the underline of a heading. */
const onlyMarkers = /^(?:[-*+>#=|:~`_ \t]+|[-*+> \t]*\d{1,9}[.)]?[ \t]*)$/;

function completeMarkup(text: string): string {
  const paragraphStart = text.lastIndexOf('\n\n') + 1;
  const isLong = text.length - paragraphStart > LONG_PARAGRAPH;
  const start = isLong ? text.length - LONG_PARAGRAPH : paragraphStart;
  const paragraph = text.slice(start);
  const tableEnd = endOfReadableTable(paragraph);
  if (tableEnd !== -1) return text.slice(0, start + tableEnd);

  const inlineStart = startOfInline(paragraph);
  const isWhole = isLong && inlineStart === 0;
  const readable = isWhole
    ? paragraph
    : paragraph.slice(0, inlineStart) + closeInline(paragraph.slice(inlineStart));
  const lineStart = start + readable.lastIndexOf('\n') + 1;
  const shown = text.slice(0, start) + readable;
  return onlyMarkers.test(shown.slice(lineStart)) ? shown.slice(0, lineStart) : shown;
}

/** A table is one only from its second line on, which tells its columns. Its rows come as a whole, for each word in them
 *  can move all columns. -1 when all can be shown. */
function endOfReadableTable(paragraph: string): number {
  const lines = paragraph.split('\n');
  const end = lines.at(-1) ? lines.length : lines.length - 1;
  let head = end;
  while (head > 0 && lines[head - 1]!.trimStart().startsWith('|')) head--;
  const completeRows = lines.length - 1 - head;
  const isKnown = head === end || completeRows >= 2 || /[^-|:\s]/.test(lines[head + 1] ?? '');
  if (!isKnown) return paragraph.length - lines.slice(head).join('\n').length;
  return head < end && completeRows >= 2 ? paragraph.lastIndexOf('\n') + 1 : -1;
}

/** Behind the last marker of a list's item, a heading or a code block: markup doesn't reach over it. */
function startOfInline(paragraph: string): number {
  const markers = /^[ \t>]*(?:(?:[-*+]|\d{1,9}[.)]|#{1,6})[ \t]+|(?:```|~~~).*)/gm;
  const last = [...paragraph.matchAll(markers)].at(-1);
  return last ? last.index + last[0].length : 0;
}

const wholeCode = /(?<!`)(`+)(?!`)[^]*?[^`]\1(?!`)/g;
const wholeLink = /!?\[[^[\]]*\](?:\([^()]*(?:\([^()]*\)[^()]*)*\)|(?=\s*[^\s(]))/g;
const openLink = /!?\[(?:[^\]\n]{0,60}|[^\]\n]*\](?:\((?:<[^>\n]*>?|\S*)(?:\s+["'(][^"')]*["']?)?)?\s*)$/;
/** It may still become emphasis, a character reference or an escaped character. */
const openEnd = /(?:[*_~]+|&#?\w{0,8}|\\|(?<!\S)!)$/;

function closeInline(text: string): string {
  const blank = (part: string) => 'x'.repeat(part.length);
  // Of the same length as the text, without the markup that is complete.
  const masked = text.replace(/\\[^]/g, blank).replace(wholeCode, blank).replace(wholeLink, blank);
  const code = masked.indexOf('`');
  const beforeLink = masked.replace(openLink, '');
  if (code !== -1 && code < beforeLink.length) {
    const [ticks] = /^`+/.exec(masked.slice(code))!;
    const content = text.slice(code + ticks.length).replace(/[`\s]+$/, '');
    // Before a blank it is most likely none.
    if (/^\S/.test(content))
      return text.slice(0, code) + ticks + content + ticks + openEmphasis(`${masked.slice(0, code)}x`);
  }
  const end = beforeLink.replace(/`+$/, '').replace(openEnd, '').length;
  const closing = openEmphasis(masked.slice(0, end));
  const readable = text.slice(0, end);
  return closing ? readable.trimEnd() + closing : readable;
}

/** What ends the emphasis that the text leaves open. */
function openEmphasis(text: string): string {
  const open: string[] = [];
  for (const { 0: run, index } of text.matchAll(/\*+|_+|~~/g)) {
    const before = text[index - 1] ?? ' ';
    const after = text[index + run.length] ?? ' ';
    // Much of it is no markup, as in "*.ts", "x**2" or "a._b".
    const opens =
      run === '**'
        ? /\W/.test(before) && /[^\s/]/.test(after)
        : (/[^\p{L}\p{N}\p{Sc}./\\]/u.test(before) && /[\p{L}\p{N}*_~]/u.test(after)) ||
          (/\s/.test(before) && /[\p{Ps}\p{Pi}"']/u.test(after));
    let left = run;
    while (/\S/.test(before) && open.length > 0 && left.startsWith(open.at(-1)!)) {
      left = left.slice(open.pop()!.length);
    }
    if (left === run && opens) open.push(...(run.length === 3 ? [run.slice(2), run.slice(1)] : [run]));
  }
  return open.reverse().join('');
}
