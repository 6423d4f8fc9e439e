import { randomUUID } from 'node:crypto';
import { mkdir, mkdtemp, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { PluginChange } from '../../protocol/settings/plugins.ts';
import { isMissingFileError } from '../storage/files/fileErrors.ts';
import { removeDirectoryIfEmpty } from '../storage/files/folders.ts';
import { createFile } from '../storage/files/createFile.ts';
import type { CatalogEntry } from './catalog/catalogEntry.ts';
import { assertManifest, copyCatalogTree } from './catalog/catalogPackage.ts';
import { entriesIn, pluginCatalog } from './catalog/catalogState.ts';
import { communityDataFolder, downloadCommunityPlugin } from './community/communityDownload.ts';
import { communityFailure } from './community/communityPlugins.ts';
import { cancelPluginAttempts } from './servers/connectionAttempts.ts';
import { downloadPackage } from './catalog/gitHubPackage.ts';
import {
  busyPlugins,
  installedEntries,
  installFolder,
  listFolders,
  listingFingerprint,
  pluginServerSource,
  type PluginEntry,
} from './installedPlugins.ts';
import { communityIdPrefix } from './listingTexts.ts';
import { DISABLED_FILE, RECEIPT_FILE } from './download/packageFiles.ts';
import { forgetReviewed, reviewedPlugins } from './community/reviewedPlugins.ts';
import { removeSavedToolLists } from './servers/savedToolLists.ts';
import { clearChildSecret, forgetGoogleSignIn, forgetServerSignIn } from './servers/serverSignIns.ts';

/** Never read as an installed plugin. */
const STAGING_PREFIX = '.install-';

/** The plugin itself is as it should be; nothing went wrong with its download. */
class PluginChangeRefused extends Error {}

/** An install needs the fingerprint of what the user was shown. */
export async function changePlugin(id: string, action: PluginChange, fingerprint?: string): Promise<void> {
  const requireSeen = (entry: PluginEntry | undefined) => {
    if (entry && listingFingerprint(entry) === fingerprint) return entry;
    throw new Error('Plugin changed. Review it again before installing.');
  };
  if (action === 'install' && id.startsWith(communityIdPrefix)) {
    const entry = requireSeen(reviewedPlugins.get(id)?.entry);
    return applyPluginChange(action, entry).catch(error => {
      throw error instanceof PluginChangeRefused ? error : communityFailure(error);
    });
  }
  await pluginCatalog.read(async folder => {
    const catalog = await entriesIn(folder);
    const offered = action === 'install' ? catalog : await installedEntries(catalog);
    const entry = offered.find(each => each.id === id);
    await applyPluginChange(action, action === 'install' ? requireSeen(entry) : entry, folder);
  });
}

async function applyPluginChange(
  action: PluginChange,
  entry: PluginEntry | undefined,
  catalogFolder?: string,
): Promise<void> {
  const changes = { install, remove, enable, disable };
  if (!entry || !Object.hasOwn(changes, action)) throw new Error('Unknown plugin action');
  if (busyPlugins.has(entry.id)) throw new PluginChangeRefused('Plugin is busy');
  busyPlugins.add(entry.id);
  try {
    await changes[action](entry, catalogFolder);
  } finally {
    busyPlugins.delete(entry.id);
  }
}

async function install(entry: PluginEntry, catalogFolder: string | undefined) {
  const installed = (await installedEntries()).find(({ id }) => id === entry.id);
  if (installed?.revision === entry.revision) return;
  if (installed) throw new PluginChangeRefused('This plugin is already installed.');
  const folder = installFolder(entry);
  const staging = await createStagingFolder(entry);
  try {
    const target = join(staging, 'package');
    await mkdir(target);
    await writePackage(entry, { staging, target, folder, catalogFolder });
    if (!(await createFile(join(target, RECEIPT_FILE), JSON.stringify(entry)))) {
      throw new Error('Unsupported package path or file type');
    }
    // A folder that is no installed plugin was left by an interrupted removal, or is damaged.
    await takeAway(folder);
    await rename(target, folder);
  } finally {
    await deleteStagingFolders(entry);
    await removeDirectoryIfEmpty(dirname(folder));
  }
}

async function writePackage(
  entry: PluginEntry,
  place: { staging: string; target: string; folder: string; catalogFolder: string | undefined },
) {
  const { staging, target, folder, catalogFolder } = place;
  if ('community' in entry) {
    await downloadCommunityPlugin(entry, target, folder);
    await mkdir(communityDataFolder(entry.id), { recursive: true });
    return;
  }
  if (entry.source.startsWith('catalog:')) await copyPackage(entry, catalogFolder!, target);
  else await downloadPackage(entry, staging, target);
  await assertManifest(target, entry);
}

async function copyPackage({ source, tree, revision }: CatalogEntry, catalogFolder: string, target: string) {
  const copied = await copyCatalogTree(catalogFolder, source, target);
  if (copied !== tree || revision !== tree) throw new Error('Package integrity check failed');
}

async function remove(entry: PluginEntry) {
  await endLocalServers(entry);
  const { source, sourcePath, config } = pluginServerSource(entry);
  for (const [name, { url }] of Object.entries(config as Record<string, { url: string }>)) {
    await forgetGoogleSignIn(sourcePath, name, url);
    await forgetServerSignIn(source, sourcePath, name, { url }, true);
  }
  await removeSavedToolLists(entry);
  await takeAway(installFolder(entry));
  await deleteStagingFolders(entry);
  if ('community' in entry) {
    await deleteLeftOver(communityDataFolder(entry.id));
    forgetReviewed(entry.id);
  }
  await removeDirectoryIfEmpty(dirname(installFolder(entry)));
}

async function disable(entry: PluginEntry) {
  await endLocalServers(entry);
  await writeFile(join(installFolder(entry), DISABLED_FILE), '');
}

async function enable(entry: PluginEntry) {
  await rm(join(installFolder(entry), DISABLED_FILE), { force: true });
}

/** They also lose the tokens that the user gave them. */
async function endLocalServers(entry: PluginEntry) {
  await cancelPluginAttempts(entry.id);
  const keys = 'childEnv' in entry ? Object.keys(entry.childEnv ?? {}) : [];
  for (const key of keys) await clearChildSecret(entry, key);
}

async function createStagingFolder(entry: PluginEntry): Promise<string> {
  const folder = dirname(installFolder(entry));
  await mkdir(folder, { recursive: true });
  return mkdtemp(join(folder, STAGING_PREFIX));
}

/** Also those of changes that were interrupted. */
async function deleteStagingFolders(entry: PluginEntry) {
  const folder = dirname(installFolder(entry));
  const names = (await listFolders(folder)).filter(name => name.startsWith(STAGING_PREFIX));
  for (const name of names) await deleteLeftOver(join(folder, name));
}

/**
 * The change has worked even when something stays, such as a file that a plugin's script has made as another user: nobody
 * takes it for a plugin.
 */
async function deleteLeftOver(folder: string) {
  await rm(folder, { recursive: true, force: true }).catch(error => {
    console.warn('[Desktop] Could not delete what a plugin has left:', error);
  });
}

/** At once it is no plugin any more, however far the deletion of the staging folders gets. */
async function takeAway(folder: string) {
  try {
    // Only the name changes: a full disk has no room for a new folder.
    await rename(folder, join(dirname(folder), STAGING_PREFIX + randomUUID()));
  } catch (error) {
    // The folders of a container's image can't be renamed. Elsewhere, what keeps one from that would keep files of it, too.
    if ((error as NodeJS.ErrnoException).code === 'EXDEV') await rm(folder, { recursive: true });
    else if (!isMissingFileError(error)) throw error;
  }
}
