/*
 * Chooses a file's syntax support and its indentation unit. Both start from the lower-cased
 * extension, and the language table also helps to tell real makefiles from files merely named
 * after them. Indentation is settled by language first, then by counting the indented lines.
 */
import { css } from '@codemirror/lang-css';
import { html } from '@codemirror/lang-html';
import { javascript } from '@codemirror/lang-javascript';
import { json } from '@codemirror/lang-json';
import { markdown } from '@codemirror/lang-markdown';
import { php } from '@codemirror/lang-php';
import { python } from '@codemirror/lang-python';
import { sql } from '@codemirror/lang-sql';
import { xml } from '@codemirror/lang-xml';
import { yaml } from '@codemirror/lang-yaml';
import type { LanguageSupport } from '@codemirror/language';
import { lastPathSegment } from '../../../protocol/workspace/workbench.ts';

const languages: [extensions: string, language: () => LanguageSupport][] = [
  ['js mjs cjs', () => javascript()],
  ['jsx', () => javascript({ jsx: true })],
  ['ts mts cts', () => javascript({ typescript: true })],
  ['tsx', () => javascript({ typescript: true, jsx: true })],
  ['html htm svelte vue', html],
  ['css scss sass less', css],
  ['json jsonc json5', json],
  ['md markdown mdx', () => markdown()],
  ['py pyw', python],
  ['php phtml', () => php()],
  ['sql', () => sql()],
  ['xml svg', () => xml()],
  ['yaml yml', yaml],
];
const languageByExtension = new Map(
  languages.flatMap(([extensions, language]) =>
    extensions.split(' ').map(extension => [extension, language] as const),
  ),
);

/** Null for plain text. */
export function editorLanguageFor(relativePath: string): LanguageSupport | null {
  return languageByExtension.get(extensionOf(relativePath))?.() ?? null;
}

/**
 * Without a dot the whole path comes back, so there is always a string.
 */
const extensionOf = (path: string) => path.toLowerCase().split('.').at(-1)!;

/** What the lines are indented with, unless none is and the language doesn't mind. */
export function indentationOf(relativePath: string, text: string): string | undefined {
  const extension = extensionOf(relativePath);
  if (extension === 'go' || isMakefile(relativePath, text)) return '\t';
  // Block comment lines starting with an asterisk, single spaces and blank lines don't count. A
  // line with several tabs doesn't either, as the tab must stand directly before text.
  const indents = Array.from(text.slice(0, 50_000).matchAll(/^(?:\t|  +)(?=[^\s*])/gm), ([indent]) => indent);
  const tabs = indents.filter(indent => indent === '\t').length;
  if (indents.length === 0) return /^py[wi]?$/.test(extension) ? '    ' : undefined;
  if (tabs * 2 > indents.length) return '\t';
  // Widths such as 2, 6 or 10 can't come from steps of four. More than a fifth of them decides for
  // two: widths 2, 4, 4, 4 give two spaces, but 6, 4, 4, 4, 4 give four.
  const byTwo = indents.filter(({ length }) => length % 4 === 2).length;
  return ' '.repeat(byTwo * 5 > indents.length ? 2 : 4);
}

/** Whose rules need tabs. Other files, such as "Makefile.toml", are only named after it. */
function isMakefile(path: string, text: string) {
  const name = lastPathSegment(path).toLowerCase();
  const isNamedSo = /^(gnu|bsd)?makefile(\.|$)|\.(mk|mak|make|makefile)$/.test(name);
  const extension = extensionOf(name);
  const isOther = languageByExtension.has(extension) || ['toml', 'pl'].includes(extension);
  // The first line counts whatever the file is called, which is how "debian/rules" gets its tabs.
  return (isNamedSo && !isOther) || /^#!.*\bmake\b/.test(text);
}
