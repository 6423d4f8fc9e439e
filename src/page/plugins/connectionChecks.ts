import type { PluginConnectionState } from '../../protocol/settings/settingsRequests.ts';

const runningChecks = new Map<string, Promise<PluginConnectionState>>();

/** How a plugin's server is connected. The main process refuses a second check while one runs; whoever leaves a plugin
 *  and comes back gets the answer to the first. */
export function checkConnection(pluginId: string, server: string): Promise<PluginConnectionState> {
  const key = JSON.stringify([pluginId, server]);
  const running = runningChecks.get(key);
  if (running) return running;
  const check = orvanteelDesktop
    .pluginConnection(pluginId, server, 'check')
    .finally(() => runningChecks.delete(key));
  runningChecks.set(key, check);
  return check;
}
