/*
 * Checks what `listPlugins` tells about plugins from the catalogue, from receipts on disk and from
 * community marketplaces. The first tests write the catalogue index and receipts by hand, which
 * lets an installed entry differ from the offered one. The last test publishes a repository and
 * follows a plugin's review while its marketplace is refreshed, joined by a second one and
 * dropped. Reviews are kept in the shared `reviewedPlugins`, which that test reads and clears
 * directly.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { pluginEntry } from '../../../testing/pluginEntry.ts';
import { publishRepository } from '../../../testing/publicRepository.ts';
import { scratchHome } from '../../../testing/scratchHome.ts';
import { sheetsUrl } from '../mcp/signIn/googleAddresses.ts';
import type { CatalogEntry } from './catalog/catalogEntry.ts';
import { CATALOG_INDEX_FILE } from './catalog/catalogIndex.ts';
import {
  addMarketplace,
  checkForPlugins,
  dropMarketplace,
  inspectPlugin,
} from './community/communityPlugins.ts';
import { installFolder, listingFingerprint, type PluginEntry } from './installedPlugins.ts';
import { RECEIPT_FILE } from './download/packageFiles.ts';
import { listPlugins } from './pluginListing.ts';
import { reviewedPlugins } from './community/reviewedPlugins.ts';

const url = 'https://mcp.acme.example/';

const entry = pluginEntry();

async function write(path: string, content: unknown) {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, typeof content === 'string' ? content : JSON.stringify(content));
}
/**
 * A receipt in the install folder is all it takes for a plugin to be listed as installed. No
 * package is needed.
 */
const writeReceipt = (plugin: PluginEntry) => write(join(installFolder(plugin), RECEIPT_FILE), plugin);

/**
 * Needs HOME to be the scratch folder, so `scratchHome` has to run first. Each call replaces the
 * whole index, and a call without plugins empties it.
 */
async function offer(...plugins: CatalogEntry[]) {
  const folder = join(process.env.HOME!, 'catalog');
  vi.stubEnv('ORVANTEEL_PLUGIN_REPO', folder);
  await write(join(folder, CATALOG_INDEX_FILE), { catalogVersion: 1, plugins });
  return folder;
}

test('an installed plugin is described as in the catalogue, and stays when that drops it', async () => {
  await scratchHome();
  const old = { ...entry, longDescription: 'Before', category: 'Old' };
  await writeReceipt(old);
  // Another revision than the installed one: the row keeps the revision of the receipt but takes
  // its category and icon from here.
  const folder = await offer({ ...entry, revision: 'c'.repeat(40), category: 'New', icon: 'assets/a.svg' });
  await write(join(folder, 'assets/a.svg'), '<svg/>');
  const { rows, status } = await listPlugins();
  expect(status).toBe('ready');
  expect(rows).toMatchObject([{ revision: old.revision, category: 'New', installed: true, enabled: true }]);
  // The receipt says `Before`, but the catalogue's entry has no such text. The row follows the
  // catalogue entirely and doesn't mix in old texts.
  expect(rows[0]!.longDescription).toBeUndefined();
  // Only an install needs a fingerprint, and this plugin is installed already.
  expect(rows[0]!.fingerprint).toBeUndefined();
  expect(rows[0]!.iconUrl).toBe(`data:image/svg+xml;base64,${btoa('<svg/>')}`);

  // Padded to 65537 characters, one more than 64 KiB. The icon is then left out, while the row
  // itself stays.
  await write(join(folder, 'assets/a.svg'), '<svg/>'.padEnd(64 * 1024 + 1));
  expect((await listPlugins()).rows[0]!.iconUrl).toBeUndefined();
  // An empty catalogue counts as unavailable. The installed plugin is then described by its
  // receipt, so `Before` shows up again.
  await offer();
  expect(await listPlugins()).toMatchObject({ status: 'unavailable', rows: [{ longDescription: 'Before' }] });
  // As long as no catalogue is named, nothing has failed.
  vi.stubEnv('ORVANTEEL_PLUGIN_REPO', '');
  expect(await listPlugins()).toMatchObject({ status: 'ready', rows: [{ longDescription: 'Before' }] });
});

test('each server says how it is connected, and what the user fills in for that', async () => {
  await scratchHome();
  const text = { title: 'Key', help: 'From Acme.' };
  const input = { id: 'key', type: 'string', sensitive: true, required: true, ...text } as const;
  // What the user is shown of an input. Its `type` and `role` are not passed on, and `toEqual`
  // below would notice them.
  const field = (more: object) => ({ id: 'key', sensitive: true, required: true, ...text, ...more });
  // Of the two app inputs only the client secret is sensitive. Both belong to the `register`
  // stage.
  const appInput = (id: string, role: 'client_id' | 'client_secret') =>
    ({ ...input, id, role, sensitive: role === 'client_secret', stage: 'register' }) as const;
  const redirect = { hostname: 'localhost', port: 4000, pathname: '/oauth/callback' } as const;
  // One server for each way to connect. `plain` has no settings of its own and so ends up with the
  // browser, while `local` has no address and comes from `childEnv` alone.
  const plugin: CatalogEntry = {
    ...entry,
    servers: { plain: url, sheets: sheetsUrl, token: url, app: url, later: url },
    oauth: {
      sheets: {
        registration: 'orvanteel.google.desktop',
        scopes: ['https://www.googleapis.com/auth/spreadsheets'],
      },
    },
    bearer: { token: { header: 'Authorization', value: 'Bearer ${input:key}', input } },
    registration: {
      app: {
        issuer: 'https://id.acme.example/',
        tokenEndpoint: 'https://id.acme.example/token',
        redirect,
        inputs: [appInput('id', 'client_id'), appInput('secret', 'client_secret')],
      },
    },
    unavailable: { later: { help: 'Not yet.' } },
    childEnv: {
      local: {
        package: 'acme-mcp',
        version: '1.0.0',
        integrity: `sha512-${'A'.repeat(86)}==`,
        filesHash: 'a'.repeat(64),
        args: ['--stdio'],
        input,
        env: { ACME_KEY: 'key' },
      },
    },
  };
  await offer(plugin);
  const [row] = (await listPlugins()).rows;
  expect(row).toMatchObject({
    fingerprint: listingFingerprint(plugin),
    connect: {
      plain: 'browser',
      sheets: 'google',
      token: 'token',
      app: 'client',
      later: 'unavailable',
      local: 'local',
    },
    bearer: { token: text },
    childEnv: { local: text },
    unavailable: { later: { help: 'Not yet.' } },
  });
  // `plain` and `later` are absent, as there is nothing to fill in for them. The inputs of `token`
  // and `local` name no stage and get `connect`, and the parts of `redirect` are joined into one
  // address.
  expect(row!.credentials).toEqual({
    sheets: {
      google: { product: 'Google Sheets', ownOnly: false },
      inputs: [expect.objectContaining({ id: 'clientId' }), expect.objectContaining({ id: 'clientSecret' })],
    },
    token: { inputs: [field({ stage: 'connect' })] },
    local: { inputs: [field({ stage: 'connect' })] },
    app: {
      redirect: 'http://localhost:4000/oauth/callback',
      inputs: [
        field({ id: 'id', sensitive: false, stage: 'register' }),
        field({ id: 'secret', stage: 'register' }),
      ],
    },
  });
});

test('a community plugin is reviewed once, until its marketplace is read again or removed', async () => {
  const list = { name: 'tools', plugins: [{ name: 'ship', source: './ship' }] };
  const { sh } = await publishRepository({
    '.claude-plugin/marketplace.json': JSON.stringify(list),
    'ship/commands/ship.md': 'Ship it.',
  });
  expect(await addMarketplace('Acme/Tools')).toEqual({ repo: 'Acme/Tools', name: 'tools', added: true });
  const { rows, marketplaces } = await listPlugins();
  expect(marketplaces).toEqual([{ repo: 'Acme/Tools', name: 'tools' }]);
  const { id } = rows[0]!;
  const first = await inspectPlugin(id);
  const review = reviewedPlugins.get(id);
  expect(await inspectPlugin(id)).toEqual(first);
  // The very same object, not just an equal one: the second inspection made no new review.
  expect(reviewedPlugins.get(id)).toBe(review);

  sh('echo Slowly. >> ship/commands/ship.md; git commit -qam More; git push -q ../hub/acme/tools HEAD');
  // Reads the marketplaces again. The earlier review must not outlive this, or the user would be
  // shown the text from before the push.
  await checkForPlugins(true);
  const second = await inspectPlugin(id);
  expect(second).toHaveProperty('plugin.fingerprint');
  expect(second).not.toEqual(first);

  // A copy of the repository makes a second marketplace with the same plugin, which gets an id of
  // its own.
  sh('cp -r ../hub/acme/tools ../hub/acme/more');
  await addMarketplace('acme/more');
  const others = (await listPlugins()).rows.map(row => row.id).filter(each => each !== id);
  // Without this, finished reviews could answer at once, and nothing would be under way when the
  // marketplace is dropped.
  reviewedPlugins.clear();
  // Not awaited, so that the marketplace of the first plugin is dropped during its review.
  const slow = [id, ...others].map(inspectPlugin);
  await listPlugins();
  await dropMarketplace('acme/tools');
  // The review of the dropped plugin still finishes without an error, but its result must not be
  // kept. Only the plugin of `acme/more` stays reviewed.
  await Promise.all(slow);
  expect([...reviewedPlugins.keys()]).toEqual(others);
  expect((await listPlugins()).rows).toMatchObject([{ id: others[0] }]);
  await expect(inspectPlugin(id)).rejects.toThrow('This plugin is no longer in its marketplace.');
  await expect(addMarketplace('acme/none')).rejects.toThrow('No public GitHub repository');
});
