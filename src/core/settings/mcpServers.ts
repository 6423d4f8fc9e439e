import { resolve } from 'node:path';
import type {
  McpOverview,
  McpServerConfig,
  ProjectMcpServer,
} from '../../protocol/settings/settingsRequests.ts';
import { isObject, trimmedText } from '../../protocol/values/values.ts';
import { desktopCredentials } from '../mcp/signIn/desktopCredentials.ts';
import { savedCredentialName } from '../mcp/signIn/savedCredentialName.ts';
import { untilAborted } from '../service/requests.ts';
import { loadConfig, type CliConfig } from '../storage/settings/config.ts';
import { getEffectiveSettings } from '../storage/settings/settingsFiles.ts';
import {
  getMcpConfigPath,
  readMcpServerConfigs,
  sanitizeMcpServerConfig,
  updateMcpServers,
} from '../mcp/mcpConfigFile.ts';
import { listProjectServers } from '../mcp/projectApprovals.ts';
import { projectMcpFile, type McpConfigSource } from '../mcp/serverConfig.ts';
import { isMcpAuthCancelled, type McpManager, type McpServices } from '../mcp/mcpManager.ts';
import type { ProjectManagers } from './projectManagers.ts';

export interface McpOverviewInput {
  config: CliConfig;
  workspaceRoot?: string;
  /** The project that a workspace belongs to. */
  getProjectRoot(workspaceRoot: string): Promise<string>;
  /** Connects to nobody. */
  localOnly?: boolean;
  /** Connects these only. */
  servers?: string[];
  /** Told each time when more is known. What has failed since the last answer isn't tried again then. */
  onKnown?: (overview: McpOverview) => void;
  /** Fires when nobody waits any more. What is found out is then kept for the next question, until `endWait`. */
  unwanted?: AbortSignal;
  /** Signs in to this server first. */
  signIn?: { name: string; url: string; signal: AbortSignal; openBrowser: (url: string) => Promise<void> };
}

/** The servers in the user's file and in the project's, and how each one is doing. */
export async function getMcpStatusAndServers(
  managers: ProjectManagers,
  input: McpOverviewInput,
): Promise<McpOverview> {
  const { config, workspaceRoot, localOnly, servers, onKnown, unwanted, signIn } = input;
  const stored = await readMcpServerConfigs(getMcpConfigPath(config));
  const mcpServers = Object.fromEntries(
    Object.entries(stored).map(([name, server]) => [name, shown(server)]),
  );
  const projectMcpServers = await getProjectMcpServers(workspaceRoot, input.getProjectRoot);
  const known = { mcpServers, projectMcpServers };
  if (!workspaceRoot || localOnly) return { ...known, status: [] };
  const options = {
    // Of what its repository configures, it starts only what the user has approved.
    workspaceTrusted: true,
    projectRoot: await input.getProjectRoot(workspaceRoot),
    configPathOverride: config.mcpConfigPath,
    serverEnabled: (await getEffectiveSettings(workspaceRoot)).mcp.serverEnabled,
  };
  const question = async (manager: McpManager) => {
    if (signIn) {
      const { name, url, signal, openBrowser } = signIn;
      signal.throwIfAborted();
      await manager.signInForSession(workspaceRoot, name, url, signal, openBrowser);
    }
    return manager.getStatus(workspaceRoot, {
      servers,
      keepsFailures: onKnown !== undefined,
      onKnown: status => onKnown?.({ ...known, status }),
    });
  };
  try {
    unwanted?.throwIfAborted();
    const answer = managers.ask(workspaceRoot, options, question, unwanted !== undefined);
    return { ...known, status: await untilAborted(answer, unwanted) };
  } catch (error) {
    if (isMcpAuthCancelled(error) || unwanted?.aborted) throw error;
    if (signIn) {
      throw new Error(
        'Could not authenticate or reconnect. Check that the server supports public OAuth client registration.',
        { cause: error },
      );
    }
    console.warn('[Desktop Settings] Failed to load MCP status:', error);
    return { ...known, status: [] };
  }
}

/** Those of the project's own file, with what the user has decided about them. */
export async function getProjectMcpServers(
  workspaceRoot: string | undefined,
  getProjectRoot: McpOverviewInput['getProjectRoot'],
): Promise<ProjectMcpServer[]> {
  if (!workspaceRoot) return [];
  return listProjectServers(await readProjectServers(workspaceRoot), await getProjectRoot(workspaceRoot));
}

/** As its own file has them; none where that can't be read. */
export async function readProjectServers(workspaceRoot: string): Promise<McpConfigSource> {
  const sourcePath = await projectMcpFile(workspaceRoot);
  if (!sourcePath) return { source: 'project', sourcePath: '', config: {} };
  const config = await readMcpServerConfigs(sourcePath).catch(error => {
    console.warn("[Desktop Settings] Failed to read the project's MCP servers:", error);
    return {};
  });
  return { source: 'project', sourcePath, config };
}

/** Adds, changes or removes a server in the user's file, or signs it out. */
export async function handleMcpSave(
  mcp: McpServices,
  message: { action?: unknown; name?: unknown; server?: unknown; url?: unknown },
): Promise<void> {
  const isNew = message.action === 'upsert';
  // Other programs and people write the file, too, and may have put blanks around a name.
  const name = isNew ? trimmedText(message.name) : message.name;
  if (typeof name !== 'string' || (isNew && !name)) throw new Error('Server name is required.');
  const config = await loadConfig();
  const path = getMcpConfigPath(config);

  await updateMcpServers(path, async servers => {
    const storedUrl = Object.hasOwn(servers, name) ? trimmedText(servers[name]?.url) : '';
    const forgetSignIn = async (isRemoved: boolean) => {
      if (storedUrl.toLowerCase().startsWith('https://')) {
        const source = trimmedText(config.mcpConfigPath) ? 'override' : 'user';
        const owner = { name, source, sourcePath: resolve(path), config: { url: storedUrl } } as const;
        await desktopCredentials().delete(savedCredentialName(owner));
      }
      await mcp.forgetSession(path, name, isRemoved);
    };

    if (message.action === 'signOut') {
      if (!storedUrl || storedUrl !== trimmedText(message.url)) {
        throw new Error('The MCP configuration changed. Refresh Settings and try again.');
      }
      await forgetSignIn(false);
      return undefined;
    }
    if (message.action === 'delete') {
      await forgetSignIn(true);
      const { [name]: _removed, ...others } = servers;
      return others;
    }
    const server = sanitizeMcpServerConfig(message.server);
    if (storedUrl && (server.url !== storedUrl || server.headers)) await forgetSignIn(true);
    return { ...servers, [name]: { ...server, ...hiddenFields(servers[name], server), ...server } };
  });
}

/**
 * What the stored server has and the form doesn't show, such as variables and headers with tokens. It stays with a server
 * of the same kind; another site gets nothing that was meant for this one.
 */
function hiddenFields(stored: unknown, server: McpServerConfig): object {
  if (!isObject(stored) || siteOf(stored) !== siteOf(server)) return {};
  const { command, args, url, ...hidden } = stored;
  return hidden;
}

/** Empty for a program. */
function siteOf({ url }: { url?: unknown }): string {
  const address = trimmedText(url);
  return URL.canParse(address) ? new URL(address).origin : address;
}

/** Whatever stands there for a server, which the user can still remove. */
function shown(server: unknown): McpServerConfig {
  const { url, command, ...others } = isObject(server) ? server : {};
  return {
    ...others,
    ...(typeof command === 'string' && { command }),
    ...(typeof url === 'string' && { url }),
  };
}
