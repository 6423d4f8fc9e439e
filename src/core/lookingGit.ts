import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import { findProgram } from './programs.ts';

const MAX_OUTPUT = 64 * 1024 * 1024;
/** Only with this setting, a working tree has further ones of its own. */
const WORKTREE_SETTINGS = 'extensions.worktreeconfig';

const SETTINGS = [
  // These also hold for the git commands that git itself starts.
  ...['-c', 'core.fsmonitor=false', '-c', 'core.hooksPath=/dev/null'],
  // Paths always begin at the repository's top.
  ...['-c', 'diff.relative=false'],
];
/** Only these look into the files. A nested repository has settings of its own, so git must not look into those. */
const OPTIONS_BY_COMMAND = new Map([
  ['status', ['--ignore-submodules=dirty']],
  ['diff', ['--ignore-submodules=dirty', '--no-ext-diff', '--no-textconv']],
]);

/**
 * Git runs programs that a repository's own settings name, and whoever made the folder wrote those. So a command that
 * nobody asked for is started with these arguments and environment: opening a folder must run nothing out of it. What
 * the user set up for all repositories still works. Not for commands that store files, which filters may have to change.
 */
export async function lookingGit(
  program: string,
  folder: string,
  args: string[],
): Promise<{ args: string[]; env: NodeJS.ProcessEnv }> {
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
  const options = OPTIONS_BY_COMMAND.get(args[at]!);
  if (!options) return { args: [...SETTINGS, ...args], env };
  const noFilters = (await filtersOfProject(program, folder)).flatMap(name =>
    ['clean=', 'process=', 'required=false'].flatMap(setting => ['-c', `filter.${name}.${setting}`]),
  );
  return {
    args: [...SETTINGS, ...noFilters, ...args.slice(0, at + 1), ...options, ...args.slice(at + 1)],
    env,
  };
}

const lookups = new Map<string, Promise<string[]>>();

/** Several commands usually start together and need to know it only once. */
function filtersOfProject(program: string, folder: string): Promise<string[]> {
  let lookup = lookups.get(folder);
  if (!lookup) {
    lookup = readFiltersOfProject(program, folder).finally(() => lookups.delete(folder));
    lookups.set(folder, lookup);
  }
  return lookup;
}

async function readFiltersOfProject(program: string, folder: string): Promise<string[]> {
  const settings = await settingsOfProject(program, folder, '^(filter|lfs\\.extension)\\.');
  // The user's own filter for large files starts what these extensions name.
  const names = settings.flatMap(({ name }) =>
    name.startsWith('lfs.') ? 'lfs' : (/^filter\.(.*)\./s.exec(name)?.[1] ?? []),
  );
  const unsettable = names.find(name => name.includes('='));
  if (unsettable) {
    throw new Error(`The settings of this Git repository hold a filter with an unusable name: ${unsettable}`);
  }
  return [...new Set(names)];
}

const PROGRAM_SETTINGS =
  '^(core\\.fsmonitor$|diff\\.(external$|.*\\.(command|textconv)$)|filter\\.|lfs\\.extension\\.|gpg\\.(.*\\.)?program$' +
  // What is missing would be fetched, with programs that many other settings can name.
  '|remote\\..*\\.promisor$|extensions\\.partialclone$)';

/**
 * Whether git would run a program that the repository names when somebody types a command like "git status". True also
 * when that can't be found out.
 */
export async function repositoryNamesPrograms(folder: string): Promise<boolean> {
  const program = await findProgram('git');
  if (!program) return false;
  const hasPrograms = async (repository: string) => {
    const [settings, hook] = await Promise.all([
      settingsOfProject(program, repository, PROGRAM_SETTINGS),
      outputOf(program, repository, ['rev-parse', '--git-path', 'hooks/post-index-change']),
    ]);
    return (
      settings.some(({ name, value }) => name !== 'core.fsmonitor' || !/^(true|false)?$/i.test(value)) ||
      (hook !== '' && existsSync(resolve(repository, hook.trimEnd())))
    );
  };
  try {
    const [isNaming, nested] = await Promise.all([hasPrograms(folder), nestedRepositories(program, folder)]);
    if (isNaming) return true;
    for (const repository of nested) {
      if (await hasPrograms(repository)) return true;
      if ((await nestedRepositories(program, repository)).length > 0) return true;
    }
    return false;
  } catch {
    return true;
  }
}

/** Those that git looks into as well, because they are part of this one. */
async function nestedRepositories(program: string, folder: string): Promise<string[]> {
  const files = await outputOf(program, folder, [...SETTINGS, 'ls-files', '--stage', '-z', '--', ':/']);
  return files
    .split('\0')
    .filter(file => file.startsWith('160000 '))
    .map(file => resolve(folder, file.slice(file.indexOf('\t') + 1)))
    .filter(repository => existsSync(join(repository, '.git')));
}

/** Without what the user set up for all repositories. */
async function settingsOfProject(program: string, folder: string, names: string) {
  const read = async (scope: string, pattern: string) => {
    const args = ['config', scope, '--includes', '-z', '--get-regexp', pattern];
    const settings = (await outputOf(program, folder, args)).split('\0').filter(Boolean);
    return settings.map(setting => {
      const [name = '', ...value] = setting.split('\n');
      return { name, value: value.join('\n') };
    });
  };
  const settings = await read('--local', `${names}|^${WORKTREE_SETTINGS}$`);
  const shared = settings.filter(({ name }) => name !== WORKTREE_SETTINGS);
  return shared.length === settings.length ? shared : [...shared, ...(await read('--worktree', names))];
}

/** Empty when git has nothing to say, as where there is no repository. */
async function outputOf(program: string, folder: string, args: string[]): Promise<string> {
  try {
    const options = { cwd: folder, windowsHide: true, maxBuffer: MAX_OUTPUT };
    return (await promisify(execFile)(program, args, options)).stdout;
  } catch (error) {
    if (typeof (error as { code?: unknown }).code === 'number') return '';
    throw error;
  }
}
