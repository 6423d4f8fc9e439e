import { existsSync } from 'node:fs';
import { join } from 'node:path';

/** By program: whether its other words keep it from changing anything. */
const readOnlyPrograms: Record<string, (words: string[]) => boolean> = {
  ls: () => true,
  pwd: () => true,
  which: () => true,
  where: () => true,
  stat: () => true,
  head: () => true,
  tail: () => true,
  wc: () => true,
  // Options may stand together, and long ones be shortened: -bC and --comp write a compiled file too.
  file: words => !words.some(word => /^-[^-]*C|^--co/.test(word)),
  rg: words => !words.some(word => /^--(pre|hostname-bin)(=|$)/.test(word)),
  find: words =>
    !words.some(word => /^-(delete|exec|execdir|ok|okdir|fprint|fprint0|fprintf|fls)$/.test(word)),
  git: ([command = '', ...words]) =>
    command === 'branch'
      ? words.every(word => /^(-a|--all|-r|--remotes|-v|-vv|--verbose|--list|--show-current)$/.test(word))
      : /^(status|diff|log|show)$/.test(command) && !words.some(word => /^--(ou|ext|help)/.test(word)),
};

/** Programs with options that change files or start others: an expansion could hide one. */
const programsWithDangerousOptions = ['file', 'rg', 'find', 'git'];

/**
 * Whether a command only looks at things, so that nobody needs to be asked. Any doubt means no: what is
 * tested here is what a shell makes of the text, not how it looks.
 */
export function isSafeReadOnlyCommand(
  command: string,
  workspaceRoot: string,
  platform: NodeJS.Platform = process.platform,
): boolean {
  const text = command.trim();
  if (/[\r\n;&|><`]|\$\(/.test(text)) return false;
  const split = splitShellWords(text);
  if (!split) return false;
  const [program = '', ...words] = split.words;
  if (!Object.hasOwn(readOnlyPrograms, program)) return false;
  if (split.expands && programsWithDangerousOptions.includes(program)) return false;
  if (!readOnlyPrograms[program]!(words)) return false;
  return platform !== 'win32' || isSafeOnWindows(text, program, workspaceRoot);
}

/** The shell of Windows knows other quotes and looks for programs in the current folder first. */
function isSafeOnWindows(text: string, program: string, workspaceRoot: string) {
  if (/[%^']/.test(text)) return false;
  // Each program splits its own words there; without quotes and backslashes no way of doing it hides one.
  const [first, ...words] = text.replace(/["\\]/g, '').split(/\s+/);
  const isNamedPlainly = new RegExp(`^("?)${program}\\1(\\s|$)`).test(text);
  return (
    isNamedPlainly &&
    first === program &&
    readOnlyPrograms[program]!(words) &&
    !['com', 'exe', 'bat', 'cmd'].some(extension =>
      existsSync(join(workspaceRoot, `${program}.${extension}`)),
    )
  );
}

/**
 * The words that a POSIX shell makes of a text, and whether it replaces anything in them by file names or
 * variables. Null for what is incomplete, or does more than that in one of the usual shells.
 */
function splitShellWords(text: string): { words: string[]; expands: boolean } | null {
  // Some shells let a backslash keep a quoted text open.
  if (text.includes("\\'")) return null;
  const words: string[] = [];
  let word: string | null = null;
  let quote = '';
  let expands = false;
  for (let at = 0; at < text.length; at++) {
    const character = text[at]!;
    const next = text[at + 1];
    if (character === quote) {
      quote = '';
    } else if (quote === "'") {
      word += character;
    } else if (character === '\\' && (!quote || (next && '$"\\'.includes(next)))) {
      if (next === undefined) return null;
      word = (word ?? '') + next;
      at++;
    } else if (character === '$' && startsExpansion(next, quote)) {
      // Other forms can run commands, or assign what a later one runs.
      if (!/^\$(\w+(?![\w[])|\{\w+\})/.test(text.slice(at))) return null;
      expands = true;
      word = (word ?? '') + character;
    } else if (quote) {
      word += character;
    } else if (character === "'" || character === '"') {
      quote = character;
      word ??= '';
    } else if (/\s/.test(character)) {
      if (word !== null) words.push(word);
      word = null;
    } else if (character === '(' || character === ')') {
      return null;
    } else {
      expands ||= '{*?['.includes(character);
      word = (word ?? '') + character;
    }
  }
  if (quote) return null;
  if (word !== null) words.push(word);
  return { words, expands };
}

/** Elsewhere "$" is a character like any other, as at the end of a search pattern. */
function startsExpansion(next: string | undefined, quote: string) {
  return next !== undefined && (/[\w{[@*#?$!-]/.test(next) || (!quote && /['"]/.test(next)));
}
