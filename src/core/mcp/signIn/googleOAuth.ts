/*
 * Obtains, uses and renews OAuth grants for Google's Workspace MCP endpoints. `authorizeGoogle`
 * sends the user through the browser with PKCE and packs the tokens into a grant string.
 * `googleFetch` takes such a string and answers a `fetch` for one endpoint, which renews the
 * access token through the same `exchange` as the sign-in. Renewed strings go into
 * `latestGrants.google` by grant id, so a holder of an older string still uses the newest tokens.
 * The `products` table decides which endpoint may be used with which scope.
 */
import { createPkcePair } from '../../accounts/pkce.ts';
import { isFilledText, isObject } from '../../../protocol/values/values.ts';
import { signalWithTimeout } from '../../signalWithTimeout.ts';
import { fetchDirectly } from '../../service/fetchDirectly.ts';
import { discardBody, readJson } from '../../service/requests.ts';
import {
  apiDomain,
  authorizationUrl,
  calendarUrl,
  clientIdSuffix,
  docsUrl,
  driveUrl,
  gmailUrl,
  googleDesktopClient,
  scopePrefix,
  sheetsUrl,
  slidesUrl,
  tokenUrl,
} from './googleAddresses.ts';
import {
  checkRefreshResponse,
  expiryAfter,
  isDue,
  refreshOnce,
  RefreshRefused,
  RENEWAL_LIMIT_MS,
} from './grantRenewal.ts';
import { googleGrantId, grantPrefix, isForgottenGoogleGrant, latestGrants, parseGrant } from './grants.ts';
import type { McpSignInInput } from './mcpSignIn.ts';
import { openMcpOAuthCallback, SIGN_IN_LIMIT_MS } from './oauthCallback.ts';
import { takeSavedGrant } from './renewedGrants.ts';

// Sign-ins to Google's own Workspace servers: with the application's Google app, or with one that the user has made.

export const gmailScope = `${scopePrefix}gmail.modify`;
const sheetsReadScope = `${scopePrefix}spreadsheets.readonly`;
/** What Gmail was connected with before. */
const olderGmailScopes = [`${scopePrefix}gmail.readonly`, `${scopePrefix}gmail.compose`];

/**
 * The keys are compared as exact strings, so an address that differs by a trailing slash counts as
 * unknown. A sign-in asks for one of the listed scopes, not for the whole list.
 */
const products = new Map([
  [sheetsUrl, { label: 'Google Sheets', scopes: [sheetsReadScope, `${scopePrefix}spreadsheets`] }],
  [docsUrl, { label: 'Google Docs', scopes: [`${scopePrefix}documents`] }],
  [slidesUrl, { label: 'Google Slides', scopes: [`${scopePrefix}presentations`] }],
  [calendarUrl, { label: 'Google Calendar', scopes: [`${scopePrefix}calendar.events`] }],
  [driveUrl, { label: 'Google Drive', scopes: [`${scopePrefix}drive.file`] }],
  [gmailUrl, { label: 'Gmail', scopes: [gmailScope] }],
]);

/** What a plugin's reviewed entry says of such a server. */
export interface GoogleProfile {
  /** "user": only with a Google app of the user's own. */
  registration: 'orvanteel.google.desktop' | 'user';
  scopes: string[];
}

/**
 * The names are those of the OAuth form fields, because the object is spread straight into the
 * token request.
 */
export interface GoogleClient {
  client_id: string;
  client_secret: string;
}

export function supportsGoogleResource(url: string): boolean {
  return products.has(url);
}

export function googleProductLabel(url: string): string {
  return products.get(url)?.label ?? 'Google';
}

/**
 * The dot before `apiDomain` keeps out lookalikes: if it were `a.example`, then `x.a.example` and
 * `a.example.` would pass, but `ba.example` would not.
 */
export function isGoogleApiHost(url: unknown): boolean {
  if (typeof url !== 'string' || !URL.canParse(url)) return false;
  const host = new URL(url).hostname.toLowerCase().replace(/\.$/, '');
  return host === apiDomain || host.endsWith(`.${apiDomain}`);
}

/**
 * Accepts exactly two keys, so an entry with an additional field is refused. The scopes must be a
 * single one from `products`, or both older Gmail scopes in either order.
 */
export function validGoogleProfile(resource: string, value: unknown): value is GoogleProfile {
  if (!isObject(value) || Object.keys(value).length !== 2) return false;
  const { registration, scopes } = value;
  if (!['orvanteel.google.desktop', 'user'].includes(registration) || !Array.isArray(scopes)) return false;
  const isOlderGmail =
    resource === gmailUrl && scopes.length === 2 && olderGmailScopes.every(scope => scopes.includes(scope));
  return isOlderGmail || (scopes.length === 1 && allowsScope(resource, scopes[0]));
}

export function googleOwnAppOnly(resource: string, profile: GoogleProfile): boolean {
  return resource === gmailUrl || profile.registration === 'user';
}

function isOrvanteelGoogleClient(clientId: unknown): boolean {
  return isFilledText(clientId) && clientId === googleDesktopClient.clientId;
}

/** The user's own Google app, as it was entered. */
export function acceptGoogleClient(value: unknown): GoogleClient {
  // Unknown keys land in `others` and lead to a refusal. A value that is no object leaves both
  // texts empty, which the checks below refuse, so all wrong input ends in the same error.
  const { clientId = '', clientSecret = '', ...others } = isObject(value) ? value : {};
  const isRight =
    Object.keys(others).length === 0 &&
    typeof clientId === 'string' &&
    clientId.endsWith(clientIdSuffix) &&
    /^[A-Za-z0-9-]{1,120}$/.test(clientId.slice(0, -clientIdSuffix.length)) &&
    typeof clientSecret === 'string' &&
    /^[!-~]{1,256}$/.test(clientSecret) &&
    !isOrvanteelGoogleClient(clientId);
  // The application's own client ID is refused as well: `ownClientOf` answers undefined for it, so
  // the grant would later pass for one of the built-in app.
  if (!isRight) throw new Error('Enter the client ID and client secret of a Google Desktop app.');
  return { client_id: clientId, client_secret: clientSecret };
}

/** The user's own Google app that the grant was made with; undefined for the application's. */
export function googleOwnClientOf(credential: string): GoogleClient | undefined {
  return ownClientOf(parseGrant(credential, grantPrefix));
}

/** Signs in for one permission, and answers a grant string. */
export async function authorizeGoogle(
  input: Pick<McpSignInInput, 'signal' | 'openBrowser'>,
  resource: string,
  scope: string,
  own?: GoogleClient,
): Promise<string> {
  if (!allowsScope(resource, scope)) throw new Error('Unsupported Google permission.');
  const client = own ?? builtInClient();
  if (!own && resource === gmailUrl) throw new Error('Gmail connects with your own Google app.');
  const signal = signalWithTimeout(input.signal, SIGN_IN_LIMIT_MS);
  // This must come before the authorization address is built, which needs the callback's redirect
  // address and state.
  const callback = await openMcpOAuthCallback(input.signal, SIGN_IN_LIMIT_MS, '/');
  try {
    // The browser sees only the challenge. The verifier is first sent with the code, which proves
    // that both requests come from the same sign-in.
    const { codeVerifier, codeChallenge } = createPkcePair(32);
    const redirectUri = callback.redirectUrl.href;
    const query = new URLSearchParams({
      client_id: client.client_id,
      redirect_uri: redirectUri,
      response_type: 'code',
      scope,
      // Google gives a refresh token only with these two.
      access_type: 'offline',
      prompt: 'consent',
      state: callback.state,
      code_challenge_method: 'S256',
      code_challenge: codeChallenge,
    });
    // The race lets a refusal or a timeout at the callback end the sign-in even while
    // `openBrowser` is still pending. If the browser opens first, the code is awaited below.
    await Promise.race([input.openBrowser(`${authorizationUrl}?${query}`), callback.code]);
    const form = {
      ...client,
      grant_type: 'authorization_code',
      code: await callback.code,
      redirect_uri: redirectUri,
      code_verifier: codeVerifier,
    };
    const tokens = await exchange(form, signal, resource, scope);
    // `exchange` lets the refresh token be absent, as renewals may omit it. A first grant needs
    // one, or `renew` would refuse it as soon as it is due.
    if (!tokens.refresh) throw new Error('Google did not return a refresh token. Try connecting again.');
    // For the built-in app the secret is undefined and so drops out of the JSON; renewals take it
    // from `builtInClient`. No id is written yet: `googleGrantId` uses the string's hash until the
    // first renewal.
    return writeGoogleGrant({
      ...tokens,
      clientId: client.client_id,
      clientSecret: own?.client_secret,
      resource,
    });
  } finally {
    callback.cancel();
  }
}

interface GoogleGrant {
  scope: string;
  access: string;
  /** Zero when unknown. */
  expires: number;
  refresh?: string;
  clientId: string;
  /** Only of the user's own app. */
  clientSecret?: string;
  resource: string;
  id?: string;
}

/** A `fetch` for this endpoint with this grant; `onUpdate` is told each renewed grant string. */
export function googleFetch(
  resource: string,
  credential: string,
  onUpdate?: (credential: string) => unknown,
): typeof fetch {
  const id = googleGrantId(credential);
  const given = readGoogleGrant(credential);
  const isRight =
    given.resource === resource &&
    (allowsScope(resource, given.scope) || isOlderGmail(resource, given.scope));
  if (!id || !isRight) throw new Error('Google grant does not match the requested resource.');
  const isUnusable = resource === gmailUrl && !googleOwnClientOf(credential);
  // Runs at each request rather than when the `fetch` is made, so a Gmail grant without an own app
  // fails with the call to sign in again, and a grant forgotten later stops working too.
  const requireUsable = () => {
    if (isUnusable || isForgottenGoogleGrant(id)) throw new RefreshRefused();
  };
  const readLatest = () => readGoogleGrant(latestGrants.google.get(id) ?? credential);

  const renew = async () => {
    // The map is read only after this, so that a newer string found here counts. If that one isn't
    // due, the renewal ends without spending a refresh token.
    await takeSavedGrant(id, latestGrants.google);
    const grant = readLatest();
    if (!isDue(grant.expires)) return;
    // A grant whose client is neither the built-in one nor stored with its own secret can't be
    // renewed, and needs a new sign-in.
    const client = isOrvanteelGoogleClient(grant.clientId) ? builtInClient() : ownClientOf(grant);
    if (!client || !grant.refresh) throw new RefreshRefused();
    const form = { ...client, grant_type: 'refresh_token', refresh_token: grant.refresh };
    // The time limit is the renewal's own, not the signal of the request that started it: other
    // requests may be waiting for the same renewal through `refreshOnce`.
    const tokens = await exchange(form, AbortSignal.timeout(RENEWAL_LIMIT_MS), resource, grant.scope);
    // The user may have disconnected meanwhile.
    requireUsable();
    // The order of the spreads matters: new tokens replace old ones, but the old refresh token
    // stays when the answer has none. Writing the id keeps it stable although the string, and thus
    // its hash, changes.
    const renewed = writeGoogleGrant({ ...grant, ...tokens, id });
    // Set before `onUpdate` is called, so the new tokens are known here even if that call fails.
    latestGrants.google.set(id, renewed);
    await onUpdate?.(renewed);
  };

  return async (target, init) => {
    const request = new Request(target, init);
    if (request.url !== resource) {
      throw new Error(`Unexpected ${googleProductLabel(resource)} MCP destination.`);
    }
    requireUsable();
    if (isDue(readLatest().expires)) await refreshOnce(id, renew);
    // Checked again after the wait: once a grant is forgotten, `readLatest` would fall back to the
    // string given at the start.
    requireUsable();
    request.headers.set('Authorization', `Bearer ${readLatest().access}`);
    return fetchDirectly(request, { signal: init?.signal });
  };
}

/** Older grants lack some of it. */
function readGoogleGrant(credential: string): GoogleGrant {
  // The defaults come first, so that stored fields win over them. A missing or non-numeric expiry
  // becomes 0, which `isDue` takes as past, so the first request renews the grant.
  const grant = { scope: sheetsReadScope, resource: sheetsUrl, ...parseGrant(credential, grantPrefix) };
  const { expires } = grant as Partial<GoogleGrant>;
  return { ...grant, expires: typeof expires === 'number' ? expires : 0 } as GoogleGrant;
}

function writeGoogleGrant(grant: GoogleGrant): string {
  // Only these fields are written; anything else that an older string held is dropped at its first
  // renewal.
  const { scope, access, expires, refresh, clientId, clientSecret, resource, id } = grant;
  return (
    grantPrefix + JSON.stringify({ scope, access, expires, refresh, clientId, clientSecret, resource, id })
  );
}

async function exchange(form: Record<string, string>, signal: AbortSignal, resource: string, scope: string) {
  const isRenewal = form.grant_type === 'refresh_token';
  const response = await fetchDirectly(tokenUrl, {
    method: 'POST',
    body: new URLSearchParams(form),
    signal,
  });
  // Must precede the general check: a renewal answered with 400, 401 or 403 means a new sign-in,
  // whereas the same status for an authorization code is an ordinary failure.
  checkRefreshResponse(response, isRenewal);
  if (!response.ok) {
    discardBody(response);
    const product = googleProductLabel(resource);
    throw new Error(`Google token exchange failed (${response.status}). Reconnect ${product}.`);
  }
  const answer = await readJson(response);
  // An answer that is no object fails the checks below for want of a token. For an older Gmail
  // grant the renewed scopes may be fewer or reordered, but not more: with `a b` granted, `b`
  // passes and `b c` doesn't.
  const tokens = isObject(answer) ? answer : {};
  const isRight =
    isFilledText(tokens.access_token) &&
    String(tokens.token_type).toLowerCase() === 'bearer' &&
    (isRenewal && isOlderGmail(resource, scope)
      ? isOlderGmail(resource, tokens.scope, scope)
      : // Sheets may leave out what hasn't changed.
        tokens.scope === scope || (resource === sheetsUrl && tokens.scope === undefined));
  if (!isRight) throw new Error('Google did not return the requested permission.');
  // A lifetime of 3600 seconds gives now plus 3,600,000 ms. Without a usable one the token counts
  // as ending now, so the next request renews it. The refresh key is left out, not set to
  // undefined, or it would erase the old token in `renew`.
  return {
    scope: (tokens.scope ?? scope) as string,
    access: tokens.access_token as string,
    expires: expiryAfter(tokens.expires_in) ?? Date.now(),
    ...(isFilledText(tokens.refresh_token) && { refresh: tokens.refresh_token }),
  };
}

function allowsScope(resource: string, scope: unknown): boolean {
  return typeof scope === 'string' && (products.get(resource)?.scopes.includes(scope) ?? false);
}

/** Whether these permissions are some of those that Gmail was connected with before. */
function isOlderGmail(resource: string, scopes: unknown, granted = olderGmailScopes.join(' ')): boolean {
  // A subset is enough, so a grant with just one of the older scopes still passes.
  return (
    resource === gmailUrl &&
    typeof scopes === 'string' &&
    scopes.split(' ').every(scope => granted.split(' ').includes(scope))
  );
}

function builtInClient(): GoogleClient {
  const { clientId, clientSecret } = googleDesktopClient;
  if (!clientId.endsWith(clientIdSuffix) || !clientSecret) {
    throw new Error('This Orvanteel Desktop build has no Google Desktop OAuth registration.');
  }
  return { client_id: clientId, client_secret: clientSecret };
}

/**
 * Answers undefined rather than failing, since a grant of the built-in app is an ordinary case
 * here.
 */
function ownClientOf(grant: Record<string, any> | undefined): GoogleClient | undefined {
  const { clientId, clientSecret } = grant ?? {};
  if (typeof clientId !== 'string' || !isFilledText(clientSecret) || isOrvanteelGoogleClient(clientId)) {
    return undefined;
  }
  return { client_id: clientId, client_secret: clientSecret };
}
