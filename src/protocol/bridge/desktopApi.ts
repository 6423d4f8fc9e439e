import type { BackendStateUpdate, DesktopBootstrap, RepositoryRecord } from '../settings/backend.ts';
import type { BackgroundTaskOutput, BackgroundTaskSummary } from '../workspace/backgroundTasks.ts';
import type {
  BrowserCommand,
  BrowserControlState,
  BrowserEvent,
  BrowserWorkbenchSync,
} from '../browser/browser.ts';
import type { ChatEvent } from '../conversation/chatEvent.ts';
import type { CodexAccountList, CodexUsageReading } from '../settings/codexAccounts.ts';
import type { ChatMode, DesktopSession, SentMessage } from '../conversation/conversation.ts';
import type { SessionUiStatePatch } from '../conversation/conversationFields.ts';
import type {
  GitActionResult,
  GitChangesSnapshot,
  GitDiffScope,
  GitFileDiff,
  GitIndexAction,
  GitOperation,
  GitSyncAction,
  GitWorktree,
} from '../workspace/git.ts';
import type { MessageReference } from '../conversation/messages.ts';
import type { Off } from '../values/off.ts';
import type { MenuAction, PaneAction } from '../workspace/paneShortcuts.ts';
import type {
  PluginChange,
  PluginConnectionAction,
  PluginInspection,
  PluginListSnapshot,
} from '../settings/plugins.ts';
import type { ApprovalPrompt, QuestionAnswers, QuestionPrompt } from '../conversation/prompts.ts';
import type { RemoteState } from './remote.ts';
import type { PluginConnectionState, SlashCatalog } from '../settings/settingsRequests.ts';
import type {
  SideChatAttachments,
  SideChatEdit,
  SideChatListEntry,
  SideChatUpdate,
  SideTurnView,
} from '../conversation/sideChats.ts';
import type { TerminalEvent, TerminalPlacement, TerminalRecord } from '../workspace/terminals.ts';
import type { UpdateState } from './updates.ts';
import type {
  FilePreview,
  MentionHits,
  QuickOpenHit,
  TextSearchResult,
  WorkspaceChangeEvent,
  WorkspaceEntry,
} from '../workspace/workspaceFiles.ts';

/** The attached files may be left out; those stored with the conversation are taken then. */
export type StartChatInput = Partial<SentMessage> & {
  sessionId: string;
  /** Comes back in the events of this run. */
  requestId: string;
  text: string;
};

export type RetryChatInput = Pick<
  StartChatInput,
  'sessionId' | 'requestId' | 'model' | 'mode' | 'submittedAt'
>;

export interface CreateSessionInput {
  /** The folder to work in: the project's own, or one of its git worktrees. */
  workspaceRoot: string;
  /** The project it belongs to, when that is another folder. */
  projectRoot?: string;
  /** Shown for a worktree. */
  workspaceName?: string;
  title?: string;
  model?: string;
  mode?: ChatMode;
}

export interface CreateWorktreeSessionInput extends Pick<CreateSessionInput, 'title' | 'model' | 'mode'> {
  projectRoot: string;
  /** The local branch that the new worktree starts from. */
  baseBranch: string;
}

/** A transcript is long, and most of it never changes: `patch.chat` can leave out how it begins. */
export interface KeptRows {
  /** So many of the stored rows stay; those of the patch follow them. */
  count: number;
  /** The rows that must be stored there, or nothing is changed. */
  of: number;
}

export interface RebindSkillReferencesInput {
  /** The conversation that the draft moves to. */
  sessionId: string;
  /** The folder that the draft was written in. */
  fromWorkspaceRoot: string;
  references: MessageReference[];
}

export type OpenReferenceSourceInput = { sessionId: string } & (
  { kind: 'command'; slug: string } | { kind: 'skill'; id: string }
);

/** Where the text of a command or a skill lies; outside the workspace its path is absolute. */
type ReferenceSource =
  { ok: true; relativePath: string } | { ok: true; externalPath: string } | { ok: false; error: string };

interface UpdateConfigInput {
  defaultModel?: string;
  defaultMode?: ChatMode;
  autoApprove?: boolean;
}

interface CreateTerminalInput {
  sessionId: string;
  /** "dock" when left out. */
  placement?: TerminalPlacement;
  cols?: number;
  rows?: number;
  title?: string;
  colorScheme?: 'light' | 'dark';
}

/** Anywhere in a workspace; its folders are told apart by "/". */
interface WorkspacePath {
  workspaceRoot: string;
  relativePath: string;
}

export type DoneOrError = { ok: true } | { ok: false; error: string };
/** `relativePath` is that of the new or renamed entry. */
export type WorkspaceEntryChange =
  { ok: true; relativePath: string } | { ok: false; relativePath: string; error: string };

type InWorkspace<Input = object> = { workspaceRoot: string } & Input;
type InSession<Input = object> = { sessionId: string } & Input;

/** To open a conversation, which makes it the active one, or only to have it there in case that it is opened. */
export type SessionLoadPurpose = 'open' | 'prepare';

/** How a conversation comes to the bridge, which keeps the texts of some. */
export interface LoadedSession {
  /** Another one whenever the conversation has changed; empty when it can't be told. */
  version: string;
  /** The DesktopSession as JSON; absent when the bridge holds this version, and when it is too long to be prepared. */
  text?: string;
}

/** The window itself, links that leave it, what is being written, and updates. */
export interface WindowRequests {
  /** Opens one of the application menu's parts; resolves when it has closed. Only on Windows, like the next. */
  showWindowMenu(input: { index: number; x: number; y: number }): Promise<void>;
  /** The colours of the window's own buttons, each "#" and six hex digits. */
  setWindowChrome(input: { color: string; symbolColor: string }): Promise<void>;
  getUpdateState(): Promise<UpdateState>;
  /** Asks the user first. */
  installUpdate(): Promise<void>;
  openExternal(url: string): Promise<DoneOrError>;
  editCommand(command: 'cut' | 'copy' | 'paste'): Promise<{ ok: boolean }>;
  /** Tells whether the window holds text of files that isn't saved. Then it may not close without `leave`. */
  noteUnsavedFiles(hasAny: boolean): Promise<void>;
  /** The user agrees to it, whatever isn't saved. */
  leave(): Promise<void>;
  /** Whether a screen reader follows the window. Perhaps it does so later. */
  isReadAloud(): Promise<boolean>;
  /** For an address that the user has chosen to look up. Answers a data URL. */
  fetchPicture(address: string): Promise<string>;
  /** Null removes it. */
  keepText(input: { key: string; text: string | null }): Promise<void>;
}

/** The first look at everything, the user's accounts, and remote control. */
export interface AccountRequests {
  bootstrap(): Promise<DesktopBootstrap>;
  login(): Promise<DesktopBootstrap>;
  logout(): Promise<DesktopBootstrap>;
  updateConfig(input: UpdateConfigInput): Promise<DesktopBootstrap>;
  codexAccounts(session?: string): Promise<CodexAccountList>;
  /** "select" needs the conversation. "remove" asks the user first. */
  changeCodexAccount(
    action: 'select' | 'default' | 'remove',
    id: string,
    session?: string,
  ): Promise<{ cancelled: true } | undefined>;
  codexUsage(id: string, force?: boolean): Promise<CodexUsageReading>;
  /** `planId` belongs to "plan-revised". Answers how remote control stands afterwards. */
  remoteControl(
    id: string,
    action: 'state' | 'enable' | 'off' | 'copy' | 'plan-revised',
    planId?: string,
  ): Promise<RemoteState | null>;
}

/** Projects and the conversations in them. */
export interface ConversationRequests {
  /** Asks for a folder, and begins a conversation there; null when the user cancelled. */
  pickRepository(input?: {
    model?: string;
  }): Promise<{ repository: RepositoryRecord; session: DesktopSession } | null>;
  removeRepository(repositoryId: string): Promise<{ ok: true }>;
  createSession(input: CreateSessionInput): Promise<DesktopSession>;
  createWorktreeSession(input: CreateWorktreeSessionInput): Promise<DesktopSession>;
  forkSession(input: { sourceSessionId: string; uptoMessageIndex: number }): Promise<DesktopSession>;
  /** The bridge tells which version it holds. */
  loadSession(
    sessionId: string,
    heldVersion: string,
    purpose: SessionLoadPurpose,
  ): Promise<LoadedSession | null>;
  saveSessionUiState(
    input: InSession<{ patch: SessionUiStatePatch; keptRows?: KeptRows }>,
  ): Promise<{ ok: true }>;
  renameSession(input: InSession<{ title: string }>): Promise<DesktopSession>;
  deleteSession(sessionId: string): Promise<{ ok: true }>;
  summarizeSession(sessionId: string): Promise<DesktopSession>;
}

/** Runs of conversations and side chats, and what they ask the user. */
export interface RunRequests {
  /** Has the events and prompts of runs that wait for the user sent again. */
  restoreRuns(): Promise<void>;
  /** Resolves at once; the run tells of itself in chat events, the last of them "run_stopped". */
  startChat(input: StartChatInput): Promise<{ ok: true }>;
  retryChat(input: RetryChatInput): Promise<{ ok: true }>;
  /** `ok` is false when there was no run. */
  cancelRun(sessionId: string): Promise<{ ok: boolean }>;
  answerApproval(input: {
    approvalId: string;
    approved: boolean;
    approvedForSession?: boolean;
  }): Promise<{ ok: true }>;
  answerQuestion(input: { approvalId: string } & QuestionAnswers): Promise<{ ok: true }>;
  cancelChatMcpAuth(approvalId: string): Promise<void>;
  listSideChats(id: string): Promise<SideChatListEntry[]>;
  loadSideChat(id: string, child: string): Promise<SideTurnView>;
  /** Resolves when the turn is over, and rejects when it failed. */
  sendSideChat(
    id: string,
    child: string,
    text: string,
    model: string,
    mode: ChatMode,
    retry?: boolean,
    edit?: SideChatEdit | null,
    attachments?: SideChatAttachments,
  ): Promise<void>;
  /** Resolves when the turn has ended. */
  stopSideChat(id: string, child: string): Promise<void>;
  /** False when it is being deleted already. */
  deleteSideChat(id: string, child: string): Promise<boolean>;
}

/** The files of a project, the searches in them, and its git repository. */
export interface WorkspaceRequests {
  listWorkspace(input: WorkspacePath): Promise<WorkspaceEntry[]>;
  listWorkspaceFilePaths(workspaceRoot: string): Promise<string[]>;
  searchWorkspaceFiles(
    input: InWorkspace<{ query: string; recentPaths?: string[]; limit?: number }>,
  ): Promise<QuickOpenHit[]>;
  /** Answers from an earlier listing when a new one takes a while, unless it is to be patient. */
  findMentions(input: InWorkspace<{ query: string; isPatient: boolean }>): Promise<MentionHits>;
  /** A new search ends the one before it. */
  searchWorkspaceText(input: InWorkspace<{ query: string }>): Promise<TextSearchResult>;
  /** Only its beginning when it is long, unless it is being edited. */
  readWorkspaceFile(input: WorkspacePath & { isEdited?: boolean }): Promise<FilePreview>;
  /** Fails when the file no longer holds the text that is to be replaced. One that has gone is made anew. */
  writeWorkspaceFile(input: WorkspacePath & { content: string; replaces?: string }): Promise<FilePreview>;
  createWorkspaceEntry(input: WorkspacePath & { kind: 'file' | 'directory' }): Promise<WorkspaceEntryChange>;
  renameWorkspaceEntry(input: WorkspacePath & { nextName: string }): Promise<WorkspaceEntryChange>;
  /** Moves it to the system's trash. */
  deleteWorkspaceEntry(input: WorkspacePath): Promise<DoneOrError>;
  /** With the application that the system has for it, or selected in the file manager. */
  openPath(input: InWorkspace<{ relativePath?: string; reveal?: boolean }>): Promise<DoneOrError>;
  watchWorkspace(input: InWorkspace): Promise<{ watchId: string }>;
  unwatchWorkspace(input: { watchId: string }): Promise<{ ok: true }>;
  listGitWorktrees(input: InWorkspace<{ projectRoot?: string }>): Promise<GitWorktree[]>;
  getGitChanges(input: InWorkspace): Promise<GitChangesSnapshot>;
  getGitFileDiff(input: WorkspacePath & { scope: GitDiffScope; previousPath?: string }): Promise<GitFileDiff>;
  initializeGitRepository(input: InWorkspace): Promise<GitChangesSnapshot>;
  switchGitBranch(input: InWorkspace<{ branch: string }>): Promise<GitChangesSnapshot>;
  /** With `hasMore`, the rest of a long selection follows, and the answer has no counts of lines. */
  updateGitIndex(
    input: InWorkspace<{ action: GitIndexAction; relativePaths: string[]; hasMore?: boolean }>,
  ): Promise<GitChangesSnapshot>;
  /**
   * `takenOutPaths` has the chosen files that were only taken out of the index, `scope` says what the others go back to,
   * `ending` what git may not go on with afterwards.
   */
  discardGitChanges(
    input: InWorkspace<{
      relativePaths: string[];
      takenOutPaths?: string[];
      hasMore?: boolean;
      scope?: GitDiffScope;
      ending?: GitOperation;
    }>,
  ): Promise<GitChangesSnapshot>;
  /**
   * With `stageAll` it takes all changes of the workspace; with `listedPaths`, too, only those of them. Once another than the
   * shown `branch` is checked out, it does nothing; that one is empty for a detached HEAD.
   */
  commitGitChanges(
    input: InWorkspace<{ message: string; branch?: string; stageAll?: boolean; listedPaths?: string[] }>,
  ): Promise<GitActionResult>;
  /** The same holds for `branch`, except when it fetches. */
  syncGitBranch(input: InWorkspace<{ action: GitSyncAction; branch?: string }>): Promise<GitActionResult>;
  /** Ends the commit or the sync that is under way; that one answers how far it came. */
  stopGitWork(input: InWorkspace<{ work: 'commit' | 'sync' }>): Promise<void>;
}

/** The user's terminals, and the commands that the agent runs in the background. */
export interface TerminalRequests {
  /** Of both places when none is given. */
  listTerminals(input: InSession<{ placement?: TerminalPlacement }>): Promise<TerminalRecord[]>;
  createTerminal(input: CreateTerminalInput): Promise<{ terminal: TerminalRecord; buffer: string }>;
  writeTerminal(input: { id: string; data: string }): Promise<{ ok: true }>;
  resizeTerminal(input: { id: string; cols: number; rows: number }): Promise<{ ok: true }>;
  killTerminal(input: { id: string }): Promise<{ ok: true }>;
  /** All output that is kept. */
  getTerminalBuffer(input: { id: string }): Promise<string>;
  /** Whether a program reads a line there without showing it, such as a password. */
  hidesTerminalInput(input: { id: string }): Promise<boolean>;
  /** Answers whether another program than the shell has the terminal's keyboard; only that gets the data, which may be empty. */
  writeToTerminalProgram(input: { id: string; data: string }): Promise<boolean>;
  /** So many more characters are drawn: 0 when the terminal comes into view, null when it goes. A program that prints
   *  faster than its terminal draws has to wait. */
  reportTerminalDrawn(input: { id: string; length: number | null }): Promise<void>;
  listBackgroundTasks(input: InSession): Promise<BackgroundTaskSummary[]>;
  /** `ok` is false when there was none to stop. */
  stopBackgroundTask(input: InSession<{ taskId: string }>): Promise<{ ok: boolean }>;
  readBackgroundTaskOutput(
    input: InSession<{ taskId: string; offset?: number }>,
  ): Promise<BackgroundTaskOutput | null>;
}

/** What a conversation refers to: commands, skills, and files that a reply has led to. */
export interface ReferenceRequests {
  listSlashCatalog(sessionId: string): Promise<SlashCatalog>;
  openReferenceSource(input: OpenReferenceSourceInput): Promise<ReferenceSource>;
  rebindSkillReferences(input: RebindSkillReferencesInput): Promise<MessageReference[]>;
  /** A file outside the workspace: a command's, a skill's, or the one whose link in a reply has just been clicked. */
  readReferenceFile(input: InSession<{ path: string; isEdited?: boolean }>): Promise<FilePreview>;
  writeReferenceFile(
    input: InSession<{ path: string; content: string; replaces?: string }>,
  ): Promise<FilePreview>;
  /** A data URL. */
  readMcpImagePreview(input: InSession<{ relativePath: string }>): Promise<string>;
}

/** Plugins and the marketplaces that they come from. */
export interface PluginRequests {
  /** Resolves when the check has ended. */
  checkPluginCatalog(force?: boolean): Promise<void>;
  listPlugins(): Promise<PluginListSnapshot>;
  /** Rejects when another try may help. */
  inspectPlugin(id: string): Promise<PluginInspection>;
  addPluginMarketplace(repo: string): Promise<{ repo: string; name: string; added: boolean }>;
  removePluginMarketplace(repo: string): Promise<void>;
  /** `token` is what the user has entered, by field when there are several. */
  pluginConnection(
    id: string,
    server: string,
    action: PluginConnectionAction,
    token?: string | Record<string, string>,
  ): Promise<PluginConnectionState>;
  /** Whether the server is signed in to through a Google app of the user's own. */
  pluginUsesOwnGoogleApp(id: string, server: string): Promise<boolean>;
  /** A sentence, when the saved sign-in can't be read or the present one is not saved. */
  pluginSignInProblem(id: string, server: string): Promise<string | undefined>;
  /** An install needs the fingerprint of what the user was shown. */
  changePlugin(id: string, action: PluginChange, fingerprint?: string): Promise<void>;
}

/** What the agent does in the built-in browser. */
export interface BrowserRequests {
  getBrowserAutomation(sessionId: string): Promise<BrowserControlState>;
  takeOverBrowser(sessionId: string): Promise<void>;
  syncBrowserWorkbench(input: BrowserWorkbenchSync): Promise<void>;
  clearBrowserWorkbench(sessionId: string): Promise<void>;
  /** True when the command is now this page's to carry out. */
  claimBrowserCommand(input: InSession<{ requestId: string }>): Promise<boolean>;
}

/** All that the page and its bridge ask the main process. */
export interface Requests
  extends
    WindowRequests,
    AccountRequests,
    ConversationRequests,
    RunRequests,
    WorkspaceRequests,
    TerminalRequests,
    ReferenceRequests,
    PluginRequests,
    BrowserRequests {}

/**
 * The channel of each request. Most take one record; the others say how many arguments they have. What a page gives
 * beyond that, as `list.map(request)` does, must not reach the handler.
 */
export type RequestChannels = {
  [Name in keyof Requests]: ChannelOf<Required<Parameters<Requests[Name]>>>;
};
type ChannelOf<Args extends unknown[]> = Args extends [object]
  ? `desktop:${string}`
  : [channel: `desktop:${string}`, argumentCount: Args['length']];

/** Those of `orvanteelDesktop`. */
export const desktopChannels = {
  showWindowMenu: 'desktop:window-menu',
  setWindowChrome: 'desktop:window-chrome',
  getUpdateState: ['desktop:update-state', 0],
  installUpdate: ['desktop:install-update', 0],
  bootstrap: ['desktop:bootstrap', 0],
  restoreRuns: ['desktop:restore-runs', 0],
  login: ['desktop:login', 0],
  logout: ['desktop:logout', 0],
  pickRepository: 'desktop:pick-repository',
  removeRepository: ['desktop:remove-repository', 1],
  createSession: 'desktop:create-session',
  createWorktreeSession: 'desktop:create-worktree-session',
  deleteSideChat: ['desktop:side-chat-delete', 2],
  listSideChats: ['desktop:side-chat-list', 1],
  loadSideChat: ['desktop:side-chat-load', 2],
  sendSideChat: ['desktop:side-chat-send', 8],
  stopSideChat: ['desktop:side-chat-stop', 2],
  forkSession: 'desktop:fork-session',
  saveSessionUiState: 'desktop:save-session-ui-state',
  renameSession: 'desktop:rename-session',
  deleteSession: ['desktop:delete-session', 1],
  startChat: 'desktop:start-chat',
  retryChat: 'desktop:retry-chat',
  summarizeSession: ['desktop:summarize-session', 1],
  cancelRun: ['desktop:cancel-run', 1],
  listSlashCatalog: ['desktop:list-slash-catalog', 1],
  openReferenceSource: 'desktop:open-reference-source',
  rebindSkillReferences: 'desktop:rebind-skill-references',
  listWorkspace: 'desktop:list-workspace',
  listWorkspaceFilePaths: ['desktop:list-workspace-file-paths', 1],
  searchWorkspaceFiles: 'desktop:search-workspace-files',
  findMentions: 'desktop:find-mentions',
  searchWorkspaceText: 'desktop:search-workspace-text',
  readMcpImagePreview: 'desktop:mcp-image-preview',
  readWorkspaceFile: 'desktop:read-workspace-file',
  writeWorkspaceFile: 'desktop:write-workspace-file',
  readReferenceFile: 'desktop:read-reference-file',
  writeReferenceFile: 'desktop:write-reference-file',
  listGitWorktrees: 'desktop:list-git-worktrees',
  getGitChanges: 'desktop:get-git-changes',
  getGitFileDiff: 'desktop:get-git-file-diff',
  initializeGitRepository: 'desktop:initialize-git-repository',
  switchGitBranch: 'desktop:switch-git-branch',
  updateGitIndex: 'desktop:update-git-index',
  discardGitChanges: 'desktop:discard-git-changes',
  commitGitChanges: 'desktop:commit-git-changes',
  syncGitBranch: 'desktop:sync-git-branch',
  remoteControl: ['desktop:remote-control', 3],
  codexAccounts: ['desktop:codex-accounts', 1],
  changeCodexAccount: ['desktop:codex-change', 3],
  codexUsage: ['desktop:codex-usage', 2],
  listBackgroundTasks: 'desktop:list-background-tasks',
  stopBackgroundTask: 'desktop:stop-background-task',
  readBackgroundTaskOutput: 'desktop:read-background-task-output',
  watchWorkspace: 'desktop:watch-workspace',
  unwatchWorkspace: 'desktop:unwatch-workspace',
  createWorkspaceEntry: 'desktop:create-workspace-entry',
  renameWorkspaceEntry: 'desktop:rename-workspace-entry',
  deleteWorkspaceEntry: 'desktop:delete-workspace-entry',
  openPath: 'desktop:open-path',
  openExternal: ['desktop:open-external', 1],
  editCommand: ['desktop:edit-command', 1],
  answerApproval: 'desktop:answer-approval',
  checkPluginCatalog: ['desktop:check-plugin-catalog', 1],
  listPlugins: ['desktop:list-plugins', 0],
  inspectPlugin: ['desktop:inspect-plugin', 1],
  addPluginMarketplace: ['desktop:add-plugin-marketplace', 1],
  removePluginMarketplace: ['desktop:remove-plugin-marketplace', 1],
  pluginConnection: ['desktop:plugin-connection', 4],
  pluginUsesOwnGoogleApp: ['desktop:plugin-own-google-app', 2],
  pluginSignInProblem: ['desktop:plugin-sign-in-problem', 2],
  changePlugin: ['desktop:change-plugin', 3],
  cancelChatMcpAuth: ['desktop:cancel-chat-mcp-auth', 1],
  answerQuestion: 'desktop:answer-question',
  updateConfig: 'desktop:update-config',
  listTerminals: 'desktop:list-terminals',
  createTerminal: 'desktop:create-terminal',
  writeTerminal: 'desktop:write-terminal',
  resizeTerminal: 'desktop:resize-terminal',
  killTerminal: 'desktop:kill-terminal',
  getTerminalBuffer: 'desktop:get-terminal-buffer',
  getBrowserAutomation: ['desktop:browser-automation', 1],
  takeOverBrowser: ['desktop:browser-takeover', 1],
  syncBrowserWorkbench: 'desktop:browser-sync',
  clearBrowserWorkbench: ['desktop:browser-clear', 1],
  claimBrowserCommand: 'desktop:browser-claim-command',
} satisfies Partial<RequestChannels>;

/** Those of `orvanteelWindow`. */
export const windowChannels = {
  noteUnsavedFiles: ['desktop:unsaved-files', 1],
  leave: ['desktop:leave', 0],
  reportTerminalDrawn: 'desktop:report-terminal-drawn',
  hidesTerminalInput: 'desktop:hides-terminal-input',
  writeToTerminalProgram: 'desktop:write-to-terminal-program',
  isReadAloud: ['desktop:is-read-aloud', 0],
  stopGitWork: 'desktop:stop-git-work',
  fetchPicture: ['desktop:fetch-picture', 1],
} satisfies Partial<RequestChannels>;

/** The page can't ask these itself; the bridge does, with what only it knows. */
export const bridgeChannels = {
  loadSession: ['desktop:load-session', 3],
  keepText: 'desktop:keep-text',
} satisfies Partial<RequestChannels>;

export const requestChannels: RequestChannels = { ...desktopChannels, ...windowChannels, ...bridgeChannels };

/** What the main process tells. */
interface Subscriptions {
  onUpdateState(fn: (state: UpdateState) => void): Off;
  onSideUpdate(fn: (change: SideChatUpdate) => void): Off;
  /** Gets the id of the conversation that they belong to. */
  onSideChatsChanged(fn: (id: string) => void): Off;
  /** Gets the conversation's id. */
  onRemoteChanged(fn: (id: string) => void): Off;
  /** Without the user's doing: an account has gone. */
  onCodexAccountsChanged(fn: () => void): Off;
  onPluginCatalogChanged(fn: () => void): Off;
  onChatEvent(fn: (event: ChatEvent) => void): Off;
  onApprovalRequest(fn: (prompt: ApprovalPrompt) => void): Off;
  onQuestionRequest(fn: (prompt: QuestionPrompt) => void): Off;
  onPaneShortcut(fn: (action: PaneAction) => void): Off;
  onMenuAction(fn: (action: MenuAction) => void): Off;
  onTerminalEvent(fn: (event: TerminalEvent) => void): Off;
  onWorkspaceChanged(fn: (event: WorkspaceChangeEvent) => void): Off;
  onBackgroundTasksChanged(fn: () => void): Off;
  onBackendStateUpdate(fn: (state: BackendStateUpdate) => void): Off;
  /** Also gets the notices from before; one may come twice. */
  onAuthNotice(fn: (message: string) => void): Off;
  onBrowserAutomation(fn: (state: BrowserControlState) => void): Off;
  onBrowserCommand(fn: (command: BrowserCommand) => void): Off;
  onBrowserEvent(fn: (event: BrowserEvent) => void): Off;
}

/**
 * The page's way to the main process: the global `orvanteelDesktop`. A request that fails rejects with the
 * handler's error behind the words "Error invoking remote method '<channel>': ".
 */
export interface OrvanteelDesktop extends Pick<Requests, keyof typeof desktopChannels>, Subscriptions {
  /** "darwin", "win32", "linux". */
  readonly platform: string;
  loadSession(sessionId: string): Promise<DesktopSession | null>;
}

/** The global `orvanteelWindow`: what the window and the main process settle between them. */
export interface OrvanteelWindow extends Pick<Requests, keyof typeof windowChannels> {
  /** The window is to close, alone or with the application. With `endsAlone` it does so if nobody answers. */
  onLeaving(fn: (endsAlone: boolean) => void): Off;
}

/**
 * The global `orvanteelTexts`: what the user has begun to write, under keys of the page's choice. Unlike the page's own
 * storage it takes texts of any length, and each is on the disk a moment later.
 */
export interface OrvanteelTexts {
  getItem(key: string): string | null;
  setItem(key: string, text: string): void;
  removeItem(key: string): void;
  keys(): string[];
}

export interface HostMessage {
  type: string;
  [field: string]: unknown;
}

/** The global `orvanteelHost`. */
export interface OrvanteelHost {
  /** "settings:" messages are answered; every other one comes back as it is. Both arrive as window messages. */
  postMessage(message: HostMessage): void;
  /** What `setState` was given last; gone when the page reloads. */
  getState(): unknown;
  setState<State>(nextState: State): State;
}
