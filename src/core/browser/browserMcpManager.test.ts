/*
 * Runs the browser's MCP manager against a scratch home and a mocked browser backend, so
 * descriptor files are really written while no page is opened. `openRun` builds the home, the mock
 * and the manager together; `openRunWithFolder` also plants files in the browser's descriptor
 * folder, which has to happen before `prepareForChat` looks at it. The tests then check what is
 * published, how calls and cancellation end, who owns a folder and which arguments are refused.
 */
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { runMcpOptions } from '../../../testing/runMcpOptions.ts';
import { scratchHome } from '../../../testing/scratchHome.ts';
import { getDescriptorRoot } from '../mcp/descriptorFiles.ts';
import type { BrowserBackend, BrowserToolResult } from './browserBackend.ts';
import { BrowserDescriptorCache } from './browserDescriptors.ts';
import { DesktopBrowserMcpManager } from './browserMcpManager.ts';
import { validateArguments } from './validateArguments.ts';

test('the agent finds the browser among its servers, and a failed call gives the tab back', async () => {
  const { home, browser, manager } = await openRun();
  const context = await manager.prepareForChat(home);
  const folder = context.servers.at(-1)!.folderPath;
  expect(context.servers).toEqual([
    { name: 'orvanteel-browser', folderPath: join(context.descriptorRoot, 'orvanteel-browser') },
  ]);
  // One file per tool: the 16 simple tools and `browser_batch`.
  expect(await readdir(join(folder, 'tools'))).toHaveLength(17);
  // Having described the browser once is no proof that its folder still exists, so the second
  // `prepareForChat` has to write all 17 files again.
  await rm(context.descriptorRoot, { recursive: true });
  await manager.prepareForChat(home);
  expect(await readdir(join(folder, 'tools'))).toHaveLength(17);

  const answer: BrowserToolResult = { content: [{ type: 'text', text: '{"tabs":[]}' }] };
  browser.run.mockResolvedValueOnce(answer);
  const call = (tool: string, args: object) => manager.callTool(home, 'orvanteel-browser', tool, { ...args });
  expect(await call('browser_tabs', { action: 'list' })).toBe(answer);
  expect(browser.releaseControl).not.toHaveBeenCalled();

  // `ref` is valid here, so the refusal is about `constructor` alone. Every plain object inherits
  // that name, and a lookup that doesn't ask for own properties would take it for a known
  // argument.
  expect(await call('browser_click', { ref: 'a:1', constructor: 1 })).toEqual({
    isError: true,
    content: [{ type: 'text', text: 'Invalid argument: constructor' }],
  });
  // Still the one call of `browser_tabs`: the click was refused before it reached the backend, yet
  // control was released.
  expect(browser.run).toHaveBeenCalledTimes(1);
  expect(browser.releaseControl).toHaveBeenCalledWith('run');

  // This run settles only when its signal aborts, which keeps the call open until `cancel` is
  // called.
  browser.run.mockImplementationOnce(
    (_session, _tool, _args, signal) =>
      new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason))),
  );
  // Not awaited, since it can't settle before the cancellation. `callTool` reaches the mock
  // without waiting for anything, so the abort listener is in place when `cancel` runs.
  const running = call('browser_snapshot', {});
  manager.cancel();
  // A cancelled run rejects, unlike the refused click above, which resolved to an `isError`
  // result.
  await expect(running).rejects.toThrow('Browser session ended.');
  await expect(manager.listResources(home, 'orvanteel-browser')).rejects.toThrow('Browser session ended.');
});

test("a configured server can't take the browser's name, and a foreign folder is left alone", async () => {
  const { home, manager } = await openRun();
  // Differs from the browser's name in case only, and is still dropped: one server is left, not
  // two.
  const mcpServers = { 'Orvanteel-Browser': { command: 'false' } };
  await mkdir(join(home, '.orvanteel'), { recursive: true });
  await writeFile(join(home, '.orvanteel/mcp.json'), JSON.stringify({ mcpServers }));
  expect((await manager.prepareForChat(home)).servers).toHaveLength(1);

  const root = join(home, 'mcp');
  const notes = join(root, 'orvanteel-browser', 'notes.txt');
  await mkdir(join(root, 'orvanteel-browser'), { recursive: true });
  await writeFile(notes, 'mine');
  const descriptors = new BrowserDescriptorCache(async () => root);
  // A folder with files but no metadata counts as somebody else's. Once `notes.txt` is gone, the
  // empty folder is accepted.
  await expect(descriptors.ensure(home)).rejects.toThrow('is owned by another server');
  expect(await readFile(notes, 'utf8')).toBe('mine');
  await rm(notes);
  await descriptors.ensure(home);
});

// Neither folder names another owner: one has empty metadata, the other only an unfinished
// temporary file. Both must be filled in place, or an interrupted write would cost the agent the
// browser for good.
test.each([
  ['a power failure emptied its metadata', { 'SERVER_METADATA.json': '', 'INSTRUCTIONS.md': '' }],
  ['a killed process left it unfinished', { 'SERVER_METADATA.json.1234.tmp': '{' }],
])('the browser is described again after %s', async (_, files) => {
  const { folder, manager, home } = await openRunWithFolder(files);
  expect((await manager.prepareForChat(home)).servers.at(-1)!.folderPath).toBe(folder);
  expect(await readFile(join(folder, 'SERVER_METADATA.json'), 'utf8')).toContain('orvanteel-desktop-browser');
});

test("a folder that belongs to another program costs the agent only the browser's tools, and it learns why", async () => {
  const { folder, manager, home } = await openRunWithFolder({ 'SERVER_METADATA.json': '{"owner":"else"}' });
  const mcpServers = { mine: { command: 'false' } };
  await writeFile(join(home, '.orvanteel/mcp.json'), JSON.stringify({ mcpServers }));
  const { servers } = await manager.prepareForChat(home);
  expect(servers.map(({ name }) => name)).toEqual(['mine', 'orvanteel-browser']);
  // The browser stays in the list, but its folder now holds a `not_available` tool whose
  // description carries the error of the failed `ensure`.
  const { description } = JSON.parse(
    await readFile(join(servers[1]!.folderPath, 'tools/not_available.json'), 'utf8'),
  );
  expect(description).toContain(`owned by another server: ${folder}. Move`);
});

// An `undefined` problem means that the arguments must pass. The lengths sit at the limits: 201
// characters exceed the 200 of `ref`, while 16,384 are just allowed for `url`. `toString` checks
// that an inherited name isn't taken for a tool.
test.each([
  [
    'browser_tabs',
    { action: 'close', isolatedSession: false },
    'isolatedSession is only valid when creating a tab.',
  ],
  ['browser_click', {}, 'Missing argument: ref'],
  ['browser_click', { ref: 'a'.repeat(201) }, 'Invalid argument: ref'],
  ['browser_navigate', { url: 'a'.repeat(16_384) }, undefined],
  ['browser_snapshot', { maxDepth: 41 }, 'Invalid argument: maxDepth'],
  ['browser_snapshot', { maxDepth: 1.5 }, 'Invalid argument: maxDepth'],
  [
    'browser_scroll',
    { ref: 'a', scrollIntoView: true, amount: 3 },
    'scrollIntoView requires ref and cannot be combined with direction or amount.',
  ],
  ['browser_scroll', { ref: 'a' }, 'Specify a scroll direction or use scrollIntoView with ref.'],
  ['browser_cdp', { action: 'command', method: 'Input.dispatchKeyEvent' }, 'Invalid argument: method'],
  [
    'browser_cdp',
    { action: 'command', method: 'DOM.getOuterHTML', nodeId: 'dom:1', selector: 'a' },
    'DOM.getOuterHTML does not accept selector.',
  ],
  ['browser_batch', { actions: [] }, 'A browser batch requires 1–10 actions.'],
  [
    'browser_batch',
    { actions: [{ tool: 'browser_click', ref: 'a', viewId: 'b' }] },
    'Invalid batch step 1: use a supported action without a per-step viewId.',
  ],
  [
    'browser_batch',
    {
      actions: [
        { tool: 'browser_click', ref: 'a' },
        { tool: 'browser_type', ref: 'a' },
      ],
    },
    'Invalid batch step 2: Missing argument: text',
  ],
  ['toString', {}, 'Unknown built-in browser tool.'],
])('%s with %o: %s', (tool, args, problem) => {
  const validate = () => validateArguments(tool, args);
  if (problem) expect(validate).toThrow(problem);
  else validate();
});

async function openRunWithFolder(files: Record<string, string>) {
  const run = await openRun();
  const folder = join(await getDescriptorRoot(run.home), 'orvanteel-browser');
  await mkdir(folder, { recursive: true });
  for (const [name, text] of Object.entries(files)) await writeFile(join(folder, name), text);
  return { ...run, folder };
}

async function openRun() {
  const home = await scratchHome();
  // `run` gives `undefined` unless a test queues an answer for its next call.
  const browser = {
    control: { begin: vi.fn(), end: vi.fn() },
    run: vi.fn<BrowserBackend['run']>(),
    releaseControl: vi.fn(),
    cancel: vi.fn(),
    waitForCleanup: vi.fn(async () => {}),
  };
  const manager = new DesktopBrowserMcpManager(browser, runMcpOptions(home));
  onTestFinished(() => manager.dispose());
  return { home, browser, manager };
}
