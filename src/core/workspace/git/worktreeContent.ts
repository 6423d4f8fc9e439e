import { randomUUID } from 'node:crypto';
import { lstat, readdir } from 'node:fs/promises';
import { basename, join, posix, relative } from 'node:path';
import { gitFolderOf, textOf } from '../../gitFolders.ts';
import { someAtOnce } from '../../storage/files/someAtOnce.ts';
import { REPOSITORY_FOLDERS } from '../../tools/consent/lookingGit.ts';
import { findKeptOutOfGit } from './filteredFiles.ts';
import { GENERATED_FOLDERS } from '../files/generatedFolders.ts';
import { findOperation } from './gitChanges.ts';
import { parentsOf } from './gitRepository.ts';
import { runGit } from '../runGit.ts';

/** Folders that tools make anew. */
const REMADE_FOLDERS = new Set([...GENERATED_FOLDERS, 'target', '.venv', '__pycache__']);
/** What the agent’s tools have drawn. */
const PICTURES = '.orvanteel/mcp-outputs';
const SCREENSHOT = /^browser_take_screenshot-[\dTZ-]+\.png$/;
/** The list of all files of a very large repository. */
const MAX_LISTING = 512 * 1024 * 1024;
const SUBMODULE = '160000';

/**
 * Why a worktree can't be deleted without losing something; undefined when everything in it is committed or made anew by
 * tools. `gitFolder` is what git keeps for the worktree: the files may have been moved away from where git expects them.
 * Each repository in it is asked the same, with its `place` in the worktree.
 */
export async function findReasonToKeep(
  folder: string,
  gitFolder: string,
  place = '',
): Promise<string | undefined> {
  // Filters decide about it as well, so they have to run; but not those of a repository that others may have made.
  const runsFilters = place === '';
  const git = (args: string[], input?: Buffer) =>
    runGit(
      folder,
      [`--git-dir=${gitFolder}`, `--work-tree=${folder}`, ...args],
      runsFilters ? 'change' : 'look',
      { maxOutput: MAX_LISTING, input },
    );
  const run = (...args: string[]) => git(args);
  const here = place ? `“${place}”` : 'it';
  const nameOf = (path: string) => `“${posix.join(place, path)}”`;
  const onlyHere = (path: string) => `${nameOf(path)} in it is not committed.`;
  const [status, index] = await Promise.all([
    // Git would also delete ignored files, but these can be settings, notes or results that exist nowhere else.
    run(
      'status',
      '--porcelain',
      '-z',
      '--untracked-files=normal',
      '--ignored=matching',
      // What has changed in them, each is asked itself.
      '--ignore-submodules=dirty',
    ),
    run('ls-files', '-v', '--stage', '-z'),
  ]);
  if (status.code !== 0 || index.code !== 0)
    return `Git could not tell whether everything in ${here} is committed.`;

  // Git takes a folder for empty that it may not read, and only warns of it.
  for (const [, path] of status.stderr.matchAll(/['‘«"] ?([^'’»"\n]+)/g)) {
    if (await isUnreadable(join(folder, path!))) return `${nameOf(path!)} in it can’t be read.`;
  }

  // Git would forget what is still to be done, and changes that it holds back until then.
  const { operation } = findOperation(gitFolder);
  if (operation) return `“git ${operation.replace('paused ', '')}” is not finished in ${here}.`;

  const isWhollyIgnored = async (path: string) =>
    (await run('check-ignore', '--quiet', '--', `./${path}/${randomUUID()}`)).code === 0;
  for (const record of status.stdout.split('\0').filter(Boolean)) {
    const path = record.slice(3);
    if (!record.startsWith('!! ') || !(await isRemade(folder, path, isWhollyIgnored))) return onlyHere(path);
    const reason = path.endsWith('/') && (await askRepositoriesBelow(folder, path.slice(0, -1), place));
    if (reason) return reason;
  }

  const files = readListing(index.stdout);
  for (const { path, isOverlooked } of files) {
    if (isOverlooked && (await holdsAnything(join(folder, path)))) return onlyHere(path);
  }
  const reason = await askRepositories(folder, await findRepositoriesAmong(folder, files), place);
  if (reason) return reason;
  const module = await findModuleWithWork(join(gitFolder, 'modules'));
  if (module) return holdsWork(nameOf(relative(join(gitFolder, 'modules'), module)));
  const keptOut = await findKeptOutOfGit(folder, git, runsFilters);
  return keptOut && `${nameOf(keptOut)} in it holds more than Git has of it.`;
}

const holdsWork = (name: string) => `${name} in it is a repository with work that may be nowhere else.`;

/** Whether tools make an ignored path anew. A folder that has files in git can hold others of the user's own. */
async function isRemade(
  folder: string,
  path: string,
  isWhollyIgnored: (path: string) => Promise<boolean>,
): Promise<boolean> {
  const name = basename(path);
  if (path === `${PICTURES}/.gitignore`) return true;
  // The agent can look at a web page again. What others have drawn or put there may be nowhere else.
  if (path === `${PICTURES}/orvanteel-browser/`)
    return (await readdir(join(folder, path))).every(picture => SCREENSHOT.test(picture));
  // Python's tools leave the second in each project that they install.
  if (name === '.DS_Store' || name.endsWith('.egg-info')) return true;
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

/** Submodules, and what somebody has begun among files of the repository around it. Git says nothing of the latter. */
async function findRepositoriesAmong(folder: string, files: ListedFile[]): Promise<string[]> {
  const submodules = files.filter(({ isSubmodule }) => isSubmodule).map(({ path }) => path);
  const parents = [...new Set(files.flatMap(({ path }) => parentsOf(path)))];
  const areThere = await someAtOnce([...submodules, ...parents.map(path => `${path}/.git`)], path =>
    holdsAnything(join(folder, path)),
  );
  return [...submodules, ...parents].filter((_, index) => areThere[index]);
}

/** Those in a folder that tools have made. What they have cloned they can clone again, but not what somebody has done there. */
async function askRepositoriesBelow(
  folder: string,
  path: string,
  place: string,
): Promise<string | undefined> {
  for (let paths = [path]; paths.length > 0;) {
    const listings = await someAtOnce(paths, each => readdir(join(folder, each), { withFileTypes: true }));
    const repositories: string[] = [];
    const others: string[] = [];
    for (const [index, entries] of listings.entries()) {
      const names = entries.map(({ name }) => name);
      const at = paths[index]!;
      // Git can't tell of those of other programs, and of those without files.
      const isUnknown =
        names.some(name => name !== '.git' && REPOSITORY_FOLDERS.includes(name)) ||
        (!names.includes('.git') && ['HEAD', 'objects', 'refs'].every(name => names.includes(name)));
      if (isUnknown) return holdsWork(`“${posix.join(place, at)}”`);
      if (names.includes('.git')) repositories.push(at);
      else others.push(...entries.flatMap(entry => (entry.isDirectory() ? `${at}/${entry.name}` : [])));
    }
    const reason = await askRepositories(folder, repositories, place);
    if (reason) return reason;
    paths = others;
  }
  return undefined;
}

async function askRepositories(folder: string, paths: string[], place: string): Promise<string | undefined> {
  const reasons = await someAtOnce(paths, async path => {
    const [repository, itsPlace] = [join(folder, path), posix.join(place, path)];
    const gitFolder = await gitFolderOf(repository);
    if (await mayHoldOwnCommits(gitFolder)) return holdsWork(`“${itsPlace}”`);
    return findReasonToKeep(repository, gitFolder, itsPlace);
  });
  return reasons.find(Boolean);
}

/** What git keeps for submodules, also for those that aren't checked out now. Their names can be paths. */
async function findModuleWithWork(folder: string): Promise<string | undefined> {
  if (!(await holdsAnything(folder))) return undefined;
  const entries = await readdir(folder, { withFileTypes: true });
  const isRepository = !entries.every(entry => entry.isDirectory());
  if (isRepository && (await mayHoldOwnCommits(folder))) return folder;
  const names = isRepository ? ['modules'] : entries.map(({ name }) => name);
  return (await someAtOnce(names, name => findModuleWithWork(join(folder, name)))).find(Boolean);
}

/** Whether a repository has any that were made in it and sent nowhere; also true where git can't tell. */
async function mayHoldOwnCommits(gitFolder: string): Promise<boolean> {
  // Other folders need it.
  if (await holdsAnything(join(gitFolder, 'worktrees'))) return true;
  const steps = await textOf(join(gitFolder, 'logs', 'HEAD'));
  // It has to go back to the beginning.
  if (!/^0+ /.test(steps)) return true;
  // These only lead to commits that were there before, perhaps by a tag alone.
  const others = steps.split('\n').filter(step => step && !/> \d+ \S+\t(clone|checkout|reset):/.test(step));
  const input = Buffer.from(others.map(step => `${step.split(' ')[1]}\n`).join(''));
  const question = ['--exclude=refs/tags/*', '--glob=refs/*', '--stdin', '--not', '--remotes'];
  const { code, stdout } = await runGit(
    gitFolder,
    // The settings can name a place for its files where these are no more.
    [`--git-dir=${gitFolder}`, `--work-tree=${gitFolder}`, 'rev-list', '--max-count=1', ...question],
    'look',
    { input },
  );
  return code !== 0 || stdout !== '';
}

interface ListedFile {
  path: string;
  /** The user has told git not to look at its changes. */
  isOverlooked: boolean;
  isSubmodule: boolean;
}

function readListing(listing: string): ListedFile[] {
  return [...listing.matchAll(/(?:^|\0)(\S) (\d+) [^\t\0]*\t([^\0]+)/g)].map(([, tag, mode, path]) => ({
    path: path!,
    isOverlooked: tag === 'S' || tag !== tag!.toUpperCase(),
    isSubmodule: mode === SUBMODULE,
  }));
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
