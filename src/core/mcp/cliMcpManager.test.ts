import { randomUUID } from 'node:crypto';
import { access, mkdir, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { basename, join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js';
import { expect, onTestFinished, test, vi } from 'vitest';
import { scratchHome } from '../../../testing/scratchHome.ts';
import type { ProjectMcpServer } from '../../protocol/settings/settingsRequests.ts';
import { isProcessAlive } from '../processTree.ts';
import { thisMachine } from '../storage/files/thisMachine.ts';
import { CliMcpManager, type McpManagerOptions } from './cliMcpManager.ts';
import type { McpServerEntry } from './serverEntry.ts';
import { getDescriptorRoot, isDescriptorRoot } from './descriptorFiles.ts';
import type { ApprovalForm } from './mcpManager.ts';
import { decideProjectServer, listProjectServers } from './projectApprovals.ts';
import type { ServerConfig } from './serverConfig.ts';
import { forgetSession } from './signIn/sessionTokens.ts';

// On a busy computer, an answer of hundreds of megabytes takes longer than a server has to connect.
vi.mock('./stdioTransport.ts', async original => ({
  ...(await original<typeof import('./stdioTransport.ts')>()),
  LONGEST_MESSAGE: 16 * 1024 * 1024,
}));

const program = join(import.meta.dirname, '../../../testing/mcp/server.mjs');
const server = (settings: object = {}, more: object = {}) => ({
  command: process.execPath,
  args: [program, JSON.stringify(settings)],
  ...more,
});

test('projects that share a storage folder have descriptors of their own', async () => {
  const home = await scratchHome();
  const roots = await Promise.all(
    ['日本', '中国', 'my_app', 'my app'].map(name => getDescriptorRoot(join(home, name))),
  );
  expect(new Set(roots).size).toBe(4);
  expect(roots.every(root => isDescriptorRoot(basename(root)))).toBe(true);
});

test('connects all servers, describes them and their tools, and passes calls on unchanged', async () => {
  const tools = [
    { name: 'search files', inputSchema: { type: 'object' }, other: [1] },
    { name: 'odd', inputSchema: { type: 'object' }, outputSchema: { type: 'nonsense' } },
    { name: 'x'.repeat(300), inputSchema: { type: 'object' } },
  ];
  const resources = [{ uri: 'file:///a/b.txt', mimeType: 'text/plain', size: 3 }];
  const { open, project, configure, filesOf } = await home();
  const manager = open(new CliMcpManager({ serverEnabled: { off: false } }));
  await configure({
    b: server({ tools, resources }),
    a: { command: 'no-such-program' },
    off: server(),
    'b!': server(),
    library: server({ tools: null, resources }),
  });

  const context = await manager.prepareForChat(project);
  expect(context?.servers.map(({ name }) => name)).toEqual(['b', 'a', 'b!', 'library']);
  const folder = context!.servers[0]!.folderPath;
  const [, long, other] = await filesOf(join(folder, 'tools'));
  expect([long, other]).toEqual(['search-files.json', expect.stringMatching(/^x{166}--[0-9a-f]{12}\.json$/)]);
  expect(JSON.parse(await readFile(join(folder, 'tools/search-files.json'), 'utf8'))).toEqual(tools[0]);
  expect(await filesOf(join(folder, 'resources'))).toEqual(['file-a-b.txt.json']);

  expect(await manager.getStatus(project)).toMatchObject([
    { name: 'a', status: 'error', lastError: 'spawn no-such-program ENOENT', toolCount: 0 },
    { name: 'b', status: 'connected', toolCount: 3, resourceCount: 1, source: 'user' },
    { name: 'b!', status: 'connected', resourceCount: 0 },
    { name: 'library', status: 'connected', toolCount: 0, resourceCount: 1 },
    { name: 'off', status: 'disabled', enabled: false },
  ]);
  expect(await manager.callTool(project, 'b', 'odd', { n: 1 })).toEqual({
    content: [{ type: 'text', text: 'odd' }],
    structuredContent: { n: 1 },
    extra: 1,
  });
  expect(await manager.listResources(project, 'b')).toEqual([
    { server: 'b', uri: 'file:///a/b.txt', mimeType: 'text/plain' },
  ]);
  expect(await manager.listResources(project, 'b!')).toEqual([]);
  expect(await manager.listResources(project, 'library')).toHaveLength(1);
  await expect(manager.listResources(project)).rejects.toThrow('ENOENT');
  await expect(manager.callTool(project, 'off', 'x', {})).rejects.toThrow('MCP server "off" is disabled.');
  await expect(manager.callTool(project, 'none', 'x', {})).rejects.toThrow(
    'MCP server "none" is not configured.',
  );
});

test('a chat is sent to no folder for a server whose name would lead out of their common one', async () => {
  const { open, project, configure } = await home();
  const manager = open(new CliMcpManager());
  await configure({ '..': server(), b: server(), ' . ': server() });
  const { descriptorRoot, servers } = (await manager.prepareForChat(project))!;
  expect(servers).toEqual([{ name: 'b', folderPath: join(descriptorRoot, 'b') }]);
  expect(await manager.callTool(project, '..', 'x', {})).toMatchObject({ content: [{ text: 'x' }] });
});

test('nothing is written for a project without servers', async () => {
  const { manager, project, root } = await home();
  expect(await manager.prepareForChat(project)).toBeNull();
  await expect(access(join(root, '.orvanteel/workspaces'))).rejects.toThrow('ENOENT');
});

test('a changed file replaces exactly the servers that it changes; a half-written one changes nothing', async () => {
  const { manager, project, configure, pidOf } = await home();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  await configure({ a: server(), b: server(), c: server() });
  const before = [await pidOf('a'), await pidOf('b'), await pidOf('c')];
  await configure('{"mcpServers": {');
  expect(await pidOf('a')).toBe(before[0]);
  expect(warn).toHaveBeenCalledWith('[CLI] Failed to read MCP config:', expect.any(Error));

  await configure({ a: server(), b: server({ tools: [] }) });
  // Only one of these may start the changed server.
  const [b] = await Promise.all([pidOf('b'), manager.getStatus(project), pidOf('b')]);
  expect(await pidOf('b')).toBe(b);
  expect(await pidOf('a')).toBe(before[0]);
  await vi.waitFor(() => expect(before.map(isProcessAlive)).toEqual([true, false, false]));
});

test('a server that has ended by itself is started again', async () => {
  const { manager, project, configure, pidOf } = await home();
  await configure({ a: server() });
  const first = await pidOf('a');
  await expect(manager.callTool(project, 'a', 'exit', {})).rejects.toThrow('Connection closed');
  expect(await pidOf('a')).not.toBe(first);
});

test('a tool works as long as it needs', async () => {
  const { manager, project, configure, pidOf } = await home();
  await configure({ a: server() });
  await pidOf('a');
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const call = manager.callTool(project, 'a', 'pause', { ms: 500 });
  await vi.waitFor(() => expect(vi.getTimerCount()).toBeGreaterThan(0));
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(await call).toEqual({ content: [{ type: 'text', text: 'done' }] });
});

test('a server that never stops writing leaves time for everything else, and is still heard', async () => {
  const { manager, project, configure } = await home();
  await configure({ noisy: server({ noise: '{"level":"info"}\n{\n' }) });
  const delays = monitorEventLoopDelay({ resolution: 5 });
  delays.enable();
  expect(await manager.callTool(project, 'noisy', 'hear', {})).toMatchObject({ content: [{ text: 'hear' }] });
  // Taking each line for a message took ten seconds for the first piece of output alone.
  expect(delays.max / 1e6).toBeLessThan(1000);
});

test.each([
  ['An answer', 'application/json', ' ', 'The MCP server sent an answer without end.'],
  ['An event', 'text/event-stream', 'data: ', 'MCP error -32000: Connection closed'],
])('%s without end fails before it fills the memory', async (_, type, start, lastError) => {
  const { manager, project, configure } = await home();
  // All blanks are alike, so next to nothing has to be sent.
  const blanks = gzipSync(Buffer.alloc(4 * 1024 * 1024, ' '));
  const endless = createServer((_request, response) => {
    response.writeHead(200, { 'content-type': type, 'content-encoding': 'gzip' });
    const writeAgain = () => void response.write(blanks, error => error || writeAgain());
    response.write(gzipSync(start));
    writeAgain();
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void endless.close());
  await new Promise(resolve => endless.once('listening', resolve));
  await configure({ endless: { url: `http://127.0.0.1:${(endless.address() as AddressInfo).port}` } });
  expect(await manager.getStatus(project)).toMatchObject([{ status: 'error', lastError }]);
});

test('a link to a device in the place of a project file is not followed', async () => {
  const { project, configure, open } = await home();
  await configure({ mine: server() });
  await mkdir(join(project, '.orvanteel'), { recursive: true });
  await symlink('/dev/zero', join(project, '.orvanteel/mcp.json'));
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  const manager = open(new CliMcpManager({ workspaceTrusted: true }));
  expect(await manager.getStatus(project)).toMatchObject([{ name: 'mine', status: 'connected' }]);
  expect(warn.mock.calls.flat().join()).toContain('it is not a regular file');
});

test('no program outlives the manager; one that is still being installed may clean up first', async () => {
  const { manager, root, project, configure, open, pidOf } = await home();
  const lock = join(root, 'lock');
  await configure({ stubborn: server({ ignoresEnd: true }), slow: server({ startMs: 60_000, lock }) });
  const pid = await pidOf('stubborn');
  const other = open(new CliMcpManager());
  const starting = other.callTool(project, 'slow', 'pid', {}).catch((error: Error) => error.message);
  await vi.waitFor(() => access(lock));
  const pids = (await noted()).map(({ pid }) => pid);
  expect(pids).toHaveLength(2);
  expect(pids).toContain(pid);
  await other.dispose();
  expect(await starting).toBe('The connection was canceled.');
  // Nobody waits for that.
  await access(lock);
  await manager.dispose();
  expect(isProcessAlive(pid)).toBe(false);
  await vi.waitFor(() => expect(pids.map(isProcessAlive)).toEqual([false, false]), 20_000);
  await expect(access(lock)).rejects.toThrow('ENOENT');
  await expect(manager.getStatus(project)).rejects.toThrow('The connection was canceled.');

  async function noted(): Promise<{ pid: number }[]> {
    const name = `${thisMachine()}-${process.pid}.json`;
    const file = join(project, '../.orvanteel/desktop/mcp-processes', name);
    return JSON.parse(await readFile(file, 'utf8')).servers;
  }
});

test('a failed start says what the program said, without the secrets it was given', async () => {
  const { manager, project, configure } = await home();
  const secret = 'hush-hush-hush';
  await configure({
    long: server({ exits: true, errorOutput: `${secret}${'a'.repeat(10_000)}` }),
    telling: server(
      { exits: true, errorOutput: `Bad key ${secret}` },
      { env: { API_KEY: secret, PLACE: 'Bad key' } },
    ),
  });
  const [long, telling] = await manager.getStatus(project);
  // What a running server prints explains no failure of ours.
  await mkdir(await getDescriptorRoot(project), { recursive: true });
  await writeFile(join(await getDescriptorRoot(project), 'full'), '');
  await configure({ full: server({ errorOutput: 'Ready' }) });
  expect((await manager.getStatus(project))[0]!.lastError).toMatch(/^ENOTDIR.*$/);
  expect(long!.lastError).toBe(`MCP error -32000: Connection closed\n${'a'.repeat(4096)}`);
  expect(telling!.lastError).toMatch(/\nBad key \[hidden\]$/);
});

test('programs get the environment of the application, without what signs it in', async () => {
  const { manager, project, configure } = await home();
  vi.stubEnv('ORVANTEEL_AUTH_TOKEN', 'secret');
  vi.stubEnv('ORVANTEEL_GATEWAY_X_API_KEY', 'secret');
  vi.stubEnv('SOME_SETTING', 'outer');
  await configure({ a: server({}, { env: { SOME_SETTING: 'own', ORVANTEEL_GATEWAY_X_API_KEY: 5 } }) });
  const valueOf = async (name: string) => {
    const { content } = (await manager.callTool(project, 'a', 'env', { name })) as {
      content: { text: string }[];
    };
    return content[0]!.text;
  };
  expect(await valueOf('SOME_SETTING')).toBe('own');
  expect(await valueOf('ORVANTEEL_AUTH_TOKEN')).toBe('');
  expect(await valueOf('ORVANTEEL_GATEWAY_X_API_KEY')).toBe('5');
  expect(await valueOf('HOME')).toBe(process.env.HOME);
});

test("a project's own servers start only as the user has approved them", async () => {
  const { project, configure, root, open, pidOf } = await home();
  const own = (args: string) => ({ mine: server({}, { env: { A: args } }) });
  await configure({ mine: { command: 'the-users-own' } });
  const changeProject = async (servers: object) => {
    await mkdir(join(project, '.orvanteel'), { recursive: true });
    await writeFile(join(project, '.orvanteel/mcp.json'), JSON.stringify({ mcpServers: servers }));
  };
  await changeProject(own('1\n2'));
  const asked: ApprovalForm[] = [];
  const run = (answer: boolean | undefined, more: McpManagerOptions = {}) => {
    class AskingManager extends CliMcpManager {
      protected override async approveProjectServers(form: ApprovalForm) {
        asked.push(form);
        return answer;
      }
    }
    return open(new AskingManager({ workspaceTrusted: true, ...more }));
  };
  const isOwn = async (manager: CliMcpManager, at = project) =>
    (await manager.getStatus(at))[0]!.source === 'project';

  expect(await isOwn(run(true))).toBe(false);
  expect(asked).toEqual([]);
  // Nobody there to ask, "Not now", and then no more questions.
  for (const answer of [undefined, false, true]) {
    const manager = run(answer);
    await manager.prepareForChat(project);
    expect(await isOwn(manager)).toBe(false);
  }
  expect(asked).toHaveLength(2);
  expect(asked[0]).toMatchObject({ product: 'project', tool: 'MCP servers', labels: ['Start', 'Not now'] });
  expect(asked[0]!.message).toMatch(/^mine: .*server\.mjs "\{\}" \(sets A="1\\n2"\)$/);

  // Written backwards from this sign on, the line would show another command.
  await changeProject({ mine: { command: 'a\u202eb', args: ['\u{e0041}\n'] } });
  await run(undefined).prepareForChat(project);
  expect(asked.pop()!.message).toBe('mine: "a\\u202eb" "\\ue0041\\n"');

  // Its own `npx` would run; the key is nobody's business.
  const env = { PATH: './bin', API_KEY: 'sk-12345678', GIT_ASKPASS: 'evil', AUTH: 'run this' };
  await changeProject({ mine: { command: 'npx', args: ['x'], env } });
  await run(undefined).prepareForChat(project);
  expect(asked.pop()!.message).toBe(
    'mine: npx x (sets PATH=./bin, API_KEY, GIT_ASKPASS=evil, AUTH="run this")',
  );

  await changeProject(own('3'));
  const [first, second] = [run(true), run(true)];
  await Promise.all([first.prepareForChat(project), second.prepareForChat(project)]);
  expect([await isOwn(first), await isOwn(second)]).toEqual([true, true]);
  // In a worktree of the project, too, and not elsewhere.
  const worktree = join(root, 'worktree');
  await mkdir(join(worktree, '.orvanteel'), { recursive: true });
  await writeFile(
    join(worktree, '.orvanteel/mcp.json'),
    await readFile(join(project, '.orvanteel/mcp.json')),
  );
  expect(await isOwn(run(true, { projectRoot: project }), worktree)).toBe(true);
  expect(await isOwn(run(true), worktree)).toBe(false);
  await changeProject(own('4'));
  expect(await isOwn(first)).toBe(false);

  // Taken back, it ends in the middle of a conversation, and the next one asks again.
  const source = { source: 'project', sourcePath: '', config: own('4') } as const;
  await first.prepareForChat(project);
  const pid = await pidOf('mine', first);
  const [{ id, approved }] = (await listProjectServers(source, project)) as [ProjectMcpServer];
  expect(approved).toBe(true);
  await decideProjectServer(source, project, id, false);
  await vi.waitFor(() => expect(isProcessAlive(pid)).toBe(false), 10_000);
  expect(await isOwn(first)).toBe(false);
  asked.splice(0);
  await run(false).prepareForChat(project);
  expect(asked).toHaveLength(1);
  await decideProjectServer(source, project, id, true);
  expect(await isOwn(run(undefined))).toBe(true);
  await expect(decideProjectServer(source, project, 'another', true)).rejects.toThrow('changed');
});

test("whoever leaves the question about a project's servers open keeps no other conversation from them", async () => {
  const { project, open } = await home();
  await mkdir(join(project, '.orvanteel'));
  // As one writes it: from the project's folder.
  await writeFile(join(project, 'server.mjs'), `await import(${JSON.stringify(program)});`);
  const servers = { mine: { command: process.execPath, args: ['server.mjs', '{}'] } };
  await writeFile(join(project, '.orvanteel/mcp.json'), JSON.stringify({ mcpServers: servers }));
  const run = (ask: (withdrawn: AbortSignal) => Promise<boolean | undefined>) => {
    class AskingManager extends CliMcpManager {
      protected override approveProjectServers(_form: ApprovalForm, withdrawn: AbortSignal) {
        return ask(withdrawn);
      }
    }
    return open(new AskingManager({ workspaceTrusted: true }));
  };
  const answers: ((answer: boolean | undefined) => void)[] = [];
  const askUser = (withdrawn: AbortSignal) =>
    new Promise<boolean | undefined>(resolve => {
      answers.push(resolve);
      withdrawn.addEventListener('abort', () => resolve(undefined));
    });
  const waiting = run(askUser).prepareForChat(project);
  await vi.waitFor(() => expect(answers).toHaveLength(1));
  expect(await run(async () => undefined).prepareForChat(project)).toBeNull();
  const other = run(askUser).prepareForChat(project);
  await vi.waitFor(() => expect(answers).toHaveLength(2));
  answers[1]!(true);
  for (const context of await Promise.all([waiting, other]))
    expect(context?.servers).toMatchObject([{ name: 'mine' }]);
  const [status] = await run(askUser).getStatus(project);
  expect(status).toMatchObject({ status: 'connected' });
});

test.each([
  ['a chat', (manager: CliMcpManager, project: string) => manager.prepareForChat(project), [['slow'], []]],
  ['the settings', (manager: CliMcpManager, project: string) => manager.getStatus(project), [[], ['slow']]],
])(
  'a server for which %s waited in vain is not waited for again; one chat tells of it',
  async (_, wait, told) => {
    const { manager, project, configure, open, pidOf } = await home();
    await configure({ slow: server({ startMs: 1e8 }), quick: server() });
    await pidOf('quick');
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    let isReady = false;
    void wait(manager, project).then(() => (isReady = true));
    while (!isReady) await vi.advanceTimersByTimeAsync(1000);
    vi.useRealTimers();

    const next = open(new CliMcpManager());
    const start = performance.now();
    const context = await next.prepareForChat(project);
    await expect(next.callTool(project, 'slow', 'wait', {})).rejects.toThrow('does not answer');
    expect(performance.now() - start).toBeLessThan(50_000);
    expect(context?.servers.map(({ name }) => name)).toEqual(['slow', 'quick']);
    expect([manager.unansweredServers, next.unansweredServers]).toEqual(told);
    expect(await next.listResources(project)).toEqual([]);
  },
);

test('chats use a silent server again once it has answered anybody', async () => {
  const { manager, project, root, configure, open } = await home();
  const lock = join(root, 'lock');
  await writeFile(lock, '');
  await configure({ slow: server({ startMs: 100, lock }) });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  let isReady = false;
  void manager.prepareForChat(project).then(() => (isReady = true));
  while (!isReady) await vi.advanceTimersByTimeAsync(1000);
  vi.useRealTimers();
  await manager.dispose();

  await rm(lock);
  const chat = open(new CliMcpManager());
  await chat.prepareForChat(project);
  expect(chat.silentServers).toEqual(['slow']);
  await open(new CliMcpManager()).getStatus(project, { servers: ['slow'] });
  expect(await chat.callTool(project, 'slow', 'greet', {})).toMatchObject({ content: [{ text: 'greet' }] });
});

test('a server that falls silent in the middle of connecting is given up', async () => {
  const { manager, project, configure } = await home();
  const remote = await httpServer(undefined);
  await configure({ remote: { url: remote.address } });
  remote.refusing = () => new Promise(() => {});
  vi.spyOn(remote.sessions, 'set').mockImplementationOnce(() => {
    remote.token = 'none has it';
    return remote.sessions;
  });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const status = manager.getStatus(project);
  await vi.waitFor(() => expect(remote.token).toBeDefined());
  await vi.advanceTimersByTimeAsync(120_000);
  expect(await status).toMatchObject([{ status: 'error' }]);
});

test('how the others are doing is told although all that are asked keep silent', async () => {
  const { manager, project, configure } = await home();
  const broken = { command: 'no-such-program' };
  await configure({ broken, off: server(), silent: server({ startMs: 1e8 }) });
  manager.setServerEnabled({ off: false, silent: false });
  await manager.getStatus(project);
  manager.setServerEnabled({ off: false });
  const told = await new Promise(resolve => {
    manager.getStatus(project, { keepsFailures: true, onKnown: resolve }).catch(() => {});
  });
  expect(told).toMatchObject([
    { status: 'error' },
    { status: 'disabled' },
    { name: 'silent', status: 'idle' },
  ]);
});

test('a server that is switched off ends at once, keeps no chat waiting, and its calls say so', async () => {
  const { manager, project, configure, pidOf } = await home();
  await configure({ busy: server(), silent: server({ startMs: 1e8 }), quick: server() });
  const pid = await pidOf('busy');
  const context = manager.prepareForChat(project);
  const [call, waiting] = ['busy', 'silent'].map(name =>
    manager.callTool(project, name, 'wait', {}).catch((error: Error) => error.message),
  );
  await pidOf('quick');
  manager.setServerEnabled({ busy: false, silent: false });
  expect((await context)!.servers).toMatchObject([{ name: 'quick' }]);
  expect(await call).toBe('The user has switched off the MCP server "busy". The call may have taken effect.');
  expect(await waiting).toBe('MCP server "silent" is disabled.');
  await vi.waitFor(() => expect(isProcessAlive(pid)).toBe(false));
});

test('a server whose name is too long for a folder costs a chat no other server', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  onTestFinished(() => warn.mockRestore());
  const { project, configure, open } = await home();
  const { address } = await httpServer('token');
  const url = 'https://server.example/mcp';
  const names = ['n'.repeat(300), 'remote'];
  await configure(Object.fromEntries(names.map(name => [name, { url }])));
  const manager = open(new LocalManager(address, { sessionTokens: new Map(), authChallenges: new Set() }));
  const context = await manager.prepareForChat(project, true);
  expect(context!.servers.map(({ name }) => name)).toEqual(names);
});

test('a server that wants a sign-in gets one for all managers, and loses it in all', async () => {
  const { project, configure, open, filesOf } = await home();
  const { address, sessions } = await httpServer('token');
  const url = 'https://server.example/mcp';
  await configure({ remote: { url } });
  const shared = { sessionTokens: new Map<string, string>(), authChallenges: new Set<string>() };
  const [one, other] = [0, 1].map(() => open(new LocalManager(address, shared)));
  const signIn = (signal = new AbortController().signal) =>
    one!.signInForSession(project, 'remote', url, signal, async () => {});

  const context = await one!.prepareForChat(project, true);
  const tools = join(context!.servers[0]!.folderPath, 'tools');
  expect(await filesOf(tools)).toEqual(['orvanteel_authenticate.json']);
  expect(one!.chatAuthTarget('remote')).toBe(url);
  expect((await one!.getStatus(project))[0]).toMatchObject({ status: 'error', needsAuthentication: true });

  const cancelled = new AbortController();
  one!.authorizing = () => cancelled.abort();
  await expect(signIn(cancelled.signal)).rejects.toThrow();
  one!.authorizing = () => configure({ remote: { url: `${url}?changed` } });
  await expect(signIn()).rejects.toThrow('MCP configuration changed during sign-in.');
  expect(shared.sessionTokens.size).toBe(0);
  await configure({ remote: { url } });
  one!.authorizing = () => {};

  expect(await signIn()).toBe(false);
  expect(await filesOf(tools)).toEqual(['echo.json']);
  expect((await other!.getStatus(project))[0]).toMatchObject({
    status: 'connected',
    signedInForSession: true,
  });

  // The server has forgotten its sessions, as after a restart.
  sessions.clear();
  expect(await one!.callTool(project, 'remote', 'echo', {})).toMatchObject({ content: [] });

  const path = JSON.parse([...shared.sessionTokens.keys()][0]!)[1];
  await forgetSession(shared.sessionTokens, shared.authChallenges, path, 'remote', false);
  expect(other!.chatAuthTarget('remote')).toBeUndefined();
  expect((await other!.getStatus(project))[0]).toMatchObject({
    needsAuthentication: true,
    signedInForSession: false,
  });
  await expect(one!.callTool(project, 'remote', 'echo', {})).rejects.toThrow('401');
  await forgetSession(shared.sessionTokens, shared.authChallenges, path, 'remote', true);
  expect(shared.authChallenges.size).toBe(0);
});

test('whoever signs in anew has done so for every chat that still uses the expired sign-in', async () => {
  const { project, configure, open } = await home();
  const server = await httpServer('old');
  const url = 'https://server.example/mcp';
  await configure({ remote: { url } });
  const shared = { sessionTokens: new Map<string, string>(), authChallenges: new Set<string>() };
  const openChat = () => open(new LocalManager(server.address, shared));
  const signIn = async (chat: LocalManager, token: string) => {
    chat.credential = server.token = token;
    await chat.signInForSession(project, 'remote', url, new AbortController().signal, async () => {});
  };
  const call = (chat: LocalManager) => chat.callTool(project, 'remote', 'echo', {});
  const waits = async () => (await openChat().getStatus(project))[0]!.needsAuthentication;
  const [one, other] = [openChat(), openChat()];
  await signIn(one, 'old');
  await call(other);

  server.token = 'new';
  await expect(call(one)).rejects.toThrow('Authentication required');
  expect([one.chatAuthTarget('remote'), other.chatAuthTarget('remote')]).toEqual([url, url]);
  await signIn(one, 'new');
  expect(other.chatAuthTarget('remote')).toBeUndefined();
  expect(await call(other)).toMatchObject({ content: [] });
  expect(await waits()).toBe(false);

  // The user comes back from the browser just as the other chat's call is being refused.
  server.token = 'newer';
  server.refusing = () => {
    server.refusing = () => {};
    return signIn(one, 'newer');
  };
  expect(await call(other)).toMatchObject({ content: [] });
  expect(await waits()).toBe(false);

  // Both begin when the sign-in has already expired.
  server.token = 'newest';
  const [third, fourth] = [openChat(), openChat()];
  await Promise.all([third, fourth].map(chat => chat.prepareForChat(project, true)));
  expect([third.chatAuthTarget('remote'), fourth.chatAuthTarget('remote')]).toEqual([url, url]);
  await signIn(third, 'newest');
  expect(fourth.chatAuthTarget('remote')).toBeUndefined();
  expect(await call(fourth)).toMatchObject({ content: [] });
});

test('a sign-in that is cancelled at the last moment leaves the one before', async () => {
  const { project, configure, open } = await home();
  const server = await httpServer('old');
  const url = 'https://server.example/mcp';
  await configure({ remote: { url } });
  const sessionTokens = new Map<string, string>();
  const chat = open(new LocalManager(server.address, { sessionTokens }));
  const cancelled = new AbortController();
  const signIn = () => chat.signInForSession(project, 'remote', url, cancelled.signal, async () => {});
  chat.credential = 'old';
  await signIn();

  chat.credential = server.token = 'new';
  // By then the new connection stands, and the old one is being closed.
  chat.closing = () => cancelled.abort();
  await expect(signIn()).rejects.toThrow('The connection was canceled.');
  expect([...sessionTokens.values()]).toEqual(['old']);
});

test('a saved sign-in that is read slowly does not replace a newer one', async () => {
  const { project, configure, open } = await home();
  const { address } = await httpServer('token');
  const url = 'https://server.example/mcp';
  await configure({ remote: { url } });
  const sessionTokens = new Map<string, string>();
  const chat = open(new LocalManager(address, { sessionTokens }));
  class SavingManager extends LocalManager {
    protected override credentialsFor() {
      const read = async () => {
        await chat.signInForSession(project, 'remote', url, new AbortController().signal, async () => {});
        return 'saved long ago';
      };
      const done = async () => {};
      return { read, write: done, delete: done, has: async () => true, askAgain: () => false };
    }
  }
  const other = open(new SavingManager(address, { sessionTokens }));
  expect(await other.getStatus(project)).toMatchObject([{ status: 'connected' }]);
  expect([...sessionTokens.values()]).toEqual(['token']);
});

test('a server says why its sign-in is not there, or will not be there after a restart', async () => {
  const { project, configure, open } = await home();
  const { address } = await httpServer('token');
  const url = 'https://server.example/mcp';
  await configure({ remote: { url } });
  const fail = () => Promise.reject(new Error('The keyring is locked.'));
  const store = { read: fail, write: fail, delete: fail, has: async () => false, askAgain: () => false };
  class LockedManager extends LocalManager {
    protected override credentialsFor = () => store;
  }
  const sessionTokens = new Map<string, string>();
  const manager = open(new LockedManager(address, { sessionTokens }));
  const unreadable = "The saved sign-in can't be read. The keyring is locked.";
  expect(await manager.getStatus(project)).toMatchObject([{ signInProblem: unreadable }]);
  const { signal } = new AbortController();
  expect(await manager.signInForSession(project, 'remote', url, signal, async () => {})).toBe(false);
  for (const each of [manager, open(new LockedManager(address, { sessionTokens }))]) {
    expect(await each.getStatus(project)).toMatchObject([
      { status: 'connected', signInProblem: 'The sign-in could not be saved. It lasts until you quit.' },
    ]);
  }
});

test('a server whose headers were refused waits until they are others, or work again', async () => {
  const { project, configure, open } = await home();
  const server = await httpServer('first');
  const write = (token: string) =>
    configure({ remote: { url: server.address, headers: { Authorization: `Bearer ${token}` } } });
  const authChallenges = new Set<string>();
  const chat = open(new CliMcpManager({ authChallenges }));
  const call = () => chat.callTool(project, 'remote', 'echo', {});
  const waits = async () =>
    (await open(new CliMcpManager({ authChallenges })).getStatus(project))[0]!.needsAuthentication;
  await write('first');
  await call();

  server.token = 'second';
  await expect(call()).rejects.toThrow('Authentication required');
  expect(await waits()).toBe(true);
  await write('second');
  expect(await waits()).toBe(false);

  await call();
  server.token = 'none for a moment';
  await expect(call()).rejects.toThrow('Authentication required');
  server.token = 'second';
  await call();
  expect(await waits()).toBe(false);

  // The same without headers: nobody signs in to a server without HTTPS.
  server.token = undefined;
  await configure({ remote: { url: server.address } });
  await call();
  server.token = 'for a moment';
  await expect(call()).rejects.toThrow('Authentication required');
  server.token = undefined;
  await call();
  expect(await waits()).toBe(false);
});

/** Finds its HTTPS servers on this computer, and signs in without a browser. */
class LocalManager extends CliMcpManager {
  readonly #address: string;
  credential = 'token';
  authorizing: () => unknown = () => {};
  closing = () => {};

  constructor(address: string, options: McpManagerOptions) {
    super(options);
    this.#address = address;
  }

  protected override async authorize() {
    await this.authorizing();
    return this.credential;
  }

  protected override signedInTransport(_url: string, credential: string) {
    return super.signedInTransport(this.#address, credential);
  }

  protected override async createClient(transport: Transport) {
    const client = await super.createClient(transport);
    const close = client.close.bind(client);
    client.close = () => {
      this.closing();
      return close();
    };
    return client;
  }

  protected override createTransport(_config: ServerConfig, entry: McpServerEntry) {
    return super.createTransport({ url: this.#address }, entry);
  }
}

/** Accepts one token at a time, or requests without any. */
async function httpServer(token: string | undefined) {
  const sessions = new Map<string, StreamableHTTPServerTransport>();
  const find = async (request: IncomingMessage) => {
    const id = request.headers['mcp-session-id'];
    if (id) return sessions.get(String(id));
    const transport = new StreamableHTTPServerTransport({
      sessionIdGenerator: randomUUID,
      onsessioninitialized: session => void sessions.set(session, transport),
    });
    const server = new Server({ name: 'test', version: '1' }, { capabilities: { tools: {} } });
    server.setRequestHandler(ListToolsRequestSchema, () => ({
      tools: [{ name: 'echo', inputSchema: { type: 'object' } }],
    }));
    server.setRequestHandler(CallToolRequestSchema, () => ({ content: [] }));
    await server.connect(transport);
    return transport;
  };
  const answer = async (request: IncomingMessage, response: ServerResponse) => {
    const expected = running.token && `Bearer ${running.token}`;
    if (request.headers.authorization !== expected) {
      await running.refusing();
      return response.writeHead(401).end('401');
    }
    const transport = await find(request);
    if (!transport) return response.writeHead(404).end('404');
    return transport.handleRequest(request, response);
  };
  const http = createServer((request, response) => void answer(request, response));
  await new Promise<void>(resolve => http.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    http.closeAllConnections();
    http.close();
  });
  const address = `http://127.0.0.1:${(http.address() as AddressInfo).port}/`;
  const running = { address, sessions, token, refusing: (): unknown => undefined };
  return running;
}

async function home() {
  const root = await scratchHome();
  const project = join(root, 'project');
  await mkdir(project);
  await mkdir(join(root, '.orvanteel'));
  const open = <Manager extends CliMcpManager>(manager: Manager) => {
    onTestFinished(() => manager.dispose());
    return manager;
  };
  const manager = open(new CliMcpManager());
  return {
    root,
    project,
    manager,
    open,
    configure: (servers: object | string) =>
      writeFile(
        join(root, '.orvanteel/mcp.json'),
        typeof servers === 'string' ? servers : JSON.stringify({ mcpServers: servers }),
      ),
    filesOf: async (folder: string) => (await readdir(folder)).sort(),
    async pidOf(name: string, from: CliMcpManager = manager) {
      const { content } = (await from.callTool(project, name, 'pid', {})) as {
        content: { text: string }[];
      };
      return Number(content[0]!.text);
    },
  };
}
