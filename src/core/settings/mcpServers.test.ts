/*
 * Runs `handleMcpSave` and `getMcpStatusAndServers` against a real `mcp.json` in a scratch home
 * folder. `mcpFile` puts the file in place and hands out functions that save through the handler
 * and read the result back from disk. What counts is therefore what lands in the file, together
 * with the calls that reach the spied `forgetSession`.
 */
import { mkdir, readFile, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { scratchHome } from '../../../testing/scratchHome.ts';
import { sanitizeMcpServerConfig } from '../mcp/mcpConfigFile.ts';
import { plugins } from '../plugins/plugins.ts';
import { loadConfig } from '../storage/settings/config.ts';
import { getMcpStatusAndServers, handleMcpSave } from './mcpServers.ts';
import { ProjectManagers } from './projectManagers.ts';
import { noMcp } from '../../../testing/chatNeighbours.ts';

/**
 * Without `text` the folder exists but the file doesn't, so the first save has to create it. With
 * `text` the file holds exactly that, even if it is no valid JSON.
 */
async function mcpFile(text?: string) {
  const folder = join(await scratchHome(), '.orvanteel');
  await mkdir(folder);
  const path = join(folder, 'mcp.json');
  if (text !== undefined) await writeFile(path, text);
  const forgetSession = vi.fn(noMcp.forgetSession);
  return {
    path,
    read: async () => JSON.parse(await readFile(path, 'utf8')),
    save: (message: object) => handleMcpSave({ ...noMcp, forgetSession }, message),
    /** Whether each server was signed out for good. */
    forgotten: () => forgetSession.mock.calls.map(([, name, isRemoved]) => [name, isRemoved]),
  };
}

test('servers saved at the same time are all kept, in a file that only the user can read', async () => {
  const { path, read, save } = await mcpFile();
  // `__proto__` must end up as an ordinary key of its own. A plain assignment such as
  // `servers[name] = …` would set the prototype instead and lose the server.
  const names = ['a', 'b', 'c', '__proto__'];
  // All four saves start before any has finished. If two of them worked from the same old list,
  // the later write would drop the other's server.
  await Promise.all(names.map(name => save({ action: 'upsert', name, server: { command: name } })));
  expect(Object.keys((await read()).mcpServers)).toEqual(names);
  if (process.platform !== 'win32') expect((await stat(path)).mode & 0o777).toBe(0o600);
  await save({ action: 'delete', name: 'b' });
  expect(Object.keys((await read()).mcpServers)).toEqual(['a', 'c', '__proto__']);
});

test('a file of another program keeps everything of its own', async () => {
  const servers = { old: { command: 'x', cwd: '/here' } };
  // The byte order mark at the start would make a bare `JSON.parse` fail. The servers stand under
  // `servers` here, so a save has to take them over into `mcpServers` and leave the old key alone.
  const { read, save } = await mcpFile(`\uFEFF${JSON.stringify({ theme: 1, servers })}`);
  await save({ action: 'upsert', name: 'new', server: { url: 'https://n.example' } });
  const mcpServers = { ...servers, new: { url: 'https://n.example' } };
  expect(await read()).toEqual({ theme: 1, servers, mcpServers });
});

test('what stands for a server and is none can be seen and removed', async () => {
  const present = { a: null, ' b ': 'x', c: { url: {}, command: ['x'] }, '': { command: 'x' } };
  const { read, save } = await mcpFile(JSON.stringify({ mcpServers: present }));
  const { mcpServers } = await getMcpStatusAndServers(new ProjectManagers(noMcp, plugins), {
    config: await loadConfig(),
    getProjectRoot: async root => root,
  });
  expect(mcpServers).toEqual({ a: {}, ' b ': {}, c: {}, '': { command: 'x' } });
  // Deleting takes the name exactly as it stands: trimming would turn ' b ' into 'b' and miss the
  // entry. Only an upsert trims, which is why ' ' is refused below.
  for (const name of Object.keys(mcpServers)) await save({ action: 'delete', name });
  expect(await read()).toEqual({ mcpServers: {} });
  await expect(save({ action: 'upsert', name: ' ', server: { command: 'x' } })).rejects.toThrow(
    'Server name is required.',
  );
});

test('a server that is saved again keeps what the form does not show, but tells no other site', async () => {
  const program = { command: 'npx', args: ['old'], env: { TOKEN: 't' }, cwd: '/here' };
  const site = { url: 'https://a.example/v1', headers: { Authorization: 'secret' } };
  const { read, save } = await mcpFile(JSON.stringify({ mcpServers: { program, site } }));
  const saved = async (name: string, server: object) => {
    await save({ action: 'upsert', name, server });
    return (await read()).mcpServers[name];
  };
  // `args` is a field of the form, so leaving it out removes it, while `env` and `cwd` are carried
  // over.
  expect(await saved('program', { command: 'npx' })).toEqual({
    command: 'npx',
    env: { TOKEN: 't' },
    cwd: '/here',
  });
  expect(await saved('site', { url: 'https://a.example/v2' })).toEqual({
    ...site,
    url: 'https://a.example/v2',
  });
  expect(await saved('site', { url: 'https://b.example/v2' })).toEqual({ url: 'https://b.example/v2' });
  expect(await saved('program', { url: 'https://b.example' })).toEqual({ url: 'https://b.example' });
});

test('nothing is saved over a damaged file', async () => {
  const { path, save } = await mcpFile('{"mcpServers": {"a": {},}}');
  // The trailing comma makes the JSON invalid. The error has to name the file, and the text must
  // stay as it was, to the byte.
  await expect(save({ action: 'delete', name: 'a' })).rejects.toThrow(path);
  expect(await readFile(path, 'utf8')).toBe('{"mcpServers": {"a": {},}}');
});

test('a sign-in is forgotten when it no longer belongs to the server', async () => {
  const a = { url: 'https://a.example' };
  const { read, save, forgotten } = await mcpFile(JSON.stringify({ mcpServers: { a } }));
  await save({ action: 'upsert', name: 'a', server: a });
  expect(forgotten()).toEqual([]);
  // Headers in the saved server end the sign-in even though the address is the same; the next save
  // ends it because the address changes.
  await save({ action: 'upsert', name: 'a', server: { ...a, headers: { key: 'k' } } });
  await save({ action: 'upsert', name: 'a', server: { url: 'https://b.example' } });
  await save({ action: 'signOut', name: 'a', url: 'https://b.example' });
  expect(forgotten()).toEqual([
    ['a', true],
    ['a', true],
    ['a', false],
  ]);
  // The page still sends the a.example address while b.example is stored, so the sign-out is
  // refused and the server stays.
  await expect(save({ action: 'signOut', name: 'a', ...a })).rejects.toThrow(
    'The MCP configuration changed. Refresh Settings and try again.',
  );
  expect((await read()).mcpServers.a).toEqual({ url: 'https://b.example' });
});

test('stores of the form only what a server can use', () => {
  const form = {
    url: ' https://a.example ',
    command: ' run ',
    args: [' -x', ' ', 7],
    env: { A: null, ' ': 'b' },
    headers: [],
  };
  // A blank argument goes, 7 becomes '7', and ' -x' keeps its leading blank. A variable set to
  // null becomes an empty text, one without a name is dropped, and headers in a list are ignored.
  expect(sanitizeMcpServerConfig(form)).toEqual({
    command: 'run',
    args: [' -x', '7'],
    url: 'https://a.example',
    env: { A: '' },
  });
  expect(() => sanitizeMcpServerConfig(null)).toThrow('MCP server requires either command or url.');
});
