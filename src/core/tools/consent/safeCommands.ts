import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { trimCommand } from '../../../protocol/conversation/prompts.ts';
import { shellWords } from './shellWords.ts';
import { holdsSystemFiles, leadsToSystemFile } from './systemFiles.ts';

/** By program: whether its other words keep it from changing anything, starting programs, and reading what a file lists. */
const readOnlyPrograms: Record<string, (words: string[]) => boolean> = {
  // Links may lead to folders of the system that have no end.
  ls: words => !words.some(word => /^(-[^-]*L|--de)/.test(word)),
  pwd: () => true,
  which: () => true,
  where: () => true,
  stat: () => true,
  head: () => true,
  tail: () => true,
  wc: words => hasOnlyOptions(wcOptions, words),
  file: words => hasOnlyOptions(fileOptions, words),
  rg: words => hasOnlyOptions(ripgrepOptions, words),
  find: words => hasOnlyOptions(findOptions, words),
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
 * Options that only choose what a program tells, and how. "=" marks those that take the next word, if it isn't in theirs,
 * "=PATH" those that take a path, and "=99" those whose value has to be such a number: a larger one would keep the whole
 * machine busy.
 */
const wcOptions = optionsFrom(`
  -- -c -m -l -L -w --bytes --chars --lines --max-line-length --words --total= --help --version
`);
const fileOptions = optionsFrom(`
  -- -0 -b -F= -h -i -I -k -L -n -N -r -v --brief --dereference --extension --help --keep-going --mime --mime-encoding
  --mime-type --no-buffer --no-dereference --no-pad --print0 --raw --separator= --version
`);
const ripgrepOptions = optionsFrom(`
  -- -. -0 -A= -a -B= -b -C= -c -d= -E= -e= -F -f=PATH -g= -H -h -I -i -j=99 -l -M= -m= -N -n -o -P -p -q -r= -S -s -T= -t= -U
  -u -V -v -w -x -z --after-context= --auto-hybrid-regex --before-context= --binary --block-buffered --byte-offset
  --case-sensitive --color= --colors= --column --context= --context-separator= --count --count-matches --crlf
  --dfa-size-limit= --encoding= --engine= --field-context-separator= --field-match-separator= --file=PATH --files
  --files-with-matches --files-without-match --fixed-strings --glob= --glob-case-insensitive --heading --help --hidden
  --iglob= --ignore-case --ignore-file=PATH --ignore-file-case-insensitive --include-zero --invert-match --json
  --line-buffered --line-number --line-regexp --max-columns= --max-columns-preview --max-count= --max-depth= --max-filesize=
  --mmap --multiline --multiline-dotall --no-column --no-config --no-context-separator --no-filename --no-follow --no-heading
  --no-hidden --no-ignore --no-ignore-dot --no-ignore-exclude --no-ignore-files --no-ignore-global --no-ignore-messages
  --no-ignore-parent --no-ignore-vcs --no-line-number --no-messages --no-mmap --no-require-git --no-unicode --null --null-data
  --one-file-system --only-matching --passthrough --passthru --path-separator= --pcre2 --pcre2-version --pretty --quiet
  --regex-size-limit= --regexp= --replace= --search-zip --smart-case --sort= --sort-files --sortr= --stats --stop-on-nonmatch
  --text --threads=99 --trim --type= --type-add= --type-clear= --type-list --type-not= --unrestricted --version --vimgrep
  --with-filename --word-regexp
`);
const findOptions = optionsFrom(`
  -a -amin= -and -anewer=PATH -atime= -cmin= -cnewer=PATH -ctime= -d -daystart -depth -E -empty -executable -false -fstype=
  -gid= -group= -H -ignore_readdir_race -ilname= -iname= -inum= -ipath= -iregex= -iwholename= -links= -lname= -ls -maxdepth=
  -mindepth= -mmin= -mount -mtime= -name= -newer=PATH -newerat= -newerBt= -newerct= -newermt= -nogroup -noleaf -not -nouser
  -nowarn -o -or -P -path= -perm= -print -print0 -printf= -prune -quit -readable -regex= -regextype= -samefile=PATH -size=
  -true -type= -uid= -used= -user= -warn -wholename= -writable -xdev -xtype= --help --version
`);

interface Option {
  takesValue: boolean;
  takesNumber: boolean;
  takesPath: boolean;
}
type Options = Map<string, Option>;

function optionsFrom(text: string): Options {
  return new Map(
    text.match(/\S+/g)!.map(each => {
      const [name, kind] = each.split('=');
      return [
        name!,
        { takesValue: kind !== undefined, takesNumber: kind === '99', takesPath: kind === 'PATH' },
      ];
    }),
  );
}

function hasOnlyOptions(known: Options, words: string[]) {
  return parsed(known, words) !== null;
}

interface Parsed {
  /** Of each word with options the last, as only that can have a value. */
  options: string[];
  /** Words with a path that an option takes. */
  paths: string[];
  others: string[];
}

/** Null when there is an unknown option. */
function parsed(known: Options, words: string[]): Parsed | null {
  const found: Parsed = { options: [], paths: [], others: [] };
  for (let at = 0; at < words.length; at++) {
    const word = words[at]!;
    // Whatever follows is none, unless the program sees it in another way.
    if (word === '--' && known.has(word)) {
      found.others.push(...words.slice(at + 1));
      break;
    }
    if (!word.startsWith('-') || word === '-') {
      found.others.push(word);
      continue;
    }
    const last = lastOptionOf(word, known);
    if (!last) return null;
    const { name, option, value = option.takesValue ? words[++at] : undefined } = last;
    if (option.takesNumber && !/^\d{1,2}$/.test(value ?? '')) return null;
    found.options.push(name);
    if (option.takesPath) found.paths.push(words[at] ?? '');
  }
  return found;
}

/** The words that may be the name of a file, or options with one. A pattern is none, whatever it looks like. */
function pathsAmong(program: string, words: string[]): string[] {
  const known = { wc: wcOptions, file: fileOptions, rg: ripgrepOptions, find: findOptions }[program];
  const found = known && parsed(known, words);
  if (!found) return words;
  const { options, paths, others } = found;
  const beginsWithPattern =
    program === 'rg' && !options.some(name => /^(-e|--regexp|-f|--file|--files|--type-list)$/.test(name));
  return [...paths, ...others.slice(beginsWithPattern ? 1 : 0)];
}

/** With its value, if that stands in the word. Undefined when the word holds an unknown one. */
function lastOptionOf(
  word: string,
  known: Options,
): { name: string; option: Option; value?: string } | undefined {
  const [name = '', value] = word.startsWith('--') ? word.split('=') : [word];
  const option = known.get(name);
  if (option || word.startsWith('--')) return option && { name, option, value };
  // Letters can stand together. Once one of them takes a value, the rest is that.
  for (let at = 1; ; at++) {
    const letter = `-${word[at]}`;
    const option = known.get(letter);
    if (!option) return undefined;
    const rest = word.slice(at + 1) || undefined;
    if (option.takesValue || !rest) return { name: letter, option, value: rest };
  }
}

/**
 * The options by which "git status", "diff", "log" and "show" only choose what they tell, and how. Git keeps getting new
 * ones, and some write files or run what the repository names.
 */
const harmlessGitOptions = new Set(
  `
  abbrev abbrev-commit after ahead-behind all all-match ancestry-path anchored author author-date-order base
  basic-regexp before binary boundary branch branches break-rewrites cached cc check cherry cherry-mark cherry-pick children
  clear-decorations color
  color-moved color-moved-ws color-words column combined-all-paths committer compact-summary cumulative date date-order
  decorate decorate-refs decorate-refs-exclude default-prefix dense diff-algorithm diff-filter dirstat
  dirstat-by-file do-walk dst-prefix encoding exclude exclude-first-parent-only exit-code expand-tabs extended-regexp
  find-copies find-copies-harder find-object find-renames first-parent fixed-strings follow full-diff full-history
  full-index function-context glob graph grep grep-reflog histogram ignore-all-space ignore-blank-lines ignore-cr-at-eol
  ignore-matching-lines ignore-missing ignore-space-at-eol ignore-space-change ignore-submodules ignored indent-heuristic
  inter-hunk-context invert-grep irreversible-delete ita-invisible-in-index ita-visible-in-index left-only left-right
  line-prefix log-size long mailmap max-count max-parents merge merge-base merges min-parents minimal name-only
  name-status no-diff-merges no-ext-diff no-index no-prefix no-textconv no-walk not notes numstat oneline ours parents patch
  patch-with-raw patch-with-stat patience perl-regexp pickaxe-all pickaxe-regex porcelain quiet raw reflog
  regexp-ignore-case relative relative-date remotes remove-empty rename-empty renames reverse right-only rotate-to short
  shortstat show-linear-break show-notes show-pulls show-stash simplify-by-decoration simplify-merges since
  since-as-filter skip skip-to source sparse src-prefix staged stat stat-count stat-graph-width stat-name-width stat-width
  summary tags text theirs topo-order unified until untracked-files use-mailmap verbose walk-reflogs
  word-diff word-diff-regex ws-error-highlight
  `.match(/\S+/g),
);

/** Another way makes the merge again, which writes. */
const harmlessDiffMerges = new Set(
  'off none on m first-parent 1 separate combined c dense-combined cc'.split(' '),
);
const gitsOwnFormats = new Set('oneline short medium full fuller reference email mboxrd raw'.split(' '));

/** For options of Git with these names, and settings that stand for them. */
export function isHarmlessGitValue(option: 'diff-merges' | 'format', value: string) {
  if (option === 'diff-merges') return harmlessDiffMerges.has(value);
  // Only a program for signatures can tell what "%G" stands for. Other names are the user's or the repository's.
  return gitsOwnFormats.has(value) || (/%|^t?format:|^$/.test(value) && !/%[-+ ]?G/.test(value));
}

function isHarmlessGitWord(word: string) {
  if (!word.startsWith('-') || word === '-' || word === '--') return true;
  // None of the short ones does more than choose.
  const [, name, value = ''] = /^--([a-z-]+)(?:=(.*))?$/s.exec(word) ?? [];
  if (name === undefined) return /^-[\dabcgilmnpqrstuvwzBCDEFGLMOPRSUWX]/.test(word);
  if (name === 'diff-merges') return isHarmlessGitValue(name, value);
  if (name === 'format' || name === 'pretty') return isHarmlessGitValue('format', value);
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
  const paths = pathsAmong(program, words);
  if (readingPrograms.includes(program) && paths.some(path => mayNameSystemFile(path, workspaceRoot)))
    return null;
  if (
    readingFolders.includes(program) &&
    ['.', ...paths].some(path => holdsSystemFiles(workspaceRoot, path))
  ) {
    return null;
  }
  if (platform === 'win32' && !isSafeOnWindows(text, program, workspaceRoot)) return null;
  return [program, ...words];
}

/** Options can stand together, and have a path behind them: wherever one might begin is looked at. */
function mayNameSystemFile(word: string, workspaceRoot: string) {
  const starts = word.startsWith('-') ? word.length : 1;
  const ends = Array.from({ length: starts }, (_, start) => word.slice(start));
  return ends.some(end => leadsToSystemFile(workspaceRoot, end));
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
