/*
 * Checks plugin listings in three respects: the shape of an entry, the git id of a packaged
 * folder, and what the package itself declares. The two tables lay one change over the same valid
 * `entry`, so a result can be put down to that change. The later tests work on real folders, where
 * `copyCatalogTree` supplies the id that an entry must carry. `readEntries` goes by shape and
 * repeated ids, while `verifyCatalog` also compares with the folder and writes the index anew.
 */
import { chmod, mkdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { repositoryWith } from '../../../testing/gitRepository.ts';
import { pluginEntry } from '../../../testing/pluginEntry.ts';
import { scratchHome } from '../../../testing/scratchHome.ts';
import { declaredSecret, validEntry } from './catalog/catalogEntry.ts';
import { CATALOG_INDEX_FILE, readEntries, verifyCatalog } from './catalog/catalogIndex.ts';
import { assertManifest, copyCatalogTree } from './catalog/catalogPackage.ts';

const url = 'https://mcp.acme.example/mcp';
/**
 * Every plain object inherits something called `constructor`. A server of that name shows that
 * policies are looked up among an object's own keys.
 */
const entry = pluginEntry({
  id: 'acme.tools-2',
  source: 'https://github.com/acme/tools.git',
  skills: ['deploy'],
  servers: { main: url, constructor: url },
});
const publicClient = {
  clientId: 'acme',
  redirect: { hostname: 'localhost', port: 4000, pathname: '/mcp/callback' },
};
const input = {
  id: 'key',
  type: 'string',
  sensitive: true,
  required: true,
  title: 'Key',
  help: 'From Acme.',
};
/**
 * `${input:key}` stands in ordinary quotes, so it stays as text. It refers to the input by its
 * `id`; a value that names `other` is refused below.
 */
const bearer = { header: 'Authorization', value: 'Bearer ${input:key}', input };
const unavailable = { help: 'Not yet.' };
/**
 * The hashes merely have the right form: 86 base64 characters and two signs of padding are the 64
 * bytes of a SHA-512.
 */
const child = {
  package: 'acme-mcp',
  version: '1.0.0',
  integrity: `sha512-${'A'.repeat(86)}==`,
  filesHash: 'a'.repeat(64),
  args: ['--stdio'],
  input,
  env: { ACME_KEY: 'key' },
};

test.each<[string, object]>([
  ['nothing more', {}],
  ['fields of a later time', { rating: 5, oauth: {}, links: {} }],
  ['a link to a place in a page', { links: { docs: 'https://acme.example/docs#mcp' } }],
  ['a policy for each server', { oauth: { main: publicClient }, bearer: { constructor: bearer } }],
  [
    'hosts of a sign-in',
    { unavailable: { main: unavailable }, signInHosts: { constructor: ['id.acme.example'] } },
  ],
  ['a server on this computer', { childEnv: { local: child } }],
  ['a package of the catalogue', { source: 'catalog:plugins/acme_1' }],
])('an entry with %s is accepted', (_, changes) => {
  expect(validEntry({ ...entry, ...changes })).toBe(true);
});

test.each([
  { id: 'Acme' },
  { id: 'acme.' },
  { id: 'community.acme' },
  { community: {} },
  { name: '' },
  { version: 1 },
  { category: ' Tools' },
  { longDescription: 'Costs ${price}' },
  { links: { docs: 'https://Acme.example/' } },
  { links: { docs: 'https://acme.example' } },
  { links: { blog: 'https://acme.example/' } },
  { icon: 'assets/../a.png' },
  { revision: 'A'.repeat(40) },
  { source: 'https://gitlab.com/acme/tools' },
  { source: 'catalog:plugins/../acme' },
  { skills: ['a/b'] },
  { servers: { main: 'http://acme.example/' } },
  { bearer: {} },
  { bearer: { other: bearer } },
  { bearer: { main: { ...bearer, value: 'Bearer ${input:other}' } } },
  { bearer: { main: bearer }, oauth: { main: publicClient } },
  { registration: { main: unavailable } },
  { signInHosts: { main: ['id.acme.example'] }, bearer: { main: bearer } },
  { signInHosts: { main: ['127.0.0.1'] } },
  { signInHosts: { main: ['a.example', 'a.example'] } },
  { signInHosts: { main: ['a-.example'] } },
  { childEnv: { main: child } },
])('an entry with %j is refused', changes => {
  // The spread is shallow: a changed `servers` or `links` replaces the whole field, not a single
  // key in it.
  expect(validEntry({ ...entry, ...changes })).toBe(false);
});

test('a token is taken as it is, unless somebody could read more out of it', () => {
  expect(declaredSecret('key', { key: 'a$1 {b}' })).toBe('a$1 {b}');
  for (const token of ['', 'a'.repeat(4097), 'a$HOME', 'a\nb', { key: 'a', more: 'b' }, { other: 'a' }]) {
    expect(() => declaredSecret('key', token)).toThrow('Enter the token for this server.');
  }
});

test("a package's id is the one that git gives to its folder", async () => {
  // The names test git's order, in which a folder sorts as if its name ended in a slash: `a.txt`,
  // `a/`, `a0`. Sorting by bare names would put `a` first and give another id.
  const files = { 'a.txt': '2\n', 'a/x.txt': '1\n', a0: '3\n' };
  const { home, root, sh } = await repositoryWith(
    Object.fromEntries(Object.entries(files).map(([name, text]) => [`plugins/acme/${name}`, text])),
  );
  const copy = join(home, 'copy');
  expect(await copyCatalogTree(root, 'catalog:plugins/acme', copy)).toBe(
    '1918a1b6989315c138b63e7b18b5414b045361b2',
  );
  expect(sh('git rev-parse HEAD:plugins/acme').trim()).toBe('1918a1b6989315c138b63e7b18b5414b045361b2');
  expect(await readFile(join(copy, 'a/x.txt'), 'utf8')).toBe('1\n');

  // Nothing is committed from here on, so the refusals show that the folder on disk is what
  // counts. Each step first removes the trouble of the one before, which leaves one cause for each
  // refusal.
  const check = () => copyCatalogTree(root, 'catalog:plugins/acme');
  await chmod(join(root, 'plugins/acme/a0'), 0o755);
  await expect(check()).rejects.toThrow('Unsupported package file');
  sh('cd plugins/acme; rm a0; ln -s a.txt a0');
  await expect(check()).rejects.toThrow('Unsupported package file');
  sh('cd plugins/acme; rm a0; touch .hidden');
  await expect(check()).rejects.toThrow('Unsupported package tree');
  sh('cd plugins; rm acme/.hidden; mv acme real; ln -s real acme');
  await expect(check()).rejects.toThrow('Unsupported package symlink');
  await expect(copyCatalogTree(root, 'catalog:../home')).rejects.toThrow('Unsupported package source');
});

/** A catalogue with the package "plugins/acme". */
async function catalogWith(plugins: unknown[]) {
  const folder = await scratchHome();
  for (const [name, text] of [
    [CATALOG_INDEX_FILE, JSON.stringify({ catalogVersion: 1, plugins }, null, 2)],
    ['plugins/acme/a.txt', 'A'],
  ] as const) {
    await mkdir(dirname(join(folder, name)), { recursive: true });
    await writeFile(join(folder, name), text);
  }
  // Must follow the writing, since the id is computed from the files.
  const tree = await copyCatalogTree(folder, 'catalog:plugins/acme');
  return { folder, own: { ...entry, id: 'own', source: 'catalog:plugins/acme', tree, revision: tree } };
}

test('an entry that is not accepted hides no other, and a checked catalogue no longer has it', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  onTestFinished(() => warn.mockRestore());
  // Needed just for `own`. The package has the same content in each catalogue made here, so its id
  // also holds in the folder made next.
  const { own } = await catalogWith([]);
  // Well formed, so reading accepts it, but no package has this id, so verifying drops it.
  const changed = { ...own, id: 'changed', tree: 'c'.repeat(40), revision: 'c'.repeat(40) };
  // The first has the same id as the second but is refused for its empty name, and doesn't take
  // the id from it. "Again" comes too late and is skipped as a repetition.
  const plugins = [{ ...entry, name: '' }, entry, { ...entry, name: 'Again' }, 'text', changed, own];
  const { folder } = await catalogWith(plugins);
  expect(await readEntries(folder)).toEqual([entry, changed, own]);
  expect(warn.mock.calls.flat()).toEqual(
    [entry.id, entry.id, '(no id)'].map(id => `Skipped plugin listing ${id}`),
  );
  await verifyCatalog(folder);
  // The index was written with indentation and is now compact, so it has really been replaced.
  expect(await readFile(join(folder, CATALOG_INDEX_FILE), 'utf8')).toBe(
    JSON.stringify({ catalogVersion: 1, plugins: [entry, own] }),
  );
  expect(await readEntries(undefined)).toEqual([]);

  const { folder: empty } = await catalogWith(['text']);
  await expect(verifyCatalog(empty)).rejects.toThrow('Empty plugin catalog');
  await writeFile(join(empty, CATALOG_INDEX_FILE), '{"catalogVersion":2,"plugins":[]}');
  await expect(readEntries(empty)).rejects.toThrow('Invalid plugin catalog');
});

test('a package must declare what its entry says', async () => {
  vi.stubEnv('ORVANTEEL_PLUGIN_SCHEMA_ORIGIN', 'https://schemas.example');
  const folder = await scratchHome();
  const schema = (name: string) => `https://schemas.example/schemas/1.0.0/${name}.schema.json`;
  const server = { type: 'streamable-http', url };
  // The spread comes after `$schema`, so a case can override it.
  const check = async (plugin: object, mcp: object) => {
    await writeFile(join(folder, 'plugin.json'), JSON.stringify({ $schema: schema('plugin'), ...plugin }));
    await writeFile(join(folder, 'mcp.json'), JSON.stringify({ $schema: schema('mcp'), ...mcp }));
    await assertManifest(folder, { ...entry, servers: { main: url } });
  };
  const version = '1.0.0';
  // `more` isn't in the entry, and the package is accepted all the same.
  const mcpServers = { main: server, more: {} };
  // The same arguments pass once the skill's `SKILL.md` exists, even empty.
  await expect(check({ version }, { mcpServers })).rejects.toThrow('ENOENT');
  await mkdir(join(folder, 'skills/deploy'), { recursive: true });
  await writeFile(join(folder, 'skills/deploy/SKILL.md'), '');
  await check({ version }, { mcpServers });
  await expect(check({ version: '1.0.1' }, { mcpServers })).rejects.toThrow('Unsupported package manifest');
  await expect(check({ version }, { mcpServers, $schema: '' })).rejects.toThrow('Unsupported MCP schema');
  // `JSON.stringify` leaves out an undefined `main`, so the first case declares no server. The
  // last shows that addresses must match exactly, down to a final slash.
  for (const main of [undefined, { ...server, headers: {} }, { ...server, url: `${url}/` }]) {
    const declared = check({ version }, { mcpServers: { main } });
    await expect(declared).rejects.toThrow('Unsupported MCP declaration');
  }
});
