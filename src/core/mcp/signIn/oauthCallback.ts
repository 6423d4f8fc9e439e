import { randomBytes } from 'node:crypto';
import { createServer, type IncomingMessage, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { isSameEndpoint } from './oauthServer.ts';

/** The user refused at the provider. Every sign-in passes it on unchanged, and its callers take it as a cancellation. */
export class McpAuthCancelled extends Error {
  override name = 'McpAuthCancelled';
}

/** A redirect whose port and path the provider knows beforehand. */
export interface LoopbackRedirect {
  port: number;
  hostname: '127.0.0.1' | 'localhost';
  pathname: '/mcp/callback' | '/' | '/oauth/callback';
}

interface LoopbackCallback {
  /** To register, and to send as `redirect_uri`. */
  redirectUrl: URL;
  /** To send as `state`. */
  state: string;
  /** The authorization code; rejects with `McpAuthCancelled` when the user refused. It may come before opening the
   *  authorization page has ended: a browser that starts with it may keep its opener waiting. */
  code: Promise<string>;
  /** Only this one may answer. An answer that names another could carry its code to the wrong place. */
  expectIssuer(issuer: string): void;
  /** Call it when the sign-in is over, whatever its outcome. */
  cancel(): void;
}

/** How long the user may take in the browser. */
export const SIGN_IN_LIMIT_MS = 180_000;

const answerHeaders = {
  'Cache-Control': 'no-store',
  'Referrer-Policy': 'no-referrer',
  'Content-Type': 'text/plain; charset=utf-8',
  Connection: 'close',
};

/** Listens on this computer for the browser that comes back from an authorization page, until it has brought a code
 *  or a refusal. A path alone gets any free port on 127.0.0.1. */
export async function openMcpOAuthCallback(
  signal: AbortSignal,
  timeoutMs = SIGN_IN_LIMIT_MS,
  address: '/mcp/callback' | '/' | LoopbackRedirect = '/mcp/callback',
): Promise<LoopbackCallback> {
  signal.throwIfAborted();
  const { hostname, port, pathname } = loopbackFor(address);
  const state = randomBytes(32).toString('base64url');
  const { promise: code, resolve, reject } = deferred<string>();
  // It may fail before anybody waits for it.
  code.catch(() => {});
  const cancel = () => reject(new Error('MCP sign-in was cancelled.'));

  let redirectUrl: URL | undefined;
  let issuer: string | undefined;
  const server = createServer((request, response) => {
    const answer = (status: number, text: string) => response.writeHead(status, answerHeaders).end(text);
    // Any program, and any page in the browser, can send requests here: only one that knows the state counts.
    const query = redirectUrl && readQuery(request, redirectUrl, state);
    const codes = query?.getAll('code') ?? [];
    const isFromOther = issuer && query?.getAll('iss').some(named => !isIssuer(named, issuer!));
    if (isFromOther) {
      answer(400, 'Sign-in was not completed. You may close this tab.');
      reject(new Error('MCP authorization failed.'));
    } else if (query?.has('error')) {
      answer(200, 'Sign-in was not completed. You may close this tab.');
      const isRefusal = query.get('error') === 'access_denied';
      reject(isRefusal ? new McpAuthCancelled() : new Error('MCP authorization failed.'));
    } else if (codes.length === 1 && codes[0]) {
      answer(200, 'Return to Orvanteel to finish signing in.');
      resolve(codes[0]);
    } else answer(400, 'Invalid callback.');
  });
  try {
    await listen(server, hostname, port);
    const bound = server.address() as AddressInfo | null;
    if (!bound?.port || (port && bound.port !== port)) {
      throw new Error(port ? `OAuth callback port ${port} did not bind.` : 'OAuth callback did not bind.');
    }
    redirectUrl = new URL(`http://${hostname}:${bound.port}${pathname}`);
  } catch (error) {
    server.close();
    throw error;
  }

  const timer = setTimeout(() => reject(new Error('MCP sign-in timed out.')), timeoutMs);
  signal.addEventListener('abort', cancel);
  if (signal.aborted) cancel();
  const close = () => {
    clearTimeout(timer);
    signal.removeEventListener('abort', cancel);
    server.close();
    // Browsers open connections in advance that they may never use; the answer has long been sent by then.
    setTimeout(() => server.closeAllConnections(), 1000).unref();
  };
  code.then(close, close);
  return { redirectUrl, state, code, expectIssuer: expected => void (issuer = expected), cancel };
}

function loopbackFor(address: unknown): { hostname: string; port: number; pathname: string } {
  if (typeof address === 'string') {
    if (address !== '/mcp/callback' && address !== '/') throw new Error('Invalid OAuth callback path.');
    return { hostname: '127.0.0.1', port: 0, pathname: address };
  }
  const prototype: unknown = address && Object.getPrototypeOf(address);
  const isPlain = typeof address === 'object' && (prototype === Object.prototype || prototype === null);
  if (!address || !isPlain || Object.keys(address).length !== 3) throw new Error('Invalid OAuth callback.');
  const { port, hostname, pathname } = address as Partial<LoopbackRedirect>;
  if (!Number.isInteger(port) || port! < 1 || port! > 65535) throw new Error('Invalid OAuth callback port.');
  if (hostname !== '127.0.0.1' && hostname !== 'localhost') throw new Error('Invalid OAuth callback host.');
  if (pathname !== '/mcp/callback' && pathname !== '/' && pathname !== '/oauth/callback') {
    throw new Error('Invalid OAuth callback path.');
  }
  return { hostname, port: port!, pathname };
}

async function listen(server: Server, hostname: string, port: number) {
  const listenAt = (host: string) =>
    new Promise<void>((resolve, reject) => {
      server.once('error', reject);
      server.listen(port, host, () => {
        server.off('error', reject);
        resolve();
      });
    });
  try {
    if (hostname === '127.0.0.1') return await listenAt(hostname);
    try {
      // The browser may take "localhost" for the IPv6 or the IPv4 address.
      await listenAt('::');
    } catch (error) {
      const isWithoutIpv6 = ['EAFNOSUPPORT', 'EADDRNOTAVAIL', 'EINVAL'].includes(codeOf(error));
      if (!isWithoutIpv6) throw error;
      await listenAt('127.0.0.1');
    }
  } catch (error) {
    if (!port || codeOf(error) !== 'EADDRINUSE') throw error;
    throw new Error(`OAuth callback port ${port} is already in use.`, { cause: error });
  }
}

/** Undefined for a request that isn't the browser's way back from this sign-in. */
function readQuery(request: IncomingMessage, redirectUrl: URL, state: string): URLSearchParams | undefined {
  const [path, ...rest] = (request.url ?? '').split('?');
  const query = new URLSearchParams(rest.join('?'));
  const states = query.getAll('state');
  const isOurs =
    request.method === 'GET' &&
    request.headers.host === redirectUrl.host &&
    path === redirectUrl.pathname &&
    states.length === 1 &&
    states[0] === state &&
    /^(::1|(::ffff:)?127(\.\d+){3})$/i.test(request.socket.remoteAddress ?? '');
  return isOurs ? query : undefined;
}

const isIssuer = (named: string, issuer: string) => URL.canParse(named) && isSameEndpoint(named, issuer);

function codeOf(error: unknown) {
  return String((error as NodeJS.ErrnoException).code);
}

function deferred<T>() {
  let resolve!: (value: T) => void;
  let reject!: (reason: Error) => void;
  const promise = new Promise<T>((onResolve, onReject) => {
    resolve = onResolve;
    reject = onReject;
  });
  return { promise, resolve, reject };
}
