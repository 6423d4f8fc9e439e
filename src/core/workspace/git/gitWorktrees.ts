import { randomUUID } from 'node:crypto';
import { access, mkdir, readdir, readFile, rename, rm, rmdir, stat, writeFile } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import type { GitWorktree } from '../../../protocol/workspace/git.ts';
import { withoutLineEnd } from '../../tools/consent/lookingGit.ts';
import { readTextIfPresent } from '../../storage/files/readText.ts';
import { findRealPath } from '../../storage/files/realPath.ts';
import { getOrvanteelHomeDir, sameWorkspacePath } from '../../storage/identity.ts';
import { isOutsideWorkspace } from '../../tools/toolPaths.ts';
import { hookNotice, listLocalBranches } from './gitActions.ts';
import { findRepositoryRoot } from './gitRepository.ts';
import { runGit, throwIfFailed, type GitRunResult } from '../runGit.ts';
import { findReasonToKeep } from './worktreeContent.ts';

const CANNOT_LIST = 'Could not list worktrees. Check that Git is installed and up to date.';
const MAX_BRANCH_CHARS = 255;
/** Git has a commit for a new worktree after a few milliseconds. */
const LONGEST_BEGINNING_MS = 10_000;
const UNKNOWN_SWITCH_PATTERN = /unknown (?:switch|option).*['‘`]z/is;
/** What git ends with when it doesn't know an option, whatever language it says so in. */
const USAGE_ERROR = 129;
/** At the end of the names of folders that may be deleted. */
const REMOVED = '.removed';
const NO_COMMIT = /^0+$/;
const BYTE_BY_ESCAPE: Record<string, number> = { a: 7, b: 8, t: 9, n: 10, v: 11, f: 12, r: 13 };

/** The main one comes first, or the project's own where that has no files; none outside of a repository. */
export async function listGitWorktrees(folder: string, projectRoot = folder): Promise<GitWorktree[]> {
  const worktrees = await readWorktrees(folder, projectRoot);
  const isBroken = await Promise.all(worktrees.map(isBrokenOff));
  for (const { path } of worktrees.filter((_, index) => isBroken[index]))
    await runGit(folder, ['worktree', 'remove', '--force', '--force', path], 'change');
  return worktrees
    .filter(({ isGone }, index) => !isGone && !isBroken[index])
    .map(({ isGone: _gone, ...each }) => each);
}

/**
 * Whether git was ended, together with the application, before one of ours had any commit. As long as it stands there, git
 * neither shows all branches nor cleans up the repository, and the user knows nothing of it.
 */
async function isBrokenOff({ path, branch, head, locked }: ReadWorktree): Promise<boolean> {
  // Git writes in the user's language why it is locked.
  if (!locked || branch || !NO_COMMIT.test(head) || !(await findManagedWorktree(path))) return false;
  const begin = await stat(join(path, '.git')).catch(() => null);
  return begin === null || Date.now() - begin.mtimeMs > LONGEST_BEGINNING_MS;
}

interface ReadWorktree extends GitWorktree {
  /** It has no files: the repository is bare, or the folder is gone, though git still counts with it. */
  isGone: boolean;
}

async function readWorktrees(folder: string, projectRoot = folder): Promise<ReadWorktree[]> {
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
  const worktrees = output.split(end + end).flatMap(record => {
    const fields = record.split(end);
    const valueOf = (name: string) =>
      fields.find(field => field.startsWith(`${name} `))?.slice(name.length + 1) ?? '';
    const listed = valueOf('worktree');
    const path = isQuoted && listed.startsWith('"') ? decodeGitQuotedPath(listed) : listed;
    if (!path) return [];
    const branch = valueOf('branch').replace(/^refs\/heads\//, '');
    return {
      path,
      branch,
      head: valueOf('HEAD'),
      detached: !branch || fields.includes('detached'),
      locked: fields.some(field => field.startsWith('locked')),
      isGone: fields.some(field => field === 'bare' || field.startsWith('prunable')),
    };
  });
  const found = await Promise.all(
    worktrees.map(async worktree => {
      // Git names it as it was made, also after a whole home was moved and a link left in its place.
      const path = await findRealPath(worktree.path);
      return { ...worktree, path, current: sameWorkspacePath(path, withoutLineEnd(top.stdout)) };
    }),
  );
  const [main, ...linked] = found;
  if (!main || (!main.isGone && (await exists(join(main.path, '.git'))))) return found;
  // Git lists its own folder where that lies apart from the files, as a submodule's does, and may call it bare.
  const project = await runGit(projectRoot, ['rev-parse', '--show-toplevel']);
  const path = await findRealPath(withoutLineEnd((project.code === 0 ? project : top).stdout));
  const own = linked.find(each => sameWorkspacePath(each.path, path));
  const current = sameWorkspacePath(path, withoutLineEnd(top.stdout));
  return [own ?? { ...main, path, current, isGone: false }, ...linked.filter(each => each !== own)];
}

/**
 * Makes a new branch and a folder of the application's own where it is checked out. `report` is told what a hook had to
 * say that failed.
 */
export async function createGeneratedGitWorktree(
  projectRoot: string,
  baseBranch: string,
  report?: (notice: string) => void,
): Promise<{ workspaceRoot: string; workspaceName: string; branch: string }> {
  const workspaceName = randomUUID().replaceAll('-', '').slice(0, 7);
  const branch = generatedBranchOf(workspaceName);
  const workspaceRoot = await createGitWorktreeAt(projectRoot, branch, baseBranch, workspaceName, report);
  return { workspaceRoot, workspaceName, branch };
}

export async function createGitWorktreeAt(
  projectRoot: string,
  newBranch: string,
  baseBranch: string,
  folderName: string,
  report?: (notice: string) => void,
): Promise<string> {
  if (!(await isNewBranchName(projectRoot, newBranch))) throw new Error('Enter a valid new branch name.');
  const branches = await listLocalBranches(projectRoot);
  if (!branches.includes(baseBranch)) throw new Error('Select an existing local starting branch.');
  const commit = await runGit(projectRoot, ['rev-parse', '--verify', `refs/heads/${baseBranch}^{commit}`]);
  if (commit.code !== 0) throw new Error('The starting branch must contain a commit.');
  const worktrees = getManagedWorktreesDirectory();
  await mkdir(worktrees, { recursive: true });
  const folder = join(worktrees, folderName);
  // From the commit rather than from the branch, so that the new one follows no upstream.
  const args = ['-b', newBranch, folder, commit.stdout.trim()];
  const added = await addWorktree(projectRoot, folder, args, report);
  // Git makes the branch first, and keeps it when the files can't be checked out.
  if (added.code !== 0 && !branches.includes(newBranch)) {
    await runGit(projectRoot, ['branch', '--quiet', '-D', newBranch], 'change');
  }
  throwIfFailed(added, 'Failed to create worktree.');
  return folder;
}

/** Either the worktree is there afterwards, whole, or nothing of it. */
async function addWorktree(
  projectRoot: string,
  folder: string,
  args: string[],
  report?: (notice: string) => void,
): Promise<GitRunResult> {
  const wasThere = await exists(folder);
  const added = await runGit(projectRoot, ['worktree', 'add', '--quiet', ...args], 'change');
  if (added.code === 0 || wasThere) return added;
  // The hook runs when all is done, and git passes its failure on as its own.
  if (await isWorktree(folder)) {
    report?.(hookNotice(`The worktree ${folder} was made`, added));
    return { ...added, code: 0 };
  }
  await runGit(projectRoot, ['worktree', 'remove', '--force', '--force', folder], 'change');
  return added;
}

/**
 * Removes a worktree that was made here, unless that would lose anything; `report` is told why it stays. Its branch
 * stays. Never fails.
 */
export async function removeUnusedManagedGitWorktree(
  projectRoot: string,
  workspaceRoot: string,
  report?: (notice: string) => void,
): Promise<boolean> {
  const folder = await findManagedWorktree(workspaceRoot);
  if (!folder) return false;
  await takeBack(folder);
  await repairAfterMove(projectRoot, folder);
  const [, ...added] = await listGitWorktrees(projectRoot).catch(() => []);
  const worktree = added.find(({ path }) => sameWorkspacePath(path, folder));
  if (!worktree) return false;
  const reason = await remove(projectRoot, folder, worktree).catch(async (error: Error) => {
    await takeBack(folder);
    return error.message;
  });
  if (reason) report?.(`The worktree ${folder} was kept: ${reason}`);
  return !reason;
}

/**
 * Answers why it can't be removed. The application may be ended after any of the steps: until the last look at the files
 * they can be taken back whole, and from then on the worktree can be made anew.
 */
async function remove(
  projectRoot: string,
  folder: string,
  worktree: GitWorktree,
): Promise<string | undefined> {
  if (worktree.detached) return 'no branch is checked out in it.';
  if (worktree.locked) return 'it is locked.';
  const found = await runGit(folder, ['rev-parse', '--absolute-git-dir']);
  const gitFolder = withoutLineEnd(found.stdout);
  if (found.code !== 0) return found.stderr.trim();
  const reason = await findReasonToKeep(folder, gitFolder);
  if (reason) return reason;
  await keepState(folder, worktree);
  await rename(folder, leavingFolderOf(folder));
  // Nobody finds the folder any more, but somebody may have written to it just before.
  const lateReason = await findReasonToKeep(leavingFolderOf(folder), gitFolder);
  if (lateReason) {
    const isBack = await takeBack(folder);
    return isBack ? lateReason : `${lateReason} It is in ${leavingFolderOf(folder)} now.`;
  }
  const removed = `${folder}.${randomUUID()}${REMOVED}`;
  await rename(leavingFolderOf(folder), removed);
  const forgotten = await runGit(projectRoot, ['worktree', 'remove', folder], 'change');
  if (forgotten.code !== 0) {
    await rename(removed, folder);
    return forgotten.stderr.trim();
  }
  await deleteRemoved();
  return undefined;
}

/** Also what is left of those whose removal was cut off. */
async function deleteRemoved() {
  const worktrees = getManagedWorktreesDirectory();
  for (const name of await readdir(worktrees)) {
    if (!name.endsWith(REMOVED)) continue;
    await rm(join(worktrees, name), { recursive: true, force: true, maxRetries: 5 }).catch(error => {
      console.warn(`[Desktop] Could not delete all of a removed worktree:`, error);
    });
  }
}

/** Undoes the first step of a removal. False when there was none, or something else has taken the folder's place. */
function takeBack(folder: string): Promise<boolean> {
  return rename(leavingFolderOf(folder), folder).then(
    () => true,
    () => false,
  );
}

/**
 * Makes a worktree anew that was removed here or by hand, with the branch that it had. Where that branch is checked out
 * elsewhere, the folder gets its last commit only. What else has come to lie there is put aside, and `report` is told
 * where. Leaves everything else as it is.
 */
export async function restoreManagedGitWorktree(
  projectRoot: string,
  workspaceRoot: string,
  report?: (notice: string) => void,
): Promise<void> {
  const folder = await findManagedWorktree(workspaceRoot);
  if (!folder) return;
  await repairAfterMove(projectRoot, folder);
  if (await isWorktree(folder)) return;
  await findRepositoryRoot(projectRoot);
  const aside = await putAside(folder);
  try {
    if (!(await takeBack(folder))) await checkOutRemoved(projectRoot, folder, report);
  } catch (error) {
    if (aside) await rename(aside, folder);
    throw error;
  }
  if (aside) {
    report?.(
      `The worktree ${folder} has been checked out again. Other files had come to lie there; they are in ${aside} now.`,
    );
  }
}

async function checkOutRemoved(projectRoot: string, folder: string, report?: (notice: string) => void) {
  const { branch, head, isRegistered, isUnfinished } = await findLastState(projectRoot, folder);
  if (isRegistered) {
    await keepState(folder, { branch, head });
    const force = isUnfinished ? ['--force', '--force'] : [];
    // Only this one: others may lie on a disk that will be back.
    const removed = await runGit(projectRoot, ['worktree', 'remove', ...force, folder], 'change');
    throwIfFailed(removed, `Git still counts with ${folder}.`);
  }
  const added = await checkOutAgain(projectRoot, folder, { branch, head }, report);
  throwIfFailed(added, `Could not check out ${branch || head} again.`);
  await rm(branchFileOf(folder), { force: true });
}

/** The worktree and its repository still name each other by their old paths. */
async function repairAfterMove(projectRoot: string, folder: string) {
  const gitFolder = await gitFolderOf(folder);
  if (gitFolder && !(await exists(gitFolder)))
    await runGit(projectRoot, ['worktree', 'repair', folder], 'change');
}

/** Whether git works in the folder, with all files checked out: the index comes last. */
async function isWorktree(folder: string): Promise<boolean> {
  const gitFolder = await gitFolderOf(folder);
  if (!gitFolder) return false;
  // As long as the repository itself is away, nobody can tell.
  return (await exists(join(gitFolder, 'index'))) || !(await exists(resolve(gitFolder, '../..')));
}

/** What the repository keeps for the worktree, as that names it. */
async function gitFolderOf(folder: string): Promise<string | undefined> {
  const link = await readFile(join(folder, '.git'), 'utf8').catch(() => '');
  const [, path] = /^gitdir: (.+?)[\r\n]*$/s.exec(link) ?? [];
  return path && resolve(folder, path);
}

/** Makes room for the folder. Answers where its content is now, if there was any. */
async function putAside(folder: string): Promise<string | undefined> {
  // Deletes an empty one only.
  const isGone = await rmdir(folder).then(
    () => true,
    () => false,
  );
  if (isGone || !(await exists(folder))) return undefined;
  let aside = `${folder}.found`;
  for (let number = 2; await exists(aside); number++) aside = `${folder}.found-${number}`;
  await rename(folder, aside);
  return aside;
}

async function checkOutAgain(
  projectRoot: string,
  folder: string,
  { branch, head }: Pick<GitWorktree, 'branch' | 'head'>,
  report?: (notice: string) => void,
): Promise<GitRunResult> {
  const add = (...args: string[]) => addWorktree(projectRoot, folder, args, report);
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
  const isRegistered = registered !== undefined;
  const isUnfinished = registered?.locked === true && (await isLockedByGit(projectRoot, folder));
  if (isRegistered && !NO_COMMIT.test(registered.head)) return { ...registered, isRegistered, isUnfinished };
  const kept = (await readTextIfPresent(branchFileOf(folder))) ?? generatedBranchOf(basename(folder));
  const [branch = '', head = ''] = kept.split('\n');
  return { branch, head, isRegistered, isUnfinished };
}

/**
 * Git locks a worktree before it makes anything else of it, and unlocks it when all is done. It gives the reason in the user's
 * language, so that only the time tells this lock from one that the user has set.
 */
async function isLockedByGit(projectRoot: string, folder: string): Promise<boolean> {
  const found = await runGit(projectRoot, ['rev-parse', '--git-path', `worktrees/${basename(folder)}`]);
  const gitFolder = resolve(projectRoot, withoutLineEnd(found.stdout));
  const timeOf = (name: string) =>
    stat(join(gitFolder, name)).then(
      ({ mtimeMs }) => mtimeMs,
      () => Infinity,
    );
  // This file is written next, and never again.
  return (await timeOf('locked')) <= (await timeOf('commondir'));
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

/** Where a worktree lies while it is being removed. */
const leavingFolderOf = (worktree: string) => `${worktree}.leaving`;

function exists(path: string) {
  return access(path).then(
    () => true,
    () => false,
  );
}
