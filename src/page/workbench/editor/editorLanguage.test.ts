/*
 * Pins which indentation wins: rows expecting a tab despite space-indented text show that file
 * name or language outranks the content, and the empty texts show the fallbacks.
 */
import { expect, test } from 'vitest';
import { indentationOf } from './editorLanguage.ts';

test.each([
  ['Makefile', 'ifdef A\n  B = 1\nendif\n', '\t'],
  ['build/GNUmakefile', '', '\t'],
  ['makefile.am', '', '\t'],
  ['rules.mk', '', '\t'],
  ['debian/rules', '#!/usr/bin/make -f\n', '\t'],
  ['main.go', '/*\n  Spaces\n*/\n', '\t'],
  ['Makefile.toml', 'a = [\n    1,\n]\n', '    '],
  ['notes.txt', 'a\n\tb\n', '\t'],
  ['tides.py', '', '    '],
  ['tides.py', 'if high:\n  sail()\n', '  '],
  ['notes.txt', '', undefined],
])('%s with %j is indented with %j', (path, text, indentation) => {
  expect(indentationOf(path, text)).toBe(indentation);
});
