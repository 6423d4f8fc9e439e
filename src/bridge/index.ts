import type { BridgeContext } from '../protocol/bridgeContext.ts';
import type {
  OrvanteelDesktop,
  OrvanteelHost,
  OrvanteelTexts,
  OrvanteelWindow,
} from '../protocol/desktopApi.ts';
import { takeClickedPath, watchClickedLinks } from './clickedLink.ts';
import { CompletedTurns } from '../protocol/completedTurns.ts';
import { prepareLatestSessions, prepareSessionsUnderMouse } from './likelySessions.ts';
import { SessionLoader } from './sessionLoader.ts';

/** Given by the window layer. */
declare const bridgeContext: BridgeContext;
/** Put before this script each time that the page loads. */
declare const keptTexts: [key: string, text: string][];
/** Some texts change with each key press. */
const TEXT_PAUSE_MS = 300;
const { platform, post, subscribe, expose } = bridgeContext;
/** What comes back is what the channel's handler answers. */
const invoke: (channel: string, ...args: unknown[]) => Promise<any> = bridgeContext.invoke;

watchClickedLinks();
showLightOrDark();

const sessionLoader = new SessionLoader((id, heldVersion, purpose) =>
  invoke('desktop:load-session', id, heldVersion, purpose),
);
prepareSessionsUnderMouse(sessionLoader);
let hasStarted = false;

expose('orvanteelDesktop', {
  platform,
  showWindowMenu: input => invoke('desktop:window-menu', input),
  setWindowChrome: input => invoke('desktop:window-chrome', input),
  getUpdateState: () => invoke('desktop:update-state'),
  installUpdate: () => invoke('desktop:install-update'),
  onUpdateState: fn => subscribe('desktop:update-state', fn),
  async bootstrap() {
    const bootstrap = await invoke('desktop:bootstrap');
    if (!hasStarted) void prepareLatestSessions(sessionLoader, bootstrap);
    hasStarted = true;
    return bootstrap;
  },
  restoreRuns: () => invoke('desktop:restore-runs'),
  login: () => invoke('desktop:login'),
  logout: () => invoke('desktop:logout'),
  pickRepository: input => invoke('desktop:pick-repository', input),
  removeRepository: repositoryId => invoke('desktop:remove-repository', repositoryId),
  createSession: input => invoke('desktop:create-session', input),
  createWorktreeSession: input => invoke('desktop:create-worktree-session', input),
  deleteSideChat: (id, child) => invoke('desktop:side-chat-delete', id, child),
  onSideUpdate: fn => subscribe('desktop:side-update', fn),
  listSideChats: id => invoke('desktop:side-chat-list', id),
  onSideChatsChanged: fn => subscribe('desktop:side-chats-changed', fn),
  loadSideChat: (id, child) => invoke('desktop:side-chat-load', id, child),
  sendSideChat: (id, child, text, model, mode, retry, edit, attachments) =>
    invoke('desktop:side-chat-send', id, child, text, model, mode, retry, edit, attachments),
  stopSideChat: (id, child) => invoke('desktop:side-chat-stop', id, child),
  forkSession: input => invoke('desktop:fork-session', input),
  loadSession: sessionLoader.load,
  saveSessionUiState: input => invoke('desktop:save-session-ui-state', input),
  renameSession: input => invoke('desktop:rename-session', input),
  deleteSession: sessionId => invoke('desktop:delete-session', sessionId),
  startChat: input => invoke('desktop:start-chat', input),
  retryChat: input => invoke('desktop:retry-chat', input),
  summarizeSession: sessionId => invoke('desktop:summarize-session', sessionId),
  cancelRun: sessionId => invoke('desktop:cancel-run', sessionId),
  listSlashCatalog: sessionId => invoke('desktop:list-slash-catalog', sessionId),
  openReferenceSource: input => invoke('desktop:open-reference-source', input),
  rebindSkillReferences: input => invoke('desktop:rebind-skill-references', input),
  listWorkspace: input => invoke('desktop:list-workspace', input),
  listWorkspaceFilePaths: workspaceRoot => invoke('desktop:list-workspace-file-paths', workspaceRoot),
  searchWorkspaceFiles: input => invoke('desktop:search-workspace-files', input),
  findMentions: input => invoke('desktop:find-mentions', input),
  searchWorkspaceText: input => invoke('desktop:search-workspace-text', input),
  readMcpImagePreview: input => invoke('desktop:mcp-image-preview', input),
  readWorkspaceFile: input => invoke('desktop:read-workspace-file', input),
  writeWorkspaceFile: input => invoke('desktop:write-workspace-file', input),
  readReferenceFile: input => invoke('desktop:read-reference-file', input, takeClickedPath(input?.sessionId)),
  writeReferenceFile: input => invoke('desktop:write-reference-file', input),
  listGitWorktrees: input => invoke('desktop:list-git-worktrees', input),
  getGitChanges: input => invoke('desktop:get-git-changes', input),
  getGitFileDiff: input => invoke('desktop:get-git-file-diff', input),
  initializeGitRepository: input => invoke('desktop:initialize-git-repository', input),
  switchGitBranch: input => invoke('desktop:switch-git-branch', input),
  updateGitIndex: input => invoke('desktop:update-git-index', input),
  discardGitChanges: input => invoke('desktop:discard-git-changes', input),
  commitGitChanges: input => invoke('desktop:commit-git-changes', input),
  syncGitBranch: input => invoke('desktop:sync-git-branch', input),
  remoteControl: (id, action, planId) => invoke('desktop:remote-control', id, action, planId),
  onRemoteChanged: fn => subscribe('desktop:remote-changed', fn),
  onCodexAccountsChanged: fn => subscribe('desktop:codex-accounts-changed', () => fn()),
  codexAccounts: session => invoke('desktop:codex-accounts', session),
  changeCodexAccount: (action, id, session) => invoke('desktop:codex-change', action, id, session),
  codexUsage: (id, force) => invoke('desktop:codex-usage', id, force),
  listBackgroundTasks: input => invoke('desktop:list-background-tasks', input),
  stopBackgroundTask: input => invoke('desktop:stop-background-task', input),
  readBackgroundTaskOutput: input => invoke('desktop:read-background-task-output', input),
  watchWorkspace: input => invoke('desktop:watch-workspace', input),
  unwatchWorkspace: input => invoke('desktop:unwatch-workspace', input),
  createWorkspaceEntry: input => invoke('desktop:create-workspace-entry', input),
  renameWorkspaceEntry: input => invoke('desktop:rename-workspace-entry', input),
  deleteWorkspaceEntry: input => invoke('desktop:delete-workspace-entry', input),
  openPath: input => invoke('desktop:open-path', input),
  openExternal: url => invoke('desktop:open-external', url),
  editCommand: command => invoke('desktop:edit-command', command),
  answerApproval: input => invoke('desktop:answer-approval', input),
  checkPluginCatalog: force => invoke('desktop:check-plugin-catalog', force),
  onPluginCatalogChanged: fn => subscribe('desktop:plugin-catalog-changed', () => fn()),
  listPlugins: () => invoke('desktop:list-plugins'),
  inspectPlugin: id => invoke('desktop:inspect-plugin', id),
  addPluginMarketplace: repo => invoke('desktop:add-plugin-marketplace', repo),
  removePluginMarketplace: repo => invoke('desktop:remove-plugin-marketplace', repo),
  pluginConnection: (id, server, action, token) =>
    invoke('desktop:plugin-connection', id, server, action, token),
  pluginSignInProblem: (id, server) => invoke('desktop:plugin-sign-in-problem', id, server),
  pluginUsesOwnGoogleApp: (id, server) => invoke('desktop:plugin-own-google-app', id, server),
  changePlugin: (id, action, fingerprint) => invoke('desktop:change-plugin', id, action, fingerprint),
  cancelChatMcpAuth: approvalId => invoke('desktop:cancel-chat-mcp-auth', approvalId),
  answerQuestion: input => invoke('desktop:answer-question', input),
  updateConfig: input => invoke('desktop:update-config', input),
  listTerminals: input => invoke('desktop:list-terminals', input),
  createTerminal: input => invoke('desktop:create-terminal', input),
  writeTerminal: input => invoke('desktop:write-terminal', input),
  resizeTerminal: input => invoke('desktop:resize-terminal', input),
  killTerminal: input => invoke('desktop:kill-terminal', input),
  getTerminalBuffer: input => invoke('desktop:get-terminal-buffer', input),
  onChatEvent(fn) {
    const completedTurns = new CompletedTurns();
    return subscribe('desktop:chat-event', event => fn(completedTurns.restore(event)));
  },
  onApprovalRequest: fn => subscribe('desktop:approval-request', fn),
  onQuestionRequest: fn => subscribe('desktop:question-request', fn),
  onPaneShortcut: fn => subscribe('desktop:pane-shortcut', fn),
  onMenuAction: fn => subscribe('desktop:menu-action', fn),
  onTerminalEvent: fn => subscribe('desktop:terminal-event', fn),
  onWorkspaceChanged: fn => subscribe('desktop:workspace-changed', fn),
  onBackgroundTasksChanged: fn => subscribe('desktop:background-tasks-changed', () => fn()),
  onBackendStateUpdate: fn => subscribe('desktop:backend-state', fn),
  onAuthNotice: fn => {
    const off = subscribe('desktop:auth-notice', fn);
    post('desktop:auth-notices-ready');
    return off;
  },
  getBrowserAutomation: sessionId => invoke('desktop:browser-automation', sessionId),
  takeOverBrowser: sessionId => invoke('desktop:browser-takeover', sessionId),
  onBrowserAutomation: fn => subscribe('desktop:browser-automation', fn),
  syncBrowserWorkbench: input => invoke('desktop:browser-sync', input),
  clearBrowserWorkbench: sessionId => invoke('desktop:browser-clear', sessionId),
  claimBrowserCommand: input => invoke('desktop:browser-claim-command', input),
  onBrowserCommand: fn => subscribe('desktop:browser-command', fn),
  onBrowserEvent: fn => subscribe('desktop:browser-event', fn),
} satisfies OrvanteelDesktop);

expose('orvanteelWindow', {
  noteUnsavedFiles: hasAny => invoke('desktop:unsaved-files', hasAny),
  onLeaving: fn => subscribe('desktop:leaving', fn),
  leave: () => invoke('desktop:leave'),
  reportTerminalDrawn: input => invoke('desktop:report-terminal-drawn', input),
  isReadAloud: () => invoke('desktop:is-read-aloud'),
  stopGitWork: input => invoke('desktop:stop-git-work', input),
  fetchPicture: address => invoke('desktop:fetch-picture', address),
} satisfies OrvanteelWindow);

const textByKey = new Map(keptTexts);
const changedKeys = new Set<string>();
/** They go along with the next change: a full disk may have room again by then. */
const refusedKeys = new Set<string>();
let isLeaving = false;
let pause: ReturnType<typeof setTimeout> | undefined;
const sendTexts = () => {
  pause = undefined;
  if (changedKeys.size > 0 || isLeaving) {
    for (const key of refusedKeys) changedKeys.add(key);
    refusedKeys.clear();
  }
  if (changedKeys.size === 0) return;
  for (const key of changedKeys) {
    invoke('desktop:keep-text', { key, text: textByKey.get(key) ?? null }).catch(error => {
      console.warn(`[Desktop] Could not keep ${key}:`, error);
      refusedKeys.add(key);
    });
  }
  changedKeys.clear();
  pause = setTimeout(sendTexts, TEXT_PAUSE_MS);
};
const keepText = (key: string, text: string | null) => {
  // Where such texts lay before.
  localStorage.removeItem(key);
  if (text === (textByKey.get(key) ?? null)) return;
  if (text === null) textByKey.delete(key);
  else textByKey.set(key, text);
  changedKeys.add(key);
  if (isLeaving || pause === undefined) sendTexts();
};
const sendLastTexts = () => {
  isLeaving = true;
  sendTexts();
  // The page may stay.
  setTimeout(() => (isLeaving = false));
};
// The browser waits for a busy page at the first, and hardly at the second.
addEventListener('beforeunload', sendLastTexts);
addEventListener('pagehide', sendLastTexts);
expose('orvanteelTexts', {
  getItem: key => textByKey.get(key) ?? localStorage.getItem(key),
  setItem: keepText,
  removeItem: key => keepText(key, null),
  keys: () => [...textByKey.keys(), ...Object.keys(localStorage)],
} satisfies OrvanteelTexts);

let hostState: any;
expose('orvanteelHost', {
  postMessage: message => post('desktop:host-message', message),
  getState: () => hostState,
  setState: nextState => (hostState = nextState),
} satisfies OrvanteelHost);
subscribe('desktop:host-message', message => window.postMessage(message, '*'));

addEventListener('DOMContentLoaded', () => (document.documentElement.dataset.desktopPlatform = platform), {
  once: true,
});

/** Until the page is drawn, the browser fills the window with white or nearly black. */
function showLightOrDark() {
  const theme = localStorage.getItem('orvanteel.theme') ?? 'auto';
  const isLight = theme === 'auto' ? matchMedia('(prefers-color-scheme: light)').matches : theme === 'light';
  document.documentElement.style.colorScheme = isLight ? 'light' : 'dark';
}
