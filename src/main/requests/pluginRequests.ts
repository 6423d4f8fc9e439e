import type { Services } from '../services.ts';
import { refuseAsMissing, type Requests } from './requests.ts';

/** Plugins and the marketplaces that they come from. */
export function answerPluginRequests(requests: Requests, { settings }: Services) {
  const plugins = () => refuseAsMissing('plugins');
  requests.answer({
    'desktop:list-plugins': plugins,
    'desktop:check-plugin-catalog': plugins,
    'desktop:inspect-plugin': plugins,
    'desktop:add-plugin-marketplace': plugins,
    'desktop:remove-plugin-marketplace': plugins,
    'desktop:change-plugin': plugins,
    'desktop:plugin-own-google-app': plugins,
    'desktop:plugin-connection': (id, server, action, token) =>
      settings.pluginConnection(id, server, action, token),
  });
}
