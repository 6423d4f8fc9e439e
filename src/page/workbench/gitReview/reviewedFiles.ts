import {
  isConflict,
  isUntracked,
  keyOfEntry,
  type GitChangeEntry,
  type GitDiffScope,
  type GitIndexAction,
  type GitLineStats,
  type GitOperation,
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
  /** What a conflict is about that its changes don't show. */
  conflictNote?: string;
  /** Untracked and without any content that could be counted. */
  isNew: boolean;
  indexAction: GitIndexAction;
  /** What the index action does to it. */
  indexLabel: string;
  entry: GitChangeEntry;
}

export function reviewedFiles(
  entries: readonly GitChangeEntry[],
  scope: GitDiffScope,
  operation?: GitOperation,
): ReviewedFile[] {
  return entries.filter(entry => isInScope(entry, scope)).map(entry => reviewedFile(entry, scope, operation));
}

export function isInScope({ staged, unstaged }: GitChangeEntry, scope: GitDiffScope): boolean {
  return scope === 'staged' ? staged : scope === 'unstaged' ? unstaged : staged || unstaged;
}

function reviewedFile(entry: GitChangeEntry, scope: GitDiffScope, operation?: GitOperation): ReviewedFile {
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
    conflictNote: conflictNote(entry, operation),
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

/** Of a file that one side has deleted. */
function conflictNote(
  { indexStatus, workTreeStatus }: GitChangeEntry,
  operation?: GitOperation,
): string | undefined {
  const letters = indexStatus + workTreeStatus;
  if (letters !== 'UD' && letters !== 'DU') return undefined;
  // A rebase puts one's own commits on top of the others', so that git takes those for "us".
  const isOwnDeletion = (letters === 'DU') !== Boolean(operation?.endsWith('rebase'));
  const sides = isOwnDeletion
    ? 'You have deleted this file, and the other side has changed it.'
    : 'The other side has deleted this file, and you have changed it.';
  return `${sides} “Mark as resolved” keeps it, unless you delete it first.`;
}
