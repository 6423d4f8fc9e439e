/*
 * Checks that Markdown read bit by bit is drawn as the same HTML as when it is read at once, that
 * little of a growing text is read again, and that large or odd input stays quick and whole.
 * Pieces from a MarkdownReader go through drawn, and whole texts through drawnAtOnce, so that two
 * strings can be compared. A reader keeps what it has read between calls, so a test of growing
 * text passes ever longer beginnings to one reader.
 */
import type { ComponentProps } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { processorTime } from '../../../../testing/processorTime.ts';
import { Markdown, MarkdownPieces } from './Markdown.tsx';
import { MarkdownReader } from './markdownPieces.ts';

/**
 * Much of this changes its meaning with later lines: the === makes a heading of both lines above
 * it, "goes on" still belongs to the quote, and the list and the rule between the tildes are code.
 */
const document = `# Uploads

Text with **bold**, \`code\` and a [link](https://docs.test "title").
Setext heading
===

- one

  \`\`\`ts
  const a = 1;

  const b = 2;
  \`\`\`
- two
  - nested

1. first
1. second

| a | b |
| - | - |
| 1 | 2 |

> quote
goes on

<b>not HTML</b>

    indented code

~~~
- no list

***
~~~
***
End`;

/**
 * Without line breaks, so a difference in these alone fails no test.
 */
const drawn = (pieces: ReturnType<MarkdownReader['read']>) =>
  renderToStaticMarkup(<MarkdownPieces pieces={pieces} />).replaceAll('\n', '');
const drawnAtOnce = (text: string) => renderToStaticMarkup(<Markdown text={text} />).replaceAll('\n', '');

test('a text that arrives letter by letter looks at each moment as if it had come at once', () => {
  const reader = new MarkdownReader('');
  // Each letter ends one text, so markers are also cut in half, as in "**bo" or a fence of two
  // backticks.
  for (let end = 1; end <= document.length; end++) {
    const text = document.slice(0, end);
    expect(drawn(reader.read(text, true))).toBe(drawnAtOnce(text));
  }
  // The same text once more, now as complete: what was held back for a growing text has to appear.
  expect(drawn(reader.read(document, false))).toBe(drawnAtOnce(document));
  // Two equal results could both be wrong, so one is also checked by itself.
  expect(drawnAtOnce(document)).toContain('&lt;b&gt;not HTML&lt;/b&gt;');
});

// In the third case nothing closes the cells: the second td ends the first by endedBy, and a tr
// ends both the cell and its row. In the fourth, blink goes but its words stay, and the link loses
// its address.
test.each([
  [
    '<p align="center">\n  <a href="docs/a.md"><img src="a.png" width="40" onerror="x()"></a>\n</p>',
    '<p align="center">  <a href="docs/a.md" title="docs/a.md"><img src="a.png" width="40"/></a></p>',
  ],
  [
    '<details open>\n<summary>More</summary>\n\n- **one**\n\n</details>\n\nEnd',
    '<details open=""><summary>More</summary><ul><li><strong>one</strong></li></ul></details><p>End</p>',
  ],
  [
    '<table><tr><td>a<td>b<tr><td colspan=2>c</table>',
    '<table><tr><td>a</td><td>b</td></tr><tr><td colSpan="2">c</td></tr></table>',
  ],
  [
    'H<sub>2</sub>O &amp; <blink>words</blink><br>1 < 2 <a href="javascript:x()">no</a> <b>open',
    '<p>H<sub>2</sub>O &amp; words<br/>1 &lt; 2 <a>no</a> <b>open</b></p>',
  ],
  [
    '<div>\n<script>alert("<b>")</script><style>p {}</style><iframe src="https://a.test">x</iframe>&lt;b&gt;\n</div>',
    '<div>&lt;b&gt;</div>',
  ],
  ['- <ul><li>one\n\nEnd </li>', '<ul><li><ul><li>one</li></ul></li></ul><p>End </p>'],
  ['<!-- a\n\nb --><b>c</b>', '<b>c</b>'],
])('of the HTML in a document only what is harmless is drawn: %s', (text, expected) => {
  // Plain pictures instead of the page's own, which may show a button first.
  const pictures = { img: (props: ComponentProps<'img'>) => <img {...props} /> };
  const html = renderToStaticMarkup(<Markdown text={text} drawsHtml components={pictures} />);
  expect(html.replace(/^<link[^>]*>/, '').replaceAll('\n', '')).toBe(expected);
});

test.each(['<a "', '<b>', '<a" "', '<!-', '<script>', '<p', "<i '"])(
  'a document full of %s is read in no time',
  tag => {
    // The div begins an HTML block that only a blank line would end, so all 200,000 repeats are in
    // it. For the first case these are 800 kB.
    const text = `<div>\n${`${tag.repeat(2000)}\n`.repeat(100)}`;
    const start = processorTime();
    renderToStaticMarkup(<Markdown text={text} drawsHtml />);
    expect(processorTime() - start).toBeLessThan(20_000);
  },
);

test.each([
  ['paragraph', (index: number) => `word${index} `],
  ['paragraph with line breaks', (index: number) => `word${index}${index % 9 ? ' ' : '\n'}`],
  ['numbered list', (index: number) => `1. item ${index}\n`],
  ['many paragraphs', (index: number) => `*Paragraph* ${index}.\n\n`],
])('of a long %s only the end is read again', (_, part) => {
  const { text, pieces } = readInParts(part);
  // A long numbered list is drawn as several, so the seams are taken out before comparing. Their
  // start numbers are not compared.
  const joined = drawn(pieces).replace(/<\/ol><ol start="\d+" class="continues">/g, '');
  expect(joined.replace(/\s+/g, ' ')).toBe(drawnAtOnce(text).replace(/\s+/g, ' '));
});

test.each([
  ['paid on 2026-03-14, at 10:00-12:00', ['2026-03-14,', '10:00-12:00']],
  ['about 12 500 € for 3 ships', ['12 500 €']],
  ['港湾株式会社-東京', []],
  [`see ${'long-'.repeat(20)}`, []],
])('in a table, of "%s" the browser may not break %j', (text, whole) => {
  // The text stands in a cell and in a paragraph. Were the paragraph's words marked too, each
  // would be found twice. "12 500 €" holds together as its blanks stand before three digits and a
  // currency sign; 100 characters of "long-" exceed LONGEST_WORD.
  const html = drawnAtOnce(`| ${text} |\n|---|\n\n${text}`);
  expect(html.match(/(?<=whole-word">)[^<]*/g) ?? []).toEqual(whole);
  expect(html.replace(/<[^>]*>/g, '')).toBe(text + text);
});

test('a long document is drawn to its end, as those of published packages are', () => {
  // These take 200 × 41 = 8200 elements, too many for a reply but not for a document. The
  // sponsors' paragraph has 25,600 characters, which also only a document may have.
  const code = '```\na\n```\n\n'.repeat(200);
  const sponsors = `<a href="https://example.com/sponsor"><img alt="A sponsor"></a>\n`.repeat(400);
  const html = renderToStaticMarkup(<Markdown text={`${code}Thanks to\n${sponsors}`} drawsHtml />);
  expect(html).not.toContain('as-written');
});

test('where there is too much markup to draw, only the end is drawn again, too', () => {
  // Some 80 inline tokens for each part, so MOST_ELEMENTS is passed after about 75 of the 300
  // parts.
  const { text, pieces } = readInParts(index => `${'*a* '.repeat(20)}\nline ${index}\n\n`);
  const html = drawn(pieces);
  expect(html).toContain('class="as-written"');
  // The same numbers in the same order: no line is lost or doubled where drawn text passes into
  // written text.
  expect(html.match(/line \d+/g)).toEqual(text.match(/line \d+/g));
});

/** Expects that each part costs only the end of the text. */
function readInParts(part: (index: number) => string) {
  const reader = new MarkdownReader('');
  let text = '';
  let before = reader.read(text, true);
  for (let index = 1; index <= 300; index++) {
    text += part(index);
    const pieces = reader.read(text, true);
    // The last piece begins near the end of the text, however long that has become.
    expect(text.length - (pieces.at(-1)?.start ?? 0)).toBeLessThan(1600);
    // All others are the same objects, which aren't drawn again.
    expect(before.slice(0, -1).every((piece, place) => piece === pieces[place])).toBe(true);
    before = pieces;
  }
  return { text, pieces: before };
}

test('a text that loses its end, or becomes another, is read anew', () => {
  const reader = new MarkdownReader('');
  reader.read('One.\n\n- two\n\n``', true);
  // A code block begins; it shows only when it is complete.
  expect(drawn(reader.read('One.\n\n- two', true))).toBe(drawnAtOnce('One.\n\n- two'));
  // Longer than the text before it and with the same end, so only comparing the beginning shows
  // that it is another.
  expect(drawn(reader.read('Other.\n\n- two', true))).toBe(drawnAtOnce('Other.\n\n- two'));
});

test('links that are explained at the end work once the text is complete', () => {
  const text = 'See [the notes].\n\nMore.\n\n[the notes]: https://docs.test';
  const reader = new MarkdownReader('');
  // The first paragraph is read long before its address arrives, so the last read has to change an
  // early piece.
  for (let end = 1; end <= text.length; end++) reader.read(text.slice(0, end), true);
  expect(drawn(reader.read(text, false))).toContain(
    '<a href="https://docs.test" title="https://docs.test">the notes</a>',
  );
});

// A task needs a list item around it, so the first case keeps its brackets. Of data addresses,
// only those of images pass safeAddress.
test.each([
  ['[x] Done.', '<p>[x] Done.</p>'],
  ['[x](javascript:alert(1))', '<a>x</a>'],
  ['![x](data:image/png;base64,AA)', '<img alt="x" src="data:image/png;base64,AA"/>'],
  ['![x](data:text/html,AA)', '</svg>x</span>'],
  ['![x](https://a.test/b)', 'Show picture from a.test</span></button>'],
  ['`src/a.ts` שלום\n\nHello', '<p dir="rtl"><code>src/a.ts</code> שלום</p><p>Hello</p>'],
  ['- שלום\n- two', '<ul dir="rtl"><li>שלום</li>'],
  ['[x](src/a%20b.ts#L3)', '<a href="src/a%20b.ts#L3" title="src/a%20b.ts#L3">x</a>'],
])('%s becomes %s', (text, expected) => {
  expect(drawnAtOnce(text)).toContain(expected);
});

// Some of these made other readers think for minutes.
test.each([
  ['numbers of lists in one line', '1. '],
  ['quotes in quotes', '> '],
  ['lines of nested lists', '- - - - x\n'],
  ['emphasis without an end', '*a **b'],
  ['brackets', '[a]('],
  ['pictures in pictures', '!['],
  ['footnotes', 'x[^a]\n\n[^a]: b\n\n'],
  ['cells', 'a|'],
  ['a long table', '|a|b|\n|-|-|\n'],
  ['HTML comments', 'a <!-- '],
  ['addresses', 'http://a.b/&a;'],
  ['backticks', '`a``b'],
  ['paragraphs', 'a\n\n'],
  ['one word', 'a'],
])('100 kB of %s are read in a moment, and nothing of them is lost', (_, part) => {
  const text = `${part.repeat(100_000 / part.length)}\n\nTheEnd`;
  const begin = processorTime();
  const pieces = new MarkdownReader('').read(text, false);
  const reader = new MarkdownReader('');
  // About 50 reads. Starting anew each time would mean going through some 2.5 MB.
  for (let end = 0; end < text.length; end += 2000) reader.read(text.slice(0, end), true);
  const streamed = reader.read(text, false);
  // It takes a tenth of this.
  expect(processorTime() - begin).toBeLessThan(10_000);
  for (const some of [pieces, streamed]) {
    const html = drawn(some);
    expect(html).toContain('TheEnd');
    expect(html.match(/<\w/g)!.length).toBeLessThan(30_000);
  }
});

test('footnotes that stand as they were written are not listed once more', () => {
  // The elements run out long before the last note. From there on, addNotes has to leave out
  // labels that no drawn reference reached.
  const notes = Array.from({ length: 5000 }, (_, index) => `x[^${index}]\n\n[^${index}]: b\n\n`);
  const html = drawnAtOnce(notes.join(''));
  expect(html.match(/<li/g)!.length).toBe(html.match(/<sup/g)!.length);
});
