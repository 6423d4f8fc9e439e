import {
  isConflict,
  isUntracked,
  keyOfEntry,
  type GitChangeEntry,
  type GitDiffScope,
  type GitIndexAction,
  type GitLineStats,
} from '../../../protocol/workspace/git.ts';
import { totalStats } from '../../kit/controls/totalStats.ts';

export const SCOPES: readonly GitDiffScope[] = ['uncommitted', 'staged', 'unstaged'];

export const SCOPE_LABELS: Record<GitDiffScope, string> = {
  uncommitted: 'Uncommitted',
  staged: 'Staged',
  unstaged: 'Unstaged',
};

/** A changed file as the review of one scope shows it. */
export interface ReviewedFile {
  /** Names its row. */
  key: string;
  path: string;
  stats: GitLineStats;
  isConflict: boolean;
  /** Untracked and without any content that could be counted. */
  isNew: boolean;
  indexAction: GitIndexAction;
  /** What the index action does to it. */
  indexLabel: string;
  entry: GitChangeEntry;
}

export function reviewedFiles(entries: readonly GitChangeEntry[], scope: GitDiffScope): ReviewedFile[] {
  return entries.filter(entry => isInScope(entry, scope)).map(entry => reviewedFile(entry, scope));
}

export function isInScope({ staged, unstaged }: GitChangeEntry, scope: GitDiffScope): boolean {
  return scope === 'staged' ? staged : scope === 'unstaged' ? unstaged : staged || unstaged;
}

function reviewedFile(entry: GitChangeEntry, scope: GitDiffScope): ReviewedFile {
  const { relativePath: path, stagedStats, unstagedStats } = entry;
  const stats = {
    staged: stagedStats,
    unstaged: unstagedStats,
    uncommitted: {
      ...totalStats([stagedStats, unstagedStats]),
      binary: stagedStats.binary ?? unstagedStats.binary,
    },
  }[scope];
  const isEmpty = !stats.additions && !stats.deletions && !stats.binary;
  const hasConflict = isConflict(entry);
  const indexAction = scope === 'staged' || !entry.unstaged ? 'unstage' : 'stage';
  return {
    key: keyOfEntry(entry),
    path,
    stats,
    isConflict: hasConflict,
    isNew: isUntracked(entry) && isEmpty,
    indexAction,
    indexLabel:
      indexAction === 'unstage'
        ? `Unstage ${path}`
        : hasConflict
          ? `Mark ${path} as resolved`
          : `Stage ${path}`,
    entry,
  };
}
