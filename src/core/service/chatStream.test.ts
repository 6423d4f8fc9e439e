import { setTimeout } from 'node:timers/promises';
import { beforeEach, expect, test, vi } from 'vitest';
import { serviceForTest } from '../../../testing/service/forTests.ts';
import type { TurnScript } from '../../../testing/service/standInService.ts';
import { BackendClient, type BackendClientOptions } from './backendClient.ts';
import type { ChatRequest } from './chatRequest.ts';
import type { ChatStreamCallbacks } from './chatStream.ts';

const request = {
  messages: [{ role: 'user', text: 'Hello' }],
  context: {},
  model: 'auto',
} as unknown as ChatRequest;
const interrupted = 'Connection interrupted. Please try again in a moment.';

let logged: ReturnType<typeof vi.spyOn>;
beforeEach(() => {
  logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  return () => vi.restoreAllMocks();
});

/** Streams one scripted turn, and notes every callback in order. */
async function chatting(
  script: Parameters<Awaited<ReturnType<typeof serviceForTest>>['turn']>[0],
  callbacks: ChatStreamCallbacks = {},
  options: BackendClientOptions = {},
) {
  const service = await serviceForTest();
  service.turn(script);
  const client = new BackendClient(service.url, service.accessToken, options);
  const calls: unknown[][] = [];
  let onEnded!: () => void;
  const ended = new Promise<void>(resolve => (onEnded = resolve));
  const noted = new Proxy(callbacks, {
    get: (_, name: keyof ChatStreamCallbacks) => {
      if (name === 'refreshAuthToken' || (name === 'onToolRequest' && !callbacks[name]))
        return callbacks[name];
      return (...args: any[]) => {
        calls.push([name, ...args]);
        if (name === 'onStreamEnd') onEnded();
        return (callbacks[name] as any)?.(...args);
      };
    },
  });
  const turn = client.streamChat(request, noted);
  turn.catch(() => {});
  const named = (name: keyof ChatStreamCallbacks) =>
    calls.filter(call => call[0] === name).map(call => call.slice(1));
  return { service, client, turn, calls, named, ended };
}

const raw =
  (text: string, bytesEach?: number): TurnScript =>
  turn =>
    bytesEach ? turn.inPieces(text, bytesEach) : turn.raw(text);

const complete = 'event: complete\ndata: {}\n\n';

test('puts characters and lines together again, however they arrive', async () => {
  const { ended, named } = await chatting(
    raw(
      `: hello\nevent: token\ndata: {"delta":"a😀b"}\n\nevent:token\r\ndata:{\r\ndata: "delta":"c"}\r\n\r\n${complete}`,
      1,
    ),
  );
  await ended;
  expect(named('onToken')).toEqual([['a😀b'], ['c']]);
});

test('an event that is incomplete, unreadable or makes its callback fail costs only itself', async () => {
  const replace = vi.fn();
  const { turn, named } = await chatting(
    raw(
      [
        'data: {"delta":"no name"}',
        'event: token',
        'event: token\ndata: {"delta":',
        'event: token\ndata: null',
        'event: history_replace\ndata: {"messages":"none"}',
        'event: history_replace\ndata: {"messages":[]}',
        'event: history_replace\ndata: {"messages":[{"role":"user","text":"Hi"},{"role":"assistant","text":["Hi"]}]}',
        'event: history_append\ndata: {"message":{"role":"boss","text":"Hi"}}',
        'event: history_append\ndata: {"message":{"role":"assistant","text":7}}',
        'event: history_append\ndata: {"message":{"role":"assistant","toolCalls":{}}}',
        'event: status\ndata: {"message":"fails"}',
        'event: token\ndata: {"delta":"good"}',
        'event: complete\ndata: {"full_response":"good"}',
        '',
      ].join('\n\n'),
    ),
    {
      onHistoryReplace: replace,
      onStatus: () => {
        throw new Error('The page is gone.');
      },
    },
  );
  await turn;
  expect(named('onToken')).toEqual([['good']]);
  expect(named('onComplete')).toMatchObject([['good', undefined, undefined, undefined, undefined]]);
  expect(replace).not.toHaveBeenCalled();
  expect(named('onHistoryAppend')).toEqual([]);
  expect(logged).toHaveBeenCalledTimes(9);
});

test.each([
  ['{\n  "full_response": "Hi"\n}', String.raw`{\n  "full_response": "Hi"\n}`],
  ['event: complete\r\ndata: {}\r\n', String.raw`event: complete\r\ndata: {}\r\n`],
  ['x'.repeat(300), 'x'.repeat(200)],
  ['', 'nothing'],
])('the log tells in one line how a reply ended that could not be read: %j', async (text, end) => {
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { ended, named } = await chatting(raw(text, 7));
  await ended;
  expect(named('onError')).toEqual([[interrupted, { retryable: true }]]);
  expect(warned).toHaveBeenCalledOnce();
  const [line] = warned.mock.calls[0]!;
  expect(line).toContain('Stream closed before a terminal event: "event: complete');
  expect(line.split(' The answer ended with: ')).toEqual([expect.not.stringContaining('\n'), end]);
});

test('fields that a message has as null are left out', async () => {
  const message = '{"role":"assistant","text":null,"toolCalls":[]}';
  const { ended, named } = await chatting(
    raw(
      `event: history_append\ndata: {"message":${message}}\n\nevent: history_replace\ndata: {"messages":[${message}]}\n\n${complete}`,
    ),
  );
  await ended;
  const told = { role: 'assistant', toolCalls: [] };
  expect([named('onHistoryAppend'), named('onHistoryReplace')]).toEqual([[[told]], [[[told]]]]);
});

test('the turn is over with its last word, the stream only with its body', async () => {
  let sendRest!: () => void;
  const rest = new Promise<void>(resolve => (sendRest = resolve));
  const { turn, calls, ended } = await chatting(async agent => {
    agent.raw(complete);
    await rest;
    agent.event('summary', { text: 'So far', loading: false, reason: 'full', model: 'm' });
  });
  await turn;
  expect(calls.map(([name]) => name)).toEqual(['onComplete']);
  sendRest();
  await ended;
  expect(calls.map(([name]) => name)).toEqual(['onComplete', 'onSummary', 'onStreamEnd']);
});

test('nothing is read while a callback is at work, nor after an error', async () => {
  const order: string[] = [];
  const { turn, ended, named } = await chatting(
    raw(
      'event: retry_reset\ndata: null\n\nevent: token\ndata: {"delta":"a"}\n\n' +
        'event: error\ndata: {"message":"Out of order","retryable":"true","statusCode":"429"}\n\n' +
        'event: token\ndata: {"delta":"b"}\n\n',
    ),
    {
      onRetryReset: async () => {
        await setTimeout(20);
        order.push('reset');
      },
      onToken: delta => order.push(delta),
    },
  );
  await turn;
  await ended;
  expect(order).toEqual(['reset', 'a']);
  expect(named('onError')).toEqual([['Out of order', { retryable: false }]]);
});

test.each<[string, Parameters<typeof chatting>[0], string, object]>([
  ['a refusal', { status: 400, body: { error: ' bad ' } }, 'bad', { retryable: false, statusCode: 400 }],
  [
    'a lost sign-in',
    { status: 401 },
    'Authentication failed. Try `orvanteel login` again.',
    { retryable: false, statusCode: 401, authFailure: 'sign_in_required' },
  ],
  ['no answer', 'broken connection', interrupted, { retryable: true }],
  [
    'a connection that breaks',
    async turn => {
      turn.token('Half');
      await turn.breakConnection();
    },
    interrupted,
    { retryable: true },
  ],
  ['an end without a last word', raw(complete.trimEnd()), interrupted, { retryable: true }],
])('%s is reported once, and the turn fails with it', async (_case, script, message, details) => {
  const { turn, named } = await chatting(script);
  await expect(turn).rejects.toMatchObject({ message, reported: true, ...details });
  expect(named('onError')).toEqual([[message, details]]);
  expect(named('onStreamEnd')).toHaveLength(1);
});

test('an error without words is still one', async () => {
  const { ended, named } = await chatting(raw('event: error\ndata: {"message":" "}\n\n'));
  await ended;
  expect(named('onError')).toEqual([['Unknown error', { retryable: false }]]);
});

test('a reached limit names only texts and plans that can be shown', async () => {
  const data = {
    title: {},
    message: 'Used up.',
    resetsAt: 5,
    plans: [null, {}, 'Pro', { id: 'pro', name: 'Pro', priceUsd: 20 }, { name: 7, priceUsd: '20' }],
  };
  const { ended, named } = await chatting(raw(`event: limit\ndata: ${JSON.stringify(data)}\n\n`));
  await ended;
  const unnamed = { id: '', name: '' };
  expect(named('onLimit')).toEqual([
    [
      {
        message: 'Used up.',
        resetsAt: 5,
        plans: [unnamed, { id: 'pro', name: 'Pro', priceUsd: 20 }, unnamed],
      },
    ],
  ]);
});

test("what comes faster than it can be shown waits in the service, and a stop needn't wait for it", async () => {
  let sent = 0;
  const { client, turn, named, ended } = await chatting(
    async agent => {
      for (; !agent.signal.aborted; sent += 10_000) {
        agent.token('x'.repeat(10_000));
        await agent.pause(1);
      }
    },
    { onReadOn: () => new Promise(() => {}) },
  );
  await vi.waitFor(() => expect(sent).toBeGreaterThan(1_000_000));
  expect(named('onToken').join('').length).toBeLessThan(200_000);
  client.abort();
  await turn;
  await ended;
  expect(named('onError')).toEqual([]);
});

test('an event without end lets go of its connection, and reading it waits for no window', async () => {
  let hasLeft = false;
  const { turn } = await chatting(
    async turn => {
      turn.signal.addEventListener('abort', () => (hasLeft = true));
      turn.raw('event: history_replace\ndata: ');
      for (let sent = 0; sent < 260; sent++) {
        turn.raw('x'.repeat(1_000_000));
        await turn.pause(1);
      }
      await turn.pause(60_000);
    },
    { onReadOn: () => new Promise(() => {}) },
  );
  await expect(turn).rejects.toThrow('too long to be read');
  await expect.poll(() => hasLeft).toBe(true);
});

test('a refusal without end is no more than a refusal', async () => {
  const { turn } = await chatting({ status: 503, body: 'x'.repeat(5_000_000) });
  await expect(turn).rejects.toMatchObject({ message: 'Request failed (HTTP 503).', retryable: true });
});

test('runs a tool, delivers its result and only then reads on', async () => {
  let seen: unknown;
  const { turn, calls } = await chatting(
    async agent => {
      seen = await agent.tool('read_file', { path: 'a.txt' });
      agent.reply('Done');
    },
    { onToolRequest: async ({ toolId, args }) => ({ toolId, result: { read: args.path } }) },
  );
  await turn;
  expect(seen).toEqual({ read: 'a.txt' });
  expect(calls.map(([name]) => name)).toEqual([
    'onHistoryAppend',
    'onToolRequest',
    'onToolResultDispatched',
    'onHistoryAppend',
    'onToken',
    'onHistoryAppend',
    'onUsage',
    'onComplete',
  ]);
});

test('a tool request that arrives twice is carried out once', async () => {
  const { turn, named } = await chatting(
    async agent => {
      const once = agent.raw.bind(agent);
      agent.raw = data => {
        once(data);
        once(data);
      };
      await agent.tool('run_terminal_cmd', { command: 'make' });
      await agent.tool('run_terminal_cmd', { command: 'make' });
      agent.reply('Done');
    },
    { onToolRequest: async ({ toolId }) => ({ toolId, result: {} }) },
  );
  await turn;
  expect(named('onToolRequest')).toHaveLength(2);
});

test('a tool whose handling fails still gets an answer', async () => {
  let seen: unknown;
  const { turn } = await chatting(
    async agent => {
      seen = await agent.tool('read_file');
      agent.reply();
    },
    {
      onToolRequest: async () => {
        throw new Error('The disk is full.');
      },
    },
  );
  await turn;
  expect(seen).toEqual({ error: 'The disk is full.' });
});

test('a busy service is asked again with the same result, then the turn ends', async () => {
  const { service, turn, named } = await chatting(
    async agent => {
      service.answer('/api/tool-result/', { status: 503, body: { error: ' busy ' } }, 9);
      await agent.tool('read_file');
    },
    { onToolRequest: async ({ toolId }) => ({ toolId, result: 'text' }) },
    { toolResultRetryDelaysMs: [10, 20, 30] },
  );
  await turn;
  const posts = service.requests.filter(({ path }) => path.startsWith('/api/tool-result/'));
  expect(posts).toHaveLength(4);
  expect(new Set(posts.map(({ body }) => JSON.stringify(body))).size).toBe(1);
  expect(named('onStatus')).toEqual([['Retrying 1/3'], ['Retrying 2/3'], ['Retrying 3/3']]);
  expect(named('onToolResultDispatchFailed')).toMatchObject([[{}, {}, 'busy', { statusCode: 503 }]]);
  expect(named('onError')).toEqual([]);
});

test('stopped during a tool, the turn ends quietly and its result stays here', async () => {
  const { service, client, turn, calls } = await chatting(
    agent => agent.tool('run_terminal_cmd').then(() => {}),
    {
      onToolRequest: async ({ toolId }) => {
        client.abort();
        return { toolId, result: 'late' };
      },
    },
  );
  await turn;
  expect(calls.map(([name]) => name)).toEqual(['onHistoryAppend', 'onToolRequest', 'onStreamEnd']);
  expect(service.requests.map(({ path }) => path)).toEqual(['/api/chat/stream']);
});
