import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isObject } from '../../../protocol/values/values.ts';
import { writeFileAtomically } from '../../storage/files/atomicWrites.ts';
import { isEntrySlug, validEntry, type CatalogEntry } from './catalogEntry.ts';
import { copyCatalogTree } from './catalogPackage.ts';

/** Within the catalogue's folder. */
export const CATALOG_INDEX_FILE = join('.orvanteel-plugin', 'marketplace.json');

/**
 * The entries that may be shown and installed, in their order; the others are skipped and logged. With `verify`, the
 * packages that lie in the catalogue itself must be those that were reviewed.
 */
export async function readEntries(folder: string | undefined, verify = false): Promise<CatalogEntry[]> {
  if (!folder) return [];
  const index: unknown = JSON.parse(await readFile(join(folder, CATALOG_INDEX_FILE), 'utf8'));
  if (!isObject(index) || index.catalogVersion !== 1 || !Array.isArray(index.plugins)) {
    throw new Error('Invalid plugin catalog');
  }
  const entryById = new Map<string, CatalogEntry>();
  for (const entry of index.plugins as unknown[]) {
    const isAccepted = validEntry(entry) && (!verify || (await isAsReviewed(folder, entry)));
    if (isAccepted && !entryById.has(entry.id)) {
      entryById.set(entry.id, entry);
    } else {
      const id = isObject(entry) && isEntrySlug(entry.id) ? entry.id : '(no id)';
      console.warn(`Skipped plugin listing ${id}`);
    }
  }
  return [...entryById.values()];
}

/** Leaves only what may be installed in the index of a new copy of the catalogue. */
export async function verifyCatalog(folder: string): Promise<void> {
  const plugins = await readEntries(folder, true);
  if (plugins.length === 0) throw new Error('Empty plugin catalog');
  await writeFileAtomically(join(folder, CATALOG_INDEX_FILE), JSON.stringify({ catalogVersion: 1, plugins }));
}

async function isAsReviewed(folder: string, { source, tree, revision }: CatalogEntry): Promise<boolean> {
  if (!source.startsWith('catalog:')) return true;
  try {
    return tree === revision && tree === (await copyCatalogTree(folder, source));
  } catch (error) {
    console.warn(`Could not check the package ${source}:`, error);
    return false;
  }
}
