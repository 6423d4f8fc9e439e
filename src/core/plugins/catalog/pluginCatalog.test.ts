/*
 * Runs `PluginCatalog` against a real git repository behind a local server, and `mainRef` on
 * packets made by hand. `publishCatalog` sets up the repository, the server and the catalogue, and
 * returns the means to move `main` and to see the outcome. The tests publish a version, call
 * `check`, and then compare the version that readers get, the copies in the cache and the number
 * of requests. Version 1 is published from the start, but nothing is downloaded before the first
 * check.
 */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { repositoryWith } from '../../../../testing/gitRepository.ts';
import { startGitHub } from '../../../../testing/service/gitHub.ts';
import { mainRef, PluginCatalog } from './pluginCatalog.ts';

/** A catalogue on a stand-in for GitHub, and what the application makes of it. */
async function publishCatalog() {
  const { home, root, sh } = await repositoryWith({ 'plugins/acme/version.txt': '1' });
  sh('git clone -q --bare . ../hub/acme/catalog');
  const hub = await startGitHub(join(home, 'hub'));
  onTestFinished(() => hub.close());
  // Both origins lead to the local server; they must be set before the catalogue is first checked.
  vi.stubEnv('ORVANTEEL_GITHUB_ORIGIN', hub.url);
  vi.stubEnv('ORVANTEEL_GITHUB_ARCHIVE_ORIGIN', hub.url);
  vi.stubEnv('ORVANTEEL_PLUGIN_CATALOG_REPOSITORY', 'acme/catalog');
  // The spy has no implementation of its own, so requests really go out and are merely counted.
  const requests = vi.spyOn(globalThis, 'fetch');
  onTestFinished(() => requests.mockRestore());
  const cache = join(home, 'cache');
  const versionOf = (folder: string) => readFile(join(folder, 'plugins/acme/version.txt'), 'utf8');
  const activated = vi.fn();
  const validate = vi.fn(async () => {});
  const catalog = new PluginCatalog({
    cache: () => cache,
    // An empty version file stands for a damaged copy, which a later test makes on purpose.
    usable: async folder => (await versionOf(folder)) !== '',
    validate,
    activated,
    packaged: () => false,
    // This folder doesn't exist until the last test of the catalogue creates it.
    sibling: () => join(home, 'orvanteel-plugins'),
  });
  return {
    home,
    root,
    cache,
    catalog,
    activated,
    validate,
    requests,
    /** Answers the new commit. */
    async publish(version: string) {
      await writeFile(join(root, 'plugins/acme/version.txt'), version);
      return sh(
        'git commit -qam Next; git push -qf ../hub/acme/catalog HEAD:main; git rev-parse HEAD',
      ).trim();
    },
    goBackTo: (id: string) => sh(`git push -qf ../hub/acme/catalog ${id}:main`),
    version: () => catalog.read(async folder => folder && versionOf(folder)),
    // Copies are named after their commits. Names with a dot in front are listed too, so that
    // anything unfinished left in the cache shows up; the file `active` is not.
    copies: async () => (await readdir(cache)).filter(name => /^[0-9a-f]{40}$|^\./.test(name)).sort(),
  };
}

test('a new copy takes the place of the old one, which stays for whoever reads it', async () => {
  const { catalog, cache, publish, goBackTo, version, copies, requests, activated } = await publishCatalog();
  expect(await version()).toBeUndefined();
  const first = await publish('2');
  // Two checks at once share their work: the two requests counted below are what a single new copy
  // takes.
  await Promise.all([catalog.check(), catalog.check(true)]);
  expect(await version()).toBe('2');
  expect(requests).toHaveBeenCalledTimes(2);

  // Once a day is enough, unless the user asks.
  const second = await publish('3');
  await catalog.check();
  expect(requests).toHaveBeenCalledTimes(2);
  // The reader keeps the folder of version 2 while versions 3 and 4 are activated, and its files
  // must still be there at the end.
  await catalog.read(async folder => {
    await catalog.check(true);
    await publish('4');
    await catalog.check(true);
    expect(await readFile(join(folder!, 'plugins/acme/version.txt'), 'utf8')).toBe('2');
  });
  expect(await version()).toBe('4');
  // Versions 2, 3 and 4; version 1 was replaced on the server before the first check.
  expect(await copies()).toHaveLength(3);

  requests.mockClear();
  goBackTo(second);
  await catalog.check(true);
  expect(await version()).toBe('3');
  // It was still there.
  expect(requests).toHaveBeenCalledTimes(1);
  // Nobody reads the first copy any more, so this last check has removed it.
  expect(await copies()).not.toContain(first);
  expect(await readFile(join(cache, 'active'), 'utf8')).toBe(second);
  // Once each for versions 2, 3 and 4, and once more for the return to 3.
  expect(activated).toHaveBeenCalledTimes(4);
});

test('a check that fails changes nothing, and leaves nothing behind', async () => {
  const { catalog, publish, version, copies, validate, cache } = await publishCatalog();
  await catalog.check();
  const before = await copies();
  await publish('2');
  // Only the next validation fails, so the check further down can succeed with the same version 2.
  validate.mockRejectedValueOnce(new Error('Empty plugin catalog'));
  await expect(catalog.check(true)).rejects.toThrow('Empty plugin catalog');
  expect(await version()).toBe('1');
  expect(await copies()).toEqual(before);

  // A damaged copy is replaced, however recent the last check was.
  await writeFile(join(cache, before[0]!, 'plugins/acme/version.txt'), '');
  await catalog.check();
  expect(await version()).toBe('2');
});

test('a folder of their own is all that developers need', async () => {
  const { home, root, catalog, version, requests } = await publishCatalog();
  await mkdir(join(home, 'orvanteel-plugins/plugins/acme'), { recursive: true });
  await writeFile(join(home, 'orvanteel-plugins/plugins/acme/version.txt'), 'beside');
  await catalog.check(true);
  expect(await version()).toBe('beside');
  // This turns the folder beside the checkout off, and as nothing was ever downloaded there is no
  // version at all.
  vi.stubEnv('ORVANTEEL_PLUGIN_CATALOG', 'remote');
  expect(await version()).toBeUndefined();
  // The repository's working folder is read directly, so its version 1 is there without a request.
  vi.stubEnv('ORVANTEEL_PLUGIN_REPO', root);
  expect(await version()).toBe('1');
  expect(requests).not.toHaveBeenCalled();
});

const id = 'a'.repeat(40);
/**
 * A packet begins with its length in four hexadecimal digits, which count themselves: the 56
 * characters of the id and `refs/heads/main` give 60, or `003c`.
 */
const packet = (text: string) => (text.length + 4).toString(16).padStart(4, '0') + text;

// The last text promises 63 bytes but has only 7.
test.each([
  ['no branch "main"', packet(`${id} refs/heads/other\n`), 'Catalog branch not found'],
  ['it twice', packet(`${id} refs/heads/main`).repeat(2), 'Duplicate main ref'],
  ['lengths in capitals', '003F', 'Invalid Git advertisement'],
  ['a packet without an end', '003fabc', 'Invalid Git packet'],
])('an advertisement with %s is refused', (_, text, message) => {
  expect(() => mainRef(Buffer.from(text))).toThrow(message);
  // The first ref carries the server's capabilities behind a zero byte, which must not become part
  // of the branch's name.
  const first = packet(`${id} refs/heads/main\0side-band`);
  expect(mainRef(Buffer.from(`${packet('# service=git-upload-pack\n')}0000${first}0000`))).toBe(id);
});
