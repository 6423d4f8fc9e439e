import { stat } from 'node:fs/promises';
import type { DesktopSession } from '../../protocol/conversation.ts';
import { inFileOrder } from '../storage/fileOrder.ts';
import { sameWorkspacePath } from '../storage/identity.ts';
import type { ChatHost, ChatRunState } from './chatHost.ts';

type Workplace = Pick<DesktopSession, 'workspaceKind' | 'workspaceRoot' | 'projectRoot'>;

/**
 * Removes the worktree that was made for the conversation, once nobody else works in it and nothing in it would be
 * lost. Never fails.
 */
export async function cleanupUnusedManagedWorktree(
  host: Pick<ChatHost, 'state' | 'sessions' | 'workspace' | 'tools'>,
  session: Workplace & Pick<DesktopSession, 'id'>,
): Promise<void> {
  const { workspaceRoot } = session;
  const projectRoot = session.projectRoot || workspaceRoot;
  if (!isWorktree(session)) return;
  const { terminals, removeUnusedManagedGitWorktree } = host.workspace;
  try {
    await inFileOrder(workspaceRoot, async () => {
      if (await host.sessions.hasActiveSessionForWorkspace(projectRoot, workspaceRoot, session.id)) return;
      if (await isWorkUnderWay(host, projectRoot, workspaceRoot)) return;
      if (!(await removeUnusedManagedGitWorktree(projectRoot, workspaceRoot))) return;
      for (const { id, cwd } of terminals.list()) {
        if (sameWorkspacePath(cwd, workspaceRoot)) terminals.kill(id);
      }
    });
  } catch (error) {
    console.error('[Desktop] Failed to clean up an unused worktree:', error);
  }
}

/** Also work for a conversation that is archived, or that is just being archived. */
async function isWorkUnderWay(
  {
    state,
    sessions,
    workspace: { terminals },
    tools,
  }: Pick<ChatHost, 'state' | 'sessions' | 'workspace' | 'tools'>,
  projectRoot: string,
  workspaceRoot: string,
): Promise<boolean> {
  const isHere = (folder: string) => sameWorkspacePath(folder, workspaceRoot);
  const summaries = await sessions.listSessionSummaries(projectRoot);
  return (
    summaries.some(summary => isHere(summary.workspaceRoot) && state.hasRun(summary.id)) ||
    terminals.list().some(({ id, cwd }) => isHere(cwd) && terminals.isAtWork(id)) ||
    tools.foldersOfRunningCommands().some(isHere)
  );
}

/** Makes the conversation's worktree anew if it was removed when the conversation was archived. Fails when it can't. */
export async function restoreManagedWorktree(
  { workspace }: Pick<ChatHost, 'workspace'>,
  session: Workplace,
): Promise<void> {
  if (!isWorktree(session)) return;
  const { projectRoot, workspaceRoot } = session;
  // It may just be on its way out.
  await inFileOrder(workspaceRoot, () => workspace.restoreManagedGitWorktree(projectRoot, workspaceRoot));
}

/** Without its folder, an agent would begin a new one, outside of the project and of Git. */
export async function requireWorkspaceFolder(
  host: Pick<ChatHost, 'workspace'>,
  session: Workplace,
): Promise<void> {
  let reason = '';
  await restoreManagedWorktree(host, session).catch(error => {
    reason = ` It could not be checked out again: ${error instanceof Error ? error.message : error}`;
  });
  const isFolder = await stat(session.workspaceRoot).then(
    found => found.isDirectory(),
    () => false,
  );
  if (!isFolder) throw new Error(`The folder ${session.workspaceRoot} is missing.${reason}`);
}

function isWorktree({ workspaceKind, workspaceRoot, projectRoot }: Workplace): boolean {
  return workspaceKind === 'worktree' && !sameWorkspacePath(projectRoot || workspaceRoot, workspaceRoot);
}

/**
 * Makes a worktree or switches a branch while no run works in any project, and keeps runs from starting meanwhile.
 */
export async function whileNoRunIsActive<Result>(
  state: ChatRunState,
  activity: 'creating a worktree' | 'switching branches',
  change: () => Promise<Result>,
): Promise<Result> {
  if (state.workspaceMutationPending || state.hasAnyRun) {
    throw new Error(`Wait for active operations to finish before ${activity}.`);
  }
  const changed = Promise.resolve().then(change);
  state.workspaceMutation = changed;
  try {
    return await changed;
  } finally {
    state.workspaceMutation = null;
    // What background commands had to tell has waited for this.
    for (const notifications of state.shellNotifications.values()) notifications.flush();
  }
}
