import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import { text } from 'node:stream/consumers';

export interface ReceivedRequest<Body = any> {
  method: string;
  /** Without the query. */
  path: string;
  query: URLSearchParams;
  headers: IncomingMessage['headers'];
  /** The parsed JSON or form; the text itself when it is neither. */
  body: Body;
  /** Milliseconds since 1970, as its first bytes came. */
  beganAt: number;
  /** The same once all of it was there. */
  receivedAt: number;
}

/**
 * What a request gets: a status (200 when left out) and a body. Text is sent as it is, as HTML when it looks
 * like that; anything else as JSON. "no answer" keeps the connection open in silence.
 */
export type Answer =
  { status?: number; headers?: Record<string, string>; body?: unknown } | 'no answer' | 'broken connection';

export interface Route {
  method: 'GET' | 'POST';
  path: string | RegExp;
  /** Refuse the request unless it carries a valid access token of the service. */
  signedIn?: boolean;
  answer: (request: ReceivedRequest) => Answer;
}

export const failure = (status: number, error: string): Answer => ({ status, body: { error } });

export const redirect = (address: string | URL, query: Record<string, string | undefined>): Answer => {
  const location = new URL(address);
  for (const [key, value] of Object.entries(query)) if (value) location.searchParams.set(key, value);
  return { status: 302, headers: { Location: location.href } };
};

export const page = (title: string, sentence: string): Answer => ({
  body:
    '<!doctype html><html lang="en"><meta charset="utf-8"><meta name="color-scheme" content="light dark">' +
    `<title>${title}</title><body style="font: 16px/1.5 system-ui; margin: 20vh auto; max-width: 30em">` +
    `<h1>${title}</h1><p>${sentence}</p>`,
});

export async function receiveRequest(incoming: IncomingMessage): Promise<ReceivedRequest> {
  const beganAt = Date.now();
  const url = new URL(incoming.url ?? '/', 'http://service');
  return {
    method: incoming.method ?? 'GET',
    path: url.pathname,
    query: url.searchParams,
    headers: incoming.headers,
    body: parseBody(await text(incoming), incoming.headers['content-type'] ?? ''),
    beganAt,
    receivedAt: Date.now(),
  };
}

export function sendAnswer(response: ServerResponse, answer: Answer) {
  if (answer === 'no answer') return;
  if (answer === 'broken connection') return void response.destroy();
  const { type, body } = serialise(answer.body);
  response.writeHead(answer.status ?? 200, { 'Content-Type': type, ...answer.headers });
  response.end(body);
}

/** Answers a request for a WebSocket that doesn't get one. */
export function refuseUpgrade(socket: Duplex, answer: Answer) {
  if (answer === 'no answer') return;
  if (answer === 'broken connection') return void socket.destroy();
  const { type, body } = serialise(answer.body);
  socket.end(
    `HTTP/1.1 ${answer.status ?? 400} Refused\r\nConnection: close\r\nContent-Type: ${type}\r\n` +
      `Content-Length: ${Buffer.byteLength(body)}\r\n\r\n${body}`,
  );
}

function parseBody(body: string, type: string): unknown {
  if (type.startsWith('application/x-www-form-urlencoded')) {
    return Object.fromEntries(new URLSearchParams(body));
  }
  try {
    return JSON.parse(body);
  } catch {
    return body;
  }
}

function serialise(body: unknown) {
  if (typeof body !== 'string') return { type: 'application/json', body: JSON.stringify(body ?? {}) };
  return { type: `text/${/^\s*</.test(body) ? 'html' : 'plain'}; charset=utf-8`, body };
}
