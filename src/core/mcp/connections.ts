// Loading the MCP packages takes a tenth of a second, so this file is loaded when the first server is connected.

import { Client, type ClientOptions } from '@modelcontextprotocol/sdk/client/index.js';
import {
  StreamableHTTPClientTransport,
  StreamableHTTPError,
} from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { ResultSchema } from '@modelcontextprotocol/sdk/types.js';
import { STOPPED_CALL_ERROR } from '../../protocol/conversation/toolCalls.ts';
import { usersEnvironment } from '../environment.ts';
import { fetchDirectly } from '../service/fetchDirectly.ts';
import { patiently } from '../service/patientAgent.ts';
import { discardBody } from '../service/requests.ts';
import { CLI_VERSION } from '../storage/settings/config.ts';
import { LEFT_DESTINATION } from './signIn/grantFetch.ts';
import { ScopeRefused } from './signIn/grantRenewal.ts';
import { noteChallenge } from './signIn/signInChallenge.ts';
import { mergeEnv, type ServerConfig } from './serverConfig.ts';
import { LONGEST_MESSAGE, StdioTransport } from './stdioTransport.ts';
import { isEventStream, withWholeAnswers } from './wholeAnswers.ts';

export { StdioTransport };

/** The usual validator takes milliseconds to make, for checks that we don't ask for. */
export const withoutSchemaChecks: ClientOptions = {
  jsonSchemaValidator: {
    getValidator: () => data => ({ valid: true, data: data as never, errorMessage: undefined }),
  },
};

export function createMcpClient(info = { name: 'orvanteel-cli', version: CLI_VERSION }): Client {
  return new Client(info, withoutSchemaChecks);
}

export function createServerTransport(config: ServerConfig, cwd?: string): Transport {
  if ('url' in config) return createStreamableHttpTransport(config.url, config.headers);
  if (!config.command) throw new Error('MCP server config is missing command or url');
  const { command, args, env } = config;
  return new StdioTransport({ command, args, cwd, env: mergeEnv(usersEnvironment(), env) });
}

function createStreamableHttpTransport(url: string, headers?: Record<string, string>): Transport {
  return createHttpTransport(url, fetch, headers);
}

/** `send` decides where requests go, and with which credential. */
export function createTransportOver(url: string, send: typeof fetch): Transport {
  return createHttpTransport(url, send);
}

export function createBearerTransport(url: string, token: string): Transport {
  return createHttpTransport(url, onlyAt(url), { Authorization: `Bearer ${token}` });
}

function createHttpTransport(url: string, send: typeof fetch, headers?: Record<string, string>): Transport {
  const transport: Transport = new StreamableHTTPClientTransport(new URL(url), {
    requestInit: { headers },
    fetch: withWholeAnswers(async (target, init) => {
      const response = await send(target, { ...init, ...patiently });
      if (noteChallenge(url, response)) {
        discardBody(response);
        throw new ScopeRefused();
      }
      return limitLength(response, () => void transport.close());
    }),
  });
  return transport;
}

/** A `fetch` that reaches nothing but this address. */
export function onlyAt(url: string): typeof fetch {
  const { href } = new URL(url);
  return async (target, init) => {
    const request = new Request(target, init);
    if (request.url !== href) throw new Error(LEFT_DESTINATION);
    return fetchDirectly(request, { signal: init?.signal });
  };
}

/** An answer is collected as a whole, and so is each event of a stream: one without end would fill the memory. */
function limitLength(response: Response, onEndlessEvent: () => void): Response {
  if (!response.body) return response;
  const isStream = isEventStream(response);
  let length = 0;
  let lastByte = 0;
  const counter = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, controller) {
      length += chunk.length;
      if (isStream) {
        const end = endOfLastEvent(chunk, lastByte);
        if (end !== undefined) length = chunk.length - end;
        lastByte = chunk.at(-1) ?? lastByte;
      }
      if (length <= LONGEST_MESSAGE) return controller.enqueue(chunk);
      controller.error(new Error('The MCP server sent an answer without end.'));
      if (isStream) onEndlessEvent();
    },
  });
  const limited = new Response(response.body.pipeThrough(counter), response);
  // Only the original knows where it came from.
  return Object.defineProperties(limited, {
    url: { value: response.url },
    redirected: { value: response.redirected },
  });
}

/** Behind its empty line. Lines end with "\n", "\r" or both. */
function endOfLastEvent(chunk: Uint8Array, byteBefore: number): number | undefined {
  const text = Buffer.from(chunk.buffer, chunk.byteOffset, chunk.length);
  const end = Math.max(...['\n\n', '\n\r', '\r\r'].map(lines => text.lastIndexOf(lines)));
  if (end !== -1) return end + 2;
  const isSplit = /^(?:\n\n|\n\r|\r\r)$/.test(String.fromCharCode(byteBefore, text[0] ?? 0));
  return isSplit ? 1 : undefined;
}

export function signInRequired(): Error {
  // Its own texts all tell of the transport, which was never reached.
  return Object.assign(new StreamableHTTPError(401, ''), { message: 'Sign-in required.' });
}

/** A longer one would end at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

export type McpRequest =
  | { method: 'tools/list' | 'resources/list'; params?: undefined }
  | { method: 'tools/call'; params: { name: string; arguments: Record<string, unknown> } }
  | { method: 'resources/read'; params: { uri: string } };

/** The answer as the server gave it. The client's own operations refuse tools and results whose schemas they dislike. */
export async function request(
  client: Client,
  { method, params }: McpRequest,
  stopSignal?: AbortSignal,
): Promise<Record<string, unknown>> {
  // What a tool does may take effect also after somebody has stopped waiting. Only the user ends it.
  const timeout = method === 'tools/call' ? LONGEST_TIMER_MS : undefined;
  try {
    return await withOwnSignal(stopSignal, signal =>
      client.request({ method, params }, ResultSchema, { signal, timeout }),
    );
  } catch (error) {
    // The client would tell of a timeout.
    throw stopSignal?.aborted ? new Error(STOPPED_CALL_ERROR, { cause: error }) : error;
  }
}

/** The client never stops listening to a signal, and would cancel requests that have long been answered. */
export async function withOwnSignal<Answer>(
  signal: AbortSignal | undefined,
  send: (ownSignal: AbortSignal) => Promise<Answer>,
): Promise<Answer> {
  const controller = new AbortController();
  const stop = () => controller.abort(signal?.reason);
  if (signal?.aborted) stop();
  signal?.addEventListener('abort', stop);
  try {
    return await send(controller.signal);
  } finally {
    signal?.removeEventListener('abort', stop);
  }
}
