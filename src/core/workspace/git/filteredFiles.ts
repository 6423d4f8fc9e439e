import { createHash } from 'node:crypto';
import { lstat, mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join, sep } from 'node:path';
import { someAtOnce } from '../../storage/files/someAtOnce.ts';
import { listOfPaths } from './gitIndex.ts';
import { runGit, throwIfFailed, type GitRunResult } from '../runGit.ts';
import { isSparse } from './sparseCheckout.ts';

const FAILURE = 'Git can’t tell what its filters do.';
const TRIALS_AT_ONCE = 8;
/** For large files and for secret ones: these give back every byte that they were given. */
const LOSSLESS = /^(git-lfs|"git-crypt"|git-crypt) /;

/** Runs a command in a repository. */
type RepositoryGit = (args: string[], input?: Buffer) => Promise<GitRunResult>;

/** The names of their filters, for those of the paths that have one. */
async function filtersOf(git: RepositoryGit, gitPaths: string[]): Promise<Map<string, string>> {
  const attributes = await git(['check-attr', '-z', '--stdin', 'filter'], listOfPaths(gitPaths));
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
  const look: RepositoryGit = (args, input) => runGit(root, args, 'look', { input });
  const filtered = gitPaths.length > 0 ? [...(await filtersOf(look, gitPaths)).keys()] : [];
  if (filtered.length === 0) return { stdout: '', stderr: '', code: 0, missing: false };
  const lines = (texts: string[]) => Buffer.from(texts.map(text => `${text}\n`).join(''));
  const found = await look(['cat-file', '--batch-check=%(objectname)'], lines(filtered.map(versionOf)));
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
 * would write in its place. Where filters mustn't run, it has to be what git has stored.
 */
export async function findKeptOutOfGit(
  folder: string,
  git: RepositoryGit,
  runsFilters: boolean,
): Promise<string | undefined> {
  const settings = await git(['config', '-z', '--get-regexp', '^filter\\..*\\.(clean|process)$']);
  const filters = new Set(
    settings.stdout.split('\0').flatMap(setting => {
      const [, name, command] = /^filter\.(.*)\.\w+\n(.*)$/s.exec(setting) ?? [];
      return name !== undefined && command && !LOSSLESS.test(command) ? name : [];
    }),
  );
  if (filters.size === 0) return undefined;
  const listing = await git(['ls-files', '--stage', '-z']);
  throwIfFailed(listing, FAILURE);
  const idByPath = new Map(
    [...listing.stdout.matchAll(/\d+ (\w+) \d\t([^\0]+)\0/g)].map(([, id, path]) => [path!, id!]),
  );
  const filterByPath = await filtersOf(git, [...idByPath.keys()]);
  const withFilter = [...filterByPath].filter(([, filter]) => filters.has(filter)).map(([path]) => path);
  const areOtherwise = await someAtOnce(withFilter, async path => {
    const file = join(folder, path);
    // Git refuses to write what a sparse checkout leaves out.
    const isThere = (await lstat(file).catch(() => null))?.isFile();
    return isThere && !isStoredAs(idByPath.get(path)!, await readFile(file));
  });
  const changed = withFilter.filter((_, index) => areOtherwise[index]);
  if (changed.length === 0 || !runsFilters) return changed[0];
  const copies = await mkdtemp(join(tmpdir(), 'orvanteel-git-'));
  try {
    const args = ['checkout-index', '-z', '--stdin', `--prefix=${copies}${sep}`];
    throwIfFailed(await git(args, listOfPaths(changed)), FAILURE);
    for (const path of changed) if (!(await isSame(join(folder, path), join(copies, path)))) return path;
    return undefined;
  } finally {
    await rm(copies, { recursive: true, force: true });
  }
}

/** Git names what it stores by its content. */
function isStoredAs(id: string, content: Buffer): boolean {
  const hash = createHash(id.length === 40 ? 'sha1' : 'sha256');
  return hash.update(`blob ${content.length}\0`).update(content).digest('hex') === id;
}

async function isSame(file: string, copy: string): Promise<boolean> {
  const [{ size }, copied] = await Promise.all([lstat(file), lstat(copy).catch(() => null)]);
  return copied?.size === size && (await readFile(file)).equals(await readFile(copy));
}
