import type { DesktopSession } from '../../../protocol/conversation/conversation.ts';
import { inFileOrder } from '../../storage/files/fileOrder.ts';
import { isFolder } from '../../storage/files/folders.ts';
import { contains, findRealPath } from '../../storage/files/realPath.ts';
import { sameWorkspacePath } from '../../storage/identity.ts';
import type { ChatHost, ChatRunState } from '../chatHost.ts';

type Workplace = Pick<DesktopSession, 'workspaceKind' | 'workspaceRoot' | 'projectRoot'>;

type CleanupHost = Pick<ChatHost, 'state' | 'sessions' | 'repositories' | 'workspace' | 'tools' | 'push'>;

/**
 * Removes the worktree that was made for the conversation, once nobody else works in it and nothing in it would be
 * lost. The user reads why it stays. Never fails.
 */
export async function cleanupUnusedManagedWorktree(
  host: CleanupHost,
  session: Workplace & Pick<DesktopSession, 'id'>,
): Promise<void> {
  const { workspaceRoot } = session;
  const projectRoot = session.projectRoot || workspaceRoot;
  if (!isWorktree(session)) return;
  const { terminals, removeUnusedManagedGitWorktree } = host.workspace;
  const report = reporter(host);
  try {
    const { repositories } = await host.repositories.list();
    await inFileOrder(workspaceRoot, async () => {
      const folder = await findRealPath(workspaceRoot);
      if (await host.sessions.hasActiveSessionForWorkspace(folder, session.id)) return;
      const use = await findUse(
        host,
        folder,
        repositories.map(project => project.workspaceRoot),
      );
      if (use) return report(`The worktree ${folder} was kept: ${use}`);
      const terminalsHere = await terminalsIn(host, folder);
      if (!(await removeUnusedManagedGitWorktree(projectRoot, folder, report))) return;
      for (const { id } of terminalsHere) terminals.kill(id);
    });
  } catch (error) {
    console.error('[Desktop] Failed to clean up an unused worktree:', error);
  }
}

/** What goes on in the folder, whichever project it belongs to; undefined when nothing does. */
async function findUse(host: CleanupHost, folder: string, projects: string[]): Promise<string | undefined> {
  const { state, sessions, workspace, tools } = host;
  // Also an archived conversation, or one that is just being archived.
  const sessionIds = (await sessions.listSessionsIn(folder)).map(({ id }) => id);
  if (sessionIds.some(id => state.hasRun(id))) {
    return 'an agent still works in it.';
  }
  if (await isAnyIn(folder, projects)) return 'it is open as a project.';
  if (await isAnyIn(folder, await tools.foldersOfRunningCommands(sessionIds)))
    return 'a background command still runs in it.';
  const isAnyAtWork = (await terminalsIn(host, folder)).some(({ id }) => workspace.terminals.isAtWork(id));
  return isAnyAtWork ? 'a program still runs in one of its terminals.' : undefined;
}

async function terminalsIn({ workspace }: Pick<ChatHost, 'workspace'>, folder: string) {
  const terminals = workspace.terminals.list();
  const isHere = await Promise.all(terminals.map(({ cwd }) => isAnyIn(folder, [cwd])));
  return terminals.filter((_, index) => isHere[index]);
}

async function isAnyIn(folder: string, paths: string[]): Promise<boolean> {
  return (await Promise.all(paths.map(findRealPath))).some(path => contains(folder, path));
}

/** Makes the conversation's worktree anew if it was removed when the conversation was archived. Fails when it can't. */
export async function restoreManagedWorktree(
  host: Pick<ChatHost, 'workspace' | 'push'>,
  session: Workplace,
): Promise<void> {
  if (!isWorktree(session)) return;
  const { projectRoot, workspaceRoot } = session;
  // It may just be on its way out.
  await inFileOrder(workspaceRoot, () =>
    host.workspace.restoreManagedGitWorktree(projectRoot, workspaceRoot, reporter(host)),
  );
}

/** Without its folder, an agent would begin a new one, outside of the project and of Git. */
export async function requireWorkspaceFolder(
  host: Pick<ChatHost, 'workspace' | 'push'>,
  session: Workplace,
): Promise<void> {
  const { workspaceRoot } = session;
  let reason = '';
  await restoreManagedWorktree(host, session).catch(error => {
    reason = ` It could not be checked out again: ${error instanceof Error ? error.message : error}`;
  });
  if (!(await isFolder(workspaceRoot))) throw new Error(`The folder ${workspaceRoot} is missing.${reason}`);
  // Something else has come to lie there.
  if (reason) throw new Error(`The worktree ${workspaceRoot} is missing.${reason}`);
}

export function reporter({ push }: Pick<ChatHost, 'push'>) {
  return (notice: string) => push('desktop:auth-notice', notice);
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
