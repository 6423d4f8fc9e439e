import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { ReadableStream } from 'node:stream/web';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createMcpClient, createServerTransport, request } from './connections.ts';
import { withWholeAnswers } from './wholeAnswers.ts';

vi.mock('node:timers/promises', async load => {
  const timers = await load<typeof import('node:timers/promises')>();
  const quickly: typeof timers.setTimeout = (ms, ...rest) => timers.setTimeout(ms! / 1000, ...rest);
  return { ...timers, setTimeout: quickly };
});

type Part = string | 'end' | 'cut' | 405 | 503;
const answer = `data: {"jsonrpc":"2.0","id":1,\ndata: "result":{"all":"there"}}\n\n`;
const inVain = Array<Part[]>(5).fill([': hello\n\n', 'end']);
const closed = 'MCP error -32000: Connection closed';

test.each<[string, Part[][], string]>([
  ['ends', [[': hello\n\n', 'end']], closed],
  ['has no valid one', [['data: {"id":1,"result":"x"}\n\n', 'end']], 'MCP error -32700: Invalid answer'],
  ['is cut off', [[': hello\n\n', 'cut']], closed],
  ['cannot go on', [['id: a\ndata:\n\n', 'cut'], [405]], closed],
  ['ends at once each time', [['id: a\ndata:\n\n', 'end'], ...inVain], closed],
  ['goes on later', [['id: a\ndata:\n\n', 'end'], [503], ['cut'], [answer, 'end']], 'there'],
  ['is cut off twice', [['id: a\ndata:\n\n', 'cut'], [': hello\n\n', 'cut'], [answer]], 'there'],
])('a call whose stream of events %s gets an answer', async (_case, streams, expected) => {
  const { url, resumedFrom } = await startServer(streams);
  const client = createMcpClient();
  onTestFinished(() => client.close());
  await client.connect(createServerTransport({ url }));
  const call = request(client, { method: 'tools/call', params: { name: 'a', arguments: {} } });
  expect(
    await call.then(
      ({ all }) => all,
      ({ message }: Error) => message,
    ),
  ).toBe(expected);
  expect(resumedFrom).toEqual(streams.slice(1).map(() => 'a'));
});

test.each([
  ['whose id comes back as text', 0],
  ['that takes an hour, while its server closes each silent stream after a minute', 60],
])('a call %s is over with its answer', async (_case, minutes) => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const streams = [
    ['id: a\ndata:\n\n'],
    ...Array<string[]>(minutes).fill([]),
    ['id: b\ndata: {"jsonrpc":"2.0","id":"1","result":"there"}\n\n'],
  ];
  const send = vi.fn(async () => {
    const texts = streams.shift();
    if (!texts) return new Response(null, { status: 405 });
    const events = async function* () {
      vi.setSystemTime(Date.now() + 60_000);
      for (const text of texts) yield Buffer.from(text);
    };
    const body = ReadableStream.from(events()) as BodyInit;
    return new Response(body, { headers: { 'Content-Type': 'text/event-stream' } });
  });
  const body = JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/call' });
  const answer = await withWholeAnswers(send)('http://test.example', { method: 'POST', body });
  expect(await answer.text()).toContain('"result":"there"');
  expect(send).toHaveBeenCalledTimes(minutes + 2);
});

/** Each stream is sent in these parts: the first for the call, the others for whoever wants the rest. */
async function startServer(streams: Part[][]) {
  const resumedFrom: unknown[] = [];
  const left = [...streams];
  const answerRequest = async (incoming: IncomingMessage, response: ServerResponse) => {
    const lastEventId = incoming.headers['last-event-id'];
    if (incoming.method === 'GET') {
      if (lastEventId === undefined) return response.writeHead(405).end();
      resumedFrom.push(lastEventId);
      return sendParts(response, left.shift() ?? [405]);
    }
    const { id, method, params } = (await json(incoming)) as any;
    if (id === undefined) return response.writeHead(202).end();
    if (method === 'tools/call') return sendParts(response, left.shift()!);
    const { protocolVersion } = params;
    const result = { protocolVersion, capabilities: {}, serverInfo: { name: 'test', version: '1' } };
    response.writeHead(200, { 'Content-Type': 'application/json' });
    return response.end(JSON.stringify({ jsonrpc: '2.0', id, result }));
  };
  const server = createServer((incoming, response) => void answerRequest(incoming, response));
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, resumedFrom };
}

async function sendParts(response: ServerResponse, parts: Part[]) {
  for (const part of parts) {
    if (typeof part === 'number') response.writeHead(part).end();
    else if (part === 'end') response.end();
    else if (part === 'cut') response.destroy();
    else {
      if (!response.headersSent) response.writeHead(200, { 'Content-Type': 'text/event-stream' });
      await new Promise(resolve => response.write(part, resolve));
    }
  }
}
