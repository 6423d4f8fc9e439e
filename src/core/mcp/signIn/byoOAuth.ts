/*
 * Signs users in to an MCP server with an OAuth client that they registered themselves, and makes
 * a fetch that carries the resulting grant and renews it. authorizeByo checks the fields against
 * the policy, discovers the endpoints, goes through the browser and writes a grant string.
 * byoFetch reads that string for a request and hands grantFetch the means to renew it. Sign-in and
 * renewal both compare the discovered endpoints with the policy before they send the secret, and
 * reject a token answer that repeats it. The newest string of a grant is kept in latestGrants.byo
 * under the grant's id.
 */
import { hasControlCharacter, hasSubstitution } from '../../../protocol/values/enteredText.ts';
import { isObject } from '../../../protocol/values/values.ts';
import { signalWithTimeout } from '../../signalWithTimeout.ts';
import { grantFetch, LEFT_DESTINATION } from './grantFetch.ts';
import { RENEWAL_LIMIT_MS, RefreshRefused } from './grantRenewal.ts';
import { byoGrantPrefix, latestGrants, newGrantId } from './grants.ts';
import type { McpSignInInput } from './mcpSignIn.ts';
import { SIGN_IN_LIMIT_MS, type LoopbackRedirect } from './oauthCallback.ts';
import {
  discoverPins,
  httpsUrl,
  isSameEndpoint,
  METADATA_REJECTED,
  readTokens,
  requestTokens,
  TOKENS_REJECTED,
  type OAuthPins,
  type Tokens,
} from './oauthServer.ts';
import { hasExactKeys, isBoundedText, isLoopbackRedirect, isSlug, loopbackUri } from './policyValues.ts';
import { GRANT_MISMATCH, readGrant, writeGrant, type ReviewedGrant } from './reviewedGrants.ts';
import { signInFailure, signInInBrowser } from './reviewedSignIn.ts';

// Servers that accept only clients which the user has registered with the provider. The client's secret is never part
// of a grant: it stays with the fields that the user has entered, which are read again for every request.

export const CLIENT_INCOMPLETE = 'Enter the client ID and client secret together.';

/** What a plugin's reviewed entry says of such a server. */
export interface RegistrationPolicy {
  issuer: string;
  tokenEndpoint: string;
  /** What the user registers with the provider. */
  redirect: LoopbackRedirect;
  inputs: RegistrationInput[];
}

/**
 * A `stored` input is accepted and kept with the others, but clientOf reads the two client roles
 * alone.
 */
interface RegistrationInput {
  id: string;
  type: 'string';
  sensitive: boolean;
  required: boolean;
  title: string;
  help: string;
  stage: 'register';
  role: 'client_id' | 'client_secret' | 'stored';
}

/** What the user has entered, by the ids of the inputs. */
export type RegistrationFields = Record<string, string>;

/**
 * An extra key makes a policy invalid, as does a second input of one role. Ids must differ because
 * acceptFields takes each value out once: a second input with the same id would find nothing.
 */
export function validRegistrationPolicy(value: unknown): value is RegistrationPolicy {
  if (!hasExactKeys(value, ['issuer', 'tokenEndpoint', 'redirect', 'inputs'])) return false;
  const { issuer, tokenEndpoint, redirect, inputs } = value;
  if (!exactHttpsUrl(issuer) || (exactHttpsUrl(tokenEndpoint)?.pathname ?? '/') === '/') return false;
  if (!isLoopbackRedirect(redirect) || !Array.isArray(inputs) || !inputs.every(isRegistrationInput))
    return false;
  const countOf = (role: string) => inputs.filter(input => input.role === role).length;
  return (
    countOf('client_id') === 1 &&
    countOf('client_secret') === 1 &&
    countOf('stored') <= 1 &&
    new Set(inputs.map(input => input.id)).size === inputs.length
  );
}

/** For a server that nobody can sign in to yet. */
export function validUnavailablePolicy(value: unknown): value is { help: string } {
  return hasExactKeys(value, ['help']) && isBoundedText(value.help, 700);
}

function registrationPinsMatch(policy: unknown, issuer: unknown, tokenEndpoint: unknown): boolean {
  const isSame = (left: unknown, right: unknown) =>
    exactHttpsUrl(left) !== undefined && exactHttpsUrl(left)?.href === exactHttpsUrl(right)?.href;
  return (
    validRegistrationPolicy(policy) &&
    isSame(policy.issuer, issuer) &&
    isSame(policy.tokenEndpoint, tokenEndpoint)
  );
}

/**
 * authorizeByo sends this same address, so it has to be the one that the user registers with the
 * provider.
 */
export function registrationRedirectUri(policy: RegistrationPolicy): string {
  return loopbackUri(policy.redirect);
}

/**
 * A bad policy, a value that is no object and a bad field all end in the same message.
 */
export function acceptRegistrationFields(policy: unknown, value: unknown): RegistrationFields {
  const accepted = validRegistrationPolicy(policy) && isObject(value) && acceptFields(policy, value);
  if (!accepted) throw new Error(CLIENT_INCOMPLETE);
  return accepted;
}

/** Signs in with the user's own client, and answers a grant string. */
export async function authorizeByo(
  policy: RegistrationPolicy,
  resource: string,
  fields: unknown,
  input: Pick<McpSignInInput, 'signal' | 'openBrowser'>,
): Promise<string> {
  // Outside the try, so incomplete fields are reported with their own message and do not pass
  // through signInFailure.
  const { clientId, clientSecret } = clientOf(policy, fields);
  // The time starts here, so what the user spends in the browser counts against the exchange that
  // follows.
  const signal = signalWithTimeout(input.signal, SIGN_IN_LIMIT_MS);
  try {
    const pins = await discoverReviewedPins(policy, resource, signal);
    const authorization = {
      ...{ pins, clientId, clientSecret, redirect: policy.redirect },
      redirectUri: registrationRedirectUri(policy),
      sendsResource: true,
    };
    return await signInInBrowser(authorization, input, async form => {
      const tokens = await exchange(pins, { ...form, client_secret: clientSecret }, signal);
      const grant = { id: newGrantId(), clientId, resource: new URL(resource).href };
      const credential = writeByoGrant({ ...grant, ...pinnedEndpoints(pins), ...tokens });
      // Set after writeByoGrant has accepted the grant, so a refused one does not become the
      // latest.
      latestGrants.byo.set(grant.id, credential);
      return credential;
    });
  } catch (error) {
    // An error from outside may quote the secret, for example one from a browser that does not
    // open. That is why errors do not leave as they are.
    throw signInFailure(error, clientSecret);
  }
}

/**
 * A `fetch` for this server with this grant. The policy and the fields that it renews with are asked for again at every
 * request.
 */
export function byoFetch(
  resource: string,
  credential: string,
  resolvePolicy: (resource: string) => Promise<unknown>,
  loadFields: (resource: string) => Promise<unknown>,
  onUpdate?: (credential: string) => unknown,
): typeof fetch {
  return grantFetch(
    resource,
    credential,
    async request => {
      const policy = await resolvePolicy(resource);
      if (!validRegistrationPolicy(policy)) throw new Error(GRANT_MISMATCH);
      const { clientId, clientSecret } = clientOf(policy, await loadFields(resource));
      // The secret cannot be empty here, as clientOf has checked it. An empty one would be found
      // in every header, and each request that has one would fail.
      if (request.headers.get('Authorization')?.includes(clientSecret)) {
        throw new Error(LEFT_DESTINATION);
      }
      return {
        latest: latestGrants.byo,
        read: text => readByoGrant(text, request.url, clientId),
        renew: grant => renew(policy, grant, clientSecret),
      };
    },
    onUpdate,
  );
}

/**
 * Discovers the endpoints again before the refresh token and the secret go out. The result keeps
 * the id of the grant, so it can take the place of the older string.
 */
async function renew(
  policy: RegistrationPolicy,
  grant: ReviewedGrant & { refresh: string },
  clientSecret: string,
) {
  const { clientId, refresh } = grant;
  // Discovery and exchange have a time limit each, so a renewal can last up to twice
  // RENEWAL_LIMIT_MS.
  const pins = await discoverReviewedPins(policy, grant.resource, AbortSignal.timeout(RENEWAL_LIMIT_MS));
  // The discovered endpoints already fit the policy, so this adds the grant to the comparison. The
  // policy has no authorization endpoint, which is why that one is compared with the grant's.
  const isUnchanged =
    registrationPinsMatch(policy, grant.issuer, grant.tokenEndpoint) &&
    isSameEndpoint(pins.authorizationEndpoint, grant.authorizationEndpoint!);
  if (!isUnchanged) throw new Error(METADATA_REJECTED);
  const form = {
    grant_type: 'refresh_token',
    refresh_token: refresh,
    client_id: clientId,
    client_secret: clientSecret,
  };
  const tokens = await exchange(pins, form, AbortSignal.timeout(RENEWAL_LIMIT_MS));
  // The order matters: `expires: undefined` clears the old time before the new tokens are laid
  // over it. An answer without a lifetime would otherwise leave the new token with the old expiry.
  return writeByoGrant({
    ...grant,
    ...pinnedEndpoints(pins),
    ...{ expires: undefined, ...tokens },
  });
}

async function discoverReviewedPins(policy: RegistrationPolicy, resource: string, signal: AbortSignal) {
  const pins = await discoverPins(resource, signal, { hasClientSecret: true });
  if (!registrationPinsMatch(policy, pins.issuer, pins.tokenEndpoint)) throw new Error(METADATA_REJECTED);
  return pins;
}

async function exchange(
  pins: OAuthPins,
  form: Record<string, string> & { client_secret: string },
  signal: AbortSignal,
): Promise<Tokens> {
  const answer = await requestTokens(
    pins.tokenEndpoint,
    { ...form, resource: pins.resourceIndicator },
    signal,
  );
  // It would end up in the grant.
  const secret = JSON.stringify(form.client_secret).slice(1, -1);
  // Both sides are in JSON form: the secret a"b appears in the answer's text as a\"b, which a
  // search for the plain secret would miss. The slice takes off the outer quotes.
  if ('client_secret' in answer || JSON.stringify(answer).includes(secret)) throw new Error(TOKENS_REJECTED);
  return readTokens(answer);
}

function pinnedEndpoints({ issuer, authorizationEndpoint, tokenEndpoint }: OAuthPins) {
  return { issuer, authorizationEndpoint, tokenEndpoint };
}

/**
 * Looks through the whole string, so the text client_secret is refused in a value as well as in a
 * key.
 */
function writeByoGrant(grant: ReviewedGrant): string {
  const credential = writeGrant(byoGrantPrefix, grant);
  if (credential.includes('client_secret')) throw new Error(GRANT_MISMATCH);
  return credential;
}

/**
 * A grant may lack a refresh token or an expiry, since a provider need not send them.
 */
function readByoGrant(credential: string, resource: string, clientId: string): ReviewedGrant {
  const grant = readGrant(credential, resource, {
    prefixes: [byoGrantPrefix],
    optional: ['expires', 'refresh'],
  });
  // The user has entered another client since.
  if (grant.clientId !== clientId) throw new RefreshRefused();
  return grant;
}

function clientOf(policy: RegistrationPolicy, value: unknown) {
  const fields = acceptRegistrationFields(policy, value);
  return {
    clientId: fieldInRole(policy, fields, 'client_id'),
    clientSecret: fieldInRole(policy, fields, 'client_secret'),
  };
}

/** The value of the field that plays the role. */
export function fieldInRole(
  { inputs }: RegistrationPolicy,
  fields: RegistrationFields,
  role: 'client_id' | 'client_secret',
): string {
  // Both assertions rest on a valid policy and accepted fields: each client role has exactly one
  // input, and that input is required.
  return fields[inputs.find(input => input.role === role)!.id]!;
}

/**
 * Takes each known id out of the map, so whatever is left is an unknown field and rejects
 * everything: with `other: 'x'` one entry remains. The map holds own entries alone, so an id such
 * as `constructor` finds nothing inherited.
 */
function acceptFields(policy: RegistrationPolicy, value: Record<string, unknown>) {
  const given = new Map(Object.entries(value));
  const accepted: [string, string][] = [];
  for (const { id, role, required } of policy.inputs) {
    const text = given.get(id) ?? '';
    given.delete(id);
    // An optional field left empty gets no entry, while a required one goes on to the next check
    // and fails there.
    if (text === '' && !required) continue;
    if (typeof text !== 'string' || !isAcceptable[role](text)) return undefined;
    accepted.push([id, text]);
  }
  return given.size === 0 ? Object.fromEntries(accepted) : undefined;
}

const isAcceptable: Record<RegistrationInput['role'], (text: string) => boolean> = {
  client_id: text => /^[A-Za-z0-9._~+/=-]{1,200}$/.test(text),
  client_secret: text => isPlainText(text, 4096),
  stored: text => isPlainText(text, 200),
};

/**
 * The length counts UTF-16 units, and the limit itself is still allowed.
 */
function isPlainText(text: string, longest: number) {
  return text !== '' && text.length <= longest && !hasControlCharacter(text) && !hasSubstitution(text);
}

function isRegistrationInput(value: unknown): value is RegistrationInput {
  const keys = ['id', 'type', 'sensitive', 'required', 'title', 'help', 'stage', 'role'];
  if (!hasExactKeys(value, keys)) return false;
  const { id, type, sensitive, required, title, help, stage, role } = value;
  const isRight =
    isSlug(id) &&
    type === 'string' &&
    stage === 'register' &&
    typeof sensitive === 'boolean' &&
    typeof required === 'boolean' &&
    isBoundedText(title, 80) &&
    isBoundedText(help, 400);
  if (!isRight) return false;
  // Role and flags must agree: a `client_secret` with sensitive false is compared with `client_id`
  // and fails. A `stored` input may have either flag.
  return role === 'stored' || (required && role === (sensitive ? 'client_secret' : 'client_id'));
}

/** Reviewed addresses are written out in full, so that they can be compared. */
function exactHttpsUrl(value: unknown): URL | undefined {
  // Tested on the text, because a bare "?" at the end gives a parsed URL an empty search and would
  // go unnoticed there.
  const isExact =
    typeof value === 'string' && value.length <= 300 && !hasSubstitution(value) && !/[?#]/.test(value);
  return isExact ? httpsUrl(value) : undefined;
}
