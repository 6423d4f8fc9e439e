import type { PluginCard } from '../../protocol/conversation/prompts.ts';
import type { AgentSkill } from '../library/promptLibraries.ts';
import type { ManualSkill } from '../library/manualSkills.ts';
import type { McpManager } from '../mcp/mcpManager.ts';

/** Knows one server of a plugin and no other. */
export interface PluginConnector extends McpManager {
  /** The saved sign-in was not accepted any more when it had to be renewed. */
  readonly refreshRefused: boolean;
  signOutForSession(workspaceRoot: string, serverName: string): Promise<void>;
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
  /** Skills that the agent may read; only those whose server is among the given ones, where they need one. */
  pluginAgentSkills(serverNames: Set<string>): Promise<AgentSkill[]>;
  /** Why the plugin's server can't be signed in to from a chat. */
  pluginNeedsItsPage(serverName: string, url: string): Promise<string | undefined>;
  pluginCard(serverName: string, url: string): Promise<PluginCard | undefined>;
  createConnectionManager(
    serverName: string,
    options: { serverEnabled: Record<string, boolean> },
  ): PluginConnector;
  /** Fails while the plugin is being changed, and while another attempt for this server goes on. */
  openPluginAttempt(pluginId: string, serverKey: string): AbortSignal;
  closePluginAttempt(pluginId: string, serverKey: string): void;
  /** Resolves once the attempts have ended. */
  cancelPluginAttempts(pluginId: string, serverKey: string): Promise<void>;
  disconnectPlugin(
    pluginId: string,
    serverKey: string,
    workspaceRoot: string,
    manager: PluginConnector,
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
