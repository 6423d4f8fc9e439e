import { existsSync, realpathSync, statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { trimCommand } from '../../../protocol/prompts.ts';
import { shellWords } from './shellWords.ts';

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
  // Links may lead to what the system tells of its programs, with their secrets.
  rg: words => !words.some(word => /^(--(pre|hostname-bin)(=|$)|--follow$|-[^-]*L)/.test(word)),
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

/** Those whose quotes and expansions we know; none stands for "sh". */
const KNOWN_SHELLS = /(^|\/)((ba|da|z|k|mk|a|fi)?sh)?$/;

export const unaskedPrograms = Object.keys(readOnlyPrograms);

/** Programs that read what they are given to its end, which a device may not have. */
const readingPrograms = ['head', 'tail', 'wc', 'rg', 'find', 'git', 'file'];
/** These read all files of a folder. */
const readingFolders = ['rg', 'git'];

/**
 * The words of a command that only looks at things, so that nobody needs to be asked; null for any other. Any doubt means
 * no. It has to be started with these very words: a shell might make others of the text.
 */
export function safeReadOnlyWords(
  command: string,
  workspaceRoot: string,
  platform: NodeJS.Platform = process.platform,
): string[] | null {
  const text = trimCommand(command);
  if (platform !== 'win32' && !KNOWN_SHELLS.test(process.env.SHELL ?? '')) return null;
  // Shells split words at blanks and tabs only; whatever else looks like a blank, or like nothing, belongs to a word.
  if (/[^\S \t]|[^\P{C}\t]/u.test(text)) return null;
  if (/[;&|><`]|\$\(/.test(text)) return null;
  const [program = '', ...words] = shellWords(text, workspaceRoot) ?? [];
  if (!Object.hasOwn(readOnlyPrograms, program)) return null;
  if (!readOnlyPrograms[program]!(words)) return null;
  if (readingPrograms.includes(program) && words.some(word => mayNameDevice(word, workspaceRoot)))
    return null;
  if (
    readingFolders.includes(program) &&
    words.some(word => holdsSystemFiles(resolve(workspaceRoot, word)))
  ) {
    return null;
  }
  if (platform === 'win32' && !isSafeOnWindows(text, program, workspaceRoot)) return null;
  return [program, ...words];
}

/** Devices and pipes may go on for ever, or wait for somebody. */
function mayNameDevice(word: string, workspaceRoot: string) {
  // An option may have the path behind it, with or without "=".
  const ends = word.startsWith('-') ? [2, word.indexOf('=') + 1, word.indexOf('/')] : [0];
  return ends.some(end => isDevice(resolve(workspaceRoot, word.slice(end))));
}

function holdsSystemFiles(path: string) {
  try {
    return ['/', '/proc', '/sys'].includes(realpathSync(path));
  } catch {
    return false;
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
