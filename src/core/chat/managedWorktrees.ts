import type { DesktopSession } from '../../protocol/conversation.ts';
import { sameWorkspacePath } from '../storage/identity.ts';
import type { ChatHost, ChatRunState } from './chatHost.ts';

type WorktreeHost = Pick<ChatHost, 'sessions' | 'workspace'>;

/**
 * Removes the worktree that was made for the conversation, once no other one works in it and nothing in it would
 * be lost. Never fails.
 */
export async function cleanupUnusedManagedWorktree(
  host: WorktreeHost,
  session: Pick<DesktopSession, 'id' | 'workspaceKind' | 'workspaceRoot' | 'projectRoot'>,
): Promise<void> {
  const { workspaceRoot } = session;
  const projectRoot = session.projectRoot || workspaceRoot;
  if (session.workspaceKind !== 'worktree' || sameWorkspacePath(projectRoot, workspaceRoot)) return;
  try {
    if (await host.sessions.hasActiveSessionForWorkspace(projectRoot, workspaceRoot, session.id)) return;
    if (!(await host.workspace.removeUnusedManagedGitWorktree(projectRoot, workspaceRoot))) return;
    const { terminals } = host.workspace;
    for (const { id, cwd } of terminals.list()) {
      if (sameWorkspacePath(cwd, workspaceRoot)) terminals.kill(id);
    }
  } catch (error) {
    console.error('[Desktop] Failed to clean up an unused worktree:', error);
  }
}

/**
 * Makes a worktree or switches a branch while no run works in any project, and keeps runs from starting meanwhile.
 */
export async function whileNoRunIsActive<Result>(
  state: ChatRunState,
  activity: 'creating a worktree' | 'switching branches',
  change: () => Promise<Result>,
): Promise<Result> {
  if (state.workspaceMutationPending || state.activeRunTasks.size > 0 || state.activeRuns.size > 0) {
    throw new Error(`Wait for active operations to finish before ${activity}.`);
  }
  state.workspaceMutationPending = true;
  try {
    return await change();
  } finally {
    state.workspaceMutationPending = false;
    // What background commands had to tell has waited for this.
    for (const notifications of state.shellNotifications.values()) notifications.flush();
  }
}
