/*
 * Shows the added and removed line counts of a change, or the word "Binary" in their place.
 */
import type { GitLineStats } from '../../../protocol/workspace/git.ts';
import { classNames } from '../react/classNames.ts';
import './DiffStats.css';

/** How many lines a change has added and taken away. */
export function DiffStats({ stats, compact }: { stats: GitLineStats; compact?: boolean }) {
  const { additions, deletions, binary } = stats;
  // A binary change shows even when both counts are zero; 3 additions without deletions show only
  // "+3".
  if (!binary && !additions && !deletions) return null;
  return (
    <span className={classNames('diff-stats', compact && 'is-compact')}>
      {binary && 'Binary'}
      {!binary && additions > 0 && <span className="diff-stats-added">+{additions}</span>}
      {!binary && deletions > 0 && <span className="diff-stats-removed">−{deletions}</span>}
    </span>
  );
}
