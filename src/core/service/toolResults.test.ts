import { expect, test, vi } from 'vitest';
import { serviceForTest } from '../../../testing/service/forTests.ts';
import { BackendClient, type BackendClientOptions } from './backendClient.ts';
import type { ToolResultOptions } from './toolResults.ts';

const interrupted = 'Connection interrupted. Please try again in a moment.';

async function posting(
  answer: Parameters<Awaited<ReturnType<typeof serviceForTest>>['answer']>[1],
  times: number,
  options: ToolResultOptions = {},
  clientOptions: BackendClientOptions = {},
) {
  const service = await serviceForTest();
  service.answer('/api/tool-result/', answer, times);
  service.answer('/api/tool-result/', {}, 9);
  const client = new BackendClient(service.url, 'old', {
    toolResultRetryDelaysMs: [5, 5],
    ...clientOptions,
  });
  const dispatch = await client.sendToolResult('s', { toolId: 't', result: 1 }, options);
  return { dispatch, tokens: service.requests.map(({ headers }) => headers.authorization) };
}

test.each([
  ['a service that recovers', { status: 500 }, 1, 2, { ok: true }],
  ['a service that never answers', 'no answer', 9, 3, { ok: false, reason: interrupted }],
  [
    'too many requests',
    { status: 429, body: 'Slow down' },
    9,
    1,
    { ok: false, reason: 'Slow down', statusCode: 429 },
  ],
] as const)('%s', async (_case, answer, times, tries, expected) => {
  const onStatus = vi.fn();
  const { dispatch } = await posting(
    answer,
    times,
    { onStatus },
    // On a busy computer any other answer could take longer than this.
    answer === 'no answer' ? { toolResultRequestTimeoutMs: 100 } : {},
  );
  expect(dispatch).toEqual(expected);
  expect(onStatus).toHaveBeenCalledTimes(tries - 1);
});

test('a renewed sign-in is part of the same try', async () => {
  const onStatus = vi.fn();
  const { dispatch, tokens } = await posting({ status: 401 }, 1, {
    onStatus,
    refreshAuthToken: async () => 'new',
  });
  expect(dispatch).toEqual({ ok: true });
  expect(tokens).toEqual(['Bearer old', 'Bearer new']);
  expect(onStatus).not.toHaveBeenCalled();
});

test('a sign-in that cannot be renewed now is not called a rejected one', async () => {
  const { dispatch } = await posting({ status: 401 }, 9, {
    refreshAuthToken: () => Promise.reject(new Error('offline')),
  });
  expect(dispatch).toMatchObject({ ok: false, statusCode: 401, authFailure: 'refresh_unreachable' });
});

test('cancelling ends the wait for the next try at once', async () => {
  const run = new AbortController();
  const { dispatch, tokens } = await posting(
    { status: 500 },
    9,
    { signal: run.signal, onStatus: () => setImmediate(() => run.abort()) },
    { toolResultRetryDelaysMs: [60_000] },
  );
  expect(dispatch).toEqual({ ok: false, reason: 'Session canceled' });
  expect(tokens).toHaveLength(1);
});
