/*
 * Turns a finished sign-in into a grant string, and a grant string into a `fetch` that checks and
 * renews it. For a reviewed server the policy governs both halves: authorizePublic asks for what
 * it says, and publicFetch holds the grant against it again and looks the endpoints up anew before
 * a renewal. A self-registered client has no policy, so its grant carries the token endpoint and
 * client details that renewDcrGrant needs. Both ways get renewed tokens through exchange, which
 * refuses scopes that don't fit, and both keep new grants by id in the shared latestGrants.public.
 */
import { hasControlCharacter } from '../../../protocol/values/enteredText.ts';
import { isObject } from '../../../protocol/values/values.ts';
import { signalWithTimeout } from '../../signalWithTimeout.ts';
import { siteUrl } from '../../service/baseUrl.ts';
import { grantFetch } from './grantFetch.ts';
import { RENEWAL_LIMIT_MS } from './grantRenewal.ts';
import {
  dcrGrantPrefix,
  latestGrants,
  legacyPublicGrantPrefix,
  newGrantId,
  parseGrant,
  publicGrantPrefix,
} from './grants.ts';
import type { McpGrantFields, McpSignInInput } from './mcpSignIn.ts';
import { SIGN_IN_LIMIT_MS, type LoopbackRedirect } from './oauthCallback.ts';
import {
  discoverPins,
  httpsUrl,
  isSameEndpoint,
  METADATA_REJECTED,
  readTokens,
  requestTokens,
  TOKENS_REJECTED,
  type Tokens,
} from './oauthServer.ts';
import { isLoopbackRedirect, loopbackUri } from './policyValues.ts';
import {
  GRANT_MISMATCH,
  LONGEST_GRANT,
  readGrant,
  writeGrant,
  type ReviewedGrant,
} from './reviewedGrants.ts';
import { signInInBrowser } from './reviewedSignIn.ts';

// Sign-ins without a client secret of the user's: as the client that a plugin's reviewed entry names, or as one that
// has registered itself.

/** What a plugin's reviewed entry says of a server with a client of ours. */
export interface PublicOAuthPolicy {
  clientId: string;
  redirect: LoopbackRedirect;
  /**
   * A token answer that names scopes must name exactly this set, and so must a stored grant. When
   * left out, none are asked for and what the provider names is kept.
   */
  scopes?: string[];
  scopeDelimiter?: ' ' | ',';
  /** Unless false, the provider is told which server the tokens are for. */
  sendResource?: boolean;
  /** For providers that redirect to HTTPS only: a page of the service passes the browser on to this computer. */
  hostedCallback?: 'orvanteel-https-v1';
}

const hostedRedirect = { hostname: '127.0.0.1', port: 8731, pathname: '/oauth/callback' } as const;
const policyKeys = ['clientId', 'scopes', 'redirect', 'scopeDelimiter', 'sendResource', 'hostedCallback'];

/**
 * One unknown key refuses the whole policy, so a misspelt option isn't passed over in silence.
 * With a hosted callback the redirect must come to the same URI as hostedRedirect.
 */
export function validPublicOAuthPolicy(value: unknown): value is PublicOAuthPolicy {
  if (!isObject(value) || !Object.keys(value).every(key => policyKeys.includes(key))) return false;
  const { clientId, scopes, redirect, scopeDelimiter, sendResource, hostedCallback } = value;
  return (
    typeof clientId === 'string' &&
    /^[A-Za-z0-9._~+-]{1,200}$/.test(clientId) &&
    isLoopbackRedirect(redirect) &&
    (scopes === undefined || areScopes(scopes)) &&
    [undefined, ' ', ','].includes(scopeDelimiter) &&
    [undefined, true, false].includes(sendResource) &&
    (hostedCallback === undefined ||
      (hostedCallback === 'orvanteel-https-v1' && loopbackUri(redirect) === loopbackUri(hostedRedirect)))
  );
}

/**
 * Scopes `read` and `write` with a comma as delimiter give `read,write`. Without scopes the result
 * is undefined, and callers fall back on the scope that came with the tokens.
 */
function publicScopeValue({ scopes, scopeDelimiter = ' ' }: PublicOAuthPolicy): string | undefined {
  return scopes?.join(scopeDelimiter);
}

/**
 * Only the address that the provider is told changes with a hosted callback; this computer still
 * listens at `redirect`.
 */
function publicRedirectUri({ hostedCallback, redirect }: PublicOAuthPolicy): string {
  if (!hostedCallback) return loopbackUri(redirect);
  const site = siteUrl();
  // Whoever answered at some other address would get the user's code.
  if (!site) throw new Error('Sign-in is not available for this server.');
  return `${site}/mcp/oauth/callback`;
}

/** Signs in as the client that the policy names, and answers a grant string. */
export async function authorizePublic(
  policy: PublicOAuthPolicy,
  resource: string,
  input: Pick<McpSignInInput, 'signal' | 'openBrowser'>,
): Promise<string> {
  requirePolicy(policy);
  const signal = signalWithTimeout(input.signal, SIGN_IN_LIMIT_MS);
  // The resource indicator is kept apart because it is sent with requests but has no field in a
  // stored grant.
  const { resourceIndicator, ...endpoints } = await discoverPins(resource, signal, {
    hasClientSecret: false,
  });
  const { clientId, redirect } = policy;
  const scope = publicScopeValue(policy);
  const sendsResource = policy.sendResource !== false;
  const authorization = {
    ...{ pins: { ...endpoints, resourceIndicator }, clientId, redirect, scope, sendsResource },
    redirectUri: publicRedirectUri(policy),
  };
  return signInInBrowser(authorization, input, async form => {
    const target = sendsResource ? { ...form, resource: resourceIndicator } : form;
    const tokens = await exchange(endpoints.tokenEndpoint, target, signal, policy.scopes);
    // The URL is stored in its normal form because readGrant compares it as plain text: capitals
    // in the host name would otherwise make the grant useless.
    const grant = { id: newGrantId(), clientId, resource: new URL(resource).href };
    const credential = writeGrant(publicGrantPrefix, {
      ...{ ...grant, ...endpoints, ...tokens },
      scope: scope ?? tokens.scope,
    });
    // Registered under its id only once writeGrant has accepted it, in the map that publicFetch
    // hands to grantFetch.
    latestGrants.public.set(grant.id, credential);
    return credential;
  });
}

/** A `fetch` for this server with this grant, as long as the policy allows it: it is asked for at every request. */
export function publicFetch(
  resource: string,
  credential: string,
  resolvePolicy: (resource: string) => Promise<unknown>,
  onUpdate?: (credential: string) => unknown,
): typeof fetch {
  return grantFetch(
    resource,
    credential,
    async request => {
      const policy = await resolvePolicy(resource);
      requirePolicy(policy);
      return {
        latest: latestGrants.public,
        // The grant is held against the URL of the request itself, so a request to a different URL
        // fails here with a mismatch.
        read: text => readPublicGrant(text, request.url, policy),
        renew: grant => renewPublicGrant(policy, grant),
      };
    },
    onUpdate,
  );
}

/**
 * Looks the server's endpoints up again, compares them with the grant's, and only then sends the
 * refresh token. The id stays the same, so holders of the older grant can be matched to the new
 * one.
 */
async function renewPublicGrant(policy: PublicOAuthPolicy, grant: ReviewedGrant & { refresh: string }) {
  const limit = AbortSignal.timeout(RENEWAL_LIMIT_MS);
  const { resourceIndicator, ...endpoints } = await discoverPins(grant.resource, limit, {
    hasClientSecret: false,
  });
  // A server that now names another issuer or endpoint must not get the refresh token. A legacy
  // grant may lack these values; they are then filled in below from what was discovered.
  for (const key of ['issuer', 'tokenEndpoint', 'authorizationEndpoint'] as const) {
    const known = grant[key];
    if (known && !isSameEndpoint(known, endpoints[key])) throw new Error(METADATA_REJECTED);
  }
  const form = {
    grant_type: 'refresh_token',
    refresh_token: grant.refresh,
    client_id: grant.clientId,
    ...(policy.sendResource !== false && { resource: resourceIndicator }),
  };
  // The exchange has a time limit of its own, so a slow discovery doesn't use it up.
  const tokens = await exchange(
    endpoints.tokenEndpoint,
    form,
    AbortSignal.timeout(RENEWAL_LIMIT_MS),
    policy.scopes,
  );
  // The order of the spreads matters: clearing `expires` before the tokens go in keeps the old end
  // time from being taken for that of a new token that names none. A legacy grant comes out with
  // the current prefix.
  return writeGrant(publicGrantPrefix, {
    ...{ ...grant, ...endpoints, expires: undefined, ...tokens },
    scope: publicScopeValue(policy) ?? tokens.scope ?? grant.scope,
  });
}

function readPublicGrant(credential: string, resource: string, policy: PublicOAuthPolicy): ReviewedGrant {
  const isLegacy = credential.startsWith(legacyPublicGrantPrefix);
  const grant = readGrant(credential, resource, {
    prefixes: [publicGrantPrefix, legacyPublicGrantPrefix],
    optional: [
      ...(['scope', 'expires', 'refresh'] as const),
      ...(isLegacy ? (['issuer', 'authorizationEndpoint', 'tokenEndpoint'] as const) : []),
    ],
  });
  const { scopes } = policy;
  // With scopes in the policy, a grant that names none is refused too, as its set is undefined. A
  // policy whose scopes have changed thus ends older grants, while another order or delimiter
  // doesn't matter.
  const hasRightScopes = scopes
    ? sameScopeSet(grant.scope, scopes)
    : grant.scope === undefined || scopeSet(grant.scope);
  if (grant.clientId !== policy.clientId || !hasRightScopes) throw new Error(GRANT_MISMATCH);
  return { ...grant, scope: publicScopeValue(policy) ?? grant.scope };
}

/** Makes the result of a sign-in by a client that has registered itself renewable. */
export function encodeDcrGrant(fields: McpGrantFields): string {
  const id = newGrantId();
  const credential = dcrGrantPrefix + JSON.stringify({ ...fields, id });
  latestGrants.public.set(id, credential);
  return credential;
}

type RegisteredGrant = McpGrantFields & { id: string };

/**
 * Checks a stored grant before use: the size before parsing, then the server and the types. A text
 * that can't be parsed gives no grant, which fails the first comparison and ends as a mismatch.
 */
function readDcrGrant(credential: string, resource: string): RegisteredGrant {
  const grant = credential.length <= LONGEST_GRANT ? parseGrant(credential, dcrGrantPrefix) : undefined;
  const isText = (value: unknown) => typeof value === 'string' && value !== '';
  const isRight =
    grant?.resource === resource &&
    [grant.id, grant.clientId, grant.access, grant.tokenEndpoint].every(isText) &&
    [grant.refresh, grant.resourceIndicator].every(value => value === undefined || isText(value)) &&
    (grant.expires === undefined || typeof grant.expires === 'number');
  if (!isRight) throw new Error(GRANT_MISMATCH);
  if (!httpsUrl(grant.tokenEndpoint)) throw new Error(METADATA_REJECTED);
  return grant as RegisteredGrant;
}

/** A `fetch` for this server with this grant. A refused token that doesn't say when it ends is renewed once. */
export function dcrFetch(
  resource: string,
  credential: string,
  onUpdate: (credential: string) => unknown,
): typeof fetch {
  const server = httpsUrl(resource)?.href ?? '';
  // Read once up front, so that a wrong grant fails when the `fetch` is made and not at its first
  // request.
  readDcrGrant(credential, server);
  const kind = {
    latest: latestGrants.public,
    read: (text: string) => readDcrGrant(text, server),
    renew: renewDcrGrant,
    renewsWhenRefused: true,
  };
  return grantFetch(resource, credential, () => kind, onUpdate);
}

async function renewDcrGrant(grant: RegisteredGrant & { refresh: string }) {
  const { clientId, clientSecret, usesBasicAuth, resourceIndicator } = grant;
  // As the code was exchanged.
  const client = { client_id: clientId, ...(clientSecret && { client_secret: clientSecret }) };
  // The client's id and secret go either into the form or into the Basic header below, not into
  // both.
  const form = {
    grant_type: 'refresh_token',
    refresh_token: grant.refresh,
    ...(!usesBasicAuth && client),
    ...(resourceIndicator && { resource: resourceIndicator }),
  };
  // No scopes are passed, as there is no policy to compare with: a scope in the answer need only
  // be well formed.
  const { access, refresh, expires } = await exchange(
    grant.tokenEndpoint,
    form,
    AbortSignal.timeout(RENEWAL_LIMIT_MS),
    undefined,
    usesBasicAuth ? { Authorization: `Basic ${btoa(`${clientId}:${clientSecret}`)}` } : undefined,
  );
  // A provider may leave out the refresh token when the old one goes on working, so that one is
  // kept. An undefined `expires` replaces the old time and is then dropped by JSON.stringify.
  return dcrGrantPrefix + JSON.stringify({ ...grant, access, refresh: refresh ?? grant.refresh, expires });
}

async function exchange(
  tokenEndpoint: string,
  form: Record<string, string>,
  signal: AbortSignal,
  scopes?: string[],
  headers?: Record<string, string>,
): Promise<Tokens & { scope?: string }> {
  const tokens = normalizeToken(await requestTokens(tokenEndpoint, form, signal, headers));
  const { scope } = tokens;
  // If `read` and `write` were asked for, `write,read` passes, while `read` alone or an added
  // `admin` is refused. An answer without a scope passes.
  const isRight = scope === undefined || (scopes ? sameScopeSet(scope, scopes) : scopeSet(scope));
  if (!isRight) throw new Error(TOKENS_REJECTED);
  return tokens;
}

/** Some providers say whether it went well, and what the user has allowed, in ways of their own. */
function normalizeToken(answer: Record<string, unknown>): Tokens & { scope?: string } {
  const { ok = true, authed_user: user } = answer;
  const scopes = [answer.scope, isObject(user) ? user.scope : undefined].filter(scope => scope !== undefined);
  // A missing `ok` counts as success, but any value other than true is refused. Where the answer
  // and its user part both name scopes, they must be the same set, so that keeping the first loses
  // nothing.
  const isRight =
    ok === true &&
    !('client_secret' in answer) &&
    scopes.every(scope => typeof scope === 'string') &&
    (scopes.length < 2 || sameScopeSet(scopes[0], scopes[1]));
  if (!isRight) throw new Error(TOKENS_REJECTED);
  return { ...readTokens(answer, ['bearer', 'user']), ...(scopes.length > 0 && { scope: scopes[0] }) };
}

/** Providers separate scopes with spaces or commas, and in any order. */
function sameScopeSet(left: string | string[] | undefined, right: string | string[] | undefined): boolean {
  // An undefined set equals nothing, not even another undefined one, so two malformed lists don't
  // pass as the same.
  const [a, b] = [left, right].map(scopes => scopeSet(Array.isArray(scopes) ? scopes.join(' ') : scopes));
  return a !== undefined && b !== undefined && a.size === b.size && [...a].every(scope => b.has(scope));
}

/** Undefined for a text that is no set: a scope stands there twice, or something that is none. */
function scopeSet(text: unknown): Set<string> | undefined {
  if (typeof text !== 'string' || hasControlCharacter(text)) return undefined;
  // `read, write` gives two scopes. `read read` gives two entries but a set of one, and so
  // undefined.
  const scopes = text.split(/[\s,]+/).filter(Boolean);
  const set = new Set(scopes);
  return set.size === scopes.length ? set : undefined;
}

/**
 * A scope may hold neither whitespace nor a comma, since scopeSet would split it in two after
 * joining. Duplicates are refused because scopeSet would reject the joined text.
 */
function areScopes(value: unknown): value is string[] {
  return (
    Array.isArray(value) &&
    value.length >= 1 &&
    value.length <= 64 &&
    new Set(value).size === value.length &&
    value.every(scope => typeof scope === 'string' && /^[^\s,\0-\x1f\x7f]{1,160}$/.test(scope))
  );
}

function requirePolicy(policy: unknown): asserts policy is PublicOAuthPolicy {
  if (!validPublicOAuthPolicy(policy)) {
    throw new Error('No reviewed OAuth profile for this installed server.');
  }
}
