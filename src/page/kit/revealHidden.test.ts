import { expect, test } from 'vitest';
import { revealHidden } from './revealHidden.ts';

/** Marks stand in brackets, letters that run from right to left in braces. */
const shown = (text: string) =>
  revealHidden(text)
    .map(({ kind, text }) => ({ text, asWritten: text, mark: `[${text}]`, rightToLeft: `{${text}}` })[kind])
    .join('');

test.each([
  ['npm test\n\tnpm run "größe 👩‍💻"\n\nls', 'npm test\n\tnpm run "größe 👩‍💻"\n\nls'],
  [`npm test${'\n \t'.repeat(39)}\ntouch x`, 'npm test\n[39 blank lines]\ntouch x'],
  ['ls \u202Egpj.sh\u2066', 'ls [U+202E]gpj.sh[U+2066]'],
  [
    'ls\u00A0\u00A0\u00A0x\r\u001B[2K\u200B\u3164\u{E0041}',
    'ls[U+00A0 × 3]x[U+000D][U+001B][2K[U+200B][U+3164][U+E0041]',
  ],
  ['rm אבג/דה x', 'rm {אבג}/{דה} x'],
])('what a text would hide is seen: %j', (text, expected) => {
  expect(shown(text)).toBe(expected);
});

test('a text of nothing but hidden signs shows them all, in parts that a page can draw', () => {
  const text = 'a\u202E\n\n\n\nb\u200B\u200B'.repeat(9000);
  expect(shown(text)).toBe('a[U+202E]\n[3 blank lines]\nb[U+200B × 2]'.repeat(9000));
  expect(revealHidden(text).length).toBeLessThan(600);
});
