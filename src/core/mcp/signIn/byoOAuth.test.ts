/*
 * Drives sign-in and requests with a client of the user's own against an OAuthProvider, which
 * records the authorizations, token requests and access tokens that reach it. A new provider and a
 * policy for its origin are made before each test, so records and overridden answers do not carry
 * over. signIn gives a grant string, fetchWith turns it into a fetch, and the expectations then
 * read the provider's records. The last two tests check a policy and entered fields alone, without
 * signing in.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { OAuthProvider } from '../../../../testing/oauthProvider.ts';
import { freePort } from '../../../../testing/site.ts';
import {
  acceptRegistrationFields,
  authorizeByo,
  byoFetch,
  validRegistrationPolicy,
  type RegistrationPolicy,
} from './byoOAuth.ts';
import { byoGrantId, byoGrantPrefix, latestGrants } from './grants.ts';
import { McpAuthCancelled } from './oauthCallback.ts';

/**
 * The quotes matter. In JSON the secret reads my \"quoted\" secret, so the test of an answer that
 * repeats it passes only if exchange searches for the escaped form.
 */
const fields = { client: 'my-client', secret: 'my "quoted" secret' };
let provider: OAuthProvider;
let policy: RegistrationPolicy;

beforeEach(async () => {
  provider = await OAuthProvider.start();
  policy = policyFor(provider.origin, await freePort());
});

test('signs in with the client of the user, whose secret goes to the token endpoint alone', async () => {
  const credential = await signIn();
  const redirectUri = `http://localhost:${policy.redirect.port}/oauth/callback`;
  // toEqual compares the whole list, so a second authorization or an extra parameter such as
  // client_secret would fail here.
  expect(provider.authorizations).toEqual([
    {
      response_type: 'code',
      client_id: 'my-client',
      code_challenge: expect.any(String),
      code_challenge_method: 'S256',
      redirect_uri: redirectUri,
      state: expect.any(String),
      resource: provider.resource,
    },
  ]);
  expect(provider.tokenRequests).toMatchObject([
    { client_id: 'my-client', client_secret: fields.secret, resource: provider.resource },
  ]);
  // Compared in full as well, so a grant that held the secret would fail. The issuer ends in a
  // slash though the policy has none, because the grant holds the parsed address.
  expect(JSON.parse(credential.slice(byoGrantPrefix.length))).toEqual({
    id: expect.stringMatching(/^[\w-]{22}$/),
    clientId: 'my-client',
    resource: provider.resource,
    access: 'access-1',
    issuer: `${provider.origin}/`,
    authorizationEndpoint: `${provider.origin}/authorize`,
    tokenEndpoint: `${provider.origin}/token`,
    expires: expect.any(Number),
    refresh: 'refresh-1',
  });
  const call = { method: 'POST', body: '{"id":1}' };
  const response = await fetchWith(credential)(provider.resource, call);
  expect(await response.json()).toMatchObject({ id: 1, result: {} });
});

test('requests side by side share one renewal, and older copies of the grant keep working', async () => {
  // A token that lasts 30 seconds is due for renewal at the first request. The empty object
  // further down brings back the provider's usual answer, which lasts longer.
  provider.tokens = { expires_in: 30 };
  const credential = await signIn();
  provider.tokens = {};
  const save = vi.fn();
  const send = fetchWith(credential, save);
  // Two separate fetches from one credential, so the renewal has to be shared outside a single
  // fetch. Only the first one has a save callback.
  await Promise.all([send(provider.resource), fetchWith(credential)(provider.resource)]);
  expect(provider.tokensSeen).toEqual(['access-2', 'access-2']);
  // One request is the sign-in, the other the shared renewal.
  expect(provider.tokenRequests).toHaveLength(2);
  expect(save).toHaveBeenCalledExactlyOnceWith(latestGrants.byo.get(byoGrantId(credential)!));

  // The credential still holds access-1. The newer token is found through latestGrants.byo, by the
  // id of the grant.
  await fetchWith(credential)(provider.resource);
  expect(provider.tokensSeen.at(-1)).toBe('access-2');
});

test('a refused renewal asks for a new sign-in; the next request tries again', async () => {
  provider.tokens = { expires_in: 30 };
  const send = fetchWith(await signIn());
  // This answer serves one token request. The second send therefore gets a normal one, which shows
  // that the refusal is not remembered.
  provider.nextTokenAnswer = { status: 400, body: { error: 'invalid_grant' } };
  await expect(send(provider.resource)).rejects.toThrow('Sign in again to reconnect.');
  expect((await send(provider.resource, { method: 'POST' })).ok).toBe(true);
});

test('a renewal that cannot be saved fails the request, but its tokens are not lost', async () => {
  provider.tokens = { expires_in: 30 };
  const credential = await signIn();
  provider.tokens = {};
  // Saving would fail for the second request too, so that one passes because the renewed grant is
  // still in memory and needs no further renewal.
  const send = fetchWith(credential, () => Promise.reject(new Error('Disk full')));
  await expect(send(provider.resource)).rejects.toThrow(
    'The refreshed sign-in could not be saved. Reconnect this plugin.',
  );
  expect((await send(provider.resource, { method: 'POST' })).ok).toBe(true);
});

test('the grant goes nowhere else, and belongs to the client that it was made for', async () => {
  const credential = await signIn();
  const send = fetchWith(credential);
  await expect(send(`${provider.resource}?more`)).rejects.toThrow(
    'The connection left the reviewed destination.',
  );
  // A caller's own header that carries the client secret is stopped before anything is sent to the
  // server.
  const headers = { Authorization: `Bearer ${fields.secret}` };
  await expect(send(provider.resource, { headers })).rejects.toThrow(
    'The connection left the reviewed destination.',
  );
  // The grant is unchanged, but the fields now name another client, so readByoGrant refuses it.
  const withOtherClient = byoFetch(
    provider.resource,
    credential,
    async () => policy,
    async () => ({ ...fields, client: 'another-client' }),
  );
  await expect(withOtherClient(provider.resource)).rejects.toThrow('Sign in again to reconnect.');
});

test.each<[string, Record<string, unknown>]>([
  ['names another issuer', { issuer: 'https://example.com' }],
  ['has its token endpoint on another host', { token_endpoint: 'https://example.com/token' }],
  ['knows no client secrets in forms', { token_endpoint_auth_methods_supported: ['client_secret_basic'] }],
  ['knows no code challenge', { code_challenge_methods_supported: undefined }],
  ['is not on HTTPS', { authorization_endpoint: 'http://localhost/authorize' }],
])('no browser opens for an authorization server that %s', async (_case, metadata) => {
  provider.metadata = metadata;
  await expect(signIn()).rejects.toThrow('OAuth metadata was rejected.');
  // Discovery comes before the browser, so none of these cases may leave an authorization behind.
  expect(provider.authorizations).toEqual([]);
});

// The first answer trips the search for the secret in exchange. The other two do not contain it
// and fail the checks of oauthServer.ts.
test.each<[string, Record<string, unknown>]>([
  ['repeats the client secret', { note: `You sent ${fields.secret}.` }],
  ['is of another type', { token_type: 'mac' }],
  ['holds a token that fits in no header', { access_token: 'two words' }],
])('a token answer that %s is rejected', async (_case, tokens) => {
  provider.tokens = tokens;
  await expect(signIn()).rejects.toThrow('OAuth token response was rejected.');
});

test('a refusal by the user is told as such; other failures without what they quote', async () => {
  provider.refuseWith = 'access_denied';
  await expect(signIn()).rejects.toBeInstanceOf(McpAuthCancelled);
  const openBrowser = () => Promise.reject(new Error(`OAuth page for ${fields.secret} does not open`));
  // The pattern is anchored at both ends, so the message cannot carry the quoted secret along.
  await expect(signIn(openBrowser)).rejects.toThrow(/^OAuth sign-in did not complete\.$/);
});

test('a policy fixes everything but the values of the user', () => {
  const [client, secret] = policy.inputs;
  expect(validRegistrationPolicy(policy)).toBe(true);
  // Each change is laid over a valid policy, so a failure points at that change. ${HOST} is
  // literal text in single quotes, not a template.
  for (const change of [
    { clientId: 'x' },
    { issuer: 'https://example.com/?a' },
    { issuer: 'https://${HOST}.example.com' },
    { tokenEndpoint: 'https://example.com/' },
    { redirect: { ...policy.redirect, port: 0 } },
    { inputs: [client, client, secret] },
    { inputs: [client, { ...secret, sensitive: false }] },
    { inputs: [client, { ...secret, id: 'Secret' }] },
    { inputs: [client] },
  ]) {
    expect(validRegistrationPolicy({ ...policy, ...change }), JSON.stringify(change)).toBe(false);
  }
});

test('fields are taken as a whole or not at all', () => {
  const note = { ...policy.inputs[0]!, id: 'note', role: 'stored', required: false };
  const withNote = { ...policy, inputs: [...policy.inputs, note] };
  // An optional field that is left empty is dropped instead of being kept as an empty string.
  expect(acceptRegistrationFields(withNote, { ...fields, note: '' })).toEqual(fields);
  // In turn: a required field left empty, a substitution, a space in the client ID, an unknown
  // field, and a value that is no string.
  for (const change of [{ secret: '' }, { secret: 'a$b' }, { client: 'a b' }, { other: 'x' }, { note: 5 }]) {
    expect(
      () => acceptRegistrationFields(withNote, { ...fields, ...change }),
      JSON.stringify(change),
    ).toThrow('Enter the client ID and client secret together.');
  }
});

/**
 * The default is evaluated at each call, so it belongs to the provider of the running test.
 */
function signIn(openBrowser = provider.openBrowser) {
  return authorizeByo(policy, provider.resource, fields, {
    signal: new AbortController().signal,
    openBrowser,
  });
}

function fetchWith(credential: string, onUpdate?: (credential: string) => unknown) {
  return byoFetch(
    provider.resource,
    credential,
    async () => policy,
    async () => fields,
    onUpdate,
  );
}

function policyFor(origin: string, port: number): RegistrationPolicy {
  // Without `as const`, type and stage would widen to string and not fit RegistrationPolicy.
  const input = { type: 'string', required: true, title: 'Title', help: 'Help', stage: 'register' } as const;
  return {
    issuer: origin,
    tokenEndpoint: `${origin}/token`,
    redirect: { hostname: 'localhost', port, pathname: '/oauth/callback' },
    inputs: [
      { ...input, id: 'client', role: 'client_id', sensitive: false },
      { ...input, id: 'secret', role: 'client_secret', sensitive: true },
    ],
  };
}
