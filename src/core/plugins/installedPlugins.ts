import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { McpConfigSource } from '../mcp/serverConfig.ts';
import { isMissingFileError } from '../storage/files/fileErrors.ts';
import { readTextIfPresent } from '../storage/files/readText.ts';
import { createFile } from '../storage/files/createFile.ts';
import { getOrvanteelHomeDir, hashText } from '../storage/identity.ts';
import { isEntrySlug, isObjectId, validEntry, type CatalogEntry } from './catalog/catalogEntry.ts';
import { assertManifest } from './catalog/catalogPackage.ts';
import { currentEntries } from './catalog/catalogState.ts';
import { validCommunityEntry, type CommunityEntry } from './community/communityEntry.ts';
import { DISABLED_FILE, RECEIPT_FILE } from './download/packageFiles.ts';
import { readTogether } from './readTogether.ts';

export type PluginEntry = CatalogEntry | CommunityEntry;
export type InstalledPlugin = PluginEntry & { installed: true; enabled: boolean };

export interface PluginServerSource extends McpConfigSource {
  config: Record<string, { url: string }>;
}

/** The plugins that are being installed, removed or switched, by their ids. */
export const busyPlugins = new Set<string>();

export function pluginsFolder(): string {
  return join(getOrvanteelHomeDir(), 'desktop', 'plugins');
}

export function installFolder({ id, revision }: Pick<PluginEntry, 'id' | 'revision'>): string {
  return join(pluginsFolder(), id, revision);
}

/** Tells whether what would be installed is what the user has seen. The entry must be as it was read: the order of its fields counts. */
export function listingFingerprint(entry: PluginEntry): string {
  return hashText(JSON.stringify(entry));
}

/**
 * The entries of the installed plugins, read afresh. A damaged plugin is logged and left out: it must not cost the user
 * the others. `catalog` are the entries of the default catalogue, where the caller has them.
 */
export function installedEntries(catalog?: CatalogEntry[]): Promise<PluginEntry[]> {
  return catalog ? readInstalled(catalog) : readInstalledTogether();
}

/** All servers of a chat ask at the same time. */
const readInstalledTogether = readTogether(() => readInstalled());

async function readInstalled(catalog?: CatalogEntry[]): Promise<PluginEntry[]> {
  let offered: Promise<CatalogEntry[]> | undefined;
  const findOffered = async (id: string, revision: string) =>
    (await (offered ??= catalog ? Promise.resolve(catalog) : currentEntries())).find(
      entry => entry.id === id && entry.revision === revision,
    );
  const readPlugin = async (id: string) => {
    const revisions = (await listFolders(join(pluginsFolder(), id))).filter(isObjectId);
    return Promise.all(
      revisions.map(revision => readReceipt(id, revision, findOffered).catch(logged(id, undefined))),
    );
  };
  const ids = (await listFolders(pluginsFolder())).filter(isEntrySlug);
  const entries = await Promise.all(ids.map(id => readPlugin(id).catch(logged(id, []))));
  return entries.flat().filter(entry => entry !== undefined);
}

export async function installedPlugins(catalog?: CatalogEntry[]): Promise<InstalledPlugin[]> {
  return (await installedEntries(catalog)).map(entry => ({
    ...entry,
    installed: true,
    enabled: !existsSync(join(installFolder(entry), DISABLED_FILE)),
  }));
}

/** Among all MCP servers. */
export function pluginServerName(id: string, serverKey: string): string {
  return `plugin-${id}-${serverKey}`;
}

/** There is no such file, but sign-ins belong to the file that configures their server. */
export function pluginServersFile(plugin: Pick<PluginEntry, 'id' | 'revision'>): string {
  return join(installFolder(plugin), 'mcp.json');
}

/** The servers that the plugin brings along, without those that nobody can sign in to yet. */
export function pluginServerSource(plugin: PluginEntry): PluginServerSource {
  const unavailable = 'unavailable' in plugin ? (plugin.unavailable ?? {}) : {};
  const servers = Object.entries(plugin.servers).filter(([key]) => !Object.hasOwn(unavailable, key));
  return {
    source: 'override',
    sourcePath: pluginServersFile(plugin),
    config: Object.fromEntries(servers.map(([key, url]) => [pluginServerName(plugin.id, key), { url }])),
  };
}

async function readReceipt(
  id: string,
  revision: string,
  findOffered: (id: string, revision: string) => Promise<CatalogEntry | undefined>,
): Promise<PluginEntry | undefined> {
  const folder = installFolder({ id, revision });
  const text = await readTextIfPresent(join(folder, RECEIPT_FILE));
  const entry: unknown = text === null ? await findOffered(id, revision) : JSON.parse(text);
  if (!validEntry(entry) && !validCommunityEntry(entry)) return undefined;
  if (entry.id !== id || entry.revision !== revision) return undefined;
  if (text === null) {
    // Installed before there were receipts.
    await assertManifest(folder, entry);
    await createFile(join(folder, RECEIPT_FILE), JSON.stringify(entry));
  }
  return entry;
}

const logged =
  <Nothing>(id: string, nothing: Nothing) =>
  (error: unknown) => {
    console.warn(`[Desktop] Skipped damaged plugin ${id}:`, error);
    return nothing;
  };

/** None where there is no such folder. */
export async function listFolders(path: string): Promise<string[]> {
  const entries = await readdir(path, { withFileTypes: true }).catch(error => {
    if (isMissingFileError(error)) return [];
    throw error;
  });
  return entries.filter(entry => entry.isDirectory()).map(({ name }) => name);
}
