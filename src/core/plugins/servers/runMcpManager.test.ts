/*
 * Checks that cancelling a run ends a pending tool call and a pending preparation alike, with a
 * small MCP server started as a child process from a scratch home's settings.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { runMcpOptions } from '../../../../testing/runMcpOptions.ts';
import { scratchHome } from '../../../../testing/scratchHome.ts';
import { ChatMcpManager } from './runMcpManager.ts';

const program = join(import.meta.dirname, '../../../../testing/mcp/server.mjs');

test('a stopped run waits neither for a tool nor for a server that is slow to start', async () => {
  const home = await scratchHome();
  await mkdir(join(home, '.orvanteel'));
  const configure = (settings: object) => {
    const mcpServers = { a: { command: process.execPath, args: [program, JSON.stringify(settings)] } };
    return writeFile(join(home, '.orvanteel/mcp.json'), JSON.stringify({ mcpServers }));
  };
  const openRun = () => {
    const manager = new ChatMcpManager(runMcpOptions(home));
    onTestFinished(() => manager.dispose());
    return manager;
  };

  // Here the server is up before the call, so only the tool is being waited for.
  await configure({});
  const run = openRun();
  await run.prepareForChat(home);
  const call = run.callTool(home, 'a', 'wait', {});
  // The call is not awaited yet; otherwise the cancellation could not come while it is still open.
  setTimeout(() => run.cancel(), 100);
  await expect(call).rejects.toThrow('The response was stopped before this step had ended.');

  // With a start delayed by a minute, neither promise can settle through the server itself.
  await configure({ startMs: 60_000 });
  const next = openRun();
  const preparation = next.prepareForChat(home);
  const waiting = next.callTool(home, 'a', 'wait', {});
  next.cancel();
  await expect(preparation).rejects.toThrow('aborted');
  await expect(waiting).rejects.toThrow('The response was stopped before this step had ended.');
});
