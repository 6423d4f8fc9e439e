import { checkResourceAllowed } from '@modelcontextprotocol/sdk/shared/auth-utils.js';
import { isObject, parseJsonObject } from '../../../protocol/values/values.ts';
import { fetchDirectly, isRedirect } from '../../service/fetchDirectly.ts';
import { readJson, readText } from '../../service/requests.ts';
import { checkRefreshResponse, expiryAfter } from './grantRenewal.ts';

// What is said with the authorization server of a reviewed MCP server: its metadata, and its tokens. None of it leaves
// HTTPS or follows a redirect.

/** Where the sign-ins of a server go, by its metadata. */
export interface OAuthPins {
  issuer: string;
  authorizationEndpoint: string;
  tokenEndpoint: string;
  /** What the server calls itself. */
  resourceIndicator: string;
}

export interface Tokens {
  access: string;
  refresh?: string;
  /** In milliseconds since 1970. */
  expires?: number;
}

export const METADATA_REJECTED = 'OAuth metadata was rejected.';
export const TOKENS_REJECTED = 'OAuth token response was rejected.';

/** Undefined for what must not be given a code or a token. */
export function httpsUrl(address: unknown): URL | undefined {
  const url = typeof address === 'string' && URL.canParse(address) ? new URL(address) : undefined;
  return url?.protocol === 'https:' && !url.username && !url.password && !url.hash ? url : undefined;
}

/** Issuers and endpoints are spelled with and without a slash at the end. */
export function isSameEndpoint(left: string, right: string): boolean {
  const [a, b] = [new URL(left), new URL(right)];
  const pathOf = (url: URL) => url.pathname.replace(/\/+$/, '');
  return a.host === b.host && pathOf(a) === pathOf(b) && a.search === b.search;
}

/**
 * Asks the server who signs its users in, and checks that it can be done safely. With a client secret, both endpoints
 * must belong to the issuer itself.
 */
export async function discoverPins(
  resource: string,
  signal: AbortSignal,
  { hasClientSecret }: { hasClientSecret: boolean },
): Promise<OAuthPins> {
  try {
    // It takes a tenth of a second to load.
    const { discoverAuthorizationServerMetadata, discoverOAuthProtectedResourceMetadata } =
      await import('@modelcontextprotocol/sdk/client/auth.js');
    const send = async (address: string | URL, init?: RequestInit) => {
      const url = requireHttps(String(address));
      return readWhole(await fetchDirectly(url, { ...init, signal }));
    };

    const server = requireHttps(resource);
    const { resource: resourceIndicator, authorization_servers: issuers = [] } =
      await discoverOAuthProtectedResourceMetadata(server, undefined, send);
    check(issuers.length === 1);
    const issuer = requireHttps(issuers[0]);
    const configuredResource = requireHttps(resourceIndicator);
    check(checkResourceAllowed({ requestedResource: server, configuredResource }));

    const metadata = await discoverAuthorizationServerMetadata(issuer, { fetchFn: send });
    check(metadata && isSameEndpoint(requireHttps(metadata.issuer).href, issuer.href));
    const authorizationEndpoint = requireHttps(metadata.authorization_endpoint);
    const tokenEndpoint = requireHttps(metadata.token_endpoint);
    check(metadata.response_types_supported.includes('code'));
    check(metadata.code_challenge_methods_supported?.includes('S256'));
    check(metadata.grant_types_supported?.includes('authorization_code') ?? true);
    if (hasClientSecret) {
      check(authorizationEndpoint.origin === issuer.origin && tokenEndpoint.origin === issuer.origin);
      check(metadata.token_endpoint_auth_methods_supported?.includes('client_secret_post'));
    }
    return {
      issuer: issuer.href,
      authorizationEndpoint: authorizationEndpoint.href,
      tokenEndpoint: tokenEndpoint.href,
      resourceIndicator: configuredResource.href,
    };
  } catch (error) {
    const hasTimedOut = signal.reason?.name === 'TimeoutError';
    if (signal.aborted && !hasTimedOut) throw signal.reason;
    throw new Error(METADATA_REJECTED, { cause: error });
  }
}

/** The answer as the MCP client can read it, unless it has no end: that would be read for ever. */
export async function readWhole(response: Response): Promise<Response> {
  if (!response.body) return response;
  const text = await readText(response);
  const answer = parseJsonObject(text);
  return new Response(answer ? JSON.stringify(withoutEmpty(answer)) : text, response);
}

/** Providers also write members for what they leave out, and zero seconds for a token without end. */
function withoutEmpty(answer: Record<string, unknown>, isRenewal = false): Record<string, unknown> {
  const filled = Object.entries(answer).filter(([, value]) => value !== null && value !== '');
  const { expires_in: seconds, ...others } = Object.fromEntries(filled);
  const canRenew = isRenewal || 'refresh_token' in others;
  return seconds === undefined || (Number(seconds) === 0 && !canRenew)
    ? others
    : { ...others, expires_in: seconds };
}

/** The answer of the token endpoint. Its tokens are read by `readTokens`. */
export async function requestTokens(
  endpoint: string,
  form: Record<string, string>,
  signal: AbortSignal,
  headers?: Record<string, string>,
): Promise<Record<string, unknown>> {
  const response = await fetch(endpoint, {
    method: 'POST',
    headers: { 'Content-Type': 'application/x-www-form-urlencoded', Accept: 'application/json', ...headers },
    body: new URLSearchParams(form).toString(),
    redirect: 'manual',
    signal,
  });
  if (isRedirect(response)) throw new Error(METADATA_REJECTED);
  const isRenewal = form.grant_type === 'refresh_token';
  checkRefreshResponse(response, isRenewal);
  const answer = await readJson(response).catch(() => undefined);
  if (!response.ok || !isObject(answer)) throw new Error(TOKENS_REJECTED);
  return withoutEmpty(answer, isRenewal);
}

export function readTokens(answer: Record<string, unknown>, types = ['bearer']): Tokens {
  const { access_token: access, refresh_token: refresh, token_type: type, expires_in: seconds } = answer;
  const isRight =
    typeof type === 'string' &&
    types.includes(type.toLowerCase()) &&
    isToken(access) &&
    (refresh === undefined || isToken(refresh)) &&
    (seconds == null || !Number.isNaN(Number(seconds)));
  if (!isRight) throw new Error(TOKENS_REJECTED);
  const expires = expiryAfter(seconds);
  return { access, ...(refresh !== undefined && { refresh }), ...(expires !== undefined && { expires }) };
}

/** Anything else could not be sent in a header. */
export function isToken(value: unknown): value is string {
  return typeof value === 'string' && /^[^\s\0-\x1f\x7f]{1,8192}$/.test(value);
}

function requireHttps(address: unknown): URL {
  const url = httpsUrl(address);
  check(url);
  return url;
}

function check(condition: unknown): asserts condition {
  if (!condition) throw new Error('The metadata does not fit a safe sign-in.');
}
