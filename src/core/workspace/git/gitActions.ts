import { existsSync, readFileSync } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import type { GitActionResult, GitChangesSnapshot, GitIndexAction } from '../../../protocol/workspace/git.ts';
import { withoutLineEnd } from '../../tools/consent/lookingGit.ts';
import { isMissingFileError } from '../../storage/files/fileErrors.ts';
import { inFileOrder } from '../../storage/files/fileOrder.ts';
import { someAtOnce } from '../../storage/files/someAtOnce.ts';
import { tryFiltersOf } from './filteredFiles.ts';
import { BRANCH_NAME, findCurrentBranch, findOperation, getGitChanges } from './gitChanges.ts';
import {
  findRepositoryRoot,
  findWorkspacePrefix,
  hasCommitsOnNoBranch,
  joinGitPath,
  NO_GIT,
  normalizeRelativePath,
  withoutSlash,
} from './gitRepository.ts';
import {
  findIntended,
  findStagedRenames,
  findSubmodules,
  findUnwatched,
  IndexRecords,
  listOfChangedPaths,
  listOfPaths,
} from './gitIndex.ts';
import {
  runGit,
  runGitOnManyPaths,
  runGitOnPaths,
  throwIfFailed,
  wordsOf,
  type GitRunResult,
} from '../runGit.ts';
import { findInTheWay, isSparse } from './sparseCheckout.ts';
import { resolveWorkspacePath } from '../files/workspaceFiles.ts';

const UNSTAGE_FAILURE = 'Failed to unstage the selected files.';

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
  const gitFolder = withoutLineEnd((await runGit(root, ['rev-parse', '--absolute-git-dir'])).stdout);
  // In the middle of a rebase, git refuses to switch and says so.
  if (!findOperation(gitFolder).operation && (await hasCommitsOnNoBranch(root))) {
    throw new Error(
      'The last commits are on no branch and would be lost. Make one for them with “git switch -c <name>” in a terminal. Nothing was changed.',
    );
  }
  const result = await inFileOrder(root, async () => {
    const obstacle = await findInTheWay(root, `refs/heads/${branch}`);
    if (obstacle) throw new Error(obstacle);
    throwIfFailed(await tryFiltersOf(root, `refs/heads/${branch}`), `Failed to switch to ${branch}.`);
    // Ignored files don't count as changes, but a local one must not give way to one of the branch.
    return runGit(root, ['switch', '--quiet', '--no-overwrite-ignore', branch], 'change');
  });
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
  /** With `hasMore`, the rest of the selection follows, and nobody needs the counts of lines yet. */
  { hasMore = false } = {},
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
      await unstage(root, paths);
    }
  }
  return getGitChanges(workspaceRoot, { hasCounts: !hasMore });
}

async function unstage(root: string, paths: string[]) {
  const staged = await IndexRecords.ofTree(root);
  let chosen = staged.within(paths);
  if (chosen.some(path => !staged.isInTree(path))) {
    // Else the old name would stay deleted in the index, and the next commit would delete the file.
    const oldPaths = await findStagedRenames(root);
    chosen = chosen.flatMap(path => [path, oldPaths.get(path) ?? []].flat());
  }
  await checkOutHidden(root, chosen);
  await staged.only(chosen).putIntoIndex(UNSTAGE_FAILURE);
}

/** Of what a sparse checkout leaves out, the index may hold the only copy. */
async function checkOutHidden(root: string, paths: string[]) {
  const unwatched = await findUnwatched(root);
  const hidden = paths.filter(path => unwatched.has(path));
  const areThere = await someAtOnce(hidden, path => isThere(root, path));
  const missing = hidden.filter((_, index) => !areThere[index]);
  if (missing.length === 0) return;
  const input = await listOfChangedPaths(root, missing);
  for (const args of [['update-index', '--no-skip-worktree'], ['checkout-index']]) {
    throwIfFailed(await runGit(root, [...args, '-z', '--stdin'], 'change', { input }), UNSTAGE_FAILURE);
  }
}

async function stage(root: string, paths: string[]): Promise<GitRunResult> {
  const ignored = await findIgnored(root, paths);
  const others = ignored.size > 0 ? paths.filter(path => !ignored.has(path)) : paths;
  const result = await stageFiles(root, others);
  if (result.code !== 0) return stageWhatCanBe(root, paths);
  return ignored.size > 0 ? stageWhatCanBe(root, [...ignored]) : result;
}

/** All or none. */
async function stageFiles(root: string, paths: string[]): Promise<GitRunResult> {
  // The whole workspace isn't a file, and would be left out without a word.
  if (paths.includes('.')) return { stdout: '', stderr: '', code: 1, missing: false };
  const args = ['update-index', '--add', '--remove', '--replace', '--ignore-skip-worktree-entries'];
  return runGit(root, [...args, '-z', '--stdin'], 'change', {
    input: await listOfChangedPaths(root, paths),
  });
}

/** Those that git takes only when it knows them already; empty also when that can't be found out. */
async function findIgnored(root: string, paths: string[]): Promise<Set<string>> {
  const args = ['check-ignore', '--no-index', '-z', '--stdin'];
  const { stdout } = await runGit(root, args, 'look', { input: listOfPaths(paths) });
  return new Set(stdout.split('\0').filter(Boolean));
}

/** Slow for thousands of files, but one that can't be staged keeps none of the others back. */
async function stageWhatCanBe(root: string, paths: string[]): Promise<GitRunResult> {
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

interface Commit {
  message: string;
  /** Where it is to go, empty for a detached HEAD. */
  branch?: string;
  /** First adds every change of the workspace to the index. */
  stageAll: boolean;
  /** Those that the user has seen. What another program has written since stays out. */
  listedPaths?: string[];
}

/** Commits the whole index. */
export async function commitGitChanges(
  workspaceRoot: string,
  { message, branch, stageAll, listedPaths }: Commit,
  signal?: AbortSignal,
): Promise<GitActionResult> {
  const text = message.trim();
  const failed = async (error: string): Promise<GitActionResult> => ({
    ok: false,
    error: signal?.aborted ? 'The commit was stopped.' : error,
    ...(await changesAfterwards(workspaceRoot)),
  });
  if (!text) return failed('Write a commit message first.');
  const root = await findRepositoryRoot(workspaceRoot);
  const conflicts = await runGit(root, ['diff', '--name-only', '--diff-filter=U', '-z']);
  const [conflict] = conflicts.stdout.split('\0');
  if (conflict) {
    // Staged, its marks of both sides would count as the user's own text; unstaged, git refuses in words for the shell.
    return failed(`“${conflict}” has conflicts. Mark it as resolved before you commit.`);
  }
  const switched = await findSwitch(root, branch);
  if (switched) return failed(switched);
  const head = await readHead(root);
  const staging = stageAll ? await stageForCommit(workspaceRoot, root, listedPaths, signal) : undefined;
  if (staging && 'refusal' in staging) return failed(staging.refusal);
  const args = ['commit', ...(await authorOfRebasedCommit(root, head)), '--message', text];
  const hasMoved = (await readHead(root)) !== head;
  const switchedSince = await findSwitch(root, branch);
  if (hasMoved || switchedSince) {
    await staging?.takeBack({ hasMoved: true });
    return failed(switchedSince || 'Somebody else has just committed. Nothing was done.');
  }
  const commit = await runGit(root, args, 'change', { signal });
  let made = /^\[.*? (\w+)\] /.exec(commit.stdout)?.[1];
  if (commit.code !== 0) {
    // It can be stopped too late, while a hook works on what is committed already.
    if (signal?.aborted) made = await findCommit(root, head, text);
    if (!made) {
      // Otherwise the next commit would take these versions, and not what the user has mended since.
      await staging?.takeBack({ hasMoved: (await readHead(root)) !== head });
      return failed(wordsOf(commit) || 'Failed to commit.');
    }
  }
  // HEAD may be somebody else's commit by now.
  made ??= 'HEAD';
  const log = await runGit(root, ['log', '-1', '--no-show-signature', '--pretty=format:%h%n%s', made]);
  const [hash = '', subject = ''] = log.code === 0 ? log.stdout.split('\n') : [];
  // Git commits to the branch that is checked out after the hooks.
  const isOnBranch = ['merge-base', '--is-ancestor', made, `refs/heads/${branch}`];
  const isMissing = branch && (await findSwitch(root, branch)) && (await runGit(root, isOnBranch)).code !== 0;
  return {
    ok: true,
    hash,
    subject,
    ...(isMissing && { missingOn: branch }),
    ...(await changesAfterwards(workspaceRoot, { isCounted: stageAll })),
  };
}

type Staging =
  | { refusal: string }
  /** `hasMoved` once others have committed or switched the branch. */
  | { takeBack: (since: { hasMoved: boolean }) => Promise<void> };

/** Adds every listed change of the workspace to the index. */
async function stageForCommit(
  workspaceRoot: string,
  root: string,
  listedPaths?: string[],
  signal?: AbortSignal,
): Promise<Staging> {
  // What may be staged already: a hook can refuse the commit.
  const before = await runGit(root, ['write-tree', '--missing-ok'], 'change');
  if (before.code !== 0) return { refusal: wordsOf(before) || 'Failed to stage the changes.' };
  const tree = before.stdout.trim();
  const intended = await findIntended(root, tree);
  const prefix = await findWorkspacePrefix(workspaceRoot);
  const workspace = joinGitPath(prefix, '');
  const listed = listedPaths && new Set(listedPaths.map(path => joinGitPath(prefix, withoutSlash(path))));
  const listStaged = ['diff', '--cached', '--name-only', '--no-renames', '-z'];
  const { stdout } = await runGitOnPaths(root, listStaged, [workspace]);
  // Others may want it in a commit of their own, so it isn't unstaged.
  const unseen = listed && stdout.split('\0').find(path => path && !listed.has(path));
  if (unseen) {
    return {
      refusal: `“${unseen}” has just been staged. Nothing was done. The next commit takes only what is staged.`,
    };
  }
  // Else git refuses everything for one new file outside of a sparse checkout. Before 2.34 it neither does nor knows that.
  const knowsSparse = async () => (await runGit(root, ['add', '-h'])).stdout.includes('sparse');
  const sparse = (await isSparse(root)) && (await knowsSparse()) ? ['--sparse'] : [];
  const added = await runGitOnPaths(root, ['add', '--all', ...sparse], [workspace], 'change', { signal });
  if (added.code !== 0) return { refusal: wordsOf(added) || 'Failed to stage the changes.' };
  const staged = await IndexRecords.ofTree(root, tree);
  const unstageAgain = async (paths: string[]) => {
    await staged.only(paths).putIntoIndex('Failed to unstage the changes.');
    const chosen = new Set(paths);
    const wereIntended = intended.filter(path => chosen.has(path));
    const areThere = await someAtOnce(wereIntended, path => isThere(root, path));
    const marked = wereIntended.filter((_, index) => areThere[index]);
    const args = ['add', '--intent-to-add', '--force', ...sparse];
    throwIfFailed(await runGitOnManyPaths(root, args, marked, 'change'), 'Failed to unstage the changes.');
  };
  if (listed) await unstageAgain(staged.within([workspace]).filter(path => !listed.has(path)));
  return {
    takeBack: async ({ hasMoved }) => {
      if (!hasMoved) return unstageAgain(staged.paths);
      // What has come with another commit differs from the tree, too, and would be taken back.
      const current = await IndexRecords.ofTree(root);
      await current.only(staged.paths).putIntoIndex('Failed to unstage the changes.');
    },
  };
}

/** With this message, which a hook may have put something before. Others may have committed since `head` as well. */
async function findCommit(root: string, head: string, message: string): Promise<string | undefined> {
  const range = head ? `${head}..HEAD` : 'HEAD';
  const args = ['log', '-z', '--no-show-signature', '--encoding=UTF-8', '--pretty=format:%h%n%B', range];
  const commits = (await runGit(root, args)).stdout.split('\0').map(commit => commit.split('\n'));
  const title = message.split('\n')[0]!.trimEnd();
  return commits.find(([, line]) => line?.endsWith(title))?.[0];
}

/**
 * When a rebase has stopped at somebody's commit and that is still to be made, it stays theirs, as with "git rebase --continue".
 * What is committed once it is there is the user's own.
 */
async function authorOfRebasedCommit(root: string, head: string): Promise<string[]> {
  const gitFolder = withoutLineEnd((await runGit(root, ['rev-parse', '--absolute-git-dir'])).stdout);
  const has = (name: string) => existsSync(join(gitFolder, name));
  const isRebase = /rebase$/.test(findOperation(gitFolder).operation ?? '');
  // Something that was begun in between.
  if (!isRebase || ['MERGE_HEAD', 'CHERRY_PICK_HEAD', 'REVERT_HEAD'].some(has)) return [];
  // The older way of rebasing has no message prepared, but knows where it has stopped.
  const stop = 'rebase-apply/abort-safety';
  const isToCome = has('rebase-merge')
    ? has('MERGE_MSG')
    : has(stop) && readFileSync(join(gitFolder, stop), 'utf8').trim() === head;
  if (!isToCome) return [];
  const args = ['log', '-1', '--no-show-signature', '--encoding=UTF-8', '--date=raw'];
  const author = await runGit(root, [...args, '--pretty=format:%an <%ae>%n%ad', 'REBASE_HEAD']);
  const [name, date] = author.stdout.split('\n');
  return author.code === 0 ? [`--author=${name}`, `--date=@${date}`] : [];
}

/** What was done is done, also when the repository can't be read then. */
export async function changesAfterwards(
  workspaceRoot: string,
  { isCounted = false } = {},
): Promise<Pick<GitActionResult, 'changes' | 'changedSince'>> {
  try {
    const changes = await getGitChanges(workspaceRoot);
    return { changes, ...(isCounted && { changedSince: await countFiles(workspaceRoot, changes) }) };
  } catch {
    // Whoever reads them next is told why.
    return {};
  }
}

/** Without other repositories: what has changed inside of one stays in the list, whatever is committed. */
async function countFiles(workspaceRoot: string, { entries }: GitChangesSnapshot): Promise<number> {
  const submodules = await findSubmodules(resolveWorkspacePath(workspaceRoot, '.'));
  const paths = new Set(entries.map(({ relativePath }) => relativePath));
  return [...paths].filter(path => !path.endsWith('/') && !submodules.has(path)).length;
}

/** The id of the last commit, empty before the first. */
export async function readHead(root: string, ref = 'HEAD'): Promise<string> {
  return (await runGit(root, ['rev-parse', '--verify', '--quiet', ref])).stdout.trim();
}

/** Agents and scripts switch branches at any time. Why nothing may be done once another than the shown one is checked out. */
export async function findSwitch(root: string, shownBranch?: string): Promise<string> {
  const branch = await findCurrentBranch(root);
  if (shownBranch === undefined || branch === shownBranch) return '';
  const before = shownBranch && `Instead of “${shownBranch}”, `;
  return `${before}${branch ? `“${branch}”` : 'no branch'} is checked out now. Nothing was done.`;
}

/** Leaves the files alone. Forced, since git else keeps each file that was edited after it was staged. */
const REMOVE_FROM_INDEX = ['rm', '--cached', '--force', '--quiet', '--ignore-unmatch'];

/** False also when that can't be found out. */
async function isClean(folder: string): Promise<boolean> {
  // Filters decide about it as well. Switching leaves changes inside of nested repositories alone.
  const args = ['status', '--porcelain', '--untracked-files=all', '--ignore-submodules=dirty'];
  const { code, stdout } = await runGit(folder, args, 'change');
  return code === 0 && !stdout.trim();
}

export async function listLocalBranches(folder: string): Promise<string[]> {
  const refs = await runGit(folder, ['for-each-ref', `--format=${BRANCH_NAME}`, 'refs/heads']);
  return refs.stdout.split('\n').filter(Boolean);
}

/** What was done nevertheless, and what the hook had to say. */
export function hookNotice(done: string, result: GitRunResult): string {
  return `${done}, but a hook of the repository failed: ${wordsOf(result) || 'it gave no reason.'}`;
}
