import { normalizeMode } from '../../protocol/conversation.ts';
import { trimmedText } from '../../protocol/values.ts';
import { getLoginBootstrap } from '../../core/service/backendState.ts';
import { handleRemoteControl } from '../../core/service/remote/remoteRequests.ts';
import { loadConfig, updateConfig } from '../../core/storage/config.ts';
import type { Platform } from '../../platform/platform.ts';
import type { MainWindow } from '../mainWindow.ts';
import type { Services } from '../services.ts';
import type { Requests } from './requests.ts';

/** The first look at everything, the user's accounts, and remote control. */
export function answerAccountRequests(
  requests: Requests,
  { bootstrap, settings, signIn, codex, remote }: Services,
  { app, dialogs, system }: Platform,
  mainWindow: MainWindow,
) {
  let isFirstPage = true;
  const changeAccount = async (change: () => Promise<unknown>) => {
    await settings.changeAccount(change);
    return bootstrap.buildBootstrap();
  };

  requests.answer({
    'desktop:bootstrap': async () => {
      const page = mainWindow.page;
      const answer = await bootstrap.buildBootstrap({ cacheOnly: true });
      // Every later page has what the first one stored.
      if (isFirstPage && app.isPageStorageOld) answer.opensActiveSession = true;
      isFirstPage = false;
      if (page) void bootstrap.refreshBackendState(page);
      return answer;
    },
    'desktop:login': () =>
      changeAccount(async () => {
        const { backendUrl } = await loadConfig();
        await signIn.loginInteractive(backendUrl, () => getLoginBootstrap(backendUrl));
      }),
    'desktop:logout': () => changeAccount(() => signIn.logout()),

    'desktop:codex-accounts': sessionId => codex.list(sessionId),
    'desktop:codex-usage': (id, force) => codex.readUsage(id, force),
    'desktop:codex-change': (action, id, sessionId) => {
      const parent = mainWindow.current ?? undefined;
      return codex.change(action, id, sessionId, question => dialogs.message({ ...question, parent }));
    },

    'desktop:remote-control': (sessionId, action, planId) =>
      handleRemoteControl(remote, text => system.copyText(text), sessionId, action, planId),
  });

  requests.answerRecords({
    'desktop:update-config': async ({ defaultModel, defaultMode, autoApprove }) => {
      await updateConfig(config => ({
        ...config,
        defaultModel: trimmedText(defaultModel) || config.defaultModel,
        defaultMode: normalizeMode(defaultMode || config.defaultMode),
        autoApprove: typeof autoApprove === 'boolean' ? autoApprove : config.autoApprove,
      }));
      return bootstrap.buildBootstrap();
    },
  });
}
