import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import { findProgram } from '../../programs.ts';

const MAX_OUTPUT = 64 * 1024 * 1024;
/** Only with this setting, a working tree has further ones of its own. */
const WORKTREE_SETTINGS = 'extensions.worktreeconfig';

const SETTINGS = [
  // These also hold for the git commands that git itself starts.
  ...['-c', 'core.fsmonitor=false', '-c', 'core.hooksPath=/dev/null'],
  // Paths always begin at the repository's top.
  ...['-c', 'diff.relative=false'],
  // Only "git status" leaves the index alone without being told.
  ...['-c', 'diff.autoRefreshIndex=false'],
];
/** Only these look into the files. */
const LOOKING_INTO_FILES = ['status', 'diff'];
/**
 * What two common filters write into a repository's settings, where others would name programs of their own. They start
 * nothing but what the user has installed.
 */
const KNOWN_COMMANDS =
  /^(git-lfs (clean -- %f|smudge( --skip)? -- %f|filter-process( --skip)?)|("git-crypt"|git-crypt) (clean|smudge|diff)( --key-name=[\w-]+)?)$/;

export interface LookingGit {
  args: string[];
  env: NodeJS.ProcessEnv;
  /** Filters of the repository are left out, so files may seem to have changed that haven't. */
  isUnfiltered: boolean;
}

/**
 * Git runs programs that a repository's own settings name, and whoever made the folder wrote those. So a command that
 * nobody asked for is started with these arguments and environment: opening a folder must run nothing out of it. What
 * the user set up for all repositories still works. Not for commands that store files, which filters may have to change.
 */
export async function lookingGit(program: string, folder: string, args: string[]): Promise<LookingGit> {
  const env = {
    ...process.env,
    // What is read here is read by us, and not in the user's language.
    LC_ALL: 'C',
    // Looking at a repository must not lock it against whoever works there.
    GIT_OPTIONAL_LOCKS: '0',
    // Objects that are missing would be fetched, with whatever program the settings name for it.
    GIT_ALLOW_PROTOCOL: 'none',
  };
  const at = args.findIndex((arg, index) => !arg.startsWith('-') && args[index - 1] !== '-c');
  const command = args[at]!;
  if (!LOOKING_INTO_FILES.includes(command))
    return { args: [...SETTINGS, ...args], env, isUnfiltered: false };
  const { filters, unknownFilters, hasTextconv, looksIntoNested } = await safetyOf(program, folder);
  const options = [
    ...(looksIntoNested ? [] : ['--ignore-submodules=dirty']),
    // Another form would start git anew in nested repositories, without these options.
    ...(command === 'diff' ? ['--no-ext-diff', '--submodule=short'] : []),
    ...(command === 'diff' && hasTextconv ? ['--no-textconv'] : []),
  ];
  const filterSettings = [
    // Whoever hasn't installed its program sees the files as they are.
    ...filters.map(name => `${name}.required=false`),
    ...unknownFilters.flatMap(name => [`${name}.clean=`, `${name}.process=`]),
  ].flatMap(setting => ['-c', `filter.${setting}`]);
  return {
    args: [...SETTINGS, ...filterSettings, ...args.slice(0, at + 1), ...options, ...args.slice(at + 1)],
    env,
    isUnfiltered: unknownFilters.length > 0,
  };
}

interface Safety {
  /** All that the project names, also in nested repositories: git hands our settings on to those. */
  filters: string[];
  unknownFilters: string[];
  hasTextconv: boolean;
  /** Only once it is known what their settings name. */
  looksIntoNested: boolean;
}

const lookups = new Map<string, Promise<Safety>>();

/** Several commands usually start together and need to know it only once. */
function safetyOf(program: string, folder: string): Promise<Safety> {
  let lookup = lookups.get(folder);
  if (!lookup) {
    lookup = readSafety(new Repository(program, folder)).finally(() => lookups.delete(folder));
    lookups.set(folder, lookup);
  }
  return lookup;
}

async function readSafety(repository: Repository): Promise<Safety> {
  const names = '^(filter\\.|lfs\\.extension\\.|diff\\..*\\.textconv$)';
  // Nested repositories have entries here once they were fetched; looking for them otherwise would take too long.
  let settings = await repository.settings(`${names}|^submodule\\.`);
  let looksIntoNested = false;
  if (settings.some(({ name }) => name.startsWith('submodule.'))) {
    try {
      const nested = await repository.nested();
      const ofNested = await Promise.all(nested.map(each => each.settings(names)));
      settings = [...settings, ...ofNested.flat()];
      looksIntoNested = true;
    } catch {
      // Their own changes stay out, as git would fail for all of the files.
    }
  }
  const filters = new Set<string>();
  const unknownFilters = new Set<string>();
  for (const { name, value } of settings) {
    const [, filter, key] = /^filter\.(.*)\.(.*)$/s.exec(name) ?? [];
    if (filter !== undefined) filters.add(filter);
    if ((key === 'clean' || key === 'process') && !KNOWN_COMMANDS.test(value)) unknownFilters.add(filter!);
    // The filter for large files starts what these extensions name.
    if (name.startsWith('lfs.')) unknownFilters.add('lfs');
  }
  for (const name of unknownFilters) filters.add(name);
  const unsettable = [...filters].find(name => name.includes('='));
  if (unsettable) {
    throw new Error(`The settings of this Git repository hold a filter with an unusable name: ${unsettable}`);
  }
  return {
    filters: [...filters],
    unknownFilters: [...unknownFilters],
    hasTextconv: settings.some(({ name, value }) => name.startsWith('diff.') && !KNOWN_COMMANDS.test(value)),
    looksIntoNested,
  };
}

const PROGRAM_SETTINGS =
  '^(core\\.fsmonitor$|diff\\.(external$|submodule$|.*\\.(command|textconv)$)|filter\\.|lfs\\.extension\\.|gpg\\.(.*\\.)?program$' +
  // Showing how a merge was made means making it again.
  '|merge\\..*\\.driver$' +
  // What is missing would be fetched, with programs that many other settings can name.
  '|remote\\..*\\.promisor$|extensions\\.partialclone$)';

/**
 * Whether git would run a program that the repository names when somebody types a command like "git status". True also
 * when that can't be found out.
 */
export async function repositoryNamesPrograms(folder: string): Promise<boolean> {
  const program = await findProgram('git');
  if (!program) return false;
  const repository = new Repository(program, folder);
  const hasPrograms = async (each: Repository) => {
    const [settings, hasHook] = await Promise.all([
      each.settings(PROGRAM_SETTINGS),
      each.hasHook('post-index-change'),
    ]);
    return hasHook || settings.some(namesProgram);
  };
  try {
    const [isNaming, nested] = await Promise.all([hasPrograms(repository), repository.nested()]);
    return isNaming || (await Promise.all(nested.map(hasPrograms))).includes(true);
  } catch {
    return true;
  }
}

function namesProgram({ name, value }: Setting): boolean {
  // Git is started anew in nested repositories, also in those that only older commits know.
  if (name === 'diff.submodule') return value === 'diff';
  if (name === 'core.fsmonitor') return !/^(true|false)?$/i.test(value);
  if (/^filter\..*\.required$/s.test(name)) return false;
  return !KNOWN_COMMANDS.test(value);
}

interface Setting {
  name: string;
  value: string;
}

class Repository {
  readonly #program: string;
  readonly #folder: string;
  readonly #isNested: boolean;

  constructor(program: string, folder: string, isNested = false) {
    this.#program = program;
    this.#folder = folder;
    this.#isNested = isNested;
  }

  /** Without what the user set up for all repositories. */
  async settings(names: string): Promise<Setting[]> {
    const settings = await this.#settingsIn('--local', `${names}|^${WORKTREE_SETTINGS}$`);
    const shared = settings.filter(({ name }) => name !== WORKTREE_SETTINGS);
    return shared.length === settings.length
      ? shared
      : [...shared, ...(await this.#settingsIn('--worktree', names))];
  }

  async hasHook(name: string): Promise<boolean> {
    const path = await this.#outputOf(['rev-parse', '--git-path', `hooks/${name}`]);
    return path !== '' && existsSync(resolve(this.#folder, withoutLineEnd(path)));
  }

  /** Those that git looks into as well, because they are part of this one, at any depth. Fails when one can't be read. */
  async nested(): Promise<Repository[]> {
    const [top, files] = await Promise.all([
      // The settings can place it anywhere.
      this.#outputOf(['rev-parse', '--show-toplevel']),
      this.#outputOf([...SETTINGS, 'ls-files', '--stage', '--full-name', '-z', '--', ':/']),
    ]);
    if (!top && this.#isNested) throw new Error(`${this.#folder} can't be read as a Git repository.`);
    const nested = files
      .split('\0')
      .filter(file => file.startsWith('160000 '))
      .map(file => resolve(withoutLineEnd(top), file.slice(file.indexOf('\t') + 1)))
      .filter(folder => existsSync(join(folder, '.git')))
      .map(folder => new Repository(this.#program, folder, true));
    return [...nested, ...(await Promise.all(nested.map(each => each.nested()))).flat()];
  }

  async #settingsIn(scope: string, names: string): Promise<Setting[]> {
    const output = await this.#outputOf(['config', scope, '--includes', '-z', '--get-regexp', names]);
    return output
      .split('\0')
      .filter(Boolean)
      .map(setting => {
        const [name = '', ...value] = setting.split('\n');
        return { name, value: value.join('\n') };
      });
  }

  /** Empty when git has nothing to say, as where there is no repository. */
  async #outputOf(args: string[]): Promise<string> {
    try {
      const options = {
        cwd: this.#folder,
        // So git finds it when it looks into it: whoever owns it, and nowhere further up.
        env: this.#isNested ? { ...process.env, GIT_DIR: '.git' } : process.env,
        windowsHide: true,
        maxBuffer: MAX_OUTPUT,
      };
      return (await promisify(execFile)(this.#program, args, options)).stdout;
    } catch (error) {
      if (typeof (error as { code?: unknown }).code === 'number') return '';
      throw error;
    }
  }
}

/** Folder names may end with blanks, so only the end of the line goes. */
export function withoutLineEnd(output: string): string {
  return output.replace(/\r?\n$/, '');
}
