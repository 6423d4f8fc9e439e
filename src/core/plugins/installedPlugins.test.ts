/*
 * Writes plugin folders to disk and reads them back through installedPlugins and installedEntries,
 * to show when a receipt counts, when one is added from the catalogue and what a broken one does
 * to the others. The last test needs no files: it checks the server settings and the fingerprint
 * that are derived from an entry.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { pluginEntry } from '../../../testing/pluginEntry.ts';
import { scratchHome } from '../../../testing/scratchHome.ts';
import type { CatalogEntry } from './catalog/catalogEntry.ts';
import {
  installedEntries,
  installedPlugins,
  listingFingerprint,
  installFolder,
  pluginServerSource,
} from './installedPlugins.ts';
import { DISABLED_FILE, RECEIPT_FILE } from './download/packageFiles.ts';

async function install(entry: CatalogEntry, files: Record<string, string>) {
  for (const [name, text] of Object.entries(files)) {
    const path = join(installFolder(entry), name);
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, text);
  }
}
/**
 * The receipt is the entry itself as JSON, which is why the tests can expect the same entry back.
 */
const withReceipt = (entry: CatalogEntry) => install(entry, { [RECEIPT_FILE]: JSON.stringify(entry) });

test('a damaged plugin costs only itself', async () => {
  await scratchHome();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  // Restores the console even when an expectation below fails.
  onTestFinished(() => warn.mockRestore());
  // Nothing has been installed yet, and that gives an empty list, not an error.
  expect(await installedPlugins([])).toEqual([]);
  const [good, off, demo] = [
    pluginEntry({ id: 'good' }),
    pluginEntry({ id: 'off' }),
    pluginEntry({ id: 'demo' }),
  ];
  await withReceipt(good);
  await withReceipt(off);
  // The empty marker file is enough to switch the plugin off; its receipt stays as it is.
  await install(off, { [DISABLED_FILE]: '' });
  await install(demo, { [RECEIPT_FILE]: '{' });
  // A receipt that lies in another plugin's folder, and an install that was interrupted.
  await install(pluginEntry({ id: 'moved' }), { [RECEIPT_FILE]: JSON.stringify(good) });
  await install({ ...good, revision: '.install-1' }, { [RECEIPT_FILE]: JSON.stringify(good) });
  // Sorted by id, so that the test doesn't depend on the order in which folders are read.
  const plugins = (await installedPlugins([])).sort((left, right) => left.id.localeCompare(right.id));
  expect(plugins).toEqual([
    { ...good, installed: true, enabled: true },
    { ...off, installed: true, enabled: false },
  ]);
  // Only the receipt that can't be parsed is reported. The misplaced one and the interrupted
  // install are passed over without a word.
  expect(warn.mock.calls.map(([message]) => message)).toEqual(['[Desktop] Skipped damaged plugin demo:']);
});

test('a plugin without a receipt gets that of the catalogue, if it is the one described there', async () => {
  await scratchHome();
  vi.stubEnv('ORVANTEEL_PLUGIN_SCHEMA_ORIGIN', 'https://schemas.example');
  const entry = pluginEntry({ id: 'old' });
  const $schema = 'https://schemas.example/schemas/1.0.0/plugin.schema.json';
  await install(entry, { 'plugin.json': JSON.stringify({ $schema, version: '1.0.0' }) });
  // The order of these calls matters. Without a catalogue, or with another revision in it, nothing
  // may be adopted; once the matching entry has been, its receipt lies on disk and the plugin is
  // found with an empty catalogue too.
  expect(await installedEntries([])).toEqual([]);
  expect(await installedEntries([{ ...entry, revision: 'c'.repeat(40) }])).toEqual([]);
  expect(await installedEntries([entry])).toEqual([entry]);
  expect(await readFile(join(installFolder(entry), RECEIPT_FILE), 'utf8')).toBe(JSON.stringify(entry));
  expect(await installedEntries([])).toEqual([entry]);
});

test("a plugin's servers bear its name, and its fingerprint tells any change", () => {
  const url = 'https://mcp.acme.example/';
  const entry = {
    ...pluginEntry({ id: 'acme' }),
    servers: { main: url, later: url },
    unavailable: { later: { help: 'Not yet.' } },
  };
  // Both servers have the same address, but "later" is listed as unavailable and is left out. The
  // other one's key is made from the plugin's id and its own name: "acme" and "main" give
  // "plugin-acme-main".
  expect(pluginServerSource(entry)).toEqual({
    source: 'override',
    sourcePath: join(installFolder(entry), 'mcp.json'),
    config: { 'plugin-acme-main': { url } },
  });
  expect(listingFingerprint(entry)).toMatch(/^[0-9a-f]{64}$/);
  // Even a field that the entry didn't have before has to change the fingerprint.
  expect(listingFingerprint({ ...entry, rating: 5 } as CatalogEntry)).not.toBe(listingFingerprint(entry));
});
