/*
 * Runs `signInToMcp` from discovery to token against a simulated provider. The helper `provider`
 * answers requests by path, records what was sent, and plays the user by calling the redirect
 * address. The tests change one part of its answers and check the result, and often also that no
 * code reached the token endpoint.
 */
import { expect, test } from 'vitest';
import { McpAuthCancelled } from './oauthCallback.ts';
import { signInToMcp, type McpSignInInput } from './mcpSignIn.ts';

/**
 * Passes `checkDiscovery` as it stands, because all endpoints share the issuer's origin. Tests
 * override single fields through `metadata`.
 */
const endpoints = {
  issuer: 'https://login.example',
  authorization_endpoint: 'https://login.example/authorize',
  registration_endpoint: 'https://login.example/register',
  token_endpoint: 'https://login.example/token',
  response_types_supported: ['code'],
  code_challenge_methods_supported: ['S256'],
};
/**
 * Quite different failures end in this one message, since `signInToMcp` hides the cause, which may
 * quote codes or tokens.
 */
const notCompleted = 'MCP sign-in did not complete. The server must support public client registration.';

test('registers, sends the user to the provider and exchanges the code', async () => {
  const { input, requests } = provider();
  expect(await signInToMcp(input)).toBe('the-token');
  expect(requests['/register']).toMatchObject({
    client_name: 'Orvanteel',
    token_endpoint_auth_method: 'none',
  });
  expect(requests['/token']).toMatchObject({
    code: 'the-code',
    client_id: 'client',
    grant_type: 'authorization_code',
  });

  const grant = JSON.parse(await signInToMcp({ ...input, encodeGrant: JSON.stringify }));
  // The issuer gains a trailing slash because it is stored as a parsed URL's `href`. A precision
  // of -4 allows the expiry to be off by less than 5000 ms.
  expect(grant).toEqual({
    clientId: 'client',
    resource: 'https://server.example/mcp',
    resourceIndicator: 'https://server.example/mcp',
    issuer: 'https://login.example/',
    authorizationEndpoint: endpoints.authorization_endpoint,
    tokenEndpoint: endpoints.token_endpoint,
    access: 'the-token',
    refresh: 'more',
    expires: expect.closeTo(Date.now() + 60_000, -4),
  });
});

// The last case has its own message because the server's address is checked before the `try` that
// replaces errors.
test.each<[string, Parameters<typeof provider>[0], string | RegExp]>([
  ['another issuer', { metadata: { issuer: 'https://other.example' } }, notCompleted],
  [
    'a token endpoint elsewhere',
    { metadata: { token_endpoint: 'https://other.example/token' } },
    notCompleted,
  ],
  ['no registration', { metadata: { registration_endpoint: undefined } }, notCompleted],
  ['an unsafe authorization server', { authorizationServer: 'http://login.example' }, notCompleted],
  ['another type of token', { tokenType: 'mac' }, notCompleted],
  ['an unsafe server', { resource: 'http://server.example/mcp' }, 'MCP OAuth requires HTTPS endpoints.'],
])('refuses %s', async (_, changes, message) => {
  const { input, requests } = provider(changes);
  await expect(signInToMcp(input)).rejects.toThrow(message);
  // A wrong token type shows only in the token answer. In the other cases the sign-in must stop
  // before the code is sent.
  if (!changes?.tokenType) expect(requests['/token']).toBeUndefined();
});

test('a host that the caller trusts may serve the tokens', async () => {
  // The same endpoint is refused in the table above, where `extraHosts` is not given.
  const { input } = provider({ metadata: { token_endpoint: 'https://other.example/token' } });
  expect(await signInToMcp({ ...input, extraHosts: ['other.example'] })).toBe('the-token');
});

test("the user's refusal and a cancellation are told apart from a failure", async () => {
  const refused = provider({ callback: { error: 'access_denied' } });
  await expect(signInToMcp(refused.input)).rejects.toThrow(McpAuthCancelled);
  const stop = new AbortController();
  const { input } = provider();
  // Aborting while the browser opens makes `signal.aborted` true, and that selects the message for
  // a cancellation.
  const cancelled = signInToMcp({ ...input, signal: stop.signal, openBrowser: async () => stop.abort() });
  await expect(cancelled).rejects.toThrow('MCP sign-in cancelled or timed out.');
});

test('an answer counts only when it names no other issuer', async () => {
  const answer = (iss: string) => provider({ callback: { code: 'the-code', iss } });
  expect(await signInToMcp(answer('https://login.example').input)).toBe('the-token');
  // One value is a valid address of another issuer, the other no address at all; both must stop
  // the sign-in before the exchange.
  for (const iss of ['https://other.example', 'nobody']) {
    const { input, requests } = answer(iss);
    await expect(signInToMcp(input)).rejects.toThrow('MCP sign-in did not complete.');
    expect(requests['/token']).toBeUndefined();
  }
});

/** A server, its provider and a user who agrees at once. */
function provider({
  metadata = {},
  authorizationServer = 'https://login.example',
  resource = 'https://server.example/mcp',
  tokenType = 'Bearer',
  callback = { code: 'the-code' } as Record<string, string>,
} = {}) {
  const requests: Record<string, unknown> = {};
  // Looked up by path alone, whatever the host. An endpoint elsewhere would therefore be answered,
  // so a refusal has to come from the checks in `signInToMcp`.
  const answers: Record<string, object> = {
    '/.well-known/oauth-protected-resource/mcp': { resource, authorization_servers: [authorizationServer] },
    '/.well-known/oauth-authorization-server': { ...endpoints, ...metadata },
    '/register': { client_id: 'client', redirect_uris: ['http://127.0.0.1/mcp/callback'] },
    '/token': { access_token: 'the-token', token_type: tokenType, refresh_token: 'more', expires_in: 60 },
  };
  const input: McpSignInInput = {
    resource: new URL(resource),
    signal: new AbortController().signal,
    fetch: async (target, init) => {
      const { pathname } = new URL(String(target));
      const { body } = init ?? {};
      // The token request sends a form and the registration JSON; both are recorded as plain
      // objects, and a request without a body as an empty one.
      requests[pathname] =
        body instanceof URLSearchParams ? Object.fromEntries(body) : JSON.parse(String(body ?? '{}'));
      const answer = answers[pathname];
      return answer ? Response.json(answer) : new Response('', { status: 404 });
    },
    openBrowser: async page => {
      const asked = new URL(page).searchParams;
      // The state is handed back as it came, as a provider does, so that the callback can match
      // the answer to this sign-in.
      const way = new URLSearchParams({ ...callback, state: asked.get('state')! });
      // Uses the global `fetch`, not the simulated one, so the local callback is really called.
      await fetch(`${asked.get('redirect_uri')}?${way}`);
    },
  };
  return { input, requests };
}
