/*
 * Checks the saving, refreshing, reading and removing of marketplaces against a throwaway
 * repository and home folder. What was saved is judged twice: through `readMarketplaces`, and by
 * the files in the marketplaces folder. One test writes that folder by hand, to show which files
 * the reader passes over.
 */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { publishRepository } from '../../../../testing/publicRepository.ts';
import { readMarketplaces, removeMarketplace, saveMarketplace } from './marketplaces.ts';

const plugin = (name: string) => ({ name, source: `./${name}` });
const list = (...names: string[]) => JSON.stringify({ name: 'tools', plugins: names.map(plugin) });
const LIST = '.claude-plugin/marketplace.json';

test('keeps a marketplace until it is removed', async () => {
  // The byte order mark before the list must not spoil its parsing. The logo names a file that
  // isn't there, so the preview has to fall back to `composerIcon`.
  const { home } = await publishRepository({
    [LIST]: `\uFEFF${list('a')}`,
    'a/.codex-plugin/plugin.json': JSON.stringify({
      name: 'a',
      author: 'Ada',
      interface: { displayName: 'Plugin A', logo: 'missing.png', composerIcon: './a.svg' },
    }),
    'a/a.svg': '<svg viewBox="0 0 1 1"/>',
  });
  expect(await saveMarketplace('https://github.com/Acme/Tools')).toMatchObject({ added: true });
  // Both spellings lead to the file `acme__tools.json`, so this save replaces the first, and the
  // later spelling is the one kept.
  expect(await saveMarketplace('acme/tools')).toMatchObject({ added: false });
  const [saved, ...others] = await readMarketplaces();
  expect(others).toEqual([]);
  expect(saved).toMatchObject({ repo: 'acme/tools', plugins: [{ plugin: 'a' }] });
  expect(saved!.plugins[0]!.preview).toEqual({
    name: 'Plugin A',
    publisher: 'Ada',
    description: '',
    iconUrl: `data:image/svg+xml;base64,${btoa('<svg viewBox="0 0 1 1"/>')}`,
  });

  // Not awaited, so that the removal runs while the list is being read. Whichever gets its turn
  // first, `added` is false and no file stays.
  const refreshing = saveMarketplace('acme/tools', true);
  await removeMarketplace('ACME/tools');
  expect(await refreshing).toMatchObject({ added: false });
  expect(await readMarketplaces()).toEqual([]);
  expect(await readdir(join(home, '.orvanteel/desktop/marketplaces'))).toEqual([]);
});

test('a repository without a list is none, and costs nobody the list that is there', async () => {
  const { home, sh } = await publishRepository({ [LIST]: list('a') });
  await saveMarketplace('acme/tools');
  const file = join(home, '.orvanteel/desktop/marketplaces/acme__tools.json');
  const before = await readFile(file, 'utf8');
  const push = (script: string) =>
    sh(`${script}; git add .; git commit -qm Next; git push -q ../hub/acme/tools main`);
  push(`echo nonsense > ${LIST}`);
  await expect(saveMarketplace('acme/tools')).rejects.toThrow('marketplace file isn’t valid');
  // The list still exists, one folder too deep: its path must be exactly `marketplace.json` within
  // `.claude-plugin`.
  push(`mkdir .claude-plugin/x; git mv ${LIST} .claude-plugin/x/`);
  await expect(saveMarketplace('acme/tools')).rejects.toThrow('isn’t a plugin marketplace');
  expect(await readFile(file, 'utf8')).toBe(before);
});

test('passes over files that are no marketplaces of ours', async () => {
  const { home } = await publishRepository({});
  const folder = join(home, '.orvanteel/desktop/marketplaces');
  await mkdir(folder, { recursive: true });
  const saved = { version: 1, repo: 'b/B', name: 'b', commit: '', plugins: [] };
  // Two files are good: `b__b.json`, whose name is the lower-case form of `b/B`, and `a__a.json`.
  // Each other one breaks a single rule: its name, its version, its plugins, a missing repo (JSON
  // drops undefined) or the leading dot.
  const files = {
    'b__b.json': saved,
    'a__a.json': { ...saved, repo: 'a/a' },
    'renamed.json': saved,
    'c__c.json': { ...saved, repo: 'c/c', version: 2 },
    'd__d.json': { ...saved, repo: 'd/d', plugins: [null] },
    'f__f.json': { ...saved, repo: 'f/f', plugins: [{}] },
    'undefined.json': { ...saved, repo: undefined },
    '.b__b.json': saved,
  };
  for (const [name, value] of Object.entries(files))
    await writeFile(join(folder, name), JSON.stringify(value));
  await writeFile(join(folder, 'e__e.json'), '{');
  expect((await readMarketplaces()).map(({ repo }) => repo)).toEqual(['a/a', 'b/B']);
});
