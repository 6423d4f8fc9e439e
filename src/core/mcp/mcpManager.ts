import type { McpServerStatus } from '../../protocol/settings/settingsRequests.ts';
import type { ToolRequest } from '../../protocol/conversation/toolCalls.ts';
import type { McpChatContext } from '../service/chatRequest.ts';

export interface McpServices {
  /** Knows the user's servers, and the project's when the workspace is trusted. Dispose of it after use. */
  createManager(options: {
    workspaceTrusted: boolean;
    /** Where the user has approved the project's own servers. */
    projectRoot?: string;
    serverEnabled: Record<string, boolean>;
    configPathOverride?: string;
  }): McpManager;
  /**
   * Drops a server's sign-in from everything that runs. Unless the server is being removed, it then waits for a new
   * one.
   */
  forgetSession(configPath: string, serverName: string, isRemoved: boolean): Promise<void>;
}

export interface McpManager {
  /** By name, as the user has switched them by now; the others are on. One that is switched off ends at once. */
  setServerEnabled(serverEnabled: Record<string, boolean>): void;
  /**
   * Connects the enabled servers, and answers how all are doing; those that can't be reached say so in their row. One that
   * hasn't been tried yet is "idle".
   */
  getStatus(workspaceRoot: string, question?: StatusQuestion): Promise<McpServerStatus[]>;
  /** Fails with an error named "McpAuthCancelled" when the user cancels or refuses. */
  signInForSession(
    workspaceRoot: string,
    serverName: string,
    expectedUrl: string,
    signal: AbortSignal,
    openBrowser: (url: string) => Promise<void>,
  ): Promise<unknown>;
  dispose(): Promise<void>;
}

export interface StatusQuestion {
  /** Only these are connected and waited for. */
  servers?: string[];
  /** What has failed before isn't tried again. */
  keepsFailures?: boolean;
  /** Told how all are doing each time when one of them has answered or failed, and at once when some needn't be asked. */
  onKnown?: (status: McpServerStatus[]) => void;
}

export function isMcpAuthCancelled(error: unknown): boolean {
  return error instanceof Error && error.name === 'McpAuthCancelled';
}

export interface RunMcpManagerOptions {
  workspaceTrusted: true;
  serverEnabled: Record<string, boolean>;
  configPathOverride?: string;
  runId: string;
  workspaceRoot: string;
  /** Differs from the workspace in a worktree. */
  projectRoot: string;
  /** Whether somebody sits before the window who has started this run. */
  canAskUser(): boolean;
  /** Google's tools ask with them, and we ourselves before a project's own servers start. */
  approvalForms: {
    version: string;
    /** The position of the chosen label; undefined cancels the form. */
    choose(form: ApprovalForm, signal: AbortSignal): Promise<number | undefined>;
  };
  /** The built-in browser belongs to the open conversation; a side chat can't use it. */
  hasBrowser: boolean;
  /** The built-in Google app may be used. */
  orvanteelGoogleApp: boolean;
}

export interface ApprovalForm {
  product: string;
  tool: string;
  question: string;
  message: string;
  labels: string[];
}

/** The MCP servers and the built-in browser of one run. */
export interface RunMcpManager extends McpManager {
  /** Fires when the run is cancelled. */
  readonly authenticationSignal: AbortSignal;
  /** Set once the run has read content through the built-in Google app. */
  readonly orvanteelGoogleRead: boolean;
  prepareForChat(workspaceRoot: string): Promise<McpChatContext | null>;
  /** Servers that the run does without because they don't answer. */
  readonly silentServers: readonly string[];
  /** Those of them that no run has told of yet. */
  readonly unansweredServers: readonly string[];
  /** Why the server is left out of this chat, if it is. */
  googleRefusal(serverName: string): string | undefined;
  refuse(request: ToolRequest): string | undefined;
  redirect(request: ToolRequest): ToolRequest;
  /** Where to sign in to the server, when it waits for that or has just refused a call. */
  chatAuthTarget(serverName: string, hasRefusedCall?: boolean): string | undefined;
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
}
