/** The state of a workspace's repository. */
export interface GitChangesSnapshot {
  /** False when the workspace isn't inside a work tree; then there are no branches, no entries and nothing else. */
  isRepository: boolean;
  /** Why there can't be a repository: Git is not installed. */
  error?: string;
  /** Absolute. */
  repositoryRoot?: string;
  /** Missing on a detached HEAD. */
  currentBranch?: string;
  defaultBranch?: string;
  /** As in "origin/main". */
  upstreamBranch?: string;
  /** Commits that the upstream lacks. */
  ahead?: number;
  /** Commits that only the upstream has. */
  behind?: number;
  /** What git is in the middle of, and what the next commit belongs to. */
  operation?: GitOperation;
  /** Other commits follow once that one is made. */
  hasMoreSteps?: true;
  /** The local ones, the most recently committed first. */
  branches: GitBranchInfo[];
  /** Of the workspace only, sorted by path. */
  entries: GitChangeEntry[];
  /** Files outside the workspace that the next commit takes along. */
  stagedElsewhere?: number;
}

/** A "paused" one waits for the user, and not for a commit that it couldn't make. */
export type GitOperation =
  | 'merge'
  | 'cherry-pick'
  | 'paused cherry-pick'
  | 'revert'
  | 'paused revert'
  | 'rebase'
  | 'paused rebase'
  | 'am';

export interface GitBranchInfo {
  name: string;
  current: boolean;
  /** When its last commit was made, in milliseconds. */
  updatedAt?: number;
}

/** A changed path. All paths go from the workspace on, with "/" between the names. */
export interface GitChangeEntry {
  /** Ends with "/" for a repository inside this one that git doesn't track. */
  relativePath: string;
  /** Where a renamed or copied file comes from, if that lies in the workspace; also one that the others have renamed. */
  previousPath?: string;
  /** Untracked because it was only taken out of the index. That it is deleted there is another entry with the same path. */
  isTakenOut?: true;
  /** Git's letter for the change between HEAD and the index; " " for none, "?" for an untracked file. */
  indexStatus: string;
  /** Git's letter for the change between the index and the files. */
  workTreeStatus: string;
  /** For people to read. */
  status: string;
  staged: boolean;
  unstaged: boolean;
  stagedStats: GitLineStats;
  unstagedStats: GitLineStats;
  /** It was in conflict, and git's marks of both sides still stand in what is staged. Only told while a merge or its like goes on. */
  hasConflictMarks?: true;
}

export function isUntracked({ indexStatus, workTreeStatus }: GitChangeEntry): boolean {
  return indexStatus === '?' && workTreeStatus === '?';
}

/** Names an entry among all others; mostly it is the path. */
export function keyOfEntry({ relativePath, isTakenOut }: GitChangeEntry): string {
  return isTakenOut ? `/${relativePath}` : relativePath;
}

/** Both sides of a merge have changed it. */
export function isConflict({ indexStatus, workTreeStatus }: GitChangeEntry): boolean {
  const letters = indexStatus + workTreeStatus;
  return letters.includes('U') || letters === 'AA' || letters === 'DD';
}

/** What a commit takes. Git lists conflicts as staged, too, but no commit takes one. */
export function stagedEntries(entries: readonly GitChangeEntry[]): GitChangeEntry[] {
  return entries.filter(entry => entry.staged && !isConflict(entry));
}

/** Those that have changed since; a commit takes them as they were staged. */
export function partlyStagedEntries(entries: readonly GitChangeEntry[]): GitChangeEntry[] {
  return stagedEntries(entries).filter(({ unstaged }) => unstaged);
}

/**
 * The paths of untracked entries that are repositories of their own, or worktrees, with the folder that each lies in. Their
 * history may exist nowhere else.
 */
export function nestedRepositories(entries: readonly GitChangeEntry[]): Map<string, string> {
  const paths = entries.filter(isUntracked).map(({ relativePath }) => relativePath);
  const listed = new Set(paths);
  const folders = paths.filter(path => path.endsWith('/'));
  // Git takes a bare one for files like any others.
  const bareFolders = paths
    .flatMap(path => /^(.+\/)HEAD$/.exec(path)?.[1] ?? [])
    .filter(folder => listed.has(`${folder}config`));
  return new Map([
    ...folders.map(path => [path, path] as const),
    ...bareFolders.flatMap(folder =>
      paths.filter(path => path.startsWith(folder)).map(path => [path, folder] as const),
    ),
  ]);
}

/**
 * What can't go on once these entries are discarded: the next commit would still be the merge, but without the work of
 * the others.
 */
export function operationEndedBy(
  discarded: readonly GitChangeEntry[],
  { operation, entries, stagedElsewhere }: GitChangesSnapshot,
  scope: GitDiffScope,
): GitOperation | undefined {
  if (!operation || operation.startsWith('paused')) return undefined;
  const gone = new Set(
    discarded
      .filter(entry => scope !== 'unstaged' || !entry.staged || isConflict(entry))
      // That a conflict's old name is deleted goes with it.
      .flatMap(entry => [entry.relativePath, ...(isConflict(entry) ? [entry.previousPath] : [])]),
  );
  const left = entries.filter(entry => !isUntracked(entry) && !gone.has(entry.relativePath));
  // Ending these puts all tracked files back.
  const isWhole = operation === 'rebase' || operation === 'am';
  if (left.some(({ staged }) => staged || isWhole)) return undefined;
  const changed = discarded.filter(entry => !isUntracked(entry) && gone.has(entry.relativePath));
  // Also what was unstaged may have come with it; only its last change tells that nothing of it remains.
  const isLast = changed.some(({ staged }) => staged) || (left.length === 0 && !stagedElsewhere);
  return changed.length > 0 && isLast ? operation : undefined;
}

export interface GitLineStats {
  additions: number;
  deletions: number;
  binary?: true;
}

export type GitDiffScope = 'uncommitted' | 'staged' | 'unstaged';

export interface GitFileDiff {
  relativePath: string;
  /** Git's unified diff or a sentence in its place; the file's text when git doesn't track it. */
  diff: string;
  kind: 'diff' | 'untracked';
  scope: GitDiffScope;
  /** Only of an untracked file: there is more of it. */
  truncated?: boolean;
}

/** Stands in place of a diff. */
export const CONFLICT_WITHOUT_CHANGE =
  'This file has conflicts. At present it is the same as in your last commit, or deleted as there.';

/** Under it lies what the user has written for the next commit. */
export const commitMessageKey = (workspaceRoot: string) => `orvanteel.commitMessage:${workspaceRoot}`;

export type GitIndexAction = 'stage' | 'unstage';
export type GitSyncAction = 'fetch' | 'pull' | 'push' | 'publish';

/** How a commit or a sync ended. */
export interface GitActionResult {
  ok: boolean;
  error?: string;
  /** Abbreviated, of the new commit. */
  hash?: string;
  subject?: string;
  /** The shown branch, when another was checked out before the commit was made, which went there. */
  missingOn?: string;
  /** Files that have changed while everything was committed, or before it without having been listed. */
  changedSince?: number;
  /** As it is afterwards, also after a failure. Missing when that couldn't be read. */
  changes?: GitChangesSnapshot;
}

export interface GitWorktree {
  /** Absolute. */
  path: string;
  /** Empty when none is checked out. */
  branch: string;
  /** The id of its commit; empty when there is none. */
  head: string;
  detached: boolean;
  /** It is the one that was asked from. */
  current: boolean;
  locked: boolean;
}
