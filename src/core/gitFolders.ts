import { readFile, stat } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { contains, findRealPath } from './storage/files/realPath.ts';

/**
 * For each repository around a folder, the nearest first, the folder of git's own that all its worktrees share. Needs no git.
 * Stops where `innermost`, if given, lies in the repository, too. Both are real paths.
 */
export async function gitFoldersAround(folder: string, innermost?: string): Promise<string[]> {
  if (innermost !== undefined && contains(folder, innermost)) return [];
  const gitFolder = await gitFolderIn(folder);
  const others = dirname(folder) === folder ? [] : await gitFoldersAround(dirname(folder), innermost);
  return gitFolder === undefined ? others : [gitFolder, ...others];
}

async function gitFolderIn(folder: string): Promise<string | undefined> {
  const isThere = await stat(join(folder, '.git')).catch(() => null);
  if (!isThere) return undefined;
  const shared = join(await gitFolderOf(folder), 'commondir');
  return findRealPath(resolve(dirname(shared), (await textOf(shared)).replace(/\r?\n$/, '')));
}

/** What git keeps for the files of a folder that has a ".git". */
export async function gitFolderOf(folder: string): Promise<string> {
  const git = join(folder, '.git');
  // A worktree or a submodule has a file there that leads to what the repository around it keeps for it.
  const [, path = git] = /^gitdir: (.+?)[\r\n]*$/s.exec(await textOf(git)) ?? [];
  return resolve(folder, path);
}

/** Empty for anything but a file: what came with a project may lead to something endless. */
export async function textOf(path: string): Promise<string> {
  const isFile = (await stat(path).catch(() => null))?.isFile();
  return isFile ? readFile(path, 'utf8') : '';
}
