import { useCallback, useEffect, useState } from 'react';
import type { GitChangesSnapshot, GitWorktree } from '../../../protocol/git.ts';
import { watchWorkspace } from '../../kit/watchWorkspace.ts';
import { workspaceErrorText } from './gitTexts.ts';

interface WorkspaceStatusOptions {
  watched: boolean;
  /** The first reading starts many processes, so it lets more urgent work go first. */
  waits: boolean;
}

/** The state of the workspace's repository: read at first, when the window gets the focus, and, when `watched`, as
 *  files change. */
export function useWorkspaceStatus(workspaceRoot: string, { watched, waits }: WorkspaceStatusOptions) {
  const [hasBegun, setHasBegun] = useState(!waits);
  if (!waits && !hasBegun) setHasBegun(true);
  const [snapshot, setSnapshot] = useState<GitChangesSnapshot | null>(null);
  const [worktrees, setWorktrees] = useState<GitWorktree[]>([]);
  /** Why the latest reading has failed. */
  const [readError, setReadError] = useState('');
  const [reading] = useState(() => ({ isRunning: false, isWanted: false, isOver: false, changeCount: 0 }));

  /** One at a time: where it takes long and files change all the time, each would else void the one before. */
  const refresh = useCallback(async () => {
    reading.isWanted = true;
    if (reading.isRunning) return;
    reading.isRunning = true;
    while (reading.isWanted && !reading.isOver) {
      reading.isWanted = false;
      const { changeCount } = reading;
      // What was asked for before a switch of the branch may still be from before.
      const isOutdated = () => reading.isOver || changeCount !== reading.changeCount;
      try {
        const answers = await Promise.all([
          orvanteelDesktop.getGitChanges({ workspaceRoot }),
          orvanteelDesktop.listGitWorktrees({ workspaceRoot }),
        ]);
        if (isOutdated()) continue;
        setSnapshot(answers[0]);
        setWorktrees(answers[1]);
        setReadError('');
      } catch (failure) {
        if (isOutdated()) continue;
        setReadError(workspaceErrorText(failure, 'Failed to read workspace status.'));
      }
    }
    reading.isRunning = false;
  }, [workspaceRoot, reading]);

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
      watched && hasBegun ? watchWorkspace(orvanteelDesktop, workspaceRoot, () => void refresh()) : undefined,
    [watched, hasBegun, workspaceRoot, refresh],
  );

  const switchBranch = async (branch: string) => {
    const switched = await orvanteelDesktop.switchGitBranch({ workspaceRoot, branch });
    reading.changeCount++;
    setSnapshot(switched);
    setReadError('');
    // For the worktrees.
    void refresh();
  };

  return { snapshot, worktrees, readError, refresh, switchBranch };
}
