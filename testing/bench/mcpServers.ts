/*
 * Measures the start of several MCP servers and the time that the application adds to a tool call.
 * The servers are one small shell script under several names. Each measurement gets a manager
 * whose configuration lies in a temporary home folder, and both the servers and the folder are
 * gone when it ends.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { ChatMcpManager } from '../../src/core/plugins/servers/runMcpManager.ts';
import { agentTools } from '../../src/core/tools/calls/agentTools.ts';
import { compare, limit } from '../bench.ts';
import { runMcpOptions } from '../runMcpOptions.ts';

const CALLS = 50;

/** A shell does it: ten Node.js programs would keep the processor busier than all that is measured here. */
const slowServer = `
sleep 0.3
while read -r line; do
  id=\${line##*'"id":'}; id=\${id%%[!0-9]*}
  case $line in
    *'"method":"initialize"'*) result='{"protocolVersion":"2025-06-18","capabilities":{"tools":{}},"serverInfo":{"name":"s","version":"1"}}' ;;
    *'"method":"tools/list"'*) result='{"tools":[{"name":"echo","inputSchema":{"type":"object"}}]}' ;;
    *'"method":"tools/call"'*) result='{"content":[]}' ;;
    *) continue ;;
  esac
  echo '{"jsonrpc":"2.0","id":'$id',"result":'$result'}'
done`;
/**
 * The manager's configuration and the bare client start this same program. It sleeps before it
 * reads its first line, then answers three methods and skips other messages. The id is cut out of
 * the line: from "id":7} all up to the colon goes, then all from the first character that isn't a
 * digit, which leaves 7.
 */
const program = { command: 'sh', args: ['-c', slowServer] };

compare({
  name: 'a turn prepares ten MCP servers that each take 300 ms to start',
  yardstickName: 'one server',
  aim: 1.3,
  // One after another, ten servers would sleep for 3 s. If one takes 300 ms, the aim leaves 390 ms
  // for ten, so they have to start side by side.
  ours: () => timeToPrepare(10),
  yardstick: () => timeToPrepare(1),
});

limit({
  name: 'a call of an MCP tool takes longer than by the client alone',
  aim: 10,
  ours: () =>
    withManager(1, async (manager, project) => {
      // Connects the server beforehand, so that its start isn't part of the first call.
      await manager.prepareForChat(project);
      const request = {
        toolId: 't',
        toolCallId: 't',
        tool: 'CallMcpTool',
        args: { server: 's0', toolName: 'echo', arguments: {} },
        assistantTextStreamed: false,
      };
      const ours = await timePerCall(async () => {
        const options = { autoApprove: true, sessionId: 'bench', mcpManager: manager } as never;
        const { error } = (await agentTools.executeToolRequest(request, project, options)) as any;
        // A call that fails early would otherwise pass for a fast one.
        if (error) throw new Error(error);
      });
      const client = new Client({ name: 'bench', version: '1' });
      await client.connect(new StdioClientTransport(program));
      const bare = await timePerCall(() => client.callTool({ name: 'echo' }));
      await client.close();
      return ours - bare;
    }),
});

function timeToPrepare(count: number) {
  return withManager(count, async (manager, project) => {
    const start = performance.now();
    await manager.prepareForChat(project);
    const duration = performance.now() - start;
    // Looked up after the clock has stopped: a server that failed to connect must not count as
    // prepared.
    const failed = (await manager.getStatus(project)).find(({ status }) => status !== 'connected');
    if (failed) throw new Error(failed.lastError);
    return duration;
  });
}

async function timePerCall(call: () => Promise<unknown>) {
  // One call goes ahead uncounted; the result is the mean of the 50 after it.
  await call();
  const start = performance.now();
  for (let i = 0; i < CALLS; i++) await call();
  return (performance.now() - start) / CALLS;
}

async function withManager(
  count: number,
  measure: (manager: ChatMcpManager, project: string) => Promise<number>,
): Promise<number> {
  // HOME belongs to the whole process, so two of these must not overlap: the second would take the
  // first one's temporary folder for the value to restore.
  const { HOME } = process.env;
  const home = await mkdtemp(join(tmpdir(), 'bench-mcp-'));
  process.env.HOME = home;
  const mcpServers = Object.fromEntries(Array.from({ length: count }, (_, index) => [`s${index}`, program]));
  await mkdir(join(home, '.orvanteel'));
  await writeFile(join(home, '.orvanteel/mcp.json'), JSON.stringify({ mcpServers }));
  const manager = new ChatMcpManager(runMcpOptions(home));
  try {
    return await measure(manager, home);
  } finally {
    // The servers are stopped before their home folder is removed, even if the measurement has
    // thrown.
    await manager.dispose();
    process.env.HOME = HOME;
    await rm(home, { recursive: true, force: true });
  }
}
