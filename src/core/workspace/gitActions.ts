import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import type {
  GitActionResult,
  GitChangesSnapshot,
  GitIndexAction,
  GitSyncAction,
} from '../../protocol/git.ts';
import { isMissingFileError } from '../storage/atomicWrites.ts';
import { inFileOrder } from '../storage/fileOrder.ts';
import { BRANCH_NAME, getGitChanges } from './gitChanges.ts';
import {
  findRepositoryRoot,
  findWorkspacePrefix,
  joinGitPath,
  NO_GIT,
  normalizeRelativePath,
} from './gitRepository.ts';
import { runGit, runGitOnManyPaths, runGitOnPaths, type GitRunResult } from './runGit.ts';
import { resolveWorkspacePath } from './workspaceFiles.ts';

export async function initializeGitRepository(workspaceRoot: string): Promise<GitChangesSnapshot> {
  const result = await runGit(resolveWorkspacePath(workspaceRoot, '.'), ['init', '--quiet'], 'change');
  if (result.missing) throw new Error(NO_GIT);
  throwIfFailed(result, 'Failed to initialize Git repository.');
  return getGitChanges(workspaceRoot);
}

/**
 * Only in a repository without any changes, also outside the workspace. `report` is told what a hook had to say that
 * failed.
 */
export async function switchGitBranch(
  workspaceRoot: string,
  branch: string,
  report?: (notice: string) => void,
): Promise<GitChangesSnapshot> {
  const root = await findRepositoryRoot(workspaceRoot);
  if (!(await listLocalBranches(root)).includes(branch)) {
    throw new Error('The selected branch does not exist locally.');
  }
  if (!(await isClean(root))) {
    throw new Error('Commit or stash your workspace changes before switching branches. Nothing was changed.');
  }
  // Ignored files don't count as changes, but a local one must not give way to one of the branch.
  const result = await inFileOrder(root, () =>
    runGit(root, ['switch', '--quiet', '--no-overwrite-ignore', branch], 'change'),
  );
  if (result.code !== 0) {
    // The hook runs when all is done, and git passes its failure on as its own.
    const head = await runGit(root, ['symbolic-ref', '--quiet', 'HEAD']);
    if (head.stdout.trim() !== `refs/heads/${branch}`)
      throwIfFailed(result, `Failed to switch to ${branch}.`);
    report?.(hookNotice(`The branch ${branch} is checked out`, result));
  }
  return getGitChanges(workspaceRoot);
}

export async function updateGitIndex(
  workspaceRoot: string,
  action: GitIndexAction,
  relativePaths: string[],
): Promise<GitChangesSnapshot> {
  const root = await findRepositoryRoot(workspaceRoot);
  const prefix = await findWorkspacePrefix(workspaceRoot);
  const paths = [...new Set(relativePaths)]
    .filter(Boolean)
    .map(path => joinGitPath(prefix, normalizeRelativePath(workspaceRoot, path)));
  if (paths.length > 0) {
    if (action === 'stage') {
      throwIfFailed(await stage(root, paths), 'Failed to stage the selected files.');
    } else {
      const unstage = (await hasCommit(root)) ? ['reset', '--quiet', 'HEAD'] : REMOVE_FROM_INDEX;
      const result = await runGitOnManyPaths(root, unstage, paths, 'change');
      throwIfFailed(result, 'Failed to unstage the selected files.');
    }
  }
  return getGitChanges(workspaceRoot);
}

async function stage(root: string, paths: string[]): Promise<GitRunResult> {
  // With the option, one file that can't be read keeps none of the others back.
  const add = (some: string[]) =>
    runGitOnManyPaths(root, ['add', '--ignore-errors'], some, 'change', { goesOn: true });
  const result = await add(paths);
  if (result.code === 0) return result;
  // Git stages nothing at all when one path has gone that it doesn't know (any more), or has a link in place of its folder.
  const areThere = await Promise.all(paths.map(path => isThere(root, path)));
  const gone = paths.filter((_, index) => !areThere[index]);
  if (gone.length === 0) return result;
  const removed = await runGitOnManyPaths(root, REMOVE_FROM_INDEX, gone, 'change');
  const added = await add(paths.filter((_, index) => areThere[index]));
  return removed.code === 0 ? added : removed;
}

/** Whether the path still leads to something in the repository itself, and not by way of a link. */
async function isThere(root: string, path: string): Promise<boolean> {
  const names = path.split('/').filter(Boolean);
  for (let count = 1; count <= names.length; count++) {
    try {
      const status = await lstat(join(root, ...names.slice(0, count)));
      if (count < names.length && !status.isDirectory()) return false;
    } catch (error) {
      return !isMissingFileError(error);
    }
  }
  return true;
}

/** Commits the whole index; `stageAll` first adds every change of the workspace to it. */
export async function commitGitChanges(
  workspaceRoot: string,
  { message, stageAll }: { message: string; stageAll: boolean },
): Promise<GitActionResult> {
  const text = message.trim();
  const failed = async (error: string) => ({
    ok: false,
    error,
    changes: await getGitChanges(workspaceRoot),
  });
  if (!text) return failed('Write a commit message first.');
  const root = await findRepositoryRoot(workspaceRoot);
  if (stageAll) {
    const workspace = joinGitPath(await findWorkspacePrefix(workspaceRoot), '');
    const added = await runGitOnPaths(root, ['add', '--all'], [workspace], 'change');
    if (added.code !== 0) return failed(added.stderr.trim() || 'Failed to stage the changes.');
  }
  const commit = await runGit(root, ['commit', '--message', text], 'change');
  if (commit.code !== 0) return failed(wordsOf(commit) || 'Failed to commit.');
  const log = await runGit(root, ['log', '-1', '--no-show-signature', '--pretty=format:%h%n%s']);
  const [hash = '', subject = ''] = log.code === 0 ? log.stdout.split('\n') : [];
  return { ok: true, hash, subject, changes: await getGitChanges(workspaceRoot) };
}

export async function syncGitBranch(workspaceRoot: string, action: GitSyncAction): Promise<GitActionResult> {
  const root = await findRepositoryRoot(workspaceRoot);
  let args = SYNC_ARGS[action];
  if (action === 'publish') {
    const branch = (await runGit(root, ['rev-parse', '--abbrev-ref', 'HEAD'])).stdout.trim();
    if (!branch || branch === 'HEAD') {
      const error = 'Detached HEAD has no branch to publish.';
      return { ok: false, error, changes: await getGitChanges(workspaceRoot) };
    }
    args = [...args, branch];
  }
  const result = await (action === 'pull' ? pull(root) : runGit(root, args, 'sync'));
  const error = result.code === 0 ? undefined : wordsOf(result) || `Failed to ${action}.`;
  return { ok: !error, ...(error && { error }), changes: await getGitChanges(workspaceRoot) };
}

/**
 * Git's own pull lets the new files of others replace ignored ones of the same name; merging can refuse that. And only
 * the network may run out of time, not the update of the files.
 */
async function pull(root: string): Promise<GitRunResult> {
  const upstream = await runGit(root, ['rev-parse', '--verify', '--quiet', '@{upstream}']);
  // Git explains what is missing.
  if (upstream.code !== 0) return runGit(root, SYNC_ARGS.pull, 'sync');
  const fetched = await runGit(root, ['fetch'], 'sync');
  if (fetched.code !== 0) return fetched;
  // An agent's edit that is under way would else undo what has just come.
  return inFileOrder(root, () =>
    runGit(root, ['merge', '--ff-only', '--no-overwrite-ignore', '@{upstream}'], 'change'),
  );
}

/**
 * For a repository without a commit; leaves the files alone. Forced, since git else keeps each file that was edited
 * after it was staged.
 */
export const REMOVE_FROM_INDEX = ['rm', '--cached', '--force', '--quiet', '--ignore-unmatch'];

const SYNC_ARGS: Record<GitSyncAction, string[]> = {
  fetch: ['fetch', '--prune'],
  pull: ['pull', '--ff-only'],
  push: ['push'],
  publish: ['push', '--set-upstream', 'origin'],
};

export async function hasCommit(folder: string): Promise<boolean> {
  return (await runGit(folder, ['rev-parse', '--verify', 'HEAD'])).code === 0;
}

/** False also when that can't be found out. */
async function isClean(folder: string): Promise<boolean> {
  // Filters decide about it as well. Switching leaves changes inside of nested repositories alone.
  const args = ['status', '--porcelain', '--untracked-files=all', '--ignore-submodules=dirty'];
  const { code, stdout } = await runGit(folder, args, 'change');
  return code === 0 && !stdout.trim();
}

export async function listLocalBranches(folder: string): Promise<string[]> {
  const refs = await runGit(folder, ['for-each-ref', `--format=${BRANCH_NAME}`, 'refs/heads']);
  return refs.stdout
    .split('\n')
    .map(line => line.trim())
    .filter(Boolean);
}

export function throwIfFailed({ code, stderr }: GitRunResult, otherwise: string) {
  if (code !== 0) throw new Error(stderr.trim() || otherwise);
}

/** What was done nevertheless, and what the hook had to say. */
export function hookNotice(done: string, result: GitRunResult): string {
  return `${done}, but a hook of the repository failed: ${wordsOf(result) || 'it gave no reason.'}`;
}

/** Git gives the reason on either output: "nothing to commit" is no error to it. */
function wordsOf({ stderr, stdout }: GitRunResult): string {
  return stderr.trim() || stdout.trim();
}
