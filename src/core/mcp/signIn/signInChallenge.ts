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

/** The last one of each server, by its URL. */
const challenges = new Map<string, SignInChallenge>();

/** Answers whether the sign-in was refused because it allows too little. */
export function noteChallenge(server: string, response: Response): boolean {
  if (response.status !== 401 && response.status !== 403) return false;
  const { resourceMetadataUrl, scope, error } = extractWWWAuthenticateParams(response);
  const allowsTooLittle = response.status === 403 && error === 'insufficient_scope';
  if (response.status === 401 || allowsTooLittle) {
    const { href } = new URL(server);
    // A server may name only what the refused request needs, and the next sign-in replaces the one before.
    const scopes = [challenges.get(href)?.scope, scope].flatMap(names => names?.split(' ') ?? []);
    challenges.set(href, {
      resourceMetadataUrl: httpsUrl(resourceMetadataUrl?.href),
      scope: [...new Set(scopes)].join(' ') || undefined,
    });
  }
  return allowsTooLittle;
}

/** What a sign-in to the server has to keep to. One that has refused nothing yet is asked. */
export async function findChallenge(
  server: URL,
  send: typeof fetch,
  signal: AbortSignal,
): Promise<SignInChallenge> {
  if (!challenges.has(server.href)) {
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
  return challenges.get(server.href) ?? {};
}
