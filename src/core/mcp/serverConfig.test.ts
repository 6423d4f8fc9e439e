/*
 * Pins down how entries of MCP configuration files become servers: what counts as one, when two
 * are the same, which file wins and what their folders are called. Most cases are plain values;
 * the one about the home folder needs real folders and a link on disk.
 */
import { mkdir, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { scratchHome } from '../../../testing/scratchHome.ts';
import {
  assignFolderNames,
  isSameConfig,
  mergeSources,
  normalizeServerConfig,
  projectMcpFile,
  sanitizeFolderName,
  type McpConfigSource,
} from './serverConfig.ts';

// An address wins over a command unless it is blank. Numbers and null become text, and headers
// without a name are dropped. An object whose toString is no function cannot become text, so that
// entry is no server.
test.each<[unknown, unknown]>([
  [{ url: ' https://a.example ', command: 'x' }, { url: 'https://a.example' }],
  [
    { url: ' ', command: ' x ', args: 'no list' },
    { command: 'x', args: [] },
  ],
  [
    { command: 'x', args: [1, true] },
    { command: 'x', args: ['1', 'true'] },
  ],
  [
    { url: 'u', headers: { '': 'a', b: 5, c: null } },
    { url: 'u', headers: { b: '5', c: 'null' } },
  ],
  [{ args: ['x'] }, undefined],
  [{ command: 'x', args: [{ toString: 1 }] }, undefined],
  ['x', undefined],
  [null, undefined],
])('%j is the server %j', (entry, server) => {
  // toEqual ignores keys that are undefined, so the rows need not name absent headers or
  // variables.
  expect(normalizeServerConfig(entry)).toEqual(server);
});

test('the home folder has no file of a project, whether a link leads there or not', async () => {
  const root = await scratchHome();
  const [home, link] = [join(root, 'home'), join(root, 'link')];
  await mkdir(home);
  await symlink(home, link, 'dir');
  // Which of the two variables names the home folder depends on the system. Both point to the
  // link, so the first check below compares a real path with a linked one.
  for (const name of ['HOME', 'USERPROFILE']) vi.stubEnv(name, link);
  expect(await projectMcpFile(home)).toBeUndefined();
  expect(await projectMcpFile(link)).toBeUndefined();
  expect(await projectMcpFile(root)).toBe(join(root, '.orvanteel/mcp.json'));
});

test('the order of headers makes no difference, that of arguments does', () => {
  const headers = { a: '1', b: '2' };
  expect(isSameConfig({ url: 'u', headers }, { url: 'u', headers: { b: '2', a: '1' } })).toBe(true);
  // Empty headers and none at all count as the same.
  expect(isSameConfig({ url: 'u', headers: {} }, { url: 'u' })).toBe(true);
  expect(isSameConfig({ url: 'u', headers }, { url: 'u' })).toBe(false);
  expect(isSameConfig({ command: 'c', args: ['a', 'b'] }, { command: 'c', args: ['b', 'a'] })).toBe(false);
});

test('a later file wins, and the name keeps its place; reserved names are left out', () => {
  // Each server's command is the name of its source, so an entry shows which file it came from.
  const file = (source: McpConfigSource['source'], ...names: string[]): McpConfigSource => ({
    source,
    sourcePath: `/${source}`,
    config: Object.fromEntries(names.map(name => [name, { command: source }])),
  });
  // It is asked about the folder name, not the server's: "Built-in" stays as it is and is
  // reserved, while "built in" becomes "built_in" and passes.
  const isReserved = (folderName: string) => folderName.toLowerCase() === 'built-in';
  const servers = mergeSources(
    [file('user', 'a', 'b', 'Built-in'), file('override', 'c', 'a', 'built in')],
    isReserved,
  );
  expect([...servers.values()].map(({ name, source }) => [name, source])).toEqual([
    ['a', 'override'],
    ['b', 'user'],
    ['c', 'override'],
    ['built in', 'override'],
  ]);
});

test('every server has a folder of its own', () => {
  // "my  server!" first becomes "my_server_" and then loses the underscore at its end; of "@@"
  // nothing remains, so it gets the general name.
  expect(['my  server!', '@@', ' a-b.c '].map(sanitizeFolderName)).toEqual([
    'my_server',
    'mcp-server',
    'a-b.c',
  ]);
  // All three come down to "my_server" once case is ignored. The first keeps the plain name, and
  // the others get eight digits of a hash of their full names.
  const folders = [...assignFolderNames(['my server', 'my_server', 'My server']).values()];
  expect(folders).toEqual([
    'my_server',
    expect.stringMatching(/^my_server-[0-9a-f]{8}$/),
    expect.stringMatching(/^My_server-[0-9a-f]{8}$/),
  ]);
});
