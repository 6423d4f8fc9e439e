import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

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
  const settings = await Promise.all(
    ['--local', '--worktree'].map(async scope => {
      const args = [
        'config',
        scope,
        '--includes',
        '-z',
        '--name-only',
        '--get-regexp',
        '^(filter|lfs\\.extension)\\.',
      ];
      try {
        return (await promisify(execFile)(program, args, { cwd: folder, windowsHide: true })).stdout.split(
          '\0',
        );
      } catch (error) {
        // Git ends with a number when there are none, or no such settings at all.
        if (typeof (error as { code?: unknown }).code === 'number') return [];
        throw error;
      }
    }),
  );
  // The user's own filter for large files starts what these extensions name.
  const names = settings
    .flat()
    .flatMap(name => (/^lfs\./.test(name) ? 'lfs' : (/^filter\.(.+)\./s.exec(name)?.[1] ?? [])));
  const unsettable = names.find(name => name.includes('='));
  if (unsettable)
    throw new Error(`The settings of this Git repository hold a filter with an unusable name: ${unsettable}`);
  return [...new Set(names)];
}
