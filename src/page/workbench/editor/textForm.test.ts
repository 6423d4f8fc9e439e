/*
 * Splits a long text into an editor document, edits it and checks that `fileText` gives back the
 * byte order mark and line break of the start. The form is read once and serves all three checks.
 */
import { Text } from '@codemirror/state';
import { expect, test } from 'vitest';
import { fileText, textFormOf } from './textForm.ts';

test.each(['\n', '\r\n', '\r'])(
  'a long text with %j between its lines is written as it stands after each edit',
  lineBreak => {
    const lines = Array.from({ length: 5000 }, (_, index) => (index % 7 ? `line ${index}` : ''));
    const text = `\ufeff${lines.join(lineBreak)}`;
    const form = textFormOf(text);
    let shown = Text.of(lines);
    expect(fileText(shown, form)).toBe(text);
    shown = shown.replace(shown.line(3000).from, shown.line(3000).from, Text.of(['new', '']));
    lines.splice(2999, 0, 'new');
    expect(fileText(shown, form)).toBe(`\ufeff${lines.join(lineBreak)}`);
    shown = shown.replace(0, shown.line(2001).from, Text.empty);
    expect(fileText(shown, form)).toBe(`\ufeff${lines.slice(2000).join(lineBreak)}`);
  },
);
