import type { ThirdPartyDiscovery } from '../../protocol/settings.ts';
import type {
  ExternalSkill,
  LibraryKind,
  LibraryScope,
  McpServerStatus,
  ScopedItem,
} from '../../protocol/settingsRequests.ts';
import type { ManualSkill } from '../chat/chatHost.ts';

// What the settings need of the MCP servers, the plugins and the library of rules, skills and commands.
// `withoutNeighbours.ts` has truthful stand-ins for what a build lacks.

export interface McpServices {
  /** Knows the user's servers, and the project's when the workspace is trusted. Dispose of it after use. */
  createManager(options: {
    workspaceTrusted: boolean;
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
  /** Connects every enabled server; those that can't be reached say so in their row. */
  getStatus(workspaceRoot: string): Promise<McpServerStatus[]>;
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

export function isMcpAuthCancelled(error: unknown): boolean {
  return error instanceof Error && error.name === 'McpAuthCancelled';
}

/** Knows one server of a plugin and no other. */
export interface PluginConnectionManager extends McpManager {
  /** The saved sign-in was not accepted any more when it had to be renewed. */
  readonly refreshRefused: boolean;
  connectDeclaredBearer(
    workspaceRoot: string,
    serverName: string,
    url: string,
    token: unknown,
    signal: AbortSignal,
  ): Promise<unknown>;
  /** Without a token it takes the saved one, and answers false when there is none that works. */
  connectDeclaredChild(
    workspaceRoot: string,
    serverName: string,
    token: unknown,
    signal: AbortSignal,
  ): Promise<boolean>;
  connectGoogleOwnApp: ConnectWithFields;
  connectDeclaredRegistration: ConnectWithFields;
}

type ConnectWithFields = (
  workspaceRoot: string,
  serverName: string,
  url: string,
  fields: Record<string, unknown>,
  signal: AbortSignal,
  openBrowser: (url: string) => Promise<void>,
) => Promise<unknown>;

export interface PluginServices {
  createConnectionManager(
    serverName: string,
    options: { serverEnabled: Record<string, boolean> },
  ): PluginConnectionManager;
  /** Fails while the plugin is being changed, and while another attempt for this server goes on. */
  openPluginAttempt(pluginId: string, serverKey: string): AbortSignal;
  closePluginAttempt(pluginId: string, serverKey: string): void;
  /** Resolves once the attempts have ended. */
  cancelPluginAttempts(pluginId: string, serverKey: string): Promise<void>;
  disconnectPlugin(
    pluginId: string,
    serverKey: string,
    workspaceRoot: string,
    manager: PluginConnectionManager,
  ): Promise<'disabled' | 'auth' | 'register'>;
  /** "none" for a server that doesn't run on this machine. */
  pluginChildPhase(
    pluginId: string,
    serverKey: string,
  ): Promise<'none' | 'disabled' | 'running' | 'saved' | 'auth'>;
  /** Of the plugins that are enabled. */
  pluginServers(): Promise<{ config: Record<string, { url?: string }> }[]>;
  /** The server takes a token instead of a sign-in in the browser. */
  pluginBearerBlocksOAuth(serverName: string, url: string): Promise<boolean>;
  /** Whether the server wants the details of an app of the user's own, and has them. */
  pluginRegistrationPhase(serverName: string, url: string): Promise<'none' | 'missing' | 'saved'>;
  pluginGoogleAppPhase(serverName: string, url: string): Promise<'none' | 'saved' | 'missing' | 'optional'>;
  pluginSkills(): Promise<ManualSkill[]>;
}

interface NewScopedItem {
  workspaceRoot?: string;
  kind: LibraryKind;
  scope: LibraryScope;
  name: string;
  content: string;
  enabled: boolean;
}

export interface LibraryServices {
  listScopedItems(
    workspaceRoot: string | undefined,
    scope: LibraryScope | 'all',
    kind?: LibraryKind,
  ): Promise<ScopedItem[]>;
  createScopedItem(input: NewScopedItem): Promise<ScopedItem>;
  updateScopedItem(input: NewScopedItem & { path: string }): Promise<ScopedItem>;
  deleteScopedItem(
    input: Pick<NewScopedItem, 'workspaceRoot' | 'kind' | 'scope'> & { path: string },
  ): Promise<void>;
  /** The enabled ones, one for each slug. */
  listScopedCommands(
    workspaceRoot: string,
  ): Promise<{ name: string; slug: string; scope: LibraryScope; description?: string }[]>;
  discoverExternalSkills(
    workspaceRoot: string | undefined,
    discovery: ThirdPartyDiscovery,
  ): Promise<ExternalSkill[]>;
  importExternalSkill(input: {
    workspaceRoot?: string;
    sourcePath: string;
    targetScope: LibraryScope;
    name?: string;
  }): Promise<{ path: string; name: string }>;
}
