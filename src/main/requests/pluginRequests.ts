/*
 * Passes the page's requests about plugins and their marketplaces on to the plugin functions, and
 * those about a plugin's connection to the settings service.
 */
import {
  addMarketplace,
  checkForPlugins,
  dropMarketplace,
  inspectPlugin,
} from '../../core/plugins/community/communityPlugins.ts';
import { changePlugin } from '../../core/plugins/pluginChanges.ts';
import { listPlugins } from '../../core/plugins/pluginListing.ts';
import { pluginSignInProblem, usesOwnGoogleApp } from '../../core/plugins/servers/serverPhases.ts';
import type { PluginRequests } from '../../protocol/bridge/desktopApi.ts';
import type { Services } from '../services.ts';
import type { HandlersOf } from './requests.ts';

export function pluginRequests({ settings }: Services): HandlersOf<PluginRequests> {
  return {
    listPlugins: () => listPlugins(),
    // Only a real true forces the check; any other value counts as false.
    checkPluginCatalog: force => checkForPlugins(force === true),
    inspectPlugin: id => inspectPlugin(String(id)),
    addPluginMarketplace: repo => addMarketplace(repo),
    removePluginMarketplace: repo => dropMarketplace(repo),
    changePlugin: async (id, action, fingerprint) => {
      // Awaited first, so that the settings hear of a change once it is made. If it fails, the
      // page gets the error and the settings hear nothing.
      await changePlugin(String(id), action, fingerprint);
      settings.onPluginChanged();
    },
    pluginUsesOwnGoogleApp: (id, server) => usesOwnGoogleApp(String(id), String(server)),
    pluginSignInProblem: (id, server) => pluginSignInProblem(String(id), String(server)),
    pluginConnection: (id, server, action, token) => settings.pluginConnection(id, server, action, token),
  };
}
