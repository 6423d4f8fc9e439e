/*
 * Drives `changePlugin` through installs, switches and removals, with real folders and git
 * repositories in a scratch home. Packages come from three places: a folder of the catalogue, a
 * repository of their own, and a community marketplace. A test takes the fingerprint from a listed
 * row or an inspection and hands it back, as an install demands. Afterwards it looks at both the
 * rows and the disk, since a change must leave neither a half-made plugin nor staging folders
 * behind.
 */
import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { pluginEntry } from '../../../testing/pluginEntry.ts';
import { publishRepository } from '../../../testing/publicRepository.ts';
import { scratchHome } from '../../../testing/scratchHome.ts';
import { SCHEMA_ORIGIN, writeExampleCatalog } from '../../../testing/service/examplePlugins.ts';
import { makeUnreadableFolder } from '../../../testing/unreadableFolder.ts';
import { CATALOG_INDEX_FILE } from './catalog/catalogIndex.ts';
import { communityDataFolder } from './community/communityDownload.ts';
import { inspectPlugin } from './community/communityPlugins.ts';
import { busyPlugins, installedPlugins, installFolder, pluginsFolder } from './installedPlugins.ts';
import { saveMarketplace } from './marketplaces/marketplaces.ts';
import { changePlugin } from './pluginChanges.ts';
import { listPlugins } from './pluginListing.ts';

/**
 * The catalogue is a plain folder here, found through the environment, so a test can alter its
 * packages after they were listed.
 */
async function catalogInHome() {
  const home = await scratchHome();
  const folder = join(home, 'catalog');
  await writeExampleCatalog(folder);
  vi.stubEnv('ORVANTEEL_PLUGIN_REPO', folder);
  vi.stubEnv('ORVANTEEL_PLUGIN_SCHEMA_ORIGIN', SCHEMA_ORIGIN);
  return { home, folder };
}

async function rowOf(id: string) {
  return (await listPlugins()).rows.find(row => row.id === id)!;
}

test('a plugin of the catalogue is installed as it was shown, switched, and removed with all that it left', async () => {
  const { home } = await catalogInHome();
  const shown = await rowOf('task-board');
  await expect(changePlugin('task-board', 'install', 'a'.repeat(64))).rejects.toThrow('Plugin changed.');
  // A removal looks among the installed plugins alone. This one isn't installed yet, so no entry
  // is found and the action is refused as unknown.
  await expect(changePlugin('task-board', 'remove')).rejects.toThrow('Unknown plugin action');

  await changePlugin('task-board', 'install', shown.fingerprint);
  // Installing the same revision again returns early and is no error.
  await changePlugin('task-board', 'install', shown.fingerprint);
  expect(await rowOf('task-board')).toMatchObject({ installed: true, enabled: true, iconUrl: shown.iconUrl });
  await changePlugin('task-board', 'disable');
  expect(await rowOf('task-board')).toMatchObject({ installed: true, enabled: false });
  await changePlugin('task-board', 'enable');
  expect(await rowOf('task-board')).toMatchObject({ installed: true, enabled: true });

  // Stands in for another change that is under way. The refusal comes before the plugin is marked
  // busy, so it doesn't clear the mark of that other change, and the test has to do so itself.
  busyPlugins.add('task-board');
  await expect(changePlugin('task-board', 'remove')).rejects.toThrow('Plugin is busy');
  busyPlugins.delete('task-board');
  const toolLists = join(home, '.orvanteel/workspaces/project/mcp');
  // The first folder belongs to the plugin's server and must go, while `other` has to survive.
  for (const name of ['plugin-task-board-board', 'other']) {
    await mkdir(join(toolLists, name, 'tools'), { recursive: true });
  }
  // A file where workspace folders are expected must not make the removal fail.
  await writeFile(join(home, '.orvanteel/workspaces/file'), '');
  await changePlugin('task-board', 'remove');
  expect(await readdir(toolLists)).toEqual(['other']);
  expect(await readdir(pluginsFolder())).toEqual([]);
  // The row equals the first one entirely, fingerprint included, so the plugin could be installed
  // again.
  expect(await rowOf('task-board')).toEqual(shown);
});

test('an install takes the place of what an interrupted removal left, and a failed one leaves nothing', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  onTestFinished(() => warn.mockRestore());
  const { folder } = await catalogInHome();
  const { fingerprint, revision } = await rowOf('writing');
  const installed = installFolder({ id: 'writing', revision });
  // A folder at the plugin's place without a receipt doesn't count as installed, so the install
  // goes on instead of returning early.
  await mkdir(join(installed, 'skills/left-over'), { recursive: true });
  await mkdir(join(installed, '../.install-killed/package'), { recursive: true });
  // One more file gives the copied package another tree hash than its entry names, and the
  // integrity check fails.
  const added = join(folder, 'plugins/writing/extra.md');
  await writeFile(added, 'Not reviewed');
  await expect(changePlugin('writing', 'install', fingerprint)).rejects.toThrow(
    'Package integrity check failed',
  );
  // The old folder is still there, because it is taken away only once the new package is complete.
  // The staging folders are gone, including the one of the killed install.
  expect(await readdir(join(pluginsFolder(), 'writing'))).toEqual([revision]);
  await rm(added);
  await changePlugin('writing', 'install', fingerprint);
  // `left-over` is missing: the new folder replaces the old one and isn't merged into it.
  expect((await readdir(join(installed, 'skills'))).sort()).toEqual(['commit-message', 'plain-words']);
  expect(await readdir(join(pluginsFolder(), 'writing'))).toEqual([revision]);
});

test('what can’t be deleted of a plugin neither keeps it nor stands in the way of its next install', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  onTestFinished(() => warn.mockRestore());
  await catalogInHome();
  const { fingerprint, revision } = await rowOf('writing');
  await changePlugin('writing', 'install', fingerprint);
  onTestFinished(() => void execFileSync('rm', ['-rf', pluginsFolder()]));
  // Puts something into the installed plugin that `rm` can't delete. The removal renames the
  // folder before deleting it, so the plugin is gone even though its files stay.
  makeUnreadableFolder(installFolder({ id: 'writing', revision }), 'made-by-root');
  await changePlugin('writing', 'remove');
  expect(await rowOf('writing')).toMatchObject({ installed: false });
  // Counted before the next install, which tries to delete the same leftover again and may warn
  // once more.
  expect(warn).toHaveBeenCalledOnce();
  await changePlugin('writing', 'install', fingerprint);
  expect(await rowOf('writing')).toMatchObject({ installed: true });
});

const manifest = JSON.stringify({
  $schema: `${SCHEMA_ORIGIN}/schemas/1.0.0/plugin.schema.json`,
  version: '1.0.0',
});

// The repository starts with two files, so 1499 more make 1501. The large file has 4194305 bytes,
// one more than 4 MiB (4 × 1024 × 1024).
test.each([
  ['plain files', '', ''],
  ['a program', 'echo > run; chmod +x run', 'Unsupported package path or file type'],
  ['a link', 'ln -s plugin.json link', 'Unsupported package path or file type'],
  ['a hidden folder', 'mkdir .github; echo > .github/a', 'Unsupported package path or file type'],
  ['a large file', 'head -c 4194305 /dev/zero > large', 'Package is too large'],
  ['1501 files', 'for i in $(seq 1499); do echo > $i; done', 'Package is too large'],
])('a package with a repository of its own: %s', async (_, script, failure) => {
  // `--allow-empty` lets the row without a script commit as well.
  const { home, sh } = await publishRepository(
    { 'plugin.json': manifest, 'docs/read-me.md': 'Hello' },
    `${script}\ngit add -A; git commit -qm More --allow-empty`,
  );
  vi.stubEnv('ORVANTEEL_PLUGIN_REPO', home);
  vi.stubEnv('ORVANTEEL_PLUGIN_SCHEMA_ORIGIN', SCHEMA_ORIGIN);
  // The source doesn't start with `catalog:`, so the package is downloaded from its repository and
  // not copied. Revision and tree are read after the script's commit and thus describe the altered
  // package.
  const entry = pluginEntry({
    revision: sh('git rev-parse HEAD').trim(),
    tree: sh('git rev-parse HEAD^{tree}').trim(),
    source: `${process.env.ORVANTEEL_GITHUB_ORIGIN}/acme/tools`,
  });
  await mkdir(join(home, '.orvanteel-plugin'));
  await writeFile(join(home, CATALOG_INDEX_FILE), JSON.stringify({ catalogVersion: 1, plugins: [entry] }));
  const change = changePlugin('acme', 'install', (await rowOf('acme')).fingerprint);
  if (failure) {
    await expect(change).rejects.toThrow(failure);
    // Even the plugin's own folder is gone: staging is deleted first, and then the empty parent.
    expect(await readdir(pluginsFolder())).toEqual([]);
  } else {
    await change;
    // The first name is the receipt, which the install adds to the package's own files.
    expect((await readdir(installFolder(entry))).sort()).toEqual([
      '.orvanteel-install.json',
      'docs',
      'plugin.json',
    ]);
  }
});

test('a community plugin is installed after its review, and says why it can’t be', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  onTestFinished(() => warn.mockRestore());
  const list = { name: 'tools', plugins: [{ name: 'ship', source: './ship' }] };
  const { hub } = await publishRepository({
    '.claude-plugin/marketplace.json': JSON.stringify(list),
    'ship/commands/ship.md': 'Ship it.',
  });
  const { marketplace } = await saveMarketplace('acme/tools');
  const { id } = marketplace.plugins[0]!;
  // Nothing has been inspected yet, so there is no reviewed entry that a fingerprint could match.
  await expect(changePlugin(id, 'install', '')).rejects.toThrow('Plugin changed.');
  const inspection = await inspectPlugin(id);
  const { fingerprint, ...row } = 'plugin' in inspection ? inspection.plugin : expect.unreachable();

  busyPlugins.add(id);
  // A refusal keeps its own message. Other errors of a community install go through
  // `communityFailure` first.
  await expect(changePlugin(id, 'install', fingerprint)).rejects.toThrow('Plugin is busy');
  busyPlugins.delete(id);
  await changePlugin(id, 'install', fingerprint);
  expect(existsSync(communityDataFolder(id))).toBe(true);
  expect(await installedPlugins()).toMatchObject([{ id, enabled: true }]);
  expect((await listPlugins()).rows).toEqual([{ ...row, installed: true, enabled: true }]);

  await changePlugin(id, 'remove');
  expect(existsSync(communityDataFolder(id))).toBe(false);
  // The removal also forgot the review, so a fingerprint that was good before no longer suffices.
  await expect(changePlugin(id, 'install', fingerprint)).rejects.toThrow('Plugin changed.');
  await inspectPlugin(id);
  // Closed after the inspection, so the fingerprint is accepted and it is the download that fails.
  await hub.close();
  await expect(changePlugin(id, 'install', fingerprint)).rejects.toThrow('GitHub could not be reached.');
  expect(warn).not.toHaveBeenCalled();
});
