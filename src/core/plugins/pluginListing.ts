import type { PluginListSnapshot } from '../../protocol/plugins.ts';
import type { CatalogEntry } from './catalogEntry.ts';
import { entriesIn, pluginCatalog } from './catalogState.ts';
import { installedPlugins, type InstalledPlugin } from './installedPlugins.ts';
import { readMarketplaces } from './marketplaces.ts';
import { listingRow, marketplaceRow } from './pluginRows.ts';

/** All plugins that there are: those of the default catalogue, the installed ones, and those of the marketplaces. */
export function listPlugins(): Promise<PluginListSnapshot> {
  return pluginCatalog.read(async folder => {
    const [[catalog, installed], marketplaces] = await Promise.all([
      entriesIn(folder).then(async entries => [entries, await installedPlugins(entries)] as const),
      readMarketplaces(),
    ]);
    const installedIds = new Set(installed.map(({ id }) => id));
    const catalogIds = new Set(catalog.map(({ id }) => id));
    const rows = await Promise.all([
      ...catalog.map(entry => {
        const plugin = installed.find(({ id }) => id === entry.id);
        return plugin
          ? installedRow(withCurrentTexts(plugin, entry), folder)
          : listingRow(entry, { installed: false, enabled: false }, folder);
      }),
      ...installed.filter(({ id }) => !catalogIds.has(id)).map(plugin => installedRow(plugin, folder)),
    ]);
    return {
      rows: rows.concat(
        marketplaces.flatMap(marketplace =>
          marketplace.plugins
            .filter(({ id }) => !installedIds.has(id))
            .map(listing => marketplaceRow(marketplace, listing)),
        ),
      ),
      status: catalog.length > 0 ? 'ready' : pluginCatalog.checking ? 'loading' : 'unavailable',
      marketplaces: marketplaces.map(({ repo, name, title }) => ({ repo, name, ...(title && { title }) })),
    };
  });
}

function installedRow(plugin: InstalledPlugin, catalogFolder: string | undefined) {
  return listingRow(plugin, plugin, catalogFolder);
}

/** The catalogue may describe a plugin better than it did when that was installed. */
function withCurrentTexts(plugin: InstalledPlugin, entry: CatalogEntry): InstalledPlugin {
  const { category, longDescription, links, icon } = entry;
  return { ...plugin, category, longDescription, links, icon } as InstalledPlugin;
}
