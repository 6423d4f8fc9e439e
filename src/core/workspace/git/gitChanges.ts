/*
 * Builds one snapshot of a workspace's Git state from many git commands, most of which run side by
 * side. The status output gives the list of entries, which is narrowed to the workspace and joined
 * with line counts by path. Later steps then write into these same entry objects: old paths of
 * conflicts, counts of untracked lines, and marks left from conflicts. So the step that drops or
 * replaces entries has to come before them. Branches, upstream distance and the operation under
 * way are read separately, and where such a command fails, its part is mostly left empty.
 */
import { existsSync, readFileSync } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import {
  isConflict,
  isUntracked,
  stagedEntries,
  type GitBranchInfo,
  type GitChangeEntry,
  type GitChangesSnapshot,
  type GitLineStats,
} from '../../../protocol/workspace/git.ts';
import { compareNames } from '../../../protocol/values/nameOrder.ts';
import { withoutLineEnd } from '../../tools/consent/lookingGit.ts';
import {
  findRepositoryRoot,
  findWorkspacePrefix,
  joinGitPath,
  NO_GIT,
  NoRepositoryError,
  workspaceRelativeGitPath,
} from './gitRepository.ts';
import { findMovedConflicts } from './gitIndex.ts';
import { runGit, runGitOnManyPaths, runGitOnPaths, throwIfFailed, type GitRunResult } from '../runGit.ts';
import { countNewLines } from './untrackedLines.ts';
import { resolveWorkspacePath } from '../files/workspaceFiles.ts';

/** Git's own short name of a branch changes when there is a tag of the same name. */
export const BRANCH_NAME = '%(refname:lstrip=2)';
/**
 * M and T share a label on purpose: describeStatus puts labels in a set, so a file with both
 * letters reads "Modified" once.
 */
const LABELS: Record<string, string> = {
  A: 'Added',
  D: 'Deleted',
  R: 'Renamed',
  C: 'Copied',
  M: 'Modified',
  T: 'Modified',
};

/** Reads the repository afresh. Without the counts of lines, which take by far the longest, those are all 0. */
export async function getGitChanges(
  workspaceRoot: string,
  { hasCounts = true } = {},
): Promise<GitChangesSnapshot> {
  const folder = resolveWorkspacePath(workspaceRoot, '.');
  const gitOnWorkspace = (...args: string[]) => runGitOnPaths(folder, args, ['.']);
  // Renames are off because with "-z" git would put the two paths of a rename into fields of their
  // own, which parseNumstat can't read. A failed count gives an empty text, and so zeros, not an
  // error.
  const countLines = async (...options: string[]) =>
    hasCounts ? outputOf(await gitOnWorkspace('diff', ...options, '--numstat', '--no-renames', '-z')) : '';
  // They take longest, so they don't wait to hear whether there is a repository.
  const filesRead = Promise.all([
    gitOnWorkspace('status', '--porcelain=v1', '-z', '--untracked-files=all'),
    countLines('--cached'),
    countLines(),
  ]);
  // Outside a repository both calls fail, and Promise.all would throw whichever error came first.
  // Kept as values, they can be checked in a fixed order, with the root's error deciding.
  const [repositoryRoot, prefix] = await Promise.all([
    findRepositoryRoot(workspaceRoot).catch((error: Error) => error),
    findWorkspacePrefix(workspaceRoot).catch((error: Error) => error),
  ]);
  if (repositoryRoot instanceof NoRepositoryError) {
    const { message } = repositoryRoot;
    // Having no repository is a normal answer. Only a missing git is passed on as an error
    // message.
    return { isRepository: false, ...(message === NO_GIT && { error: message }), branches: [], entries: [] };
  }
  if (repositoryRoot instanceof Error) throw repositoryRoot;
  if (prefix instanceof Error) throw prefix;

  const git = (...args: string[]) => runGit(repositoryRoot, args);
  const [
    [status, stagedCounts, unstagedCounts],
    gitFolder,
    currentBranch,
    refs,
    remoteHead,
    upstream,
    staged,
  ] = await Promise.all([
    filesRead,
    git('rev-parse', '--absolute-git-dir'),
    findCurrentBranch(repositoryRoot),
    git(
      'for-each-ref',
      '--sort=-committerdate',
      `--format=${BRANCH_NAME}%09%(committerdate:unix)`,
      'refs/heads',
    ),
    git('symbolic-ref', '--quiet', '--short', 'refs/remotes/origin/HEAD'),
    git('rev-parse', '--abbrev-ref', '--symbolic-full-name', '@{upstream}'),
    prefix && git('diff', '--cached', '--name-only', '-z'),
  ]);
  // Without the status there is nothing to show, so its failure ends the call. The optional
  // results go through outputOf or a check of their code instead.
  throwIfFailed(status, 'Failed to read Git changes.');

  let entries = parseGitStatus(
    status.stdout,
    prefix,
    parseNumstat(stagedCounts, prefix),
    parseNumstat(unstagedCounts, prefix),
  );
  // This can return copies of entries in a new array, so it must run before the steps below, which
  // change entries in place.
  if (status.isUnfiltered) entries = await withoutSeemingChanges(folder, entries);
  await addOldPathsOfConflicts(repositoryRoot, prefix, entries);
  const upstreamBranch = withoutLineEnd(outputOf(upstream));
  const [distance] = await Promise.all([
    upstreamBranch && git('rev-list', '--left-right', '--count', `HEAD...${upstreamBranch}`),
    hasCounts && countUntrackedLines(workspaceRoot, entries),
  ]);
  // With "...", the left side is HEAD: "3\t5" means 3 commits ahead and 5 behind. Without an
  // upstream both stay undefined, which the snapshot turns into 0.
  const [ahead, behind] = distance ? outputOf(distance).trim().split(/\s+/) : [];
  const { operation, hasMoreSteps } =
    gitFolder.code === 0 ? findOperation(withoutLineEnd(gitFolder.stdout)) : {};
  // Git remembers resolved conflicts for long after.
  if (operation) await addConflictMarks(repositoryRoot, prefix, entries);
  const branches = refs.code === 0 ? parseGitBranches(refs.stdout, currentBranch) : [];
  // When the branches can't be listed, the current one is still offered, so that the list agrees
  // with currentBranch.
  if (refs.code !== 0 && currentBranch) branches.push({ name: currentBranch, current: true });
  // Counts staged files that the entries leave out. With the prefix "app", "app/a.ts" and
  // "lib/b.ts" give 1. When the workspace is the whole repository, the command isn't run and the
  // count is 0.
  const stagedElsewhere = staged
    ? outputOf(staged)
        .split('\0')
        .filter(path => path && workspaceRelativeGitPath(path, prefix) === null).length
    : 0;
  const defaultBranch = resolveDefaultBranch(outputOf(remoteHead).trim(), branches);
  return {
    isRepository: true,
    repositoryRoot,
    ...(currentBranch && { currentBranch }),
    ...(defaultBranch && { defaultBranch }),
    ...(upstreamBranch && { upstreamBranch }),
    ahead: Number(ahead) || 0,
    behind: Number(behind) || 0,
    ...(operation && { operation }),
    ...(hasMoreSteps && { hasMoreSteps }),
    branches,
    entries,
    ...(stagedElsewhere > 0 && { stagedElsewhere }),
  };
}

/** Empty on a detached HEAD. */
export async function findCurrentBranch(root: string): Promise<string> {
  // Blanks of other alphabets may belong to its name.
  return withoutLineEnd(outputOf(await runGit(root, ['branch', '--show-current'])));
}

/** Git has no command that tells it to programs. */
export function findOperation(gitFolder: string): Pick<GitChangesSnapshot, 'operation' | 'hasMoreSteps'> {
  const has = (name: string) => existsSync(join(gitFolder, name));
  // The folders of a rebase are looked for first, so they win over any head file that is there at
  // the same time.
  if (has('rebase-merge')) {
    const isStuck = has('rebase-merge/stopped-sha') && !has('rebase-merge/amend');
    return { operation: isStuck ? 'rebase' : 'paused rebase' };
  }
  if (has('rebase-apply')) return { operation: has('rebase-apply/applying') ? 'am' : 'rebase' };
  if (has('MERGE_HEAD')) return { operation: 'merge' };
  // The list begins with the commit at which git has stopped, also once that one is made.
  const [command, ...others] = readSteps(join(gitFolder, 'sequencer', 'todo'));
  // The first step is the one git has stopped at, so only those after it count: two "pick" lines
  // give one more step.
  const more = others.length > 0 && { hasMoreSteps: true as const };
  if (has('CHERRY_PICK_HEAD')) return { operation: 'cherry-pick', ...more };
  if (has('REVERT_HEAD')) return { operation: 'revert', ...more };
  // Here no head file is left. Steps that remain mean that the sequence is paused between commits;
  // without them, nothing is going on.
  if (!command) return {};
  return { operation: command === 'revert' ? 'paused revert' : 'paused cherry-pick' };
}

/** What git is to do with each of several commits. */
function readSteps(path: string): string[] {
  if (!existsSync(path)) return [];
  return readFileSync(path, 'utf8')
    .split('\n')
    .filter(line => line && !line.startsWith('#'))
    .map(line => line.split(' ')[0]!);
}

function outputOf({ code, stdout }: GitRunResult) {
  return code === 0 ? stdout : '';
}

/**
 * Reads records of the form "XY path", where X is the state in the index and Y the one in the
 * working tree. Paths come from the repository's top and leave here relative to the workspace.
 */
function parseGitStatus(
  output: string,
  prefix: string,
  stagedStats: Map<string, GitLineStats>,
  unstagedStats: Map<string, GitLineStats>,
): GitChangeEntry[] {
  const entries: GitChangeEntry[] = [];
  const records = output.split('\0');
  for (let index = 0; index < records.length; index++) {
    const record = records[index]!;
    // The text after the last NUL is empty. The shortest real record has two letters, a blank and
    // one character of a path.
    if (record.length < 4) continue;
    const [x, y] = [record[0]!, record[1]!];
    // The record of a renamed or copied file is followed by the path that it had.
    const source = 'RC'.includes(x) || 'RC'.includes(y) ? records[++index] : undefined;
    const relativePath = workspaceRelativeGitPath(record.slice(3), prefix);
    // The old path has been consumed by now. Skipping any earlier would make the loop read it as a
    // record of its own.
    if (!relativePath) continue;
    const previousPath = source && workspaceRelativeGitPath(source, prefix);
    entries.push({
      relativePath,
      ...(previousPath && { previousPath }),
      indexStatus: x,
      workTreeStatus: y,
      status: describeStatus(x, y),
      staged: x !== ' ' && x !== '?',
      unstaged: y !== ' ',
      stagedStats: statsForPath(stagedStats, relativePath, previousPath),
      unstagedStats: statsForPath(unstagedStats, relativePath, previousPath),
    });
  }
  // The sort is stable, so two entries of one path keep git's order, which the loop below relies
  // on.
  entries.sort((left, right) => compareNames(left.relativePath, right.relativePath));
  // Git lists untracked files last.
  for (const [index, entry] of entries.entries()) {
    // A path comes twice when it was removed from the index but its file is still there: "D  a"
    // and then "?? a". The second is marked, and loses the staged counts that both got by their
    // shared path.
    if (index === 0 || entries[index - 1]!.relativePath !== entry.relativePath) continue;
    entry.isTakenOut = true;
    entry.stagedStats = { additions: 0, deletions: 0 };
  }
  return entries;
}

/** Git's status tells them only of renamed files that are in no conflict. */
async function addOldPathsOfConflicts(root: string, prefix: string, entries: GitChangeEntry[]) {
  const conflicts = entries.filter(isConflict);
  if (conflicts.length === 0) return;
  const oldPaths = await findMovedConflicts(root);
  for (const entry of conflicts) {
    // The map is keyed by paths from the repository's top, so the prefix is put on for the lookup
    // and taken off the result.
    const oldPath = oldPaths.get(joinGitPath(prefix, entry.relativePath));
    const previousPath = oldPath && workspaceRelativeGitPath(oldPath, prefix);
    if (previousPath) entry.previousPath = previousPath;
  }
}

/** Only looks at files that were in conflict: others may well hold such lines, as documents about git do. */
async function addConflictMarks(root: string, prefix: string, entries: GitChangeEntry[]) {
  const resolved = outputOf(await runGit(root, ['ls-files', '--resolve-undo', '-z'])).split('\0');
  // A record is "<mode> <id> <stage>", a tab and the path. Cutting at the first tab keeps tabs
  // within the path, and the set merges the stages of one file.
  const wereInConflict = new Set(resolved.map(record => record.slice(record.indexOf('\t') + 1)));
  const pathOf = ({ relativePath }: GitChangeEntry) => joinGitPath(prefix, relativePath);
  const candidates = stagedEntries(entries).filter(entry => wereInConflict.has(pathOf(entry)));
  if (candidates.length === 0) return;
  // The line between both sides is left out: a heading can be underlined in the same way.
  const options = ['--cached', '--no-recurse-submodules', '--no-color', '-l', '-z'];
  // Searches the index, so it finds what would be committed even if the file on disk differs.
  // Seven signs and a blank are needed: "<<<<<<< HEAD" matches, "=======" doesn't.
  const grep = ['grep', ...options, '-E', '-e', '^(<{7}|>{7}) '];
  const found = await runGitOnManyPaths(root, grep, candidates.map(pathOf), 'look', { goesOn: true });
  const marked = new Set(found.stdout.split('\0'));
  for (const entry of candidates) if (marked.has(pathOf(entry))) entry.hasConflictMarks = true;
}

/**
 * Without its filter, a file differs from what git holds. Git compares them when the file was written in the same second
 * as its index, as after a switch of the branch; the exact time tells that it is still the file that git has seen.
 */
async function withoutSeemingChanges(folder: string, entries: GitChangeEntry[]): Promise<GitChangeEntry[]> {
  const modified = entries.filter(entry => entry.workTreeStatus === 'M').map(entry => entry.relativePath);
  const listing = await runGitOnManyPaths(folder, ['ls-files', '--debug', '-z'], modified);
  const unchanged = new Set<string>();
  const seenFiles = outputOf(listing).matchAll(
    /([^\0]+)\0 *ctime: .*\n *mtime: (\d+):(\d+)\n.*\n.*\n *size: (\d+)\t.*\n/g,
  );
  for (const [, path, seconds, nanoseconds, size] of seenFiles) {
    const file = await lstat(join(folder, path!), { bigint: true }).catch(() => null);
    // Nanoseconds since 1970 are beyond what a number holds exactly, hence the bigints: 5 seconds
    // and 7 nanoseconds give 5000000007n.
    const seenAt = BigInt(seconds!) * 1_000_000_000n + BigInt(nanoseconds!);
    // A file that is gone, a symbolic link, or any difference in time or size keeps its entry as
    // changed.
    if (file?.isFile() && file.mtimeNs === seenAt && file.size === BigInt(size!)) unchanged.add(path!);
  }
  return entries.flatMap(entry => {
    if (!unchanged.has(entry.relativePath)) return entry;
    const { indexStatus } = entry;
    // " M" had nothing but the seeming change and is dropped. "MM" still has its staged part and
    // becomes "M ".
    if (indexStatus === ' ') return [];
    const unstagedStats = { additions: 0, deletions: 0 };
    const status = describeStatus(indexStatus, ' ');
    return { ...entry, workTreeStatus: ' ', status, unstaged: false, unstagedStats };
  });
}

/**
 * Conflicts are told before the labels, since "AA" would otherwise read as "Added". Two different
 * letters give both labels: "AM" becomes "Added · Modified".
 */
function describeStatus(x: string, y: string): string {
  if (x + y === '??') return 'Untracked';
  if (x === 'U' || y === 'U' || x + y === 'AA') return 'Conflict';
  const labels = new Set([x, y].map(letter => LABELS[letter]).filter(Boolean));
  return [...labels].join(' · ') || 'Changed';
}

/** The counts know no renames: there, the old path was deleted and the new one added. */
function statsForPath(statsByPath: Map<string, GitLineStats>, path: string, previousPath?: string | null) {
  // For a rename with 8 lines deleted at the old path and 10 added at the new one, this gives 10
  // additions and 8 deletions.
  const stats = statsByPath.get(path) ?? { additions: 0, deletions: 0 };
  const previous = previousPath && statsByPath.get(previousPath);
  return previous ? combineStats(stats, previous) : stats;
}

function combineStats(left: GitLineStats, right: GitLineStats): GitLineStats {
  return {
    additions: left.additions + right.additions,
    deletions: left.deletions + right.deletions,
    ...((left.binary || right.binary) && { binary: true }),
  };
}

function parseNumstat(output: string, prefix: string): Map<string, GitLineStats> {
  const statsByPath = new Map<string, GitLineStats>();
  for (const record of output.split('\0')) {
    // A path may hold tabs of its own.
    const [, added, deleted, path] = /^([^\t]*)\t([^\t]*)\t(.+)$/s.exec(record) ?? [];
    const relativePath = path && workspaceRelativeGitPath(path, prefix);
    if (!relativePath) continue;
    // Git writes "-" for both counts of a binary file. That parses to NaN and so becomes 0, and
    // the flag tells it from a file without changed lines.
    const stats: GitLineStats = {
      additions: Number.parseInt(added!) || 0,
      deletions: Number.parseInt(deleted!) || 0,
      ...((added === '-' || deleted === '-') && { binary: true }),
    };
    // A path with several records gets their sum, where a plain set would keep just the last.
    const earlier = statsByPath.get(relativePath);
    statsByPath.set(relativePath, earlier ? combineStats(earlier, stats) : stats);
  }
  return statsByPath;
}

async function countUntrackedLines(workspaceRoot: string, entries: GitChangeEntry[]) {
  const untracked = entries.filter(isUntracked);
  const paths = untracked.map(({ relativePath }) => relativePath);
  const stats = await countNewLines(workspaceRoot, paths);
  // Results are matched by position, so countNewLines has to answer in the order of the paths.
  for (const [index, entry] of untracked.entries()) entry.unstagedStats = stats[index]!;
}

function parseGitBranches(output: string, currentBranch: string): GitBranchInfo[] {
  return output.split('\n').flatMap(line => {
    const [name = '', seconds] = line.split('\t');
    // Git gives seconds, while updatedAt is in milliseconds. A missing or unreadable time gives 0
    // or NaN, and the field is left out.
    const updatedAt = Number(seconds) * 1000;
    return name ? [{ name, current: name === currentBranch, ...(updatedAt > 0 && { updatedAt }) }] : [];
  });
}

function resolveDefaultBranch(remoteHead: string, branches: GitBranchInfo[]): string | undefined {
  // "origin/main" stands for "main".
  const candidates = [remoteHead.slice(remoteHead.indexOf('/') + 1), 'main', 'master'];
  // Only a branch that exists locally is chosen. Without a remote head the first candidate is
  // empty and skipped, and if none fits the result is undefined.
  return candidates.find(name => name && branches.some(branch => branch.name === name));
}
