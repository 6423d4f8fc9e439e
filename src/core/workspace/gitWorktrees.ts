import { randomUUID } from 'node:crypto';
import { access, mkdir, rm, writeFile } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import type { GitWorktree } from '../../protocol/git.ts';
import { withoutLineEnd } from '../tools/consent/lookingGit.ts';
import { readTextIfPresent } from '../storage/atomicWrites.ts';
import { findRealPath } from '../storage/fileOrder.ts';
import { getOrvanteelHomeDir, sameWorkspacePath } from '../storage/identity.ts';
import { isOutsideWorkspace } from '../tools/toolPaths.ts';
import { GENERATED_FOLDERS } from './generatedFolders.ts';
import { listLocalBranches, throwIfFailed } from './gitActions.ts';
import { findRepositoryRoot } from './gitRepository.ts';
import { runGit, type GitRunResult } from './runGit.ts';

const CANNOT_LIST = 'Could not list worktrees. Check that Git is installed and up to date.';
const MAX_BRANCH_CHARS = 255;
const UNKNOWN_SWITCH_PATTERN = /unknown (?:switch|option).*['‘`]z/is;
/** What git ends with when it doesn't know an option, whatever language it says so in. */
const USAGE_ERROR = 129;
/** Folders and files that tools make anew. */
const REMADE_NAMES = new Set([...GENERATED_FOLDERS, 'target', '.venv', '__pycache__', '.DS_Store']);
const BYTE_BY_ESCAPE: Record<string, number> = { a: 7, b: 8, t: 9, n: 10, v: 11, f: 12, r: 13 };

/** The main one comes first; none outside of a repository. */
export async function listGitWorktrees(folder: string): Promise<GitWorktree[]> {
  return (await readWorktrees(folder)).filter(({ isGone }) => !isGone).map(({ isGone: _, ...each }) => each);
}

/** Also those whose folder is gone, though git still counts with them. */
async function readWorktrees(folder: string): Promise<(GitWorktree & { isGone: boolean })[]> {
  const top = await runGit(folder, ['rev-parse', '--show-toplevel']);
  if (top.code !== 0) return [];
  let listing = await runGit(folder, ['worktree', 'list', '--porcelain', '-z']);
  // Before 2.36, git can only end the fields with line feeds, and puts odd names into quotes.
  const isOldGit = listing.code === USAGE_ERROR || UNKNOWN_SWITCH_PATTERN.test(listing.stderr);
  const isQuoted = listing.code !== 0 && isOldGit;
  if (isQuoted) {
    listing = await runGit(folder, ['-c', 'core.quotePath=false', 'worktree', 'list', '--porcelain']);
  }
  if (listing.code !== 0) throw new Error(CANNOT_LIST);

  const end = isQuoted ? '\n' : '\0';
  const output = isQuoted ? listing.stdout.replaceAll('\r\n', '\n') : listing.stdout;
  return output.split(end + end).flatMap(record => {
    const fields = record.split(end);
    const valueOf = (name: string) =>
      fields.find(field => field.startsWith(`${name} `))?.slice(name.length + 1) ?? '';
    const listed = valueOf('worktree');
    const path = isQuoted && listed.startsWith('"') ? decodeGitQuotedPath(listed) : listed;
    if (!path || fields.includes('bare')) return [];
    const branch = valueOf('branch').replace(/^refs\/heads\//, '');
    return {
      path,
      branch,
      head: valueOf('HEAD'),
      detached: !branch || fields.includes('detached'),
      current: sameWorkspacePath(path, withoutLineEnd(top.stdout)),
      locked: fields.some(field => field.startsWith('locked')),
      isGone: fields.some(field => field.startsWith('prunable')),
    };
  });
}

/** Makes a new branch and a folder of the application's own where it is checked out. */
export async function createGeneratedGitWorktree(
  projectRoot: string,
  baseBranch: string,
): Promise<{ workspaceRoot: string; workspaceName: string; branch: string }> {
  const workspaceName = randomUUID().replaceAll('-', '').slice(0, 7);
  const branch = generatedBranchOf(workspaceName);
  const workspaceRoot = await createGitWorktreeAt(projectRoot, branch, baseBranch, workspaceName);
  return { workspaceRoot, workspaceName, branch };
}

export async function createGitWorktreeAt(
  projectRoot: string,
  newBranch: string,
  baseBranch: string,
  folderName: string,
): Promise<string> {
  if (!(await isNewBranchName(projectRoot, newBranch))) throw new Error('Enter a valid new branch name.');
  if (!(await listLocalBranches(projectRoot)).includes(baseBranch)) {
    throw new Error('Select an existing local starting branch.');
  }
  const commit = await runGit(projectRoot, ['rev-parse', '--verify', `refs/heads/${baseBranch}^{commit}`]);
  if (commit.code !== 0) throw new Error('The starting branch must contain a commit.');
  const worktrees = getManagedWorktreesDirectory();
  await mkdir(worktrees, { recursive: true });
  const folder = join(worktrees, folderName);
  // From the commit rather than from the branch, so that the new one follows no upstream.
  const args = ['worktree', 'add', '-b', newBranch, folder, commit.stdout.trim()];
  throwIfFailed(await runGit(projectRoot, args, 'change'), 'Failed to create worktree.');
  return folder;
}

/** Removes a worktree that was made here, unless that would lose anything. Its branch stays. Never fails. */
export async function removeUnusedManagedGitWorktree(
  projectRoot: string,
  workspaceRoot: string,
): Promise<boolean> {
  const folder = await findManagedWorktree(workspaceRoot);
  if (!folder) return false;
  const [, ...added] = await listGitWorktrees(projectRoot).catch(() => []);
  const worktree = added.find(({ path }) => sameWorkspacePath(path, folder));
  if (!worktree || worktree.detached || worktree.locked || !(await holdsNoWork(folder))) return false;
  await keepState(folder, worktree);
  return (await runGit(projectRoot, ['worktree', 'remove', folder], 'change')).code === 0;
}

/**
 * Makes a worktree anew that was removed here or by hand, with the branch that it had. Where that branch is checked out
 * elsewhere, the folder gets its last commit only. Leaves everything else as it is.
 */
export async function restoreManagedGitWorktree(projectRoot: string, workspaceRoot: string): Promise<void> {
  const folder = await findManagedWorktree(workspaceRoot);
  if (!folder || (await exists(folder))) return;
  await findRepositoryRoot(projectRoot);
  const { branch, head, isRegistered } = await findLastState(projectRoot, folder);
  if (isRegistered) {
    await keepState(folder, { branch, head });
    // Only this one: others may lie on a disk that will be back.
    const removed = await runGit(projectRoot, ['worktree', 'remove', folder], 'change');
    throwIfFailed(removed, `Git still counts with ${folder}.`);
  }
  const added = await checkOutAgain(projectRoot, folder, branch, head);
  throwIfFailed(added, `Could not check out ${branch || head} again.`);
  await rm(branchFileOf(folder), { force: true });
}

async function checkOutAgain(
  projectRoot: string,
  folder: string,
  branch: string,
  head: string,
): Promise<GitRunResult> {
  const add = (...args: string[]) => runGit(projectRoot, ['worktree', 'add', '--quiet', ...args], 'change');
  if (!branch) return add('--detach', folder, head);
  if ((await listLocalBranches(projectRoot)).includes(branch)) {
    const added = await add(folder, branch);
    if (added.code === 0) return added;
    const detached = await add('--detach', folder, branch);
    return detached.code === 0 ? detached : added;
  }
  const commit = await runGit(projectRoot, ['rev-parse', '--verify', '--quiet', `${head}^{commit}`]);
  if (head && commit.code === 0) return add('-b', branch, folder, head);
  // Git also looks for a branch of that name in the remote repository.
  const added = await add(folder, branch);
  if (added.code !== 0) throw new Error(`Its branch ${branch} was deleted.`);
  return added;
}

/** Git forgets what was checked out in a worktree that is removed. */
async function keepState(folder: string, { branch, head }: Pick<GitWorktree, 'branch' | 'head'>) {
  await mkdir(getManagedWorktreesDirectory(), { recursive: true });
  await writeFile(branchFileOf(folder), `${branch}\n${head}`);
}

/** What was checked out in a worktree that is gone. The branch is empty when there was none, the commit when it isn't known. */
async function findLastState(projectRoot: string, folder: string) {
  const registered = (await readWorktrees(projectRoot)).find(({ path }) => sameWorkspacePath(path, folder));
  if (registered) return { branch: registered.branch, head: registered.head, isRegistered: true };
  const kept = (await readTextIfPresent(branchFileOf(folder))) ?? generatedBranchOf(basename(folder));
  const [branch = '', head = ''] = kept.split('\n');
  return { branch, head, isRegistered: false };
}

/** Git writes a path with unusual characters in quotes, and each byte of such a character as an octal number. */
function decodeGitQuotedPath(quoted: string): string {
  const parts = quoted.slice(1, -1).split(/\\([0-7]{1,3}|[abtnvfr\\"])/);
  // Every other part is an escape.
  const bytes = parts.map((part, index) => {
    if (index % 2 === 0) return Buffer.from(part);
    if (/^[0-7]/.test(part)) return Buffer.from([Number.parseInt(part, 8)]);
    return Buffer.from([BYTE_BY_ESCAPE[part] ?? part.charCodeAt(0)]);
  });
  return Buffer.concat(bytes).toString();
}

/** Git would also delete ignored files, but these can be settings, notes or results that exist nowhere else. */
async function holdsNoWork(folder: string): Promise<boolean> {
  const args = ['status', '--porcelain', '-z', '--untracked-files=normal', '--ignored'];
  // Filters decide about it as well, and removing it starts them too.
  const { code, stdout } = await runGit(folder, args, 'change');
  const isRemade = (record: string) =>
    record.startsWith('!! ') &&
    record
      .slice(3)
      .split('/')
      .some(name => REMADE_NAMES.has(name));
  return code === 0 && stdout.split('\0').filter(Boolean).every(isRemade);
}

function getManagedWorktreesDirectory(): string {
  return join(getOrvanteelHomeDir(), 'desktop', 'worktrees');
}

async function isNewBranchName(folder: string, name: string) {
  if (!name || name.length > MAX_BRANCH_CHARS || name.startsWith('-')) return false;
  return (await runGit(folder, ['check-ref-format', '--branch', name])).code === 0;
}

/** Where a worktree of the application's own lies, or has been; null for any other folder. */
async function findManagedWorktree(workspaceRoot: string): Promise<string | null> {
  const [managed, folder] = await Promise.all(
    [getManagedWorktreesDirectory(), resolve(workspaceRoot)].map(findRealPath),
  );
  return isOutsideWorkspace(managed, folder) || sameWorkspacePath(managed, folder) ? null : folder;
}

const generatedBranchOf = (workspaceName: string) => `orvanteel/${workspaceName}`;

const branchFileOf = (worktree: string) => `${worktree}.branch`;

function exists(path: string) {
  return access(path).then(
    () => true,
    () => false,
  );
}
