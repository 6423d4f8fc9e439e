import { realpathSync, statSync } from 'node:fs';
import { devNull } from 'node:os';
import { dirname, join, relative, resolve } from 'node:path';
import { withoutLineEnd } from '../../tools/consent/lookingGit.ts';
import { toPosix } from '../../tools/toolPaths.ts';
import { runGit, throwIfFailed } from '../runGit.ts';
import { resolveWorkspacePath } from '../files/workspaceFiles.ts';

export const NO_GIT = 'Git is not installed.';
export const NO_REPOSITORY = 'This workspace is not a Git repository.';

/** Git is sure that there is none, or isn't installed; it can also refuse one that is there. */
export class NoRepositoryError extends Error {}

/** The top folder of the repository that the workspace lies in. */
export async function findRepositoryRoot(workspaceRoot: string): Promise<string> {
  const folder = resolveWorkspacePath(workspaceRoot, '.');
  const top = await runGit(folder, ['rev-parse', '--show-toplevel']);
  if (top.code === 0) return withoutLineEnd(top.stdout);
  if (top.missing) throw new NoRepositoryError(NO_GIT);
  // One that lies in plain files was hidden from git.
  const isSure = /not a git repository \(or any/.test(top.stderr) || top.stderr.includes(`: '${devNull}'`);
  if (!isSure) throwIfFailed(top, 'Git can’t read this repository.');
  const damaged = top.stderr.includes('parent directories') && findGitFolder(folder);
  if (damaged)
    throw new Error(`Git can’t use ${damaged} as a repository. It may be damaged, or closed to you.`);
  throw new NoRepositoryError(NO_REPOSITORY);
}

/** The nearest that holds commits, whatever git says of it. */
function findGitFolder(folder: string): string | undefined {
  for (let at = realpathSync(folder); ; at = dirname(at)) {
    const gitFolder = join(at, '.git');
    if (mayExist(join(gitFolder, 'objects'))) return gitFolder;
    if (dirname(at) === at) return undefined;
  }
}

/** True also for what can't be looked at. */
function mayExist(path: string): boolean {
  try {
    return statSync(path, { throwIfNoEntry: false }) !== undefined;
  } catch {
    return true;
  }
}

/** Nobody would find them again once something else is checked out. Git only warns of it, in a terminal. */
export async function hasCommitsOnNoBranch(root: string): Promise<boolean> {
  if ((await runGit(root, ['symbolic-ref', '--quiet', 'HEAD'])).code === 0) return false;
  const args = ['rev-list', '--max-count=1', 'HEAD', '--not', '--branches', '--tags', '--remotes'];
  return (await runGit(root, args)).stdout !== '';
}

/** The workspace's own path in the repository; empty when it is the whole repository. */
export async function findWorkspacePrefix(workspaceRoot: string): Promise<string> {
  const folder = resolveWorkspacePath(workspaceRoot, '.');
  const result = await runGit(folder, ['rev-parse', '--show-prefix']);
  throwIfFailed(result, 'Failed to locate the workspace in its Git repository.');
  return withoutLineEnd(result.stdout).replace(/\/$/, '');
}

/** The path from the repository's top on. */
export function joinGitPath(prefix: string, relativePath: string): string {
  return [prefix, relativePath].filter(Boolean).join('/') || '.';
}

/** The path from the workspace on; null when it lies outside. */
export function workspaceRelativeGitPath(path: string, prefix: string): string | null {
  if (!prefix) return path;
  return path.startsWith(`${prefix}/`) ? path.slice(prefix.length + 1) : null;
}

/** Fails for a path outside the workspace. */
export function normalizeRelativePath(workspaceRoot: string, relativePath: string): string {
  return toPosix(relative(resolve(workspaceRoot), resolveWorkspacePath(workspaceRoot, relativePath)));
}

/** The folders that a path lies in, the outermost first. */
export function parentsOf(path: string): string[] {
  const names = withoutSlash(path).split('/');
  return names.slice(1).map((_, index) => names.slice(0, index + 1).join('/'));
}

/** Git ends the paths of folders with one. */
export function withoutSlash(path: string): string {
  return path.replace(/\/$/, '');
}
