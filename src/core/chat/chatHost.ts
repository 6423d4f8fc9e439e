import type { BackendBootstrap, ModelDescriptor } from '../../protocol/settings/backend.ts';
import type { ChatEvent } from '../../protocol/conversation/chatEvent.ts';
import type { DesktopSession } from '../../protocol/conversation/conversation.ts';
import type { StartChatInput } from '../../protocol/bridge/desktopApi.ts';
import type {
  ApprovalPrompt,
  ApprovalRequest,
  PluginCard,
  Question,
  QuestionAnswers,
  QuestionPrompt,
} from '../../protocol/conversation/prompts.ts';
import type { WorkbenchState } from '../../protocol/workspace/workbench.ts';
import type { FilePreview } from '../../protocol/workspace/workspaceFiles.ts';
import type { BackendClient } from '../service/backendClient.ts';
import type { GatewayAuth } from '../service/chatRequest.ts';
import type { DesktopSessionStore } from '../storage/conversations/desktopSessionStore.ts';
import type { DesktopRepositoryStore } from '../storage/conversations/repositories.ts';
import type { Library } from '../library/library.ts';
import type { ManualSkill } from '../library/manualSkills.ts';
import type { ScopedCommand } from '../library/scopedItems.ts';
import type { RunMcpManager, RunMcpManagerOptions } from '../mcp/mcpManager.ts';
import type { PluginServices } from '../plugins/pluginServices.ts';
import type { AgentTools } from '../tools/calls/agentTools.ts';
import type { IgnoreMatcher } from '../tools/search/ignore.ts';
import type { ShellNotificationEvent, ShellNotificationSession } from '../tools/shell/shellNotifications.ts';
import { RunEvents } from './runEvents.ts';
import { SentHistories } from './sentHistories.ts';

/** What the parts of the chat engine have in common: the run state, and the rest of the main process as they use it. */
export interface ChatHost {
  readonly state: ChatRunState;
  readonly sessions: DesktopSessionStore;
  readonly repositories: DesktopRepositoryStore;
  readonly signIn: {
    /** Undefined when signed out. Like the next one, it fails when the token can't be renewed now. Work that was begun
     *  before names a token that it has had: it gets only those of the same person. */
    getAccessToken(backendUrl: string, earlierToken?: string): Promise<string | undefined>;
    /** A new token of the same person in place of the rejected one. */
    refreshAccessToken(backendUrl: string, rejectedToken: string): Promise<string | undefined>;
  };
  readonly gatewayAccounts: GatewayAccounts;
  readonly approvals: PromptBroker;
  readonly remote: RemoteMirror;
  readonly tools: AgentTools;
  readonly libraries: PromptLibraries;
  readonly plugins: Pick<PluginServices, 'pluginAgentSkills' | 'pluginNeedsItsPage' | 'pluginCard'>;
  readonly browser: { cancel(runId: string): void };
  readonly workspace: WorkspaceServices;
  readonly settings: {
    resolveNewSessionModel(
      models: ModelDescriptor[],
      preferred: string | undefined,
      fallback: string,
      workspaceRoot: string,
    ): Promise<string>;
    /** Resolves when each has answered or failed, which other runs hear of. */
    tryMcpServers(workspaceRoot: string, names: string[]): Promise<void>;
  };
  readonly appVersion: string;
  createMcpManager(options: RunMcpManagerOptions): RunMcpManager;
  /** In the user's own browser; fails when none could be opened. */
  openExternal(url: string): Promise<void>;
  /** To the page of the main window; dropped when there is none. */
  push(channel: string, payload: unknown): void;
  /** Resolves when the page has dealt with what was pushed. Nobody waits for a page that isn't there. */
  windowKeptUp(): Promise<void>;
  isWindowOpen(): boolean;
  /** From the first request to quit on. */
  isQuitting(): boolean;
}

/** Which conversations are busy, and with what. All of it is in memory and shared by everybody. */
export class ChatRunState {
  /** By conversation: settles once its run has ended and `run_stopped` is sent. */
  readonly activeRunTasks = new Map<string, Promise<void>>();
  /** By run id: the client, which stops the run when it is aborted. Side chats have run ids of their own. */
  readonly activeRuns = new Map<string, BackendClient>();
  /** By run id: the conversation that the side chat belongs to, from the question on until its turn is over. */
  readonly sideRuns = new Map<string, string>();
  /** Ids of runs that must not stream any more. */
  readonly cancelledRuns = new Set<string>();
  /** By conversation: settles when its summary is made. */
  readonly summaries = new Map<string, Promise<unknown>>();
  /** No run may start in them, and none of their side chats: a late write would bring something of them back. */
  readonly deletingSessions = new Set<string>();
  readonly browserRunManagers = new Map<string, RunMcpManager>();
  /** For a window that opens while they go on. */
  readonly runEvents = new RunEvents();
  readonly shellNotifications = new Map<string, ShellNotificationSession>();
  /** By conversation: the token that its last run began with. What goes on by itself is that person's. */
  readonly lastTokens = new Map<string, string>();
  /** Conversations that could not go on by themselves, because that person wasn't signed in any more. */
  readonly awaitingSignIn = new Set<string>();
  /** By conversation: the panel as the page last saved it; every later write keeps it. */
  readonly sessionWorkbenchStates = new Map<string, WorkbenchState>();
  readonly sentHistories = new SentHistories();
  /** By approval id: sign-ins to MCP servers that are open in the user's browser. */
  readonly chatAuthAttempts = new Map<string, AbortController>();
  /** A worktree is being made or a branch switched; no run may start until this has settled. */
  workspaceMutation: Promise<unknown> | null = null;

  get workspaceMutationPending(): boolean {
    return this.workspaceMutation !== null;
  }

  /** To be called before a run takes its place in the lists above. */
  refuseDuringWorkspaceMutation(): void {
    if (this.workspaceMutationPending) throw new Error('Wait for the workspace operation to finish.');
  }

  get hasAnyRun(): boolean {
    return this.activeRunTasks.size + this.activeRuns.size + this.sideRuns.size > 0;
  }

  /** Of its own or in a side chat. */
  hasRun(sessionId: string): boolean {
    return this.activeRunTasks.has(sessionId) || this.activeRuns.has(sessionId) || this.hasSideRun(sessionId);
  }

  hasSideRun(sessionId: string): boolean {
    return [...this.sideRuns.values()].includes(sessionId);
  }

  isBusy(sessionId: string): boolean {
    return (
      this.activeRunTasks.has(sessionId) ||
      this.activeRuns.has(sessionId) ||
      this.summaries.has(sessionId) ||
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
  /** Nobody has asked for it just now: it goes on what this token's owner had begun. */
  earlierToken?: string;
  edit?: EditedTurnState;
  side?: SideRunHooks;
  /** Started from the dashboard, so perhaps nobody is at the window. */
  remote?: boolean;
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
  toolCallId?: string;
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
  getGatewayAuth(gatewayId: string): Promise<GatewayAuth | undefined>;
}

/** Shows the conversations under remote control on the service's dashboard. */
interface RemoteMirror {
  event(event: ChatEvent): void;
  turnStarted(input: StartChatInput): void;
  disable(sessionId: string): void;
}

/** What deleting a conversation asks of its side chats. */
export interface SideChatsOwner {
  /** Stops them all, waits until nothing of them is written any more, and forgets their failures. */
  endSideChatsOf(parentId: string): Promise<void>;
}

// ------------------------------------------------------------ rules, skills and commands

/** What a chat takes of them; the skills that a user can attach come from the settings' catalogue. */
export interface PromptLibraries extends Pick<
  Library,
  'loadPromptLibraries' | 'listScopedCommands' | 'listScopedItems'
> {
  findScopedCommandBySlug(
    workspaceRoot: string,
    slug: string,
  ): Promise<Pick<ScopedCommand, 'name' | 'content'> | null>;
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
    options: { root: string; ignore: IgnoreMatcher; maxChars: number },
  ): Promise<string[]>;
  /** Takes any absolute path; fails when it is no file. */
  readFilePreview(path: string, displayPath: string, options?: { isEdited?: boolean }): Promise<FilePreview>;
  listGitWorktrees(folder: string): Promise<{ path: string }[]>;
  createGeneratedGitWorktree(
    projectRoot: string,
    baseBranch: string,
    report: (notice: string) => void,
  ): Promise<{ workspaceRoot: string; workspaceName: string; branch: string }>;
  /** True when it was removed; never fails. */
  removeUnusedManagedGitWorktree(
    projectRoot: string,
    workspaceRoot: string,
    report: (notice: string) => void,
  ): Promise<boolean>;
  /** Fails with git's reason; does nothing for a worktree that is there. */
  restoreManagedGitWorktree(
    projectRoot: string,
    workspaceRoot: string,
    report: (notice: string) => void,
  ): Promise<void>;
  readonly terminals: {
    list(): { id: string; cwd: string }[];
    /** Whether it does more than to wait for the next command. */
    isAtWork(id: string): boolean;
    kill(id: string): void;
    killForSession(sessionId: string): void;
  };
}

/** The models of the service's bootstrap document, as far as it has any. */
export const modelsOf = (bootstrap: BackendBootstrap | null): ModelDescriptor[] => bootstrap?.models ?? [];
