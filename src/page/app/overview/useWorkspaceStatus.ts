import { useEffect, useMemo, useState } from 'react';
import type { GitChangesSnapshot, GitWorktree } from '../../../protocol/workspace/git.ts';
import { oneAtATime } from '../../kit/requests/oneAtATime.ts';
import { watchWorkspace } from '../../kit/requests/watchWorkspace.ts';
import { workspaceErrorText } from './gitTexts.ts';

export type WorkspaceState = ReturnType<typeof useWorkspaceStatus>;

interface WorkspaceStatusOptions {
  /** That the workspace belongs to. */
  projectRoot?: string;
  watched: boolean;
  /** The first reading starts many processes, so it lets more urgent work go first. */
  waits: boolean;
}

/** The state of the workspace's repository: read at first, when the window gets the focus, and, when `watched`, as
 *  files change. */
export function useWorkspaceStatus(
  workspaceRoot: string,
  { projectRoot, watched, waits }: WorkspaceStatusOptions,
) {
  const [hasBegun, setHasBegun] = useState(!waits);
  if (!waits && !hasBegun) setHasBegun(true);
  const [snapshot, setSnapshot] = useState<GitChangesSnapshot | null>(null);
  const [worktrees, setWorktrees] = useState<GitWorktree[]>([]);
  /** Why the latest reading has failed. */
  const [readError, setReadError] = useState('');
  const [reading] = useState(() => ({ isOver: false, switchCount: 0 }));

  const refresh = useMemo(
    () =>
      oneAtATime(async () => {
        const { switchCount } = reading;
        // What was asked for before a switch of the branch may still be from before.
        const isOutdated = () => reading.isOver || switchCount !== reading.switchCount;
        if (isOutdated()) return;
        try {
          const answers = await Promise.all([
            orvanteelDesktop.getGitChanges({ workspaceRoot }),
            orvanteelDesktop.listGitWorktrees({ workspaceRoot, projectRoot }),
          ]);
          if (isOutdated()) return;
          setSnapshot(answers[0]);
          setWorktrees(answers[1]);
          setReadError('');
        } catch (failure) {
          if (isOutdated()) return;
          setReadError(workspaceErrorText(failure, 'Failed to read workspace status.'));
        }
      }),
    [workspaceRoot, projectRoot, reading],
  );

  useEffect(() => {
    if (!hasBegun) return;
    const onFocus = (event: FocusEvent) => {
      if (event.target === window) void refresh();
    };
    reading.isOver = false;
    void refresh();
    addEventListener('focus', onFocus);
    return () => {
      removeEventListener('focus', onFocus);
      reading.isOver = true;
    };
  }, [hasBegun, refresh, reading]);

  useEffect(
    () =>
      watched && hasBegun
        ? watchWorkspace(orvanteelDesktop, workspaceRoot, ({ isForFilesOnly }) => {
            if (!isForFilesOnly) void refresh();
          })
        : undefined,
    [watched, hasBegun, workspaceRoot, refresh],
  );

  const switchBranch = async (branch: string) => {
    const switched = await orvanteelDesktop.switchGitBranch({ workspaceRoot, branch });
    reading.switchCount++;
    setSnapshot(switched);
    setReadError('');
    // For the worktrees.
    void refresh();
  };

  return { snapshot, worktrees, readError, refresh, switchBranch };
}
