import type { ModelDescriptor } from '../../../protocol/settings/backend.ts';
import type { StartChatInput } from '../../../protocol/bridge/desktopApi.ts';
import { getLoginBootstrap } from '../../service/backendState.ts';
import type { PreparedRemote, RemoteHost } from '../../service/remote/desktopRemote.ts';
import { loadConfig } from '../../storage/settings/config.ts';
import type { ApprovalBroker } from './approvalBroker.ts';
import { modelsOf, type ChatHost } from '../chatHost.ts';
import { emitChat, requireSession } from '../sessionWrites.ts';

interface RemoteHostSources {
  chat: Pick<ChatHost, 'state' | 'sessions' | 'signIn' | 'remote' | 'push' | 'isWindowOpen'>;
  engine: {
    startDetachedChatRun(input: StartChatInput, retry: boolean, options: { isRemote: true }): unknown;
    cancelDesktopRun(sessionId: string): unknown;
  };
  approvals: Pick<ApprovalBroker, 'open' | 'answerApproval' | 'answerQuestion'>;
  /** Those of the models that the settings of this workspace enable. */
  getEnabledChatModels(models: ModelDescriptor[], workspaceRoot: string): Promise<ModelDescriptor[]>;
}

/** Lets the dashboard's user act on conversations. The engine needs remote control itself, so it is asked for later. */
export function createRemoteHost(getSources: () => RemoteHostSources): RemoteHost {
  return {
    prepare: sessionId => prepareRemote(getSources(), sessionId),
    start(input) {
      getSources().engine.startDetachedChatRun(input, false, { isRemote: true });
    },
    stop(sessionId) {
      getSources().engine.cancelDesktopRun(sessionId);
    },
    busy(sessionId) {
      const { activeRunTasks, activeRuns } = getSources().chat.state;
      return activeRunTasks.has(sessionId) || activeRuns.has(sessionId);
    },
    obstacle(sessionId) {
      const { summaries, workspaceMutation } = getSources().chat.state;
      return workspaceMutation ?? summaries.get(sessionId);
    },
    changed: sessionId => getSources().chat.push('desktop:remote-changed', sessionId),
    prompts: sessionId => getSources().approvals.open(sessionId),
    answer(sessionId, approvalId, answer) {
      const { chat, approvals } = getSources();
      const accepted =
        'approved' in answer
          ? approvals.answerApproval(approvalId, answer.approved)
          : approvals.answerQuestion(approvalId, answer);
      if (accepted) emitChat(chat, { type: 'prompt_answered', sessionId, approvalId, answer });
    },
    decidePlan(sessionId, planId, approved) {
      emitChat(getSources().chat, { type: 'plan_decided', sessionId, planId, approved });
    },
    async configure(sessionId, settings) {
      const { chat } = getSources();
      await chat.sessions.serializeSessionTurnStartWrite(sessionId, () =>
        // The usage was counted for the model before.
        chat.sessions.updateSession(sessionId, {
          ...settings,
          ...(settings.model && { contextUsage: null }),
        }),
      );
      emitChat(chat, { type: 'session_meta', sessionId, meta: { ...settings } });
    },
  };
}

async function prepareRemote(
  { chat, getEnabledChatModels }: RemoteHostSources,
  sessionId: string,
): Promise<PreparedRemote | null> {
  const session = await requireSession(chat, sessionId);
  if (!chat.isWindowOpen()) return null;
  const { backendUrl } = await loadConfig();
  const authToken = await chat.signIn.getAccessToken(backendUrl);
  if (!authToken) throw new Error('Sign in to Orvanteel before enabling remote control.');
  // Without a dashboard there would be nowhere to open the link.
  const models = modelsOf(await getLoginBootstrap(backendUrl));
  const availableModels = await getEnabledChatModels(models, session.workspaceRoot);
  // Somebody else may have signed in by the time when the dashboard is told that the conversation has left it.
  const getAuthToken = () => chat.signIn.getAccessToken(backendUrl, authToken);
  const renewAuthToken = (rejected: string) => chat.signIn.refreshAccessToken(backendUrl, rejected);
  return { session, availableModels, options: { backendUrl, authToken, getAuthToken, renewAuthToken } };
}
