import { extractWWWAuthenticateParams } from '@modelcontextprotocol/sdk/client/auth.js';
import { discardBody } from '../../service/requests.ts';
import { signalWithTimeout } from '../../signalWithTimeout.ts';
import { httpsUrl } from './oauthServer.ts';

/** What a server says of the sign-in it wants when it refuses a request. */
interface SignInChallenge {
  /** Where it says who signs its users in, if that isn't the usual place. */
  resourceMetadataUrl?: URL;
  scope?: string;
}

const ANSWER_LIMIT_MS = 10_000;

/** By the server's URL: what it wants of everybody, */
const refusals = new Map<string, SignInChallenge>();
/** and what it has missed in the present sign-in. */
const shortfalls = new Map<string, SignInChallenge>();

/** Answers whether the sign-in was refused because it allows too little. */
export function noteChallenge(server: string, response: Response): boolean {
  const { resourceMetadataUrl, scope, error } = extractWWWAuthenticateParams(response);
  const challenge = { resourceMetadataUrl: httpsUrl(resourceMetadataUrl?.href), scope };
  const { href } = new URL(server);
  if (response.status === 401) {
    refusals.set(href, challenge);
    shortfalls.delete(href);
  }
  const allowsTooLittle = response.status === 403 && error === 'insufficient_scope';
  if (allowsTooLittle) shortfalls.set(href, both(shortfalls.get(href), challenge));
  return allowsTooLittle;
}

/** What a sign-in to the server has to keep to. One that has refused nothing yet is asked. */
export async function findChallenge(
  server: URL,
  send: typeof fetch,
  signal: AbortSignal,
): Promise<SignInChallenge> {
  // It may name only what a single request needs, and the next sign-in takes the place of the one before.
  const shortfall = shortfalls.get(server.href);
  if (!refusals.has(server.href)) {
    const headers = { 'Content-Type': 'application/json', Accept: 'application/json, text/event-stream' };
    const body = JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'ping' });
    const limit = signalWithTimeout(signal, ANSWER_LIMIT_MS);
    try {
      const response = await send(server, { method: 'POST', headers, body, signal: limit });
      noteChallenge(server.href, response);
      discardBody(response);
    } catch {
      // The sign-in itself will tell whether anybody can be reached.
    }
  }
  return both(refusals.get(server.href), shortfall);
}

function both(first: SignInChallenge = {}, second: SignInChallenge = {}): SignInChallenge {
  const scopes = new Set([first.scope, second.scope].flatMap(names => names?.split(' ') ?? []));
  return {
    resourceMetadataUrl: first.resourceMetadataUrl ?? second.resourceMetadataUrl,
    scope: [...scopes].join(' ') || undefined,
  };
}
