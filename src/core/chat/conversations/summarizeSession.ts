/*
 * Asks the service for a summary of a conversation and saves it in place of the history. The slow
 * request runs outside the conversation's write, and the save then works on a freshly read
 * session, so changes made meanwhile survive. While this goes on, an entry in the host's shared
 * state marks the conversation as being summarized. Events go out after the save, and the end is
 * announced on success and failure alike.
 */
import {
  normalizeMode,
  NOT_SIGNED_IN,
  SESSION_EXPIRED,
  type DesktopSession,
} from '../../../protocol/conversation/conversation.ts';
import { getBootstrapWithCache } from '../../service/backendCache.ts';
import { getBackendAuthFailure } from '../../service/backendErrors.ts';
import { loadConfig } from '../../storage/settings/config.ts';
import { buildChatContext, collectUserInfo, sanitizeMessagesForBackend } from '../chatContext.ts';
import type { ChatHost } from '../chatHost.ts';
import { keepGoogleContentOut, resolveGatewayAuth } from '../gatewayAuth.ts';
import { emitChat, persistSession, requireSession } from '../sessionWrites.ts';
import { openSignedInClient } from '../signedInClient.ts';
import { buildCompactedMessages, isSaidByEitherSide, tellSummary } from './summaryCompaction.ts';

type SummaryHost = Pick<
  ChatHost,
  'state' | 'sessions' | 'signIn' | 'gatewayAccounts' | 'tools' | 'remote' | 'push'
>;

/** Puts a summary by the service in the place of the conversation's history. No run can start meanwhile. */
export async function summarizeSession(host: SummaryHost, sessionId: string): Promise<DesktopSession> {
  const { state } = host;
  if (state.isBusy(sessionId)) throw new Error('Stop the active run before summarizing.');
  // No await stands between the check above and the entry below, so no second call can slip in
  // between them.
  const summary = summarize(host, sessionId);
  state.summaries.set(sessionId, summary);
  let failure: string | undefined;
  try {
    // Awaited here, so that the catch and finally blocks run when the summary is done and not at
    // once.
    return await summary;
  } catch (error) {
    failure = (error as Error).message;
    throw error;
  } finally {
    // Removed before the event and the flush, so that whoever reacts to them no longer finds a
    // summary under way.
    state.summaries.delete(sessionId);
    // The window that has asked for it may have been loaded anew.
    emitChat(host, { type: 'summarizing', sessionId, isUnderWay: false, failure });
    state.shellNotifications.get(sessionId)?.flush();
  }
}

async function summarize(host: SummaryHost, sessionId: string) {
  // Kept out of the write below, which would otherwise last as long as the service takes to
  // answer.
  const { summary, model, codexConnection: usedConnection } = await requestSummary(host, sessionId);
  const saved = await host.sessions.serializeSessionTurnStartWrite(sessionId, async () => {
    // The answer takes its time. The user may have renamed the conversation, deleted it or changed its account.
    const session = await requireSession(host, sessionId);
    // Built from the messages as they are now, not from those that were sent.
    const messages = buildCompactedMessages(session.messages, summary);
    // An account set on the conversation wins. If it had none and the request used "a", "a" is
    // saved; if the user chose "b" meanwhile, "b" stays.
    const codexConnection = session.codexConnection || usedConnection;
    return persistSession(host, { ...session, messages, contextUsage: null, codexConnection }, 'summary', {
      preserveRendererState: true,
    });
  });

  // Reached once the save has succeeded, so a conversation deleted meanwhile gets no summary
  // event.
  tellSummary(event => emitChat(host, event), saved, { reason: 'manual', model, loading: false });
  emitChat(host, { type: 'complete', sessionId, session: saved, model });
  return saved;
}

/**
 * Everything that can refuse the summary is checked before the messages are sent, and nothing is
 * written here, so a failure leaves the history as it was.
 */
async function requestSummary(host: SummaryHost, sessionId: string) {
  const session = await requireSession(host, sessionId);
  const config = await loadConfig();
  const { backendUrl } = config;
  const client = await openSignedInClient(host.signIn, backendUrl);
  if (!client.authToken) throw new Error(NOT_SIGNED_IN);
  // Tool results and replies without text or images don't count: a question, a bare tool call and
  // its result make one, which is too few.
  if (session.messages.filter(isSaidByEitherSide).length < 2) {
    throw new Error('There is not enough conversation to summarize yet.');
  }

  const { workspaceRoot, projectRoot } = session;
  const model = session.model || config.defaultModel;
  const context = buildChatContext({
    workspaceRoot,
    projectRoot,
    mode: normalizeMode(session.mode || config.defaultMode),
    model,
    sessionId,
    userInfo: await collectUserInfo(workspaceRoot),
    clientSupportedTools: host.tools.supportedTools,
  });
  const bootstrap = await getBootstrapWithCache(client, backendUrl);
  // The account may have been picked just now, for a conversation that had none, so it is handed
  // back to be saved.
  const { gatewayAuth, codexConnection } = await resolveGatewayAuth(
    host.gatewayAccounts,
    model,
    bootstrap,
    session,
  );
  // Has to come before the request, as it throws to keep the messages from being sent.
  keepGoogleContentOut(session, gatewayAuth);

  const messages = sanitizeMessagesForBackend(session.messages);
  // The reason for a refused sign-in is in the error's cause. Any other error passes through
  // unchanged.
  const answer = await client.summarizeChat({ messages, context, model, gatewayAuth }).catch(error => {
    const isExpired = getBackendAuthFailure(error.cause) === 'sign_in_required';
    throw isExpired ? new Error(SESSION_EXPIRED, { cause: error }) : error;
  });
  // Covers no answer as well as a blank one; saving either would replace the history with a
  // headline alone.
  if (!answer?.summary.trim()) throw new Error('Summary returned empty.');
  return { ...answer, codexConnection };
}
