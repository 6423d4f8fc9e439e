/*
 * Works out which folders a plugin's servers use for their tool lists and removes them from each
 * project's descriptor roots, sparing names that another installed plugin shares. Folders that are
 * already gone are no error, so a removal that broke off can be repeated.
 */
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isDescriptorRoot } from '../../mcp/descriptorFiles.ts';
import { sanitizeFolderName } from '../../mcp/serverConfig.ts';
import { isMissingFileError } from '../../storage/files/fileErrors.ts';
import { getWorkspacesStorageRoot } from '../../storage/identity.ts';
import { installedEntries, pluginServerName, type PluginEntry } from '../installedPlugins.ts';

/** Deletes what conversations were told of the tools of a plugin, in all projects. */
export async function removeSavedToolLists(entry: PluginEntry): Promise<void> {
  // Compared by id, so it makes no difference whether the plugin itself is still listed as
  // installed.
  const others = (await installedEntries()).filter(({ id }) => id !== entry.id);
  // Different names of servers can give the same folder.
  const usedNames = new Set(others.flatMap(toolListFolders));
  // If this plugin gives a_b and c, and another one also gives a_b, only c is deleted.
  const names = [...new Set(toolListFolders(entry))].filter(name => !usedNames.has(name));
  if (names.length === 0) return;
  const root = getWorkspacesStorageRoot();
  // A storage root that doesn't exist yet means there is nothing to delete; other errors end the
  // removal.
  const projects = await readdir(root, { withFileTypes: true }).catch(ifMissing([]));
  for (const project of projects.filter(entry => entry.isDirectory())) {
    const folders = await readdir(join(root, project.name), { withFileTypes: true }).catch(ifMissing([]));
    for (const folder of folders.filter(entry => entry.isDirectory() && isDescriptorRoot(entry.name))) {
      for (const name of names)
        await rm(join(root, project.name, folder.name, name), { recursive: true, force: true });
    }
  }
}

function toolListFolders(entry: PluginEntry): string[] {
  const nameOf = (key: string) => pluginServerName(entry.id, key);
  const localKeys = 'childEnv' in entry ? Object.keys(entry.childEnv ?? {}) : [];
  // A run of other characters becomes one underscore in local names: "a b!!c" gives "a_b_c", while
  // "a__b" stays as it is.
  return [
    ...Object.keys(entry.servers).map(key => sanitizeFolderName(nameOf(key))),
    // Servers on this machine keep repeated underscores in theirs.
    ...localKeys.map(key => nameOf(key).replace(/[^A-Za-z0-9._-]+/g, '_')),
  ];
}

const ifMissing =
  <Nothing>(nothing: Nothing) =>
  (error: unknown) => {
    if (isMissingFileError(error)) return nothing;
    throw error;
  };
