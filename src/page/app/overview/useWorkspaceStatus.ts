import { useCallback, useEffect, useState } from 'react';
import type { GitChangesSnapshot, GitWorktree } from '../../../protocol/git.ts';
import { LatestRequest } from '../../kit/LatestRequest.ts';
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
  const [requests] = useState(() => new LatestRequest());

  const refresh = useCallback(async () => {
    const isLatest = requests.begin();
    try {
      const answers = await Promise.all([
        orvanteelDesktop.getGitChanges({ workspaceRoot }),
        orvanteelDesktop.listGitWorktrees({ workspaceRoot }),
      ]);
      if (!isLatest()) return;
      setSnapshot(answers[0]);
      setWorktrees(answers[1]);
      setReadError('');
    } catch (failure) {
      if (!isLatest()) return;
      setReadError(workspaceErrorText(failure, 'Failed to read workspace status.'));
    }
  }, [workspaceRoot, requests]);

  useEffect(() => {
    if (!hasBegun) return;
    const onFocus = (event: FocusEvent) => {
      if (event.target === window) void refresh();
    };
    void refresh();
    addEventListener('focus', onFocus);
    return () => {
      removeEventListener('focus', onFocus);
      requests.cancel();
    };
  }, [hasBegun, refresh, requests]);

  useEffect(
    () =>
      watched && hasBegun ? watchWorkspace(orvanteelDesktop, workspaceRoot, () => void refresh()) : undefined,
    [watched, hasBegun, workspaceRoot, refresh],
  );

  const switchBranch = async (branch: string) => {
    const switched = await orvanteelDesktop.switchGitBranch({ workspaceRoot, branch });
    // Whatever is being read may still be from before.
    const isLatest = requests.begin();
    setSnapshot(switched);
    setReadError('');
    orvanteelDesktop.listGitWorktrees({ workspaceRoot }).then(
      list => {
        if (isLatest()) setWorktrees(list);
      },
      () => {
        // The next reading brings them.
      },
    );
  };

  return { snapshot, worktrees, readError, refresh, switchBranch };
}
