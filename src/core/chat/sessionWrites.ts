import type { ChatEvent } from '../../protocol/conversation/chatEvent.ts';
import type { DesktopSession } from '../../protocol/conversation/conversation.ts';
import type { RunWriteOptions } from '../storage/conversations/desktopSessionStore.ts';
import type { HistoryReplaceReason } from '../storage/conversations/historyLog.ts';
import type { ChatHost } from './chatHost.ts';

interface PersistOptions extends RunWriteOptions {
  /** The page's fields stay as they are stored. */
  preserveRendererState?: boolean;
}

/** Tells the window and the remote dashboard; side chats publish elsewhere. */
export function emitChat(host: Pick<ChatHost, 'state' | 'remote' | 'push'>, event: ChatEvent): void {
  host.state.runEvents.add(event);
  host.remote.event(event);
  host.push('desktop:chat-event', event);
}

/**
 * A message of the page's that the history won't hold. To be stored before it leaves the history and the page hears of
 * the failure. A page that opens after that finds it there, or knows that the user has it back already.
 */
export async function keepUnsentMessage(
  { state, sessions }: Pick<ChatHost, 'state' | 'sessions'>,
  sessionId: string,
): Promise<void> {
  const submission = state.runEvents.submissionOf(sessionId);
  if (!submission) return;
  try {
    await sessions.serializeSessionTurnStartWrite(sessionId, () =>
      sessions.updateSession(sessionId, { unsentMessages: [submission] }),
    );
    state.runEvents.forgetSubmission(sessionId);
  } catch (error) {
    console.warn('[Desktop] Failed to keep an unsent message:', error);
  }
}

export async function requireSession(
  host: Pick<ChatHost, 'sessions'>,
  sessionId: string,
): Promise<DesktopSession> {
  const session = await host.sessions.loadSession(sessionId);
  if (!session) throw new Error(`Session not found: ${sessionId}`);
  return session;
}

/**
 * Saves a whole conversation. To be called inside `serializeSessionTurnStartWrite`, together with the
 * loading that came before; for a few fields alone `sessions.updateSession` is the way.
 */
export function persistSession(
  host: Pick<ChatHost, 'state' | 'sessions'>,
  session: DesktopSession,
  reason: HistoryReplaceReason = 'sync',
  options?: PersistOptions,
): Promise<DesktopSession> {
  return host.sessions.saveSession(stampPersistedSession(host, session), reason, options);
}

export function stampPersistedSession(
  host: Pick<ChatHost, 'state'>,
  session: DesktopSession,
): DesktopSession {
  return {
    ...withLatestWorkbenchState(host, session),
    updatedAt: new Date().toISOString(),
    persisted: true,
  };
}

export function withLatestWorkbenchState(
  host: Pick<ChatHost, 'state'>,
  session: DesktopSession,
): DesktopSession {
  const workbench = host.state.sessionWorkbenchStates.get(session.id);
  return workbench ? { ...session, workbench } : session;
}
