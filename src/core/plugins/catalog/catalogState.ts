import { createTemporaryFolder } from '../../temporaryFolder.ts';
import { readTogether } from '../readTogether.ts';
import type { CatalogEntry } from './catalogEntry.ts';
import { readEntries, verifyCatalog } from './catalogIndex.ts';
import { PluginCatalog } from './pluginCatalog.ts';

interface CatalogSettings {
  packaged: boolean;
  /** Without one, this process gets a folder of its own. */
  cacheFolder?: string;
  /** A catalogue that lies beside the checkout. */
  siblingFolder: string;
  /** There is a new copy of the catalogue. */
  activated(): void;
}

let settings: CatalogSettings = { packaged: true, siblingFolder: '', activated() {} };
let ownCacheFolder: Promise<string> | undefined;

/** To be called once, before anybody reads the catalogue. */
export function configurePluginCatalog(chosen: CatalogSettings): void {
  settings = chosen;
}

/** The one that the whole process shares. */
export const pluginCatalog = new PluginCatalog({
  cache: () => settings.cacheFolder ?? (ownCacheFolder ??= createTemporaryFolder()),
  usable: async folder => (await readEntries(folder)).length > 0,
  validate: verifyCatalog,
  activated: () => settings.activated(),
  packaged: () => settings.packaged,
  sibling: () => settings.siblingFolder,
});

/** What the catalogue offers now; nothing when it can't be read. */
export const currentEntries = readTogether(() => pluginCatalog.read(entriesIn));

/** The same for whoever is reading the catalogue already. */
export async function entriesIn(folder: string | undefined): Promise<CatalogEntry[]> {
  try {
    return await readEntries(folder);
  } catch (error) {
    console.warn('[Desktop] Failed to read the plugin catalog:', error);
    return [];
  }
}
