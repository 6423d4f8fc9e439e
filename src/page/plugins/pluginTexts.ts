import type { PluginListingRow } from '../../protocol/settings/plugins.ts';

const DEFAULT_CATEGORY = 'More plugins';

/** Community plugins have none: they stand in a section of their own. */
export function pluginCategory({ community, category }: PluginListingRow): string | undefined {
  return community ? undefined : category || DEFAULT_CATEGORY;
}

/** In the order in which they come up, those without a category last. */
export function pluginCategories(plugins: PluginListingRow[]): string[] {
  const categories = new Set(plugins.map(pluginCategory).filter(category => category !== undefined));
  if (categories.delete(DEFAULT_CATEGORY)) categories.add(DEFAULT_CATEGORY);
  return [...categories];
}

/** The keys of all its servers, first those that are reached by an address. */
export function pluginServerNames({ servers, childEnv }: PluginListingRow): string[] {
  return [...new Set([...Object.keys(servers), ...Object.keys(childEnv ?? {})])];
}

export function pluginKindLabel(plugin: PluginListingRow): string {
  return pluginServerNames(plugin).length > 0 ? 'Connector' : 'Skills';
}

export function urlHost(url: string): string {
  return URL.parse(url)?.host || url;
}

export function serverSignInLabel(plugin: PluginListingRow, server: string): string {
  switch (plugin.connect[server]) {
    case 'token':
      return plugin.bearer?.[server]?.title ?? 'Access token';
    case 'local':
      return plugin.childEnv?.[server]?.title ?? 'Token';
    case 'client':
      return 'Your own OAuth client';
    case 'google':
      return 'Google sign-in';
    case 'unavailable':
      return 'Not available yet';
    default:
      return 'Browser sign-in';
  }
}

export function marketplacePage(repo: string): string {
  return `https://github.com/${repo}`;
}
