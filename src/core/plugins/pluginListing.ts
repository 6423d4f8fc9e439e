import type { PluginListSnapshot } from '../../protocol/settings/plugins.ts';
import type { CatalogEntry } from './catalog/catalogEntry.ts';
import { entriesIn, pluginCatalog } from './catalog/catalogState.ts';
import { installedPlugins, type InstalledPlugin } from './installedPlugins.ts';
import { readMarketplaces } from './marketplaces/marketplaces.ts';
import { listingRow, marketplaceRow } from './pluginRows.ts';

/** All plugins that there are: those of the default catalogue, the installed ones, and those of the marketplaces. */
export async function listPlugins(): Promise<PluginListSnapshot> {
  const [marketplaces, { rows, status }] = await Promise.all([readMarketplaces(), listKnownPlugins()]);
  const installedIds = new Set(rows.filter(({ installed }) => installed).map(({ id }) => id));
  for (const marketplace of marketplaces) {
    for (const listing of marketplace.plugins) {
      if (!installedIds.has(listing.id)) rows.push(marketplaceRow(marketplace, listing));
    }
  }
  return {
    rows,
    status,
    marketplaces: marketplaces.map(({ repo, name, title }) => ({ repo, name, ...(title && { title }) })),
  };
}

/** Those of the default catalogue, in its order, and all others that are installed. */
function listKnownPlugins(): Promise<Pick<PluginListSnapshot, 'rows' | 'status'>> {
  return pluginCatalog.read(async folder => {
    const catalog = await entriesIn(folder);
    const installed = await installedPlugins(catalog);
    const catalogIds = new Set(catalog.map(({ id }) => id));
    const rows = await Promise.all([
      ...catalog.map(entry => {
        const plugin = installed.find(({ id }) => id === entry.id);
        return plugin
          ? listingRow(withCurrentTexts(plugin, entry), plugin, folder)
          : listingRow(entry, { installed: false, enabled: false }, folder);
      }),
      ...installed.filter(({ id }) => !catalogIds.has(id)).map(plugin => listingRow(plugin, plugin, folder)),
    ]);
    const isWhole = catalog.length > 0 || !pluginCatalog.isNamed;
    const status = isWhole ? 'ready' : pluginCatalog.checking ? 'loading' : 'unavailable';
    return { rows, status };
  });
}

/** The catalogue may describe a plugin better than it did when that was installed. */
function withCurrentTexts(plugin: InstalledPlugin, entry: CatalogEntry): InstalledPlugin {
  const { category, longDescription, links, icon } = entry;
  return { ...plugin, category, longDescription, links, icon } as InstalledPlugin;
}
