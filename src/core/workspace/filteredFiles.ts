import { lstat, mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join, sep } from 'node:path';
import { someAtOnce } from '../storage/someAtOnce.ts';
import { listOfPaths } from './gitIndex.ts';
import { runGit, throwIfFailed, type GitRunResult } from './runGit.ts';
import { isSparse } from './sparseCheckout.ts';

const FAILURE = 'Git can’t tell what its filters do.';
const TRIALS_AT_ONCE = 8;
/** For large files and for secret ones: these give back every byte that they were given. */
const LOSSLESS = /^(git-lfs|"git-crypt"|git-crypt) /;

/** The names of their filters, for those of the paths that have one. */
async function filtersOf(root: string, gitPaths: string[]): Promise<Map<string, string>> {
  const input = listOfPaths(gitPaths);
  const attributes = await runGit(root, ['check-attr', '-z', '--stdin', 'filter'], 'look', { input });
  throwIfFailed(attributes, FAILURE);
  const found = [...attributes.stdout.matchAll(/([^\0\n]+)\0filter\0([^\0]*)\0/g)]
    .map(([, path, filter]) => [path!, filter!] as const)
    .filter(([, filter]) => filter !== 'unspecified' && filter !== 'unset');
  return new Map(found);
}

/**
 * Git deletes a file before its filter makes the new one. That can fail, as for large files that lie on a computer which
 * can't be reached. Then this fails first, while all files are there. `versionOf` names what git has of a path.
 */
export async function tryFilters(
  root: string,
  gitPaths: string[],
  versionOf: (path: string) => string,
  signal?: AbortSignal,
): Promise<GitRunResult> {
  const filtered = gitPaths.length > 0 ? [...(await filtersOf(root, gitPaths)).keys()] : [];
  if (filtered.length === 0) return { stdout: '', stderr: '', code: 0, missing: false };
  const lines = (texts: string[]) => Buffer.from(texts.map(text => `${text}\n`).join(''));
  const found = await runGit(root, ['cat-file', '--batch-check=%(objectname)'], 'look', {
    input: lines(filtered.map(versionOf)),
  });
  const ids = found.stdout.split('\n');
  // What these write is of no interest. Each has its files sent one by one, where they are on another computer.
  const args = ['cat-file', '--batch', '--filters'];
  const wanted = filtered.map((path, index) => `${ids[index]} ${path}`);
  const parts = Array.from({ length: Math.min(TRIALS_AT_ONCE, wanted.length) }, (_, part) =>
    wanted.filter((_, index) => index % TRIALS_AT_ONCE === part),
  );
  const trials = parts.map(part => runGit(root, args, 'change', { input: lines(part), signal }));
  const results = await Promise.all(trials);
  return results.find(({ code }) => code !== 0) ?? results[0]!;
}

/** The same for all files that would come with a commit. In a sparse checkout nobody knows which these are. */
export async function tryFiltersOf(
  root: string,
  commit: string,
  signal?: AbortSignal,
): Promise<GitRunResult> {
  const args = ['diff-tree', '-r', '--no-renames', '--diff-filter=AMT', '--name-only', '-z', 'HEAD', commit];
  const { stdout } = (await isSparse(root)) ? { stdout: '' } : await runGit(root, args);
  const paths = stdout.split('\0').filter(Boolean);
  // Where other filters come with it, those that are here tell nothing.
  const isOfOthers = paths.some(path => basename(path) === '.gitattributes');
  return tryFilters(root, isOfOthers ? [] : paths, path => `${commit}:${path}`, signal);
}

/**
 * A filter can keep parts of a file out of git, such as the outputs of a notebook. Answers the first file that isn't what git
 * would write in its place. `git` runs a command on the files in the folder.
 */
export async function findKeptOutOfGit(
  folder: string,
  git: (args: string[], input?: Buffer) => Promise<GitRunResult>,
): Promise<string | undefined> {
  const settings = await git(['config', '-z', '--get-regexp', '^filter\\..*\\.(clean|process)$']);
  const filters = new Set(
    settings.stdout.split('\0').flatMap(setting => {
      const [, name, command] = /^filter\.(.*)\.\w+\n(.*)$/s.exec(setting) ?? [];
      return name !== undefined && command && !LOSSLESS.test(command) ? name : [];
    }),
  );
  if (filters.size === 0) return undefined;
  const listing = await git(['ls-files', '-z']);
  throwIfFailed(listing, FAILURE);
  const filterByPath = await filtersOf(folder, listing.stdout.split('\0').filter(Boolean));
  const withFilter = [...filterByPath].filter(([, filter]) => filters.has(filter)).map(([path]) => path);
  // Git refuses to write what a sparse checkout leaves out.
  const areThere = await someAtOnce(withFilter, path =>
    lstat(join(folder, path)).then(
      status => status.isFile(),
      () => false,
    ),
  );
  const filtered = withFilter.filter((_, index) => areThere[index]);
  if (filtered.length === 0) return undefined;
  const copies = await mkdtemp(join(tmpdir(), 'orvanteel-git-'));
  try {
    const args = ['checkout-index', '-z', '--stdin', `--prefix=${copies}${sep}`];
    throwIfFailed(await git(args, listOfPaths(filtered)), FAILURE);
    for (const path of filtered) if (!(await isSame(join(folder, path), join(copies, path)))) return path;
    return undefined;
  } finally {
    await rm(copies, { recursive: true, force: true });
  }
}

async function isSame(file: string, copy: string): Promise<boolean> {
  const [{ size }, copied] = await Promise.all([lstat(file), lstat(copy).catch(() => null)]);
  return copied?.size === size && (await readFile(file)).equals(await readFile(copy));
}
