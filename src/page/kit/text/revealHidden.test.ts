/*
 * Checks which signs of a text get a visible name and which stay as they are, for texts to agree
 * to, for names and for highlighted code. The parts are joined into one string with brackets and
 * braces, so that a row shows kind, order and content at once.
 */
import { expect, test } from 'vitest';
import { markSigns, revealHidden, revealSigns, type TextPart } from './revealHidden.ts';

/** Marks stand in brackets, letters that run from right to left in braces. */
const shown = (parts: TextPart[]) =>
  parts
    .map(({ kind, text }) => ({ text, asWritten: text, mark: `[${text}]`, rightToLeft: `{${text}}` })[kind])
    .join('');

// Joiners depend on their neighbours: U+200C stays between two Persian letters but is marked
// between Latin ones. The 39 blank lines come from 40 line breaks, as the first one only ends "npm
// test".
test.each([
  ['npm test\n\tnpm run "größe 🎉"\n\nls', 'npm test\n\tnpm run "größe 🎉"\n\nls'],
  [
    'sh ./build\uFE00.sh\uFFFC 👩\u200D💻 ❤\uFE0F\u{E0100}',
    'sh ./build[U+FE00].sh[U+FFFC] 👩\u200D💻 ❤\uFE0F[U+E0100]',
  ],
  ['⚡\uFE0F 🤷🏽\u200D♂ 1\uFE0F\u20E3 🏴\u{E0067}\u{E0062}\u{E0073}\u{E0063}\u{E0074}\u{E007F}', null],
  ['1\uFE0F 🔥\u200D x\uFE0F', '1[U+FE0F] 🔥[U+200D] x[U+FE0F]'],
  ['rm می\u200Cخواهم ක\u0DCA\u200Dෂ', 'rm {می\u200Cخواهم} ක\u0DCA\u200Dෂ'],
  ['rm a\u200Cb\u200Dc م\u200Cx', 'rm a[U+200C]b[U+200D]c {م}[U+200C]x'],
  [`npm test${'\n \t'.repeat(39)}\ntouch x`, 'npm test\n[39 blank lines]\ntouch x'],
  ['ls \u202Egpj.sh\u2066', 'ls [U+202E]gpj.sh[U+2066]'],
  [
    'ls\u00A0\u00A0\u00A0x\r\u001B[2K\u200B\u3164\u{E0041}',
    'ls[U+00A0 × 3]x[U+000D][U+001B][2K[U+200B][U+3164][U+E0041]',
  ],
  ['rm אבג/דה x', 'rm {אבג}/{דה} x'],
])('what a text would hide is seen, and nothing else is marked: %j', (text, expected) => {
  // A row with null expects its text back unchanged.
  expect(shown(revealHidden(text))).toBe(expected ?? text);
});

// Names are judged differently: a line break is marked here, while the narrow blank U+202F and
// words from right to left stay plain text.
test.each([
  ['invoice\u202Egpj.sh', 'invoice[U+202E]gpj.sh'],
  ['a\nb\u200B\u200B.ts\uFFFC', 'a[U+000A]b[U+200B × 2].ts[U+FFFC]'],
  ['Bildschirmfoto um 10.00\u202FPM 👩‍💻 אבג.png', 'Bildschirmfoto um 10.00\u202FPM 👩‍💻 אבג.png'],
])('a name shows the signs that mislead, and no others: %j', (name, expected) => {
  expect(shown(revealSigns(name))).toBe(expected);
});

test('code keeps its misleading signs, each behind its name and within itself', () => {
  const sign = (name: string, text: string) => `<span class="marked-sign" data-name="${name}">${text}</span>`;
  expect(markSigns('\tif (\u202Eadmin\u2066) {\r\n אבג')).toBe(
    `\tif (${sign('U+202E', '\u202E')}admin${sign('U+2066', '\u2066')}) {\r\n אבג`,
  );
  // Different signs in a row share one span, whose name lists each with its count.
  expect(markSigns('a\x01\x01\x02')).toBe(`a${sign('U+0001 × 2 U+0002', '\x01\x01\x02')}`);
});

test('a text of nothing but hidden signs shows them all, in parts that a page can draw', () => {
  const text = 'a\u202E\n\n\n\nb\u200B\u200B'.repeat(9000);
  expect(shown(revealHidden(text))).toBe('a[U+202E]\n[3 blank lines]\nb[U+200B × 2]'.repeat(9000));
  // Each repetition makes 7 parts, so the limit of 500 is passed in the 72nd. The rest becomes a
  // single part with its marks written as words, which gives 504 instead of 63,000.
  expect(revealHidden(text).length).toBeLessThan(600);
});
