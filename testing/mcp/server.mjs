// A small MCP server for tests, over standard input and output. Its argument is the JSON of these settings:
//   tools, resources   what it lists; without resources it has none to offer, nor tools when they are null
//   startMs            how long it takes to start
//   lock               a file that it holds while it starts, as installers do. When it is asked to end it gives it back,
//                      which takes three seconds; one that was killed leaves it, and no other start gets any further
//   errorOutput        written to standard error first
//   exits              ends then, before it has answered anything
//   noise              written to standard output again and again
//   ignoresEnd         goes on when its input has ended, and when it is asked to end
import { rmSync, writeFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import {
  CallToolRequestSchema,
  ListResourcesRequestSchema,
  ListToolsRequestSchema,
} from '@modelcontextprotocol/sdk/types.js';

const {
  tools = [],
  resources,
  startMs = 0,
  lock,
  errorOutput = '',
  noise,
  exits,
  ignoresEnd,
} = JSON.parse(process.argv[2] ?? '{}');
if (errorOutput) await new Promise(resolve => process.stderr.write(errorOutput, resolve));
if (exits) process.exit(1);
if (ignoresEnd) {
  process.on('SIGTERM', () => {});
  setInterval(() => {}, 1000);
}
if (lock) await holdLock();
await sleep(startMs);
if (lock) releaseLock();

const server = new Server(
  { name: 'test', version: '1' },
  { capabilities: { ...(tools && { tools: {} }), ...(resources && { resources: {} }) } },
);
if (tools) server.setRequestHandler(ListToolsRequestSchema, () => ({ tools }));
if (resources) server.setRequestHandler(ListResourcesRequestSchema, () => ({ resources }));
if (tools)
  server.setRequestHandler(CallToolRequestSchema, ({ params: { name, arguments: args = {} } }) => {
    if (name === 'exit') process.exit(1);
    if (name === 'picture') return { content: [{ type: 'image', mimeType: 'image/png', data: args.data }] };
    if (name === 'pause')
      return new Promise(resolve =>
        setTimeout(resolve, args.ms, { content: [{ type: 'text', text: 'done' }] }),
      );
    if (name === 'wait') return new Promise(() => {});
    const text =
      name === 'env' ? (process.env[args.name] ?? '') : name === 'pid' ? String(process.pid) : name;
    return { content: [{ type: 'text', text }], structuredContent: args, extra: 1 };
  });
await server.connect(new StdioServerTransport());
if (noise) {
  const writeAgain = () =>
    process.stdout.write(noise.repeat(65536 / noise.length), () => setImmediate(writeAgain));
  writeAgain();
}

async function holdLock() {
  let isHeld = false;
  // Before it takes the lock: asked to end between the two, it would leave it.
  process.once('SIGTERM', async () => {
    if (isHeld) {
      await sleep(3000);
      rmSync(lock, { force: true });
    }
    process.exit();
  });
  while (!isHeld) {
    try {
      writeFileSync(lock, '', { flag: 'wx' });
      isHeld = true;
    } catch {
      // Another start is at work, or was killed.
      await sleep(50);
    }
  }
}

function releaseLock() {
  rmSync(lock, { force: true });
  process.removeAllListeners('SIGTERM');
}
