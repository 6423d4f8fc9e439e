import { ReadableStream } from 'node:stream/web';
import { setTimeout as sleep } from 'node:timers/promises';
import { ErrorCode } from '@modelcontextprotocol/sdk/types.js';
import { createParser, type EventSourceMessage } from 'eventsource-parser';
import { parseJsonObject } from '../../protocol/values/values.ts';
import { discardBody } from '../service/requests.ts';

/** Grows with each attempt in vain, also when the server has named a longer one. */
const FIRST_WAIT_MS = 1000;
const LONGEST_WAIT_MS = 60_000;
const MOST_ATTEMPTS = 5;

export function isEventStream(response: Response): boolean {
  return response.headers.get('content-type')?.includes('text/event-stream') ?? false;
}

/**
 * A `fetch` for an MCP transport, which would wait for ever when a stream of events ends before the answer. The rest is
 * fetched where the server offers that; otherwise the request fails as when a server's program has ended.
 */
export function withWholeAnswers(send: typeof fetch): typeof fetch {
  return async (target, init) => {
    const response = await send(target, init);
    const { method, id } = (init?.method === 'POST' && parseJsonObject(init.body)) || {};
    if (method === undefined || id === undefined || !isEventStream(response)) return response;
    const resume = (lastEventId: string) => {
      const headers = new Headers(init!.headers);
      headers.delete('Content-Type');
      headers.set('Accept', 'text/event-stream');
      headers.set('Last-Event-ID', lastEventId);
      return send(target, { ...init, method: 'GET', body: undefined, headers });
    };
    const events = answerEvents(response, id, resume, init!.signal ?? undefined);
    return new Response(ReadableStream.from(events) as BodyInit, response);
  };
}

/** Without the ids: nobody else is to resume the stream. */
async function* answerEvents(
  first: Response,
  requestId: unknown,
  resume: (lastEventId: string) => Promise<Response>,
  signal: AbortSignal | undefined,
) {
  const encoder = new TextEncoder();
  let isAnswered = false;
  let lastEventId: string | undefined;
  let firstWaitMs = FIRST_WAIT_MS;
  let attempts = 0;
  let response: Response | undefined = first;
  while (response) {
    const openedAt = Date.now();
    try {
      for await (const event of eventsOf(response, retryMs => (firstWaitMs = retryMs))) {
        attempts = 0;
        lastEventId = event.id || lastEventId;
        if (!event.data) continue;
        yield encoder.encode(serialise(event));
        isAnswered ||= isAnswer(event.data, requestId);
      }
    } catch (error) {
      if (signal?.aborted) throw error;
    }
    // During a long call a server may have nothing to say, and still close its streams now and then. One that ends them
    // at once doesn't know the call any more.
    if (Date.now() - openedAt >= FIRST_WAIT_MS) attempts = 0;
    response = isAnswered || lastEventId === undefined ? undefined : await reopen(lastEventId);
  }
  // After an answer, this reaches only a client that could make nothing of that.
  const error = isAnswered
    ? { code: ErrorCode.ParseError, message: 'Invalid answer' }
    : { code: ErrorCode.ConnectionClosed, message: 'Connection closed' };
  yield encoder.encode(serialise({ data: JSON.stringify({ jsonrpc: '2.0', id: requestId, error }) }));

  async function reopen(eventId: string) {
    while (attempts < MOST_ATTEMPTS) {
      const waitMs = Math.max(firstWaitMs, FIRST_WAIT_MS) * 2 ** attempts++;
      await sleep(Math.min(waitMs, LONGEST_WAIT_MS), undefined, { signal });
      try {
        const next = await resume(eventId);
        if (next.ok && isEventStream(next)) return next;
        discardBody(next);
        // A proxy may say so while the server starts.
        if (next.status < 500) return undefined;
      } catch (error) {
        if (signal?.aborted) throw error;
      }
    }
    return undefined;
  }
}

async function* eventsOf({ body }: Response, onRetry: (ms: number) => void) {
  const events: EventSourceMessage[] = [];
  const parser = createParser({ onEvent: event => void events.push(event), onRetry });
  const decoder = new TextDecoder();
  for await (const bytes of body ?? []) {
    parser.feed(decoder.decode(bytes, { stream: true }));
    yield* events.splice(0);
  }
}

function serialise({ event, data }: EventSourceMessage) {
  const lines = data.split('\n').map(line => `data: ${line}\n`);
  return `${event ? `event: ${event}\n` : ''}${lines.join('')}\n`;
}

function isAnswer(data: string, requestId: unknown) {
  const message = parseJsonObject(data);
  // Some servers send a number back as text, and the client takes that.
  return String(message?.id) === String(requestId) && message?.method === undefined;
}
