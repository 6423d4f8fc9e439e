import type { PluginCard } from '../../protocol/conversation/prompts.ts';
import { pluginCatalog } from './catalog/catalogState.ts';
import { installedPlugins, pluginServerName } from './installedPlugins.ts';
import { listingRow } from './pluginRows.ts';

/** It is kept with the question that shows it. */
const MAX_ICON_LENGTH = 96 * 1024;

/** Says whose server the user is asked to sign in to. */
export async function pluginCard(serverName: string, url: string): Promise<PluginCard | undefined> {
  const plugin = (await installedPlugins()).find(({ id, servers }) =>
    Object.entries(servers).some(
      ([key, address]) => pluginServerName(id, key) === serverName && address === url,
    ),
  );
  if (!plugin) return undefined;
  const { name, publisher, description, iconUrl, community } = await pluginCatalog.read(folder =>
    listingRow(plugin, plugin, folder),
  );
  return {
    ...{ name, publisher, description },
    ...(iconUrl && iconUrl.length <= MAX_ICON_LENGTH && { iconUrl }),
    ...(community && { community: true, host: new URL(url).host }),
  };
}
