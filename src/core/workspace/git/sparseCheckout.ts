import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { someAtOnce } from '../../storage/files/someAtOnce.ts';
import { parentsOf } from './gitRepository.ts';
import { runGit, runGitOnManyPaths, throwIfFailed } from '../runGit.ts';

const FAILURE = 'Git can’t tell which files would come.';

/** Whether git leaves some of the files out of the folder. */
export async function isSparse(root: string): Promise<boolean> {
  const setting = await runGit(root, ['config', '--type=bool', '--get', 'core.sparseCheckout']);
  return setting.stdout.trim() === 'true';
}

/**
 * Why the files of a commit can't be checked out now; empty when they can. Git itself refuses to replace files that it doesn't
 * know, but not in a sparse checkout: there it only warns, once they are gone.
 */
export async function findInTheWay(root: string, commit: string): Promise<string> {
  if (!(await isSparse(root))) return '';
  const args = ['diff-tree', '-r', '--no-renames', '--diff-filter=A', '--name-only', '-z', 'HEAD', commit];
  const result = await runGit(root, args);
  throwIfFailed(result, FAILURE);
  const arriving = result.stdout.split('\0').filter(Boolean);
  const parents = new Set(arriving.flatMap(parentsOf));
  const places = [...parents, ...arriving];
  const areTaken = await someAtOnce(places, async place => {
    const status = await lstat(join(root, place)).catch(() => null);
    return status !== null && !(status.isDirectory() && parents.has(place));
  });
  const taken = places.filter((_, index) => areTaken[index]);
  const others = await runGitOnManyPaths(root, ['ls-files', '--others', '-z'], taken);
  throwIfFailed(others, FAILURE);
  const [first] = others.stdout.split('\0');
  return first
    ? `“${first}” is not in Git, and a file that comes now would take its place. Move it away first. Nothing was changed.`
    : '';
}
