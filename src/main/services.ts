import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { AuthNotices } from '../core/accounts/authNotices.ts';
import { CodexRequests } from '../core/accounts/codexRequests.ts';
import { CodexUsageReader } from '../core/accounts/codexUsage.ts';
import { DesktopAuthManager } from '../core/accounts/desktopAuthManager.ts';
import { DesktopCodexAccounts } from '../core/accounts/desktopCodexAccounts.ts';
import { BROWSER_SERVER } from '../core/browser/browserDescriptors.ts';
import { DesktopBrowserMcpManager } from '../core/browser/browserMcpManager.ts';
import { ApprovalBroker } from '../core/chat/runs/approvalBroker.ts';
import { ChatEngine } from '../core/chat/runs/chatEngine.ts';
import { ChatRunState, type ChatHost } from '../core/chat/chatHost.ts';
import { createRemoteHost } from '../core/chat/runs/remoteHost.ts';
import { SideChats } from '../core/chat/sideChats/sideChats.ts';
import { BootstrapBuilder } from '../core/service/bootstrapBuilder.ts';
import { DesktopRemote } from '../core/service/remote/desktopRemote.ts';
import { DesktopSettingsHost } from '../core/settings/settingsHost.ts';
import { library } from '../core/library/library.ts';
import { onProjectServerDecided } from '../core/mcp/projectApprovals.ts';
import { serverProcesses } from '../core/mcp/serverProcesses.ts';
import {
  desktopMcpAuthChallenges,
  desktopMcpSessionTokens,
  forgetSession,
} from '../core/mcp/signIn/sessionTokens.ts';
import { PluginAwareMcpManager } from '../core/plugins/servers/pluginAwareMcpManager.ts';
import { ChatMcpManager } from '../core/plugins/servers/runMcpManager.ts';
import { plugins } from '../core/plugins/plugins.ts';
import { onDamagedSettings } from '../core/storage/settings/damagedSettings.ts';
import { DesktopSessionStore } from '../core/storage/conversations/desktopSessionStore.ts';
import { KeptTexts } from '../core/storage/conversations/keptTexts.ts';
import { DesktopRepositoryStore } from '../core/storage/conversations/repositories.ts';
import { accountCredential, gatewayCredential } from '../core/storage/credentials/storedCredential.ts';
import { getGlobalSettings } from '../core/storage/settings/settingsFiles.ts';
import { watchUserSettings } from '../core/storage/settings/settingsWatch.ts';
import { agentTools } from '../core/tools/calls/agentTools.ts';
import { onBackgroundShellTasksChanged } from '../core/tools/shell/backgroundShellManager.ts';
import { rememberDesktopDirty } from '../core/tools/search/dirtyPaths.ts';
import { createIgnoreMatcher } from '../core/tools/search/ignore.ts';
import { listDir } from '../core/tools/files/listDir.ts';
import {
  createGeneratedGitWorktree,
  listGitWorktrees,
  removeUnusedManagedGitWorktree,
  restoreManagedGitWorktree,
} from '../core/workspace/git/gitWorktrees.ts';
import { TerminalManager } from '../core/workspace/terminals/terminalManager.ts';
import { readFilePreview, resolveWorkspacePath } from '../core/workspace/files/workspaceFiles.ts';
import { WorkspaceFileSearch } from '../core/workspace/search/workspaceFileSearch.ts';
import { WorkspaceWatcher } from '../core/workspace/files/workspaceWatcher.ts';
import { withTimeout } from '../core/withTimeout.ts';
import type { ChatEvent } from '../protocol/conversation/chatEvent.ts';
import { CompletedTurns } from '../protocol/conversation/completedTurns.ts';
import type { SharedSettings } from '../protocol/settings/settings.ts';
import type { AppPage, AppWindow, Platform } from '../platform/platform.ts';
import { BrowserController } from '../core/browser/browserController.ts';
import { LastClick } from './lastClick.ts';
import { isStartedInTerminal } from './shellEnvironment.ts';
import { TerminalViews } from './terminalViews.ts';

const DASHBOARD_PATIENCE_MS = 2000;
/** Afterwards they can't ask the service for anything. */
const STOP_PATIENCE_MS = 2000;

/** The application's window, which opens once the services are there. */
interface ServedWindow {
  readonly current: AppWindow | null;
  readonly page: AppPage | null;
  push(channel: string, ...payload: unknown[]): void;
  keptUp(): Promise<void>;
}

export type Services = Awaited<ReturnType<typeof createServices>>;

/** Everything that lives as long as the process: once each, and known to each other. */
export async function createServices(
  platform: Platform,
  mainWindow: ServedWindow,
  isQuitting: () => boolean,
  shellProblem?: string,
) {
  const { app, system } = platform;
  const push = (channel: string, ...payload: unknown[]) => mainWindow.push(channel, ...payload);
  const completedTurns = new CompletedTurns();
  const openExternal = (url: string) => system.openExternal(url);

  const sessions = new DesktopSessionStore();
  const authNotices = new AuthNotices(() => mainWindow.current);
  onDamagedSettings(authNotices.show);
  const repositories = new DesktopRepositoryStore({
    findProjects: () => sessions.listProjects(),
    report: authNotices.show,
  });

  const credentialOptions = { report: authNotices.report };
  const signIn = new DesktopAuthManager(openExternal, accountCredential(credentialOptions));
  const codexAccounts = new DesktopCodexAccounts(gatewayCredential(credentialOptions), () =>
    push('desktop:codex-accounts-changed'),
  );

  const state = new ChatRunState();
  const terminals = new TerminalManager({ keepsEnvironment: isStartedInTerminal() });
  const settings = new DesktopSettingsHost({
    sessionStore: sessions,
    repositoryStore: repositories,
    listGitWorktrees,
    authManager: signIn,
    gatewayAuthManager: codexAccounts,
    // What the dashboard has not heard by then, it hears later: each conversation keeps the token that it has used.
    endRuns: () => {
      const ended = Promise.all([engine.stopAllRuns(), sideChats.stopAll()]);
      return withTimeout<unknown>(ended, STOP_PATIENCE_MS, () => {});
    },
    beforeAccountChange: () => withTimeout(remote.closeAll(), DASHBOARD_PATIENCE_MS, () => {}),
    afterAccountChange: () =>
      void engine
        .continueAfterSignIn()
        .catch(error => console.warn('[Desktop] Cannot go on after the sign-in:', error)),
    openExternal,
    openPath: path => system.openPath(path),
    trash: path => system.trash(path),
    mcp: {
      createManager: options => new PluginAwareMcpManager(options),
      forgetSession: (...server) =>
        forgetSession(desktopMcpSessionTokens, desktopMcpAuthChallenges, ...server),
    },
    plugins,
    library,
    shellProblem,
  });
  const getEnabledChatModels: DesktopSettingsHost['getEnabledChatModels'] = (models, workspaceRoot) =>
    settings.getEnabledChatModels(models, workspaceRoot);

  const fileSearch = new WorkspaceFileSearch(join(app.appDir, 'dist', 'main', 'fileSearchWorker.js'));
  const workspaceWatcher = new WorkspaceWatcher(
    event => push('desktop:workspace-changed', event),
    (workspaceRoot, changedPath) => {
      rememberDesktopDirty(workspaceRoot, changedPath);
      fileSearch.invalidate(workspaceRoot);
    },
  );
  onBackgroundShellTasksChanged(() => push('desktop:background-tasks-changed'));

  // Read now, since an installer may replace it later.
  const actionScript = readFileSync(join(app.appDir, 'dist', 'scripts', 'browserActions.js'), 'utf8');
  const browser = new BrowserController({
    send: command => {
      if (!mainWindow.page) throw new Error('Desktop browser is unavailable.');
      push('desktop:browser-command', command);
    },
    publish: state => push('desktop:browser-automation', state),
    readActionScript: () => actionScript,
  });

  const remote: DesktopRemote = new DesktopRemote(
    createRemoteHost(() => ({ chat, engine, approvals, getEnabledChatModels })),
  );
  const approvals: ApprovalBroker = new ApprovalBroker({ send: push }, remote);
  const chat: ChatHost = {
    state,
    sessions,
    repositories,
    signIn,
    gatewayAccounts: codexAccounts,
    approvals,
    remote,
    tools: agentTools,
    libraries: {
      ...library,
      listManualSkills: workspaceRoot => settings.listManualSkills(workspaceRoot),
    },
    plugins,
    browser,
    workspace: {
      resolveWorkspacePath,
      createIgnoreMatcher,
      listDir,
      readFilePreview,
      listGitWorktrees,
      createGeneratedGitWorktree,
      removeUnusedManagedGitWorktree,
      restoreManagedGitWorktree,
      terminals,
    },
    settings,
    appVersion: app.version,
    createMcpManager: options =>
      options.hasBrowser
        ? new DesktopBrowserMcpManager(browser, options)
        : new ChatMcpManager(options, [BROWSER_SERVER]),
    openExternal,
    push: (channel, ...payload) => {
      if (channel !== 'desktop:chat-event') return push(channel, ...payload);
      const event = completedTurns.shorten(payload[0] as ChatEvent);
      if (event) push(channel, event);
    },
    windowKeptUp: () => mainWindow.keptUp(),
    isWindowOpen: () => mainWindow.current !== null,
    isQuitting,
  };
  const showSettings = () =>
    void settings
      .tellChange()
      .catch(error => console.warn('[Desktop Settings] Cannot show a change:', error));
  onProjectServerDecided(showSettings);
  const passOnMcpSwitches = ({ mcp }: SharedSettings) => {
    for (const manager of state.browserRunManagers.values()) manager.setServerEnabled(mcp.serverEnabled);
  };
  void watchUserSettings(() => {
    showSettings();
    getGlobalSettings().then(passOnMcpSwitches, error =>
      console.warn('[Desktop] Cannot read which MCP servers are switched off:', error),
    );
  });
  const engine: ChatEngine = new ChatEngine(chat);
  const sideChats = new SideChats(chat, engine);

  return {
    /** What the user's own requests are doing to files, such as a commit with its hooks, or a download. */
    changesUnderWay: new Set<Promise<unknown>>(),
    serverProcesses,
    sessions,
    repositories,
    authNotices,
    signIn,
    terminals,
    terminalViews: new TerminalViews(),
    texts: await KeptTexts.open(),
    completedTurns,
    lastClick: new LastClick(),
    settings,
    fileSearch,
    workspaceWatcher,
    browser,
    remote,
    approvals,
    chat,
    engine,
    sideChats,
    bootstrap: new BootstrapBuilder({
      accounts: signIn,
      sessions,
      repositories,
      getEnabledChatModels,
      report: authNotices.show,
    }),
    codex: new CodexRequests({
      accounts: codexAccounts,
      usage: new CodexUsageReader(codexAccounts),
      sessions,
      isReplying: sessionId => state.activeRuns.has(sessionId) || state.activeRunTasks.has(sessionId),
    }),
  };
}
