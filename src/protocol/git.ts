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
  /** The local ones, the most recently committed first. */
  branches: GitBranchInfo[];
  /** Of the workspace only, sorted by path. */
  entries: GitChangeEntry[];
}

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
  /** Where a renamed or copied file comes from, if that lies in the workspace. */
  previousPath?: string;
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

export type GitIndexAction = 'stage' | 'unstage';
export type GitSyncAction = 'fetch' | 'pull' | 'push' | 'publish';

/** How a commit or a sync ended. */
export interface GitActionResult {
  ok: boolean;
  error?: string;
  /** Abbreviated, of the new commit. */
  hash?: string;
  subject?: string;
  /** As it is afterwards, also after a failure. */
  changes: GitChangesSnapshot;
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
