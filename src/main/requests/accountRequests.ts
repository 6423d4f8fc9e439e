/*
 * Answers the page's requests about the account, its Codex accounts, remote control and the
 * default settings. Most answers that describe the whole state are a bootstrap, built either in
 * full or from what is cached; after a cached one, a refresh tells the page the rest. The handlers
 * share one flag, which marks the first page of this run.
 */
import { normalizeMode } from '../../protocol/conversation/conversation.ts';
import type { AccountRequests } from '../../protocol/bridge/desktopApi.ts';
import { trimmedText } from '../../protocol/values/values.ts';
import { getLoginBootstrap } from '../../core/service/backendState.ts';
import { handleRemoteControl } from '../../core/service/remote/remoteRequests.ts';
import { loadConfig, updateConfig } from '../../core/storage/settings/config.ts';
import { withTimeout } from '../../core/withTimeout.ts';
import type { Platform } from '../../platform/platform.ts';
import type { MainWindow } from '../mainWindow.ts';
import type { Services } from '../services.ts';
import type { HandlersOf } from './requests.ts';

/**
 * In milliseconds. After that, a login is answered with the cached bootstrap.
 */
const PROFILE_PATIENCE_MS = 3000;

export function accountRequests(
  { bootstrap, settings, signIn, codex, remote }: Services,
  { app, dialogs, system }: Platform,
  mainWindow: MainWindow,
): HandlersOf<AccountRequests> {
  let isFirstPage = true;
  /** What is known here and now; how things stand at the service, the page is told afterwards. */
  const buildKnownBootstrap = async () => {
    // Taken before the wait, so that the refresh goes to the page that was there when the request
    // came, not to one that replaced it meanwhile.
    const page = mainWindow.page;
    const answer = await bootstrap.buildBootstrap({ cacheOnly: true });
    // Not awaited: the answer must not depend on how fast the service is.
    if (page) void bootstrap.refreshBackendState(page);
    return answer;
  };

  return {
    bootstrap: async () => {
      const answer = await buildKnownBootstrap();
      // Every later page has what the first one stored.
      if (isFirstPage && app.isPageStorageOld) answer.opensActiveSession = true;
      // Set only after the bootstrap was built. If building fails, the next request still counts
      // as the first.
      isFirstPage = false;
      return answer;
    },
    login: async () => {
      // Read once, so that the login and the bootstrap it fetches use the same address.
      const { backendUrl } = await loadConfig();
      await settings.changeAccount(() =>
        signIn.loginInteractive(backendUrl, () => getLoginBootstrap(backendUrl)),
      );
      // With the name of the user, unless that takes too long.
      return withTimeout(bootstrap.buildBootstrap(), PROFILE_PATIENCE_MS, buildKnownBootstrap);
    },
    logout: async () => {
      await settings.signOut();
      return buildKnownBootstrap();
    },

    codexAccounts: sessionId => codex.list(sessionId),
    codexUsage: (id, force) => codex.readUsage(id, force),
    changeCodexAccount: (action, id, sessionId) => {
      const parent = mainWindow.current ?? undefined;
      return codex.change(action, id, sessionId, question => dialogs.message({ ...question, parent }));
    },

    remoteControl: (sessionId, action, planId) =>
      handleRemoteControl(remote, text => system.copyText(text), sessionId, action, planId),

    updateConfig: async ({ defaultModel, defaultMode, autoApprove }) => {
      // Works on the stored settings, and what isn't given stays. With just { autoApprove: false
      // }, model and mode are kept; false is a real choice, hence the test of its type where the
      // others use ||.
      await updateConfig(config => ({
        ...config,
        defaultModel: trimmedText(defaultModel) || config.defaultModel,
        defaultMode: normalizeMode(defaultMode || config.defaultMode),
        autoApprove: typeof autoApprove === 'boolean' ? autoApprove : config.autoApprove,
      }));
      return bootstrap.buildBootstrap();
    },
  };
}
