import type { GitLineStats } from '../../../protocol/workspace/git.ts';

/** The lines of several changes together. Those of a binary file can't be counted; the others still are. */
export function totalStats(changes: readonly GitLineStats[]): GitLineStats {
  if (changes.length > 0 && changes.every(({ binary }) => binary)) {
    return { additions: 0, deletions: 0, binary: true };
  }
  return {
    additions: changes.reduce((sum, { additions }) => sum + additions, 0),
    deletions: changes.reduce((sum, { deletions }) => sum + deletions, 0),
  };
}
