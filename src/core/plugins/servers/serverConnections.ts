import type { McpManagerOptions } from '../../mcp/cliMcpManager.ts';
import type { McpConfigSource } from '../../mcp/serverConfig.ts';
import { cancelPluginAttempts } from './connectionAttempts.ts';
import {
  busyPlugins,
  installedPlugins,
  pluginServerName,
  pluginServerSource,
  type PluginServerSource,
} from '../installedPlugins.ts';
import { PluginAwareMcpManager } from './pluginAwareMcpManager.ts';
import type { PluginConnector } from '../pluginServices.ts';
import { pluginGoogleAppPhase } from './serverPhases.ts';
import { clearChildSecret, forgetGoogleSignIn, forgetServerSignIn } from './serverSignIns.ts';

/** The servers of the plugins that are enabled. */
export async function pluginServers(): Promise<PluginServerSource[]> {
  return (await installedPlugins())
    .filter(({ id, enabled }) => enabled && !busyPlugins.has(id))
    .map(pluginServerSource);
}

/** Knows one server of a plugin and no other. */
export class PluginConnectionManager extends PluginAwareMcpManager implements PluginConnector {
  readonly #onlyServer: string;

  constructor(onlyServer: string, options: Pick<McpManagerOptions, 'serverEnabled'>) {
    super(options);
    this.#onlyServer = onlyServer;
  }

  protected override async readConfigSources(): Promise<McpConfigSource[]> {
    const name = this.#onlyServer;
    return (await pluginServers())
      .filter(({ config }) => Object.hasOwn(config, name))
      .map(source => ({ ...source, config: { [name]: source.config[name] } }));
  }
}

/** Signs the user out of the plugin's server, and answers how it can be connected again. */
export async function disconnectPlugin(
  pluginId: string,
  serverKey: string,
  workspaceRoot: string,
  manager: Pick<PluginConnector, 'signOutForSession'>,
): Promise<'disabled' | 'auth' | 'register'> {
  await cancelPluginAttempts(pluginId, serverKey);
  const plugin = (await installedPlugins()).find(({ id }) => id === pluginId);
  if (!plugin?.enabled) return 'disabled';
  const serverName = pluginServerName(pluginId, serverKey);

  if ('childEnv' in plugin && Object.hasOwn(plugin.childEnv ?? {}, serverKey)) {
    if (busyPlugins.has(pluginId)) throw new Error('This plugin is busy.');
    busyPlugins.add(pluginId);
    try {
      // One may have begun while the plugins were being read.
      await cancelPluginAttempts(pluginId, serverKey);
      await clearChildSecret(plugin, serverKey);
    } finally {
      busyPlugins.delete(pluginId);
    }
    return 'auth';
  }

  const { source, sourcePath, config } = pluginServerSource(plugin);
  const server = Object.hasOwn(config, serverName) ? config[serverName] : undefined;
  if (!server) return 'disabled';
  await forgetGoogleSignIn(sourcePath, serverName, server.url);
  // It fails for a server that isn't signed in. What is stored goes in any case.
  await manager.signOutForSession(workspaceRoot, serverName).catch(() => {});
  await forgetServerSignIn(source, sourcePath, serverName, server, false);
  return (await pluginGoogleAppPhase(serverName, server.url)) === 'missing' ? 'register' : 'auth';
}
