import { relative, resolve } from 'node:path';
import { withoutLineEnd } from '../tools/consent/lookingGit.ts';
import { toPosix } from '../tools/toolPaths.ts';
import { runGit } from './runGit.ts';
import { resolveWorkspacePath } from './workspaceFiles.ts';

export const NO_GIT = 'Git is not installed.';
export const NO_REPOSITORY = 'This workspace is not a Git repository.';

/** The top folder of the repository that the workspace lies in; fails when there is none. */
export async function findRepositoryRoot(workspaceRoot: string): Promise<string> {
  const top = await runGit(resolveWorkspacePath(workspaceRoot, '.'), ['rev-parse', '--show-toplevel']);
  if (top.code !== 0) throw new Error(NO_REPOSITORY);
  return withoutLineEnd(top.stdout);
}

/** The workspace's own path in the repository; empty when it is the whole repository. */
export async function findWorkspacePrefix(workspaceRoot: string): Promise<string> {
  const folder = resolveWorkspacePath(workspaceRoot, '.');
  const { code, stdout, stderr } = await runGit(folder, ['rev-parse', '--show-prefix']);
  if (code === 0) return withoutLineEnd(stdout).replace(/\/$/, '');
  throw new Error(stderr.trim() || 'Failed to locate the workspace in its Git repository.');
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
