import type { GitChangesSnapshot, GitWorktree } from '../../../protocol/workspace/git.ts';
import { lastPathSegment } from '../../../protocol/workspace/workbench.ts';
import { invokeErrorMessage } from '../../kit/requests/invokeErrorMessage.ts';

// How the state of a repository reads.

const folderName = (path: string) => lastPathSegment(path) || path;

/** Names for the worktrees beside the main one, by path: those of their folders, or of the folders above where these
 *  don't tell them apart. */
function worktreeDisplayNames(linked: GitWorktree[], mainFolder: string): Map<string, string> {
  const names = linked.map(({ path }) => folderName(path));
  return new Map(
    linked.map(({ path }, index) => {
      const name = names[index]!;
      const isAmbiguous = name === mainFolder || names.indexOf(name) !== names.lastIndexOf(name);
      const parent = lastPathSegment(path.slice(0, path.lastIndexOf(name)));
      return [path, (isAmbiguous && parent) || name];
    }),
  );
}

/** The main worktree comes first. */
export function worktreeLabels(worktrees: GitWorktree[]): Map<string, string> {
  const [main, ...linked] = worktrees;
  if (!main) return new Map();
  return new Map([[main.path, 'Local'], ...worktreeDisplayNames(linked, folderName(main.path))]);
}

/** Of the worktree that is open, unless it is the main one. */
export function linkedWorktreeName(worktrees: GitWorktree[]): string | undefined {
  const current = worktrees.slice(1).find(worktree => worktree.current);
  return current && worktreeLabels(worktrees).get(current.path);
}

export function branchLabel(snapshot: GitChangesSnapshot | null): string {
  return snapshot?.currentBranch ?? (snapshot?.isRepository ? 'No branch' : 'Workspace');
}

/** By branch, the other worktree that has it checked out; git allows each only one. */
export function branchHolders(worktrees: GitWorktree[], labels: Map<string, string>): Map<string, string> {
  const others = worktrees.filter(({ current, detached, branch }) => !current && !detached && branch);
  return new Map(others.map(({ branch, path }) => [branch, labels.get(path)!]));
}

export function worktreeDetail({ branch, detached, head }: GitWorktree): string {
  if (!detached) return branch;
  return head ? `No branch at ${head.slice(0, 7)}` : 'No branch';
}

/** What git said, as a sentence. */
export function workspaceErrorText(error: unknown, fallback: string): string {
  const message = invokeErrorMessage(error, fallback)
    .replace(/^(fatal|error):\s*/i, '')
    .trim();
  return message ? message[0]!.toUpperCase() + message.slice(1) : fallback;
}

const compactNumber = new Intl.NumberFormat('en', { notation: 'compact', maximumFractionDigits: 1 });

export function changeCountText(count: number): string {
  if (count === 0) return 'None';
  return `${compactNumber.format(count).replace('K', 'k')} ${count === 1 ? 'file' : 'files'}`;
}
