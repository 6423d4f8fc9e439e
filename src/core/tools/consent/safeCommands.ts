import { existsSync, readdirSync, realpathSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { trimCommand } from '../../../protocol/prompts.ts';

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
  git: ([command = '', ...words]) => {
    if (command === 'branch') {
      return words.every(word =>
        /^(-a|--all|-r|--remotes|-v|-vv|--verbose|--list|--show-current)$/.test(word),
      );
    }
    // "--" makes no difference: where an option takes it for its value, what follows are options still.
    return /^(status|diff|log|show)$/.test(command) && words.every(isHarmlessGitWord);
  },
};

/**
 * The options by which "git status", "diff", "log" and "show" only choose what they tell, and how. Git keeps getting new
 * ones, and some write files or run what the repository names.
 */
const harmlessGitOptions = new Set(
  `
  abbrev abbrev-commit after ahead-behind all all-match ancestry-path anchored author author-date-order base
  basic-regexp before binary boundary branch branches break-rewrites cached cc check cherry cherry-mark cherry-pick children color
  color-moved color-moved-ws color-words column combined-all-paths committer compact-summary cumulative date date-order
  decorate decorate-refs decorate-refs-exclude default-prefix dense diff-algorithm diff-filter diff-merges dirstat
  dirstat-by-file do-walk dst-prefix encoding exclude exclude-first-parent-only exit-code expand-tabs extended-regexp
  find-copies find-copies-harder find-object find-renames first-parent fixed-strings follow format full-diff full-history
  full-index function-context glob graph grep grep-reflog histogram ignore-all-space ignore-blank-lines ignore-cr-at-eol
  ignore-matching-lines ignore-missing ignore-space-at-eol ignore-space-change ignore-submodules ignored indent-heuristic
  inter-hunk-context invert-grep irreversible-delete ita-invisible-in-index ita-visible-in-index left-only left-right
  line-prefix log-size long mailmap max-count max-parents merge merge-base merges min-parents minimal name-only
  name-status no-ext-diff no-index no-prefix no-textconv no-walk not notes numstat oneline ours parents patch patch-with-raw
  patch-with-stat patience perl-regexp pickaxe-all pickaxe-regex porcelain pretty quiet raw reflog
  regexp-ignore-case relative relative-date remotes remove-empty rename-empty renames reverse right-only rotate-to short
  shortstat show-linear-break show-notes show-pulls show-stash simplify-by-decoration simplify-merges since
  since-as-filter skip skip-to source sparse src-prefix staged stat stat-count stat-graph-width stat-name-width stat-width
  summary tags text theirs topo-order unified until untracked-files use-mailmap verbose walk-reflogs
  word-diff word-diff-regex ws-error-highlight
  `.match(/\S+/g),
);

function isHarmlessGitWord(word: string) {
  if (!word.startsWith('-') || word === '-' || word === '--') return true;
  // None of the short ones does more than choose.
  const [, name] = /^--([a-z-]+)(=|$)/s.exec(word) ?? [];
  if (name === undefined) return /^-[\dabcgilmnpqrstuvwzBCDEFGLMOPRSUWX]/.test(word);
  return harmlessGitOptions.has(name) || harmlessGitOptions.has(name.replace(/^no-/, ''));
}

/** Those whose quotes and expansions are read below; none stands for "sh". */
const KNOWN_SHELLS = /(^|\/)((ba|da|z|k|mk|a|fi)?sh)?$/;

export const unaskedPrograms = Object.keys(readOnlyPrograms);

/** Programs with options that change files or start others: an expansion could hide one. */
const programsWithDangerousOptions = ['file', 'rg', 'find', 'git'];
/** Programs that read what they are given to its end, which a device may not have. */
const readingPrograms = ['head', 'tail', 'wc', 'rg', 'find', 'git', 'file'];

/** Looking at more would hold up the application. */
const MOST_PATTERN_FILES = 5000;

/**
 * Whether a command only looks at things, so that nobody needs to be asked. Any doubt means no: what is
 * tested here is what a shell makes of the text, not how it looks.
 */
export function isSafeReadOnlyCommand(
  command: string,
  workspaceRoot: string,
  platform: NodeJS.Platform = process.platform,
): boolean {
  const text = trimCommand(command);
  if (platform !== 'win32' && !KNOWN_SHELLS.test(process.env.SHELL ?? '')) return false;
  // Shells split words at blanks and tabs only; whatever else looks like a blank, or like nothing, belongs to a word.
  if (/[^\S \t]|[^\P{C}\t]/u.test(text)) return false;
  if (/[;&|><`]|\$\(/.test(text)) return false;
  const split = splitShellWords(text);
  if (!split) return false;
  const [program = '', ...words] = split.words;
  if (!Object.hasOwn(readOnlyPrograms, program)) return false;
  if (split.expands && programsWithDangerousOptions.includes(program)) return false;
  if (!readOnlyPrograms[program]!(words)) return false;
  if (
    readingPrograms.includes(program) &&
    words.some(word => mayNameDevice(word, split.expands, workspaceRoot))
  ) {
    return false;
  }
  return platform !== 'win32' || isSafeOnWindows(text, program, workspaceRoot);
}

/** Devices and pipes may go on for ever, or wait for somebody. */
function mayNameDevice(word: string, expands: boolean, workspaceRoot: string) {
  if (/^~[^/]/.test(word)) return true;
  if (expands && /[$*?[{]/.test(word)) {
    const staysInProject = /^(\.\/)?([^/.~${][^/${]*(\/|$))+$/.test(word);
    if (!staysInProject || patternMayFindDevice(word, workspaceRoot)) return true;
  }
  // An option may have the path behind it, with or without "=".
  const ends = word.startsWith('-') ? [2, word.indexOf('=') + 1, word.indexOf('/')] : [0];
  return ends.some(end => {
    const path = word.slice(end);
    return [path, path.replace(/^~(?=\/)/, homedir())].some(each => isDevice(resolve(workspaceRoot, each)));
  });
}

/** A project may hold links to devices. What lies beside the files that match counts as well: shells differ in patterns. */
function patternMayFindDevice(pattern: string, workspaceRoot: string) {
  let found = [workspaceRoot];
  for (const name of pattern.split('/').filter(Boolean)) {
    found = found.flatMap(folder => {
      const names = /[*?[]/.test(name) ? namesIn(folder) : [name];
      return names.map(each => join(folder, each));
    });
    if (found.length > MOST_PATTERN_FILES) return true;
  }
  return found.some(isDevice);
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    // No folder, so the pattern finds nothing below it.
    return [];
  }
}

function isDevice(path: string) {
  try {
    // What the system makes up there passes for files.
    if (/^\/(proc|sys)\//.test(realpathSync(path))) return true;
    const found = statSync(path);
    return !found.isFile() && !found.isDirectory() && path !== '/dev/null';
  } catch {
    // Then the command can't read it either.
    return false;
  }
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
      // Some shells write any character with letters and digits behind a backslash.
      if (next === undefined || (!quote && /\w/.test(next))) return null;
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
    } else if (character === ' ' || character === '\t') {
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
