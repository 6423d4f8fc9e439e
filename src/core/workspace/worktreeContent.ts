import { randomUUID } from 'node:crypto';
import { existsSync, type Dirent } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { someAtOnce } from '../storage/someAtOnce.ts';
import { REPOSITORY_FOLDERS } from '../tools/consent/lookingGit.ts';
import { findKeptOutOfGit } from './filteredFiles.ts';
import { GENERATED_FOLDERS } from './generatedFolders.ts';
import { findOperation } from './gitChanges.ts';
import { runGit } from './runGit.ts';

/** Folders that tools make anew. */
const REMADE_FOLDERS = new Set([...GENERATED_FOLDERS, 'target', '.venv', '__pycache__']);
/** The list of all files of a very large repository. */
const MAX_LISTING = 512 * 1024 * 1024;
const SUBMODULE = '160000';

/**
 * Why a worktree can't be deleted without losing something; undefined when everything in it is committed or made anew by
 * tools. `gitFolder` is what git keeps for the worktree: the files may have been moved away from where git expects them.
 */
export async function findReasonToKeep(folder: string, gitFolder: string): Promise<string | undefined> {
  // Filters decide about it as well, so they have to run.
  const git = (args: string[], input?: Buffer) =>
    runGit(folder, [`--git-dir=${gitFolder}`, `--work-tree=${folder}`, ...args], 'change', {
      maxOutput: MAX_LISTING,
      input,
    });
  const run = (...args: string[]) => git(args);
  const [status, index] = await Promise.all([
    // Git would also delete ignored files, but these can be settings, notes or results that exist nowhere else.
    run(
      'status',
      '--porcelain',
      '-z',
      '--untracked-files=normal',
      '--ignored=matching',
      '--ignore-submodules=none',
    ),
    run('ls-files', '-v', '--stage', '-z'),
  ]);
  if (status.code !== 0 || index.code !== 0)
    return 'Git could not tell whether everything in it is committed.';

  // Git takes a folder for empty that it may not read, and only warns of it.
  for (const [, path] of status.stderr.matchAll(/['‘«"] ?([^'’»"\n]+)/g)) {
    if (await isUnreadable(join(folder, path!))) return `“${path}” in it can’t be read.`;
  }

  // Git would forget what is still to be done, and changes that it holds back until then.
  const { operation } = findOperation(gitFolder);
  if (operation) return `“git ${operation.replace('paused ', '')}” is not finished in it.`;

  const isWhollyIgnored = async (path: string) =>
    (await run('check-ignore', '--quiet', '--', `./${path}/${randomUUID()}`)).code === 0;
  for (const record of status.stdout.split('\0').filter(Boolean)) {
    const path = record.slice(3);
    if (!record.startsWith('!! ') || !(await isRemade(folder, path, isWhollyIgnored))) return onlyHere(path);
    const repository = path.endsWith('/') && (await findRepositoryWithWork(folder, path.slice(0, -1)));
    if (repository) return `“${repository}” in it is a repository with work that may be nowhere else.`;
  }
  for (const path of pathsThatStatusLeavesOut(index.stdout)) {
    if (await holdsAnything(join(folder, path))) return onlyHere(path);
  }
  if (await holdsAnything(join(gitFolder, 'modules'))) return 'it has submodules.';
  const keptOut = await findKeptOutOfGit(folder, git);
  return keptOut && `“${keptOut}” in it holds more than Git has of it.`;
}

const onlyHere = (path: string) => `“${path}” in it is not committed.`;

/** Whether an ignored path is such a folder or lies in one. One that has files in git can hold others of the user's own. */
async function isRemade(
  folder: string,
  path: string,
  isWhollyIgnored: (path: string) => Promise<boolean>,
): Promise<boolean> {
  const name = basename(path);
  if (name === '.DS_Store') return true;
  if (REMADE_FOLDERS.has(name)) {
    // Many link the folder of another worktree.
    if (path.endsWith('/') || (await lstat(join(folder, path))).isSymbolicLink()) return true;
  }
  const names = path.split('/');
  for (let count = 1; count < names.length; count++) {
    const parent = names.slice(0, count).join('/');
    if (REMADE_FOLDERS.has(names[count - 1]!) && (await isWhollyIgnored(parent))) return true;
  }
  return false;
}

/** Many tools clone what they need, and can do so again. What somebody has done in such a clone they can't. */
async function findRepositoryWithWork(folder: string, path: string): Promise<string | undefined> {
  for (let paths = [path]; paths.length > 0;) {
    const listings = await someAtOnce(paths, each => readdir(join(folder, each), { withFileTypes: true }));
    const isRepository = (entries: Dirent[]) => {
      const names = entries.map(({ name }) => name);
      return (
        names.some(name => REPOSITORY_FOLDERS.includes(name)) ||
        ['HEAD', 'objects', 'refs'].every(name => names.includes(name))
      );
    };
    const repositories = paths.filter((_, index) => isRepository(listings[index]!));
    const haveWork = await someAtOnce(repositories, each => mayHoldWork(join(folder, each)));
    const found = haveWork.indexOf(true);
    if (found >= 0) return repositories[found];
    paths = listings.flatMap((entries, index) =>
      entries
        .filter(entry => entry.isDirectory() && entry.name !== '.git')
        .map(({ name }) => `${paths[index]}/${name}`),
    );
  }
  return undefined;
}

/** Also true where git can't tell, as for the repositories of other programs and those without files. */
async function mayHoldWork(repository: string): Promise<boolean> {
  if (REPOSITORY_FOLDERS.some(name => name !== '.git' && existsSync(join(repository, name)))) return true;
  for (const question of [
    ['status', '--porcelain', '--untracked-files=normal'],
    ['for-each-ref', 'refs/stash'],
    ['rev-list', '--max-count=1', '--branches', '--not', '--remotes'],
    ['rev-list', '--max-count=1', 'HEAD', '--not', '--remotes', '--tags'],
  ]) {
    // Without its name, git would answer for the repository around a damaged one.
    const { code, stdout } = await runGit(repository, ['--git-dir=.git', ...question]);
    if (code !== 0 || stdout !== '') return true;
  }
  return false;
}

/** Files whose changes the user has told git to overlook, and submodules, whose commits may exist nowhere else. */
function pathsThatStatusLeavesOut(listing: string): string[] {
  return [...listing.matchAll(/(?:^|\0)(\S) (\d+) [^\t\0]*\t([^\0]+)/g)]
    .filter(([, tag, mode]) => tag === 'S' || tag !== tag!.toUpperCase() || mode === SUBMODULE)
    .map(([, , , path]) => path!);
}

function isUnreadable(path: string): Promise<boolean> {
  return readdir(path).then(
    () => false,
    ({ code }: NodeJS.ErrnoException) => code !== 'ENOENT' && code !== 'ENOTDIR',
  );
}

async function holdsAnything(path: string): Promise<boolean> {
  const status = await lstat(path).catch(() => null);
  return status !== null && (!status.isDirectory() || (await readdir(path)).length > 0);
}
