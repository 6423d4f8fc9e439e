/*
 * Takes sign-ins and their later requests through a test provider that records the authorizations,
 * token requests and access tokens it sees. There are two kinds of grant: `signIn` gets one under
 * the reviewed `policy`, which `fetchWith` uses, and `registeredGrant` gets one for a registered
 * client, which `dcrFetch` uses. A test steers the provider by setting `provider.tokens` before
 * the step that asks for tokens. `policy` is read at the time of each call, so a test may also
 * replace it between signing in and using the credential.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { OAuthProvider } from '../../../../testing/oauthProvider.ts';
import { freePort } from '../../../../testing/site.ts';
import {
  dcrGrantPrefix,
  latestGrants,
  legacyPublicGrantPrefix,
  publicGrantId,
  publicGrantPrefix,
} from './grants.ts';
import { signInToMcp } from './mcpSignIn.ts';
import {
  authorizePublic,
  dcrFetch,
  encodeDcrGrant,
  publicFetch,
  validPublicOAuthPolicy,
  type PublicOAuthPolicy,
} from './publicOAuth.ts';

const post = { method: 'POST', body: '{"id":1}' };
let provider: OAuthProvider;
let policy: PublicOAuthPolicy;

beforeEach(async () => {
  provider = await OAuthProvider.start();
  // The policy has to name its port before the listener opens, so a free one is looked up first.
  const redirect = { hostname: '127.0.0.1', port: await freePort(), pathname: '/mcp/callback' } as const;
  policy = { clientId: 'our-client', redirect };
});

test('signs in as the client that the policy names, and renews what is due once', async () => {
  // A token with 30 seconds left already counts as due, so the first use renews it.
  provider.tokens = { expires_in: 30 };
  const credential = await signIn();
  expect(provider.authorizations).toMatchObject([{ client_id: 'our-client', resource: provider.resource }]);
  expect(provider.authorizations[0]).not.toHaveProperty('scope');
  provider.tokens = {};
  // Two separately made fetches start at once and must share one renewal: both send `access-2`,
  // and the token requests are one for the code and one refresh. A second refresh would make the
  // list below too long.
  await Promise.all([fetchWith(credential)(provider.resource), fetchWith(credential)(provider.resource)]);
  expect(provider.tokensSeen).toEqual(['access-2', 'access-2']);
  expect(provider.tokenRequests).toMatchObject([
    { grant_type: 'authorization_code', client_id: 'our-client', resource: provider.resource },
    { grant_type: 'refresh_token', client_id: 'our-client', resource: provider.resource },
  ]);
});

test('a browser that keeps its opener waiting holds up no sign-in', async () => {
  const openBrowser = async (url: string) => {
    await provider.openBrowser(url);
    // This never settles, so a sign-in that waited for the browser to finish opening would hang
    // here. The code alone has to end it.
    await new Promise(() => {});
  };
  expect(await signIn(openBrowser)).toContain('access-1');
  expect(await registeredGrant({}, openBrowser)).toContain('access-2');
});

test('asks for scopes and names the server as the provider wants it', async () => {
  policy = { ...policy, scopes: ['read', 'write'], scopeDelimiter: ',', sendResource: false };
  // The scopes come back in another order and with spaces, though they were asked for with a
  // comma. They are compared as a set, so this still fits the policy.
  provider.tokens = { scope: 'write read', token_type: 'user', ok: true };
  const credential = await signIn();
  expect(provider.authorizations[0]).toMatchObject({ scope: 'read,write' });
  expect([provider.authorizations[0], provider.tokenRequests[0]]).not.toContainEqual(
    expect.objectContaining({ resource: expect.anything() }),
  );
  expect((await fetchWith(credential)(provider.resource, { method: 'POST' })).ok).toBe(true);
  // The credential was granted for `read` and `write`. Once the policy allows only `read`, it must
  // be refused rather than used with more than was reviewed.
  policy = { ...policy, scopes: ['read'] };
  await expect(fetchWith(credential)(provider.resource)).rejects.toThrow(
    'This sign-in does not match the reviewed server.',
  );
});

test('with a hosted callback, the provider knows only the page of the service', async () => {
  const redirect = { hostname: '127.0.0.1', port: 8731, pathname: '/oauth/callback' } as const;
  policy = { ...policy, redirect, hostedCallback: 'orvanteel-https-v1' };
  // A hosted callback goes with this very port: the same policy with 8732 is not valid.
  expect(validPublicOAuthPolicy({ ...policy, redirect: { ...redirect, port: 8732 } })).toBe(false);
  // Without the address of the site there is no redirect to send, and the sign-in has to fail
  // before the browser opens, as the empty list of authorizations shows.
  await expect(signIn()).rejects.toThrow('Sign-in is not available for this server.');
  expect(provider.authorizations).toEqual([]);
  vi.stubEnv('ORVANTEEL_SITE_URL', 'https://orvanteel.example/');
  onTestFinished(() => void vi.unstubAllEnvs());
  // Plays both the browser and the hosted page: it stops at the provider's redirect, checks that
  // it leads to the service, and hands the query on to the loopback listener. The query must stay
  // whole, because the listener only answers to its own `state`.
  await signIn(async url => {
    const back = (await fetch(url, { redirect: 'manual' })).headers.get('location')!;
    const { origin, pathname, search } = new URL(back);
    expect(origin + pathname).toBe('https://orvanteel.example/mcp/oauth/callback');
    await fetch(`http://127.0.0.1:8731/oauth/callback${search}`);
  });
  expect(provider.tokenRequests).toMatchObject([
    { redirect_uri: 'https://orvanteel.example/mcp/oauth/callback' },
  ]);
});

// The policy asks for `read` alone. `read admin` grants more than that, and in the last row the
// nested scope disagrees with the outer one.
test.each<[string, Record<string, unknown>]>([
  ['says that it failed', { ok: false }],
  ['is of another type', { token_type: 'mac' }],
  ['allows something else', { scope: 'read admin' }],
  ['contradicts itself', { scope: 'read', authed_user: { scope: 'admin' } }],
])('a token answer that %s is rejected', async (_case, tokens) => {
  policy = { ...policy, scopes: ['read'] };
  provider.tokens = tokens;
  await expect(signIn()).rejects.toThrow('OAuth token response was rejected.');
});

test('a grant of the oldest form is renewed into one of today', async () => {
  provider.tokens = { expires_in: 30 };
  const { id, clientId, resource, access, expires, refresh } = JSON.parse(
    (await signIn()).slice(publicGrantPrefix.length),
  );
  // An id of its own makes sure that the grant found under it below comes from this renewal and
  // not from the sign-in above.
  const oldId = `${id}-old`;
  // The old form is built without a token endpoint, so the renewal has to add it; the last line of
  // the test looks for it.
  const old =
    legacyPublicGrantPrefix + JSON.stringify({ id: oldId, clientId, resource, access, expires, refresh });
  const save = vi.fn();
  expect((await fetchWith(old, save)(provider.resource, { method: 'POST' })).ok).toBe(true);
  const renewed = latestGrants.public.get(oldId)!;
  expect(save).toHaveBeenCalledExactlyOnceWith(renewed);
  expect(renewed.startsWith(publicGrantPrefix)).toBe(true);
  expect(renewed).toContain(`"tokenEndpoint":"${provider.origin}/token"`);
});

test('a registered grant without an end is renewed once its token is refused', async () => {
  // This grant carries no expiry, so nothing is renewed ahead of time and only the refusal of a
  // token can start it.
  const credential = await registeredGrant();
  provider.revokeAccessTokens();
  const save = vi.fn();
  const send = dcrFetch(provider.resource, credential, save);
  // Both requests are refused, wait for the same renewal and are sent again with their body. That
  // makes two token requests in all, the sign-in and one refresh, and one save.
  const answers = await Promise.all([send(provider.resource, post), send(provider.resource, post)]);
  expect(answers.map(({ status }) => status)).toEqual([200, 200]);
  expect(provider.tokenRequests).toHaveLength(2);
  expect(save).toHaveBeenCalledExactlyOnceWith(latestGrants.public.get(publicGrantId(credential)!));
  expect(credential.startsWith(dcrGrantPrefix)).toBe(true);
});

test.each(['client_secret_basic', 'client_secret_post'])(
  'a client that was registered with a secret for %s renews with it',
  async token_endpoint_auth_method => {
    provider.registration = { client_secret: 'hush', token_endpoint_auth_method };
    // One millisecond after 1970 is long past, so the first request has to renew with the secret.
    const credential = await registeredGrant({ expires: 1 });
    expect((await dcrFetch(provider.resource, credential, () => {})(provider.resource, post)).ok).toBe(true);
  },
);

// The number is how many token requests are expected: 1 for the sign-in alone, 2 when a renewal
// follows. Null or zero seconds without a refresh token mean a token without end, while 30 seconds
// are due at once.
test.each<[string, Record<string, unknown>, number]>([
  ['without end', { expires_in: null, refresh_token: null }, 1],
  ['that ends after no time', { expires_in: 0, refresh_token: '' }, 1],
  ['whose refresh token stays the same', { expires_in: 30, scope: null }, 2],
])('a token %s works whatever empty members come with it', async (_case, tokens, tokenRequests) => {
  provider.tokens = tokens;
  const registered = await registeredGrant({});
  // Only the last row gets to see this answer. Its null refresh token means that the old one stays
  // in use, not that it is gone.
  provider.tokens = { refresh_token: null, scope: null };
  expect((await dcrFetch(provider.resource, registered, () => {})(provider.resource, post)).ok).toBe(true);
  expect(provider.tokenRequests).toHaveLength(tokenRequests);

  // The same empty members have to be understood by the reviewed sign-in too, which reads token
  // answers in its own way.
  provider.tokens = tokens;
  const reviewed = await signIn();
  expect((await fetchWith(reviewed)(provider.resource, post)).ok).toBe(true);
});

test('a registered grant that cannot be renewed hands back the refusal', async () => {
  // With neither an expiry nor a refresh token there is nothing to renew with, so the caller gets
  // the 401 itself and the sign-in remains the only token request.
  const credential = await registeredGrant({ expires: undefined, refresh: undefined });
  provider.revokeAccessTokens();
  const response = await dcrFetch(provider.resource, credential, () => {})(provider.resource);
  expect(response.status).toBe(401);
  expect(provider.tokenRequests).toHaveLength(1);
});

test('no token follows a redirect', async () => {
  const credential = await signIn();
  // The target is on the provider's own origin: even a redirect that stays there is refused.
  provider.nextServerAnswer = { status: 307, headers: { Location: `${provider.origin}/elsewhere` } };
  await expect(fetchWith(credential)(provider.resource)).rejects.toThrow(
    'The connection left the reviewed destination.',
  );
});

function signIn(openBrowser = provider.openBrowser) {
  return authorizePublic(policy, provider.resource, { signal: new AbortController().signal, openBrowser });
}

function fetchWith(credential: string, onUpdate?: (credential: string) => unknown) {
  return publicFetch(provider.resource, credential, async () => policy, onUpdate);
}

/**
 * `change` is spread over the fields of the finished sign-in just before they are encoded. By
 * default it takes the expiry away; `{}` keeps what the provider said.
 */
function registeredGrant(change: object = { expires: undefined }, openBrowser = provider.openBrowser) {
  return signInToMcp({
    resource: new URL(provider.resource),
    signal: new AbortController().signal,
    openBrowser,
    encodeGrant: fields => encodeDcrGrant({ ...fields, ...change }),
  });
}
