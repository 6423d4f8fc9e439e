import {
  addMarketplace,
  checkForPlugins,
  dropMarketplace,
  inspectPlugin,
} from '../../core/plugins/community/communityPlugins.ts';
import { changePlugin } from '../../core/plugins/pluginChanges.ts';
import { listPlugins } from '../../core/plugins/pluginListing.ts';
import { pluginSignInProblem, usesOwnGoogleApp } from '../../core/plugins/servers/serverPhases.ts';
import type { Services } from '../services.ts';
import type { Requests } from './requests.ts';

/** Plugins and the marketplaces that they come from. */
export function answerPluginRequests(requests: Requests, { settings }: Services) {
  requests.answer({
    'desktop:list-plugins': () => listPlugins(),
    'desktop:check-plugin-catalog': force => checkForPlugins(force === true),
    'desktop:inspect-plugin': id => inspectPlugin(String(id)),
    'desktop:add-plugin-marketplace': repo => addMarketplace(repo),
    'desktop:remove-plugin-marketplace': repo => dropMarketplace(repo),
    'desktop:change-plugin': async (id, action, fingerprint) => {
      await changePlugin(String(id), action, fingerprint);
      settings.onPluginChanged();
    },
    'desktop:plugin-own-google-app': (id, server) => usesOwnGoogleApp(String(id), String(server)),
    'desktop:plugin-sign-in-problem': (id, server) => pluginSignInProblem(String(id), String(server)),
    'desktop:plugin-connection': (id, server, action, token) =>
      settings.pluginConnection(id, server, action, token),
  });
}
