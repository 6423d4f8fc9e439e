import { lstatSync, readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { isAbsolute } from 'node:path';

/** Looking at more would hold up the application. */
const MOST_PATTERN_FILES = 5000;
const MOST_CHARACTERS = 10_000;
/** No others are looked up: the model sees what a command says, and many hold secrets. */
const HARMLESS_VARIABLES = ['HOME', 'PWD', 'USER', 'LOGNAME', 'TMPDIR'];

/**
 * The words that the usual shells make of a text, with all that they put in the place of variables and patterns. Null for
 * what is incomplete, does more than that, or means different things to them.
 */
export function shellWords(text: string, folder: string): string[] | null {
  const written = text.length > MOST_CHARACTERS ? null : splitWords(text, folder);
  if (!written) return null;
  const words: string[] = [];
  for (const word of written) {
    const choices = withoutBraces(word);
    if (!choices) return null;
    for (const choice of choices) {
      const paths = pathsMatching(choice, folder);
      if (!paths) return null;
      words.push(...(paths.length > 0 ? paths : [plain(choice)]));
      if (words.length > MOST_PATTERN_FILES) return null;
    }
  }
  return words;
}

/** Hides the meaning of signs such as "*" that stand for themselves. The letters used don't occur in what is read here. */
function quoted(text: string) {
  return text.replace(/[^\w/\u0080-\uffff]/g, sign => String.fromCharCode(0xe000 + sign.charCodeAt(0)));
}

function plain(text: string) {
  return text.replace(/[\ue000-\ue07f]/g, sign => String.fromCharCode(sign.charCodeAt(0) - 0xe000));
}

function splitWords(text: string, folder: string): string[] | null {
  // Some shells let a backslash keep a quoted text open.
  if (text.includes("\\'")) return null;
  const words: string[] = [];
  let word: string | null = null;
  let quote = '';
  for (let at = 0; at < text.length; at++) {
    const character = text[at]!;
    const next = text[at + 1];
    if (character === quote) {
      quote = '';
    } else if (quote === "'") {
      word += quoted(character);
    } else if (character === '\\' && (!quote || (next && '$"\\'.includes(next)))) {
      // Some shells write any character with letters and digits behind a backslash.
      if (next === undefined || (!quote && /\w/.test(next))) return null;
      word = (word ?? '') + quoted(next);
      at++;
    } else if (character === '$' && startsExpansion(next, quote)) {
      // Other forms can run commands, or assign what a later one runs.
      const [variable, name, nameInBraces] = /^\$(?:(\w+)(?![\w[:])|\{(\w+)\})/.exec(text.slice(at)) ?? [];
      const value = variable && valueOf(name ?? nameInBraces!, folder);
      if (!value) return null;
      word = (word ?? '') + quoted(value);
      at += variable!.length - 1;
    } else if (quote) {
      word += quoted(character);
    } else if (character === "'" || character === '"') {
      quote = character;
      word ??= '';
    } else if (character === ' ' || character === '\t') {
      if (word !== null) words.push(word);
      word = null;
    } else if (character === '(' || character === ')') {
      return null;
    } else if (character === '#' && word === null) {
      // The rest is a comment.
      break;
    } else if (character === '~' && word === null) {
      // Other forms name the folders of other users, or those of a shell's own.
      if (next && !' \t/'.includes(next)) return null;
      word = quoted(homedir());
    } else {
      word = (word ?? '') + character;
    }
  }
  if (quote) return null;
  if (word !== null) words.push(word);
  return words;
}

/** Elsewhere "$" is a character like any other, as at the end of a search pattern. */
function startsExpansion(next: string | undefined, quote: string) {
  return next !== undefined && (/[\w{[@*#?$!=~^+-]/.test(next) || (!quote && /['"]/.test(next)));
}

function valueOf(variable: string, folder: string) {
  if (variable === 'PWD') return folder;
  return HARMLESS_VARIABLES.includes(variable) ? process.env[variable] : undefined;
}

/** "{a,b}" makes two words. Null for ranges, and for braces within others. */
function withoutBraces(word: string): string[] | null {
  const [start, ...parts] = word.split(/\{([^{}]*)\}/);
  let words = [start!];
  for (let at = 0; at < parts.length; at += 2) {
    const inner = parts[at]!;
    if (inner.includes('..')) return null;
    const choices = inner.includes(',') ? inner.split(',') : [quoted(`{${plain(inner)}}`)];
    words = words.flatMap(each => choices.map(choice => each + choice + parts[at + 1]!));
    if (words.length > MOST_PATTERN_FILES) return null;
  }
  return words.some(each => /[{}]/.test(each)) ? null : words;
}

/** Empty for a word without a pattern, as for one that matches nothing; null for one that shells take in different ways. */
function pathsMatching(word: string, folder: string): string[] | null {
  if (!/[*?[]/.test(word)) return [];
  // To some, these mean all folders below as well.
  if (word.includes('**') && /(zsh|fish)$/.test(process.env.SHELL ?? '')) return null;
  const whole = (path: string) => (isAbsolute(path) ? path : `${folder}/${path}`);
  let found = [''];
  for (const [index, name] of word.split('/').entries()) {
    const matcher = /[*?[]/.test(name) && matcherOf(name);
    if (matcher === null) return null;
    const parents = found.map(path => (index === 0 ? '' : `${path}/`));
    found = matcher
      ? parents.flatMap(parent => namesMatching(matcher, whole(parent)).map(each => parent + each))
      : parents.map(parent => parent + plain(name)).filter(path => !path || exists(whole(path)));
    if (found.length > MOST_PATTERN_FILES) return null;
  }
  return found.sort();
}

function namesMatching(matcher: RegExp, folder: string): string[] {
  try {
    return readdirSync(folder).filter(name => matcher.test(name));
  } catch {
    // No folder, so the pattern finds nothing below it.
    return [];
  }
}

function exists(path: string) {
  try {
    return Boolean(lstatSync(path));
  } catch {
    return false;
  }
}

function matcherOf(name: string): RegExp | null {
  if (/\[[^\]]*(\*|\[[:.=])/.test(name)) return null;
  const escaped = (text: string) => plain(text).replace(/[\\^$.*+?()[\]{}|/]/gu, '\\$&');
  const sources = name.split(/\*+/).map(part =>
    part.replace(
      /\[([!^]?)(\]?[^\]]*)\]|[^]/gu,
      (sign, not: string | undefined, signs: string | undefined) => {
        if (signs) return `[${not && '^'}${escaped(signs)}]`;
        return sign === '?' ? '.' : escaped(sign);
      },
    ),
  );
  const [start = '', ...others] = sources;
  const end = others.pop();
  // Each part is taken where it comes first, or a name could keep us busy for ever.
  const middle = others.map((source, index) => `(?=(.*?${source}))\\${index + 1}`).join('');
  // Names that begin with a dot have to be meant.
  const isHidden = plain(name).startsWith('.');
  try {
    return new RegExp(
      `^${isHidden ? '' : '(?!\\.)'}${start}${middle}${end === undefined ? '' : `.*${end}`}$`,
      'su',
    );
  } catch {
    // Such as "[z-a]".
    return null;
  }
}
