import type { GitLineStats } from '../../protocol/git.ts';

/** The lines of several changes together. Those of a binary file can't be counted; the others still are. */
export function totalStats(changes: readonly GitLineStats[]): GitLineStats {
  return {
    additions: changes.reduce((sum, { additions }) => sum + additions, 0),
    deletions: changes.reduce((sum, { deletions }) => sum + deletions, 0),
  };
}
