import {
  addMarketplace,
  checkForPlugins,
  dropMarketplace,
  inspectPlugin,
} from '../../core/plugins/communityPlugins.ts';
import { listPlugins } from '../../core/plugins/pluginListing.ts';
import type { Services } from '../services.ts';
import { refuseAsMissing, type Requests } from './requests.ts';

/** Plugins and the marketplaces that they come from. */
export function answerPluginRequests(requests: Requests, { settings }: Services) {
  const plugins = () => refuseAsMissing('plugins');
  requests.answer({
    'desktop:list-plugins': () => listPlugins(),
    'desktop:check-plugin-catalog': force => checkForPlugins(force === true),
    'desktop:inspect-plugin': id => inspectPlugin(String(id)),
    'desktop:add-plugin-marketplace': repo => addMarketplace(repo),
    'desktop:remove-plugin-marketplace': repo => dropMarketplace(repo),
    'desktop:change-plugin': plugins,
    'desktop:plugin-own-google-app': plugins,
    'desktop:plugin-connection': (id, server, action, token) =>
      settings.pluginConnection(id, server, action, token),
  });
}
