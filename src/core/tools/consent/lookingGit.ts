import { existsSync, lstatSync, readdirSync, type Dirent } from 'node:fs';
import { stat } from 'node:fs/promises';
import { devNull, homedir } from 'node:os';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import { expandHome } from '../../storage/identity.ts';
import { lookingEnvironment } from '../../environment.ts';
import { gitFoldersAround } from '../../gitFolders.ts';
import { findProgram, readLooking } from '../../programs.ts';
import { findRealPath, realFolder } from '../../storage/files/realPath.ts';
import { isHarmlessGitValue } from './safeCommands.ts';
import { leadsToSystemFile } from './systemFiles.ts';

const MAX_OUTPUT = 64 * 1024 * 1024;
/** What git ends with outside of a repository. */
const FAILED = 128;
/** What "git config" ends with when no setting has such a name, and git when it doesn't know an option. */
const NOTHING_FOUND = 1;
const USAGE_ERROR = 129;
/** Where the user's own settings stand; all others come with the repository. */
const SCOPES_OF_USER = ['system', 'global', 'command'];

const NO_SIGNATURES = 'a program for signatures without being asked to';

const SETTINGS = [
  // A repository can lie in plain files, which anybody may put into a project.
  ...['-c', 'safe.bareRepository=explicit'],
  // These also hold for the git commands that git itself starts.
  ...['-c', 'core.fsmonitor=false', '-c', 'core.hooksPath=/dev/null'],
  // Paths always begin at the repository's top.
  ...['-c', 'diff.relative=false'],
  // Only "git status" leaves the index alone without being told.
  ...['-c', 'diff.autoRefreshIndex=false'],
  // Programs for signatures ask servers that whoever signed has named. Whatever needs one all the same says this.
  ...['-c', 'log.showSignature=false'],
  ...['gpg.program', 'gpg.ssh.program', 'gpg.x509.program'].flatMap(name => [
    '-c',
    `${name}=${NO_SIGNATURES}`,
  ]),
];
/** Only these look into the files. */
const LOOKING_INTO_FILES = ['status', 'diff'];
/**
 * What two common filters write into a repository's settings, where others would name programs of their own. Each starts
 * nothing but what the user has installed, as long as it stands where it belongs: in another's place it may download.
 */
const KNOWN_COMMANDS = new Map([
  ['clean', /^(git-lfs clean -- %f|("git-crypt"|git-crypt) clean( --key-name=[\w-]+)?)$/],
  ['smudge', /^(git-lfs smudge( --skip)? -- %f|("git-crypt"|git-crypt) smudge( --key-name=[\w-]+)?)$/],
  ['process', /^git-lfs filter-process( --skip)?$/],
  ['textconv', /^("git-crypt"|git-crypt) diff( --key-name=[\w-]+)?$/],
  // Keeps one's own file in each merge.
  ['driver', /^true$/],
]);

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
  const env = gitEnvironment(folder);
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
    // Git would write files with it for programs that the user has set up to compare them.
    ...filters.map(name => `${name}.smudge=`),
    ...unknownFilters.flatMap(name => [`${name}.clean=`, `${name}.process=`]),
  ].flatMap(setting => ['-c', `filter.${setting}`]);
  return {
    args: [...SETTINGS, ...filterSettings, ...[...args.slice(0, at + 1), ...options, ...args.slice(at + 1)]],
    env,
    isUnfiltered: unknownFilters.length > 0,
  };
}

function gitEnvironment(folder: string): NodeJS.ProcessEnv {
  return {
    ...lookingEnvironment(),
    // Git before 2.38 doesn't know the setting against such a repository. It goes up from there, and not along a link.
    ...(liesInPlainRepository(realFolder(folder)) && { GIT_DIR: devNull }),
    // What is read here is read by us, and not in the user's language.
    LC_ALL: 'C',
    // Looking at a repository must not lock it against whoever works there.
    GIT_OPTIONAL_LOCKS: '0',
    // Objects that are missing would be fetched, with whatever program the settings name for it.
    GIT_ALLOW_PROTOCOL: 'none',
    GIT_NO_LAZY_FETCH: '1',
    GIT_LFS_SKIP_SMUDGE: '1',
  };
}

/** The folders in which git and its like keep commits, settings and hooks. */
export const REPOSITORY_FOLDERS = ['.git', '.hg', '.jj', '.sl', '.bzr', '.pijul', '_darcs'];

/**
 * Whether git would take the folder, or one around it, for a repository although it isn't called ".git". `added` is about
 * to be written there, and may be the last part that was missing.
 */
export function liesInPlainRepository(folder: string, added?: string): boolean {
  // Some disks take other spellings for one name.
  const isAdded = (name: string) => name.toLowerCase() === added?.toLowerCase();
  const holds = (name: string) => isAdded(name) || isThere(join(folder, name));
  // A worktree may lie within the repository that it belongs to, and its files are like any others.
  if (existsSync(join(folder, '.git'))) return false;
  if (holds('HEAD') && ((holds('objects') && holds('refs')) || holds('commondir'))) return true;
  return dirname(folder) !== folder && liesInPlainRepository(dirname(folder), basename(folder));
}

/** Also true for a link that leads nowhere, as "HEAD" may before the first commit. */
function isThere(path: string) {
  try {
    return Boolean(lstatSync(path));
  } catch {
    return false;
  }
}

/** None of what is no folder. */
function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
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
    if ((key === 'clean' || key === 'process') && !isKnownCommand({ name, value }))
      unknownFilters.add(filter!);
  }
  if (settings.some(({ name }) => name.startsWith('lfs.'))) {
    // The program for large files, which any filter may use, starts what these extensions name.
    for (const name of [...filters, 'lfs']) unknownFilters.add(name);
  }
  for (const name of unknownFilters) filters.add(name);
  const unsettable = [...filters].find(name => name.includes('='));
  if (unsettable) {
    throw new Error(`The settings of this Git repository hold a filter with an unusable name: ${unsettable}`);
  }
  return {
    filters: [...filters],
    unknownFilters: [...unknownFilters],
    hasTextconv: settings.some(setting => setting.name.startsWith('diff.') && !isKnownCommand(setting)),
    looksIntoNested,
  };
}

const PROGRAM_SETTINGS =
  // Showing how a merge was made means making it again.
  /^(diff\.(external$|submodule$|.*\.(command|textconv)$)|filter\.|lfs\.extension\.|gpg\.(.*\.)?program$|merge\..*\.driver$)/s;
/** What is missing would be fetched, with programs that many other settings can name. */
const FETCHING_SETTINGS = /^(remote\..*\.(promisor|partialclonefilter)$|extensions\.partialclone$)/s;

/**
 * Whether a command like "git status" shows something else without programs that the repository names, or reads files of the
 * system for it. True also when that can't be found out. Only a `status` needs nothing that a partial clone may have left out.
 */
export async function repositoryNamesPrograms(folder: string, command?: string): Promise<boolean> {
  const program = await findProgram('git');
  if (!program) return false;
  const repository = new Repository(program, folder);
  const isStatus = command === 'status';
  const isHarmful = ({ name, value, isOfUser }: Setting) =>
    !isOfUser &&
    (namesProgram({ name, value }) ||
      (!isStatus && FETCHING_SETTINGS.test(name)) ||
      leadsToSystemFile(folder, expandHome(value)));
  const namesPrograms = async (each: Repository) => {
    const [settings, isLinked] = await Promise.all([each.settings('.', 'anybody'), each.linksToSystem()]);
    return isLinked || settings.some(isHarmful) || (!isStatus && hasHarmfulOption(settings));
  };
  try {
    const [isNaming, nested] = await Promise.all([namesPrograms(repository), repository.nested()]);
    return isNaming || (await Promise.all(nested.map(namesPrograms))).includes(true);
  } catch {
    return true;
  }
}

function namesProgram({ name, value }: Pick<Setting, 'name' | 'value'>): boolean {
  if (!PROGRAM_SETTINGS.test(name)) return false;
  // Git is started anew in nested repositories, also in those that only older commits know.
  if (name === 'diff.submodule') return value === 'diff';
  if (/^filter\..*\.required$/s.test(name)) return false;
  return !isKnownCommand({ name, value });
}

/** Settings can stand for options, also those of the user. */
function hasHarmfulOption(settings: Setting[]): boolean {
  const valueOf = (name: string) => settings.findLast(setting => setting.name === name)?.value;
  if (!isHarmlessGitValue('diff-merges', valueOf('log.diffmerges') ?? 'on')) return true;
  const format = valueOf('format.pretty') ?? '';
  if (isHarmlessGitValue('format', format)) return false;
  // It may stand for any of the others: a few letters of a name are enough.
  const isHarmful = ({ name, value }: Setting) =>
    name.startsWith('pretty.') && !isHarmlessGitValue('format', value);
  return format.includes('%') || settings.some(isHarmful);
}

function isKnownCommand({ name, value }: Pick<Setting, 'name' | 'value'>): boolean {
  // Ours, which an older git can't tell from those of the repository.
  if (value === NO_SIGNATURES) return true;
  return KNOWN_COMMANDS.get(name.slice(name.lastIndexOf('.') + 1))?.test(value) ?? false;
}

/** In bytes, on Linux. */
const LONGEST_PATH = 4095;

/**
 * For "git diff" with "diff.autoRefreshIndex", which leaves out files that were only touched, and writes those down in the
 * index, whatever it is told about locks. By a name of the greatest length it finds the index, and has no room for a lock's.
 */
export async function withoutIndexLock(program: string, folder: string): Promise<NodeJS.ProcessEnv> {
  const index = process.platform === 'linux' && (await new Repository(program, folder).indexFile());
  if (!index) return {};
  const slashes = '/'.repeat(LONGEST_PATH - Buffer.byteLength(index) + 1);
  return { GIT_INDEX_FILE: dirname(index) + slashes + basename(index) };
}

/** The folders, outside of the usual places, from which the user's own git takes hooks. */
export async function placesOfUserHooks(folder: string): Promise<string[]> {
  const program = await findProgram('git');
  if (!program) return [];
  const names = '^(core\\.hookspath|init\\.templatedir)$';
  // Where the settings can't be read, git doesn't start anything either.
  const settings = await new Repository(program, folder).settings(names, 'user').catch(() => []);
  return settings.map(({ value }) => resolve(homedir(), expandHome(value)));
}

/**
 * All files that the user's settings and those of the repositories around these folders include, also under a condition that
 * doesn't hold now, and what those files include in turn. Each is read alone: git refuses to work where one of them is
 * damaged, and it may be mended.
 */
export async function includedSettings(...folders: string[]): Promise<string[]> {
  const program = await findProgram('git');
  if (!program) return [];
  const included = new Set<string>();
  const addFrom = async (file?: string) => {
    const source = file === undefined ? ['--no-includes'] : ['--file', file];
    const args = ['config', ...source, '--show-origin', '-z', '--get-regexp', '^include(if\\..*)?\\.path$'];
    const env = { ...lookingEnvironment(), GIT_DIR: devNull };
    // There are none, or it can't be read.
    const output = await readLooking(program, args, { env }).catch(() => '');
    const fields = output.split('\0');
    for (let at = 0; at + 1 < fields.length; at += 2) {
      const path = expandHome(fields[at + 1]!.replace(/^.*\n/, ''));
      // Where one with ".." leads depends on links.
      const named = isAbsolute(path) ? path : `${dirname(fields[at]!.replace(/^file:/, ''))}/${path}`;
      const folder = await findRealPath(dirname(named)).catch(() => null);
      // By one name only, or files that include each other would never end.
      const place = folder && join(folder, basename(named));
      if (!place || included.has(place)) continue;
      included.add(place);
      await addFromFile(place);
    }
  };
  /** Anything else might have no end. */
  const addFromFile = async (path: string) => {
    if ((await stat(path).catch(() => null))?.isFile()) await addFrom(path);
  };
  const gitFolders = await Promise.all(folders.map(async each => gitFoldersAround(await findRealPath(each))));
  const withSettings = [...new Set(gitFolders.flat())].flatMap(folder => [
    folder,
    ...entriesOf(join(folder, 'worktrees')).map(({ name }) => join(folder, 'worktrees', name)),
  ]);
  const files = withSettings.flatMap(folder => ['config', 'config.worktree'].map(name => join(folder, name)));
  await Promise.all([addFrom(), ...files.map(addFromFile)]);
  return [...included];
}

interface Setting {
  name: string;
  value: string;
  isOfUser: boolean;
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

  /** As git itself puts them together: which files it includes can depend on all others. */
  async settings(names: string, of: 'repository' | 'user' | 'anybody' = 'repository'): Promise<Setting[]> {
    // They can name a place for the files where these are no more, and git would fail.
    const read = (...options: string[]) =>
      this.#outputOf(['--work-tree=.', 'config', ...options, '-z', '--get-regexp', names], NOTHING_FOUND);
    const output = await read('--show-scope').catch(async (error: { code?: unknown }) => {
      if (error.code !== USAGE_ERROR) throw error;
      // Before 2.26, git can't tell whose they are.
      return (await read()).replace(/[^\0]+\0/g, 'unknown\0$&');
    });
    const fields = output.split('\0');
    const settings: Setting[] = [];
    for (let at = 0; at + 1 < fields.length; at += 2) {
      const isOfUser = SCOPES_OF_USER.includes(fields[at]!);
      if (of !== 'anybody' && isOfUser !== (of === 'user')) continue;
      const [name = '', ...value] = fields[at + 1]!.split('\n');
      settings.push({ name, value: value.join('\n'), isOfUser });
    }
    return settings;
  }

  /** Empty outside of a repository. */
  async indexFile(): Promise<string> {
    const path = withoutLineEnd(await this.#outputOf(['rev-parse', '--git-path', 'index'], FAILED));
    // Git knows the folder by its real path only.
    return path && resolve(realFolder(this.#folder), path);
  }

  /** Whether one of git's own files is a link to one of the system: git tells of all that it can't make sense of. */
  async linksToSystem(): Promise<boolean> {
    const output = await this.#outputOf(['rev-parse', '--git-dir', '--git-common-dir'], FAILED);
    const folders = output.split('\n').slice(0, -1);
    // A name with a line end.
    if (folders.length > 2) return true;
    return folders.some(path => {
      const folder = resolve(realFolder(this.#folder), path);
      const holdsLink = (name: string) =>
        entriesOf(join(folder, name)).some(
          entry => entry.isSymbolicLink() && leadsToSystemFile(join(folder, name), entry.name),
        );
      // Those that lie deeper are mere data, and can be many.
      const names = entriesOf(folder).flatMap(entry => (entry.isFile() ? [] : [entry.name]));
      return ['.', ...names, 'objects/info'].some(holdsLink);
    });
  }

  /** Those that git looks into as well, because they are part of this one, at any depth. Fails when one can't be read. */
  async nested(): Promise<Repository[]> {
    // The settings can place it anywhere.
    const top = await this.#outputOf(['rev-parse', '--show-toplevel'], this.#isNested ? undefined : FAILED);
    if (!top) return [];
    const files = await this.#outputOf(['ls-files', '--stage', '--full-name', '-z', '--', ':/']);
    const nested = files
      .split('\0')
      .filter(file => file.startsWith('160000 '))
      .map(file => resolve(withoutLineEnd(top), file.slice(file.indexOf('\t') + 1)))
      .filter(folder => existsSync(join(folder, '.git')))
      .map(folder => new Repository(this.#program, folder, true));
    return [...nested, ...(await Promise.all(nested.map(each => each.nested()))).flat()];
  }

  /** Empty when git ends with the expected code. */
  async #outputOf(args: string[], expectedCode?: number): Promise<string> {
    const options = {
      cwd: this.#folder,
      // So git finds it when it looks into it: whoever owns it, and nowhere further up.
      env: { ...gitEnvironment(this.#folder), ...(this.#isNested && { GIT_DIR: '.git' }) },
      maxBuffer: MAX_OUTPUT,
    };
    try {
      return await readLooking(this.#program, [...SETTINGS, ...args], options);
    } catch (error) {
      if ((error as { code?: unknown }).code === expectedCode) return '';
      throw error;
    }
  }
}

/** Folder names may end with blanks, so only the end of the line goes. */
export function withoutLineEnd(output: string): string {
  return output.replace(/\r?\n$/, '');
}
