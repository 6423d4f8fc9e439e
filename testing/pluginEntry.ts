import type { CatalogEntry } from '../src/core/plugins/catalog/catalogEntry.ts';

/** A plugin as the catalogue describes it. */
export function pluginEntry(fields: Partial<CatalogEntry> = {}): CatalogEntry {
  return {
    id: 'acme',
    name: 'Acme',
    publisher: 'Acme Inc.',
    version: '1.0.0',
    description: 'Tools',
    channel: 'stable',
    revision: 'a'.repeat(40),
    tree: 'b'.repeat(40),
    source: 'https://github.com/acme/tools',
    skills: [],
    servers: {},
    ...fields,
  };
}
