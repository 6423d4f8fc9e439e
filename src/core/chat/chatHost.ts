import type { BackendBootstrap, ModelDescriptor } from '../../protocol/backend.ts';
import type { ChatEvent } from '../../protocol/chatEvent.ts';
import type { DesktopSession } from '../../protocol/conversation.ts';
import type { StartChatInput } from '../../protocol/desktopApi.ts';
import type { CanonicalMessage } from '../../protocol/messages.ts';
import type {
  ApprovalPrompt,
  ApprovalRequest,
  PluginCard,
  Question,
  QuestionAnswers,
  QuestionPrompt,
} from '../../protocol/prompts.ts';
import type {
  FileEditPreview,
  FileEditRecord,
  ToolRequest,
  ToolResultEnvelope,
} from '../../protocol/toolCalls.ts';
import type { WorkbenchState } from '../../protocol/workbench.ts';
import type { FilePreview } from '../../protocol/workspaceFiles.ts';
import type { BackendClient } from '../service/backendClient.ts';
import type { GatewayAuth, McpChatContext } from '../service/chatRequest.ts';
import type { CliConfig } from '../settings/config.ts';
import type { DesktopSessionStore } from '../storage/desktopSessionStore.ts';
import type { DesktopRepositoryStore } from '../storage/repositories.ts';
import { RunEvents } from './runEvents.ts';

/**
 * Everything that the chat engine needs of the rest of the main process. The shell makes one object, with
 * one `ChatRunState`, and gives it to all parts of the engine; what comes to be only later, such as
 * `approvals`, is a getter on it. `signIn` is the `DesktopAuthManager`, `gatewayAccounts` the
 * `DesktopCodexAccounts`. `withoutNeighbours.ts` has truthful stand-ins for what a build lacks.
 */
export interface ChatHost {
  readonly state: ChatRunState;
  readonly sessions: DesktopSessionStore;
  readonly repositories: DesktopRepositoryStore;
  readonly signIn: {
    getAccessToken(backendUrl: string): Promise<string | undefined>;
    /** A new token in place of the rejected one. */
    refreshAccessToken(backendUrl: string, rejectedToken: string): Promise<string | undefined>;
  };
  readonly gatewayAccounts: GatewayAccounts;
  /** Null until the first window has been made. */
  readonly approvals: PromptBroker | null;
  readonly remote: RemoteMirror;
  readonly tools: AgentTools;
  readonly libraries: PromptLibraries;
  readonly plugins: ChatPlugins;
  readonly browser: { cancel(runId: string, reason?: string): void };
  readonly workspace: WorkspaceServices;
  readonly settings: {
    resolveNewSessionModel(
      models: ModelDescriptor[],
      preferred: string | undefined,
      fallback: string,
      workspaceRoot: string,
    ): Promise<string>;
  };
  readonly appVersion: string;
  createMcpManager(options: RunMcpManagerOptions): RunMcpManager;
  /** In the user's own browser; fails when none could be opened. */
  openExternal(url: string): Promise<void>;
  /** To the page of the main window; dropped when there is none. */
  push(channel: string, payload: unknown): void;
  isWindowOpen(): boolean;
  /** From the first request to quit on. */
  isQuitting(): boolean;
}

/** Which conversations are busy, and with what. All of it is in memory and shared by everybody. */
export class ChatRunState {
  /** By conversation: settles once its run has ended and `run_stopped` is sent. */
  readonly activeRunTasks = new Map<string, Promise<void>>();
  /** By run id: the client that streams. Side chats have run ids of their own. */
  readonly activeRuns = new Map<string, BackendClient>();
  /** Ids of runs that must not stream any more. */
  readonly cancelledRuns = new Set<string>();
  readonly summarizingSessions = new Set<string>();
  /** No run may start in them, and none of their side chats: a late write would bring something of them back. */
  readonly deletingSessions = new Set<string>();
  readonly browserRunManagers = new Map<string, RunMcpManager>();
  /** For a window that opens while they go on. */
  readonly runEvents = new RunEvents();
  readonly shellNotifications = new Map<string, ShellNotificationSession>();
  /** By conversation: the panel as the page last saved it; every later write keeps it. */
  readonly sessionWorkbenchStates = new Map<string, WorkbenchState>();
  /** By approval id: sign-ins to MCP servers that are open in the user's browser. */
  readonly chatAuthAttempts = new Map<string, AbortController>();
  /** A worktree is being made or a branch switched; no run may start. */
  workspaceMutationPending = false;

  isBusy(sessionId: string): boolean {
    return (
      this.activeRunTasks.has(sessionId) ||
      this.activeRuns.has(sessionId) ||
      this.summarizingSessions.has(sessionId) ||
      this.deletingSessions.has(sessionId)
    );
  }
}

// ------------------------------------------------------------ how a run is asked for

export interface ChatRunOptions {
  /** Goes on with the history as it is, without a new user message. */
  retry?: boolean;
  /** Ends of background commands that the agent asked to be told of: they start this run. */
  notification?: ShellNotificationDelivery;
  edit?: EditedTurnState;
  side?: SideRunHooks;
}

export interface ShellNotificationDelivery {
  events: ShellNotificationEvent[];
  /** False once the notifications have been cancelled. */
  isCurrent(): boolean;
}

export interface EditedTurnState {
  /** Background commands whose start an edited turn cut out of the history. */
  removedTasks: Set<string>;
  rolledBack: boolean;
}

/** Takes the place of the store and the window when a run belongs to a side chat. */
export interface SideRunHooks {
  /** Used in place of a stored conversation. */
  readonly session: DesktopSession;
  /** Put into the chat context: the id of the parent conversation. */
  readonly promptCacheKey: string;
  /** The turn replaces an edited question. */
  readonly edited: boolean;
  /** Gets every event of the run; a message in `history_append` is the same object as in `save`. */
  emit(event: ChatEvent): void;
  /** Gets every write of the run, one after another, and answers the conversation that it was given. */
  save(session: DesktopSession): Promise<DesktopSession>;
}

// ------------------------------------------------------------ prompts, accounts, remote control

export interface QuestionInput {
  sessionId: string;
  toolId: string;
  approvalId?: string;
  fixedChoices?: boolean;
  mcpAuthentication?: boolean;
  plugin?: PluginCard;
  args: { title: string; questions: Question[] };
}

/** Asks the user, and keeps what is still unanswered. */
export interface PromptBroker {
  requestApproval(input: { sessionId: string; toolId: string; request: ApprovalRequest }): Promise<boolean>;
  requestQuestion(input: QuestionInput): Promise<QuestionAnswers>;
  answerQuestion(approvalId: string, answers: QuestionAnswers): boolean;
  /** Approvals first, then questions, each oldest first. */
  open(sessionId: string): (ApprovalPrompt | QuestionPrompt)[];
  resend(sessionId: string): void;
  rejectSession(sessionId: string): void;
  rejectAll(): void;
}

export interface GatewayAccounts {
  /** The default account comes first. */
  accounts(): Promise<{ id: string; label: string; primary: boolean }[]>;
  authFor(accountId?: string): Promise<GatewayAuth | undefined>;
  ensureGatewayAuthForModel(
    model: string | undefined,
    options: { gatewayId?: string; interactive?: boolean },
  ): Promise<GatewayAuth | undefined>;
}

/** Shows the conversations under remote control on the service's dashboard. */
export interface RemoteMirror {
  event(event: ChatEvent): void;
  turnStarted(input: StartChatInput): void;
  disable(sessionId: string): Promise<unknown>;
}

/** What deleting a conversation asks of its side chats. */
export interface SideChatsOwner {
  /** Stops them all, waits until nothing of them is written any more, and forgets their failures. */
  endSideChatsOf(parentId: string): Promise<void>;
}

// ------------------------------------------------------------ agent tools

export interface ToolExecutionOptions {
  autoApprove: boolean;
  confirmMcp: boolean;
  sessionId: string;
  /** Left out when nobody could be told of the end of a background command. */
  notifications?: ShellNotificationSession;
  mcpManager?: RunMcpManager;
  onConfirm(request: ApprovalRequest, toolId: string): Promise<boolean>;
  onAskQuestion(args: { title: string; questions: Question[] }, toolId: string): Promise<QuestionAnswers>;
  /** Answers a sentence for the model. */
  onMcpAuthentication(serverName: string, signInUrl: string): Promise<string>;
  onFileEdit(record: FileEditRecord): void;
}

export interface AgentTools {
  /** The names of the tools that this machine runs, for the service. */
  readonly supportedTools: readonly string[];
  /** Never fails: what goes wrong is the envelope's error. */
  executeToolRequest(
    request: ToolRequest,
    workspaceRoot: string,
    options: ToolExecutionOptions,
  ): Promise<ToolResultEnvelope>;
  /** Null when the index can't answer. */
  tryDesktopOvsearchGrep(args: any, workspaceRoot: string): Promise<unknown>;
  rememberDesktopDirty(workspaceRoot: string, path: string): void;
  buildFileEditPreview(record: FileEditRecord): FileEditPreview;
  createShellNotifications(
    mayDeliver: () => boolean,
    deliver: (events: ShellNotificationEvent[], isCurrent: () => boolean) => Promise<void>,
    onError: (error: unknown) => void,
  ): ShellNotificationSession;
  appendShellNotifications(
    messages: CanonicalMessage[],
    events: ShellNotificationEvent[],
  ): CanonicalMessage[];
  /** Ids of the background commands that were started in these messages. */
  shellTaskIds(messages: CanonicalMessage[]): Set<string>;
}

export interface ShellNotificationEvent {
  task_id: string;
  reason: 'output_matched' | 'process_exited' | 'monitor_error';
  status: 'running' | 'completed';
  output_tail: string;
  output_file_path: string;
  /** Missing while the command runs. */
  exit_code?: number;
  /** The text that matched. */
  pattern_matched?: string;
  /** Why its output can't be watched any longer. */
  error?: string;
}

/** What the agent wants to hear of its background commands, for one conversation. */
export interface ShellNotificationSession {
  /**
   * Before the command starts; fails when too many are pending already. The answer begins to watch the command
   * once it runs in the background, or does nothing when the notifications have been cancelled meanwhile.
   */
  prepare(): (notify: ShellNotify, task: WatchedShellTask) => ShellTaskWatch | undefined;
  /** The agent has read this itself; it needn't hear it again. */
  acknowledge(taskId: string, reading: ShellTaskReading): void;
  cancel(): void;
  hold(taskIds: Iterable<string>): void;
  release(taskIds: Iterable<string>, rolledBack: boolean): void;
  flush(): void;
}

export type ShellNotify = { on: 'exit' } | { on: 'output'; pattern: string };

export interface WatchedShellTask {
  taskId: string;
  outputFilePath: string;
  /** The position in the file where the command's output starts. */
  outputStart: number;
}

export interface ShellTaskWatch {
  /** The command has ended, and its output at this position in the file. */
  finish(exitCode: number, outputEnd: number): void;
  cancel(): void;
}

export interface ShellTaskReading {
  status: 'running' | 'completed';
  /** What the agent looked for, and the text that matched. */
  pattern?: string;
  matched?: string;
}

// ------------------------------------------------------------ MCP servers and plugins

export interface RunMcpManagerOptions {
  workspaceTrusted: true;
  serverEnabled: Record<string, boolean>;
  configPathOverride?: string;
  runId: string;
  workspaceRoot: string;
  googleApproval: {
    version: string;
    /** The position of the chosen label; undefined cancels the form. */
    choose(form: GoogleApprovalForm, signal: AbortSignal): Promise<number | undefined>;
  };
  /** The built-in Google app may be used. */
  orvanteelGoogleApp: boolean;
}

export interface GoogleApprovalForm {
  product: string;
  tool: string;
  question: string;
  message: string;
  labels: string[];
}

/** The MCP servers and the built-in browser of one run. */
export interface RunMcpManager {
  /** Fires when the run is cancelled. */
  readonly authenticationSignal: AbortSignal;
  /** Set once the run has read content through the built-in Google app. */
  readonly orvanteelGoogleRead: boolean;
  prepareForChat(workspaceRoot: string): Promise<McpChatContext | null>;
  /** Why the server is left out of this chat, if it is. */
  googleRefusal(serverName: string): string | undefined;
  refuse(request: ToolRequest): string | undefined;
  redirect(request: ToolRequest): ToolRequest;
  /** Resolves when the server is connected; fails with an error named "McpAuthCancelled" when the user cancels. */
  signInForSession(
    workspaceRoot: string,
    serverName: string,
    url: string,
    signal: AbortSignal,
    open: (authorizationUrl: string) => Promise<void>,
  ): Promise<void>;
  /** Where to sign in to the server, when it waits for that. */
  chatAuthTarget(serverName: string): string | undefined;
  callTool(
    workspaceRoot: string,
    serverName: string,
    toolName: string,
    args: Record<string, unknown>,
  ): Promise<unknown>;
  /** Of every enabled server, unless one is named. */
  listResources(workspaceRoot: string, serverName?: string): Promise<unknown[]>;
  readResource(workspaceRoot: string, serverName: string, uri: string): Promise<unknown>;
  cancel(): void;
  dispose(): Promise<void>;
}

export interface ChatPlugins {
  pluginAgentSkills(serverNames: Set<string>): Promise<AgentSkill[]>;
  /** Why the plugin's server can't be signed in to from a chat. */
  pluginNeedsItsPage(serverName: string, url: string): Promise<string | undefined>;
  pluginCard(serverName: string, url: string): Promise<PluginCard | undefined>;
}

// ------------------------------------------------------------ rules, skills and commands

/** A skill that the agent reads when it needs it. */
export interface AgentSkill {
  name: string;
  description?: string;
  fullPath: string;
}

export interface ScopedCommand {
  slug: string;
  name: string;
  scope: 'user' | 'project';
  path: string;
  content: string;
}

/** A skill that the user can attach to a message. */
export interface ManualSkill {
  /** Source, scope and real path; plugin skills have ids of their own form. */
  id: string;
  slug: string;
  name: string;
  description?: string;
  source: string;
  scope: 'user' | 'project';
  path: string;
  bytes: number;
}

export interface PromptLibraries {
  loadPromptLibraries(input: {
    config: CliConfig;
    workspaceRoot: string;
    workspaceTrusted: true;
  }): Promise<{ rules: { name: string; content: string }[]; skills: AgentSkill[] }>;
  /** The enabled ones, one for each slug. */
  listScopedCommands(workspaceRoot: string): Promise<ScopedCommand[]>;
  findScopedCommandBySlug(
    workspaceRoot: string,
    slug: string,
  ): Promise<Pick<ScopedCommand, 'name' | 'content'> | null>;
  /** The files of the user's and the project's commands, also of those that are switched off. */
  listScopedItems(workspaceRoot: string, scope: 'all', kind: 'commands'): Promise<{ path: string }[]>;
  /** The settings host's catalogue, with the plugins' skills. */
  listManualSkills(workspaceRoot: string): Promise<ManualSkill[]>;
}

/** What the commands and skills in a message stand for. */
export type ReferenceResolution =
  { ok: true; commands: ResolvedCommand[]; skills: ResolvedSkill[] } | { ok: false; message: string };

export interface ResolvedCommand {
  kind: 'command';
  slug: string;
  label: string;
  name: string;
  scope: 'user' | 'project';
  content: string;
}

export interface ResolvedSkill {
  kind: 'skill';
  id: string;
  slug: string;
  label: string;
  name: string;
  source: string;
  scope: 'user' | 'project';
  path: string;
  directory: string;
  content: string;
}

// ------------------------------------------------------------ the project's files, worktrees and terminals

export interface WorkspaceServices {
  /** Fails for a path that leads outside the workspace. */
  resolveWorkspacePath(workspaceRoot: string, path: string): string | Promise<string>;
  createIgnoreMatcher(workspaceRoot: string): Promise<IgnoreMatcher>;
  /** The names in a folder, those of folders with "/" at their end. */
  listDir(
    folder: string,
    recursive: false,
    options: { root: string; ignore: IgnoreMatcher },
  ): Promise<string[]>;
  /** Takes any absolute path; fails when it is no file. */
  readFilePreview(path: string, displayPath: string): Promise<FilePreview>;
  listGitWorktrees(folder: string): Promise<{ path: string }[]>;
  createGeneratedGitWorktree(
    projectRoot: string,
    baseBranch: string,
  ): Promise<{ workspaceRoot: string; workspaceName: string; branch: string }>;
  /** True when it was removed; never fails. */
  removeUnusedManagedGitWorktree(projectRoot: string, workspaceRoot: string): Promise<boolean>;
  readonly terminals: {
    list(ownerSessionId?: string): { id: string; cwd: string }[];
    kill(id: string): void;
    killForSession(sessionId: string): void;
  };
}

export interface IgnoreMatcher {
  isIgnored(relativePath: string, isFolder: boolean): boolean;
}

/** The models of the service's bootstrap document, as far as it has any. */
export const modelsOf = (bootstrap: BackendBootstrap | null): ModelDescriptor[] =>
  Array.isArray(bootstrap?.models) ? bootstrap.models : [];
