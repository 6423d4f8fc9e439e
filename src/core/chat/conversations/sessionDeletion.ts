import type { ChatHost, ChatRunState, SideChatsOwner } from '../chatHost.ts';
import { cleanupUnusedManagedWorktree } from './managedWorktrees.ts';

interface DeletionSources {
  host: Pick<ChatHost, 'state' | 'sessions' | 'repositories' | 'remote' | 'workspace' | 'tools' | 'push'>;
  engine: { cancelDesktopRun(sessionId: string): unknown };
  sideChats: SideChatsOwner;
}

/** Ends all that the conversation has going on, waits for it, and removes what it owns. */
export async function deleteSession(
  { host, engine, sideChats }: DeletionSources,
  sessionId: string,
): Promise<void> {
  const { state, sessions, workspace } = host;
  state.deletingSessions.add(sessionId);
  try {
    forgetShellNotifications(state, sessionId);
    host.remote.disable(sessionId);
    await sideChats.endSideChatsOf(sessionId);
    const session = await sessions.loadSession(sessionId).catch(error => {
      console.warn('[Desktop] Deleting a conversation that could not be read:', error);
      return null;
    });
    const run = state.activeRunTasks.get(sessionId);
    engine.cancelDesktopRun(sessionId);
    await run?.catch(() => {});
    // The run may have asked to be told of more commands until its end.
    forgetShellNotifications(state, sessionId);
    // The page may still be saving its state of the conversation.
    await sessions.serializeSessionTurnStartWrite(sessionId, async () => {
      workspace.terminals.killForSession(sessionId);
      state.sessionWorkbenchStates.delete(sessionId);
      state.sentHistories.forget(sessionId);
      await sessions.clearSession(sessionId);
    });
    if (session) await cleanupUnusedManagedWorktree(host, session);
  } finally {
    state.deletingSessions.delete(sessionId);
  }
}

function forgetShellNotifications(
  { shellNotifications, lastTokens, awaitingSignIn }: ChatRunState,
  sessionId: string,
) {
  lastTokens.delete(sessionId);
  awaitingSignIn.delete(sessionId);
  shellNotifications.get(sessionId)?.cancel();
  shellNotifications.delete(sessionId);
}
