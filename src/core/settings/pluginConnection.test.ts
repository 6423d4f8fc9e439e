/*
 * Drives `changePluginConnection` with a made-up plugin service and checks the state it answers,
 * then checks the texts that `pluginConnectionFailure` makes of errors. `connection` builds a
 * service whose server waits for a sign-in, and each test overrides only what matters to it. The
 * spies on closing the attempt and disposing of the manager show whether an attempt was cleaned
 * up.
 */
import { expect, test, vi } from 'vitest';
import { scratchHome } from '../../../testing/scratchHome.ts';
import type { PluginConnectionAction } from '../../protocol/settings/plugins.ts';
import type { McpServerStatus } from '../../protocol/settings/settingsRequests.ts';
import type { PluginConnector, PluginServices } from '../plugins/pluginServices.ts';
import { changePluginConnection } from './pluginConnection.ts';
import { pluginConnectionFailure } from './pluginConnectionFailure.ts';
import { plugins } from '../plugins/plugins.ts';

/**
 * With this row a check answers 'auth': it isn't connected, it needs a sign-in and it can have
 * one.
 */
const waiting: McpServerStatus = {
  name: 'plugin-p-s',
  status: 'error',
  enabled: true,
  needsAuthentication: true,
  signedInForSession: false,
  canSignInForSession: true,
  source: 'user',
  summary: 'https://s.example/',
  toolCount: 0,
  resourceCount: 0,
};

/** The plugin "p" with the server "s". */
async function connection(
  changed: Partial<PluginServices> = {},
  row: Partial<McpServerStatus> | null = {},
  manager: Partial<PluginConnector> = {},
) {
  await scratchHome();
  const controller = new AbortController();
  const closed = vi.fn();
  const dispose = vi.fn(async () => {});
  const services: PluginServices = {
    ...plugins,
    // The same signal that the code under test watches, so a test can cancel an attempt through
    // `controller`.
    openPluginAttempt: () => controller.signal,
    closePluginAttempt: closed,
    // The key has to equal the name made from the plugin "p" and its server "s", or no address is
    // found.
    pluginServers: async () => [{ config: { 'plugin-p-s': { url: 'https://s.example/' } } }],
    createConnectionManager: () => ({
      refreshRefused: false,
      setServerEnabled: () => {},
      // A `row` of null stands for a manager that doesn't know the server at all.
      getStatus: async () => (row ? [{ ...waiting, ...row }] : []),
      signInForSession: async () => {},
      signOutForSession: async () => {},
      connectDeclaredBearer: async () => {},
      // Only the token 'good' works, so connecting without one answers false.
      connectDeclaredChild: async (_root, _name, token) => token === 'good',
      connectGoogleOwnApp: async () => {},
      connectDeclaredRegistration: async () => {},
      dispose,
      ...manager,
    }),
    ...changed,
  };
  const request = (action: PluginConnectionAction, token?: unknown) =>
    changePluginConnection(
      { plugins: services, openExternal: async () => {} },
      { id: 'p', server: 's', action, token },
      '/project',
    );
  return { request, controller, closed, dispose };
}

// Each case gives the action, the expected state, the changed services and the changed row.
// Without a child process the row decides; a `pluginChildPhase` of 'saved' or 'running' decides
// before the row is even asked for. In the 'connect' case with 'saved', no token is sent, so the
// child refuses and the answer is 'auth'.
test.each<[PluginConnectionAction, string, Partial<PluginServices>, Partial<McpServerStatus> | null]>([
  ['check', 'auth', {}, {}],
  ['signIn', 'signedIn', {}, {}],
  ['check', 'signedIn', {}, { status: 'connected', signedInForSession: true }],
  ['check', 'connected', {}, { status: 'connected' }],
  ['check', 'disabled', {}, { status: 'disabled' }],
  ['check', 'disabled', {}, null],
  ['check', 'unavailable', {}, { needsAuthentication: false }],
  ['check', 'register', { pluginGoogleAppPhase: async () => 'missing' }, {}],
  ['signIn', 'register', { pluginRegistrationPhase: async () => 'missing' }, {}],
  ['connect', 'disabled', { pluginServers: async () => [] }, {}],
  ['check', 'saved', { pluginChildPhase: async () => 'saved' }, {}],
  ['check', 'signedIn', { pluginChildPhase: async () => 'running' }, {}],
  ['connect', 'auth', { pluginChildPhase: async () => 'saved' }, {}],
  ['cancel', 'auth', {}, {}],
])('%s answers "%s"', async (action, state, plugins, row) => {
  const { request } = await connection(plugins, row);
  expect(await request(action)).toBe(state);
});

test('a sign-in that is no longer accepted can be renewed', async () => {
  const { request } = await connection({}, { status: 'connected' }, { refreshRefused: true });
  // The row says connected, which alone would answer 'connected'. The refused renewal has to win,
  // or the user would get no way to sign in again.
  expect(await request('check')).toBe('reconnect');
  expect(await request('signIn')).toBe('signedIn');
});

test('a server is connected only with what it takes', async () => {
  const token = await connection({ pluginBearerBlocksOAuth: async () => true });
  await expect(token.request('signIn')).rejects.toThrow('Connect this plugin with its token.');
  expect(await token.request('connect', 'secret')).toBe('signedIn');
  const ownApp = await connection({ pluginRegistrationPhase: async () => 'missing' });
  // A single text is not enough where several fields are wanted; an object with the fields gets
  // through.
  await expect(ownApp.request('connect', 'secret')).rejects.toThrow('Enter the client ID');
  expect(await ownApp.request('connect', { clientId: 'a' })).toBe('signedIn');
});

test('an attempt always ends, and a cancelled one is no failure', async () => {
  const { request, controller, closed, dispose } = await connection(
    {},
    {},
    {
      signInForSession: async () => {
        // The error itself is an ordinary one. Only the aborted signal tells that this was a
        // cancellation, so the answer is 'auth' and nothing is thrown.
        controller.abort();
        throw new Error('aborted');
      },
      connectDeclaredBearer: () => Promise.reject(new TypeError('fetch failed')),
    },
  );
  expect(await request('signIn')).toBe('auth');
  // One call each: the attempt is closed and the manager disposed of even though the sign-in
  // threw.
  expect([closed, dispose].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);
});

// Uses the real plugin services on a scratch home, and expects an answer instead of an error.
test('a server of a plugin that is gone is switched off', async () => {
  await scratchHome();
  const request = { id: 'p', server: 's', action: 'signIn', token: undefined } as const;
  expect(await changePluginConnection({ plugins, openExternal: async () => {} }, request, '/')).toBe(
    'disabled',
  );
});

const failed = (message: string, code?: unknown) => Object.assign(new Error(message), { code });
// A message about OAuth is shown as it is only if it is short and on one line: with 161 more
// characters or a line break it gives way to the general text. From the body of a refused request
// only the error's code is taken, 'no_scope' or -3, and an HTML body adds nothing. The last case
// is undefined because anything can be thrown.
test.each([
  [failed('OAuth metadata is missing.'), 'OAuth metadata is missing.'],
  [failed(`OAuth ${'x'.repeat(161)}`), 'Could not connect.'],
  [failed('OAuth a\nb'), 'Could not connect.'],
  [failed('Sign-in required', 403), 'The server did not accept the sign-in.'],
  [failed('No', 401), 'The server did not accept the sign-in (HTTP 401).'],
  [
    failed('Error POSTing to endpoint: {"error":"no_scope"}', 403),
    'The server refused access (HTTP 403, no_scope).',
  ],
  [
    failed('HTTP 500: Error POSTing to endpoint: {"error":{"code":-3}}'),
    'The server refused the connection (HTTP 500, MCP error -3).',
  ],
  [failed('HTTP 400: Error POSTing to endpoint: <html>'), 'The server refused the connection (HTTP 400).'],
  [failed('x', -32_000), 'The server returned an MCP error (-32000).'],
  [new TypeError('fetch failed'), 'The server could not be reached, or it redirected the request.'],
  [failed('Streamable HTTP error: x'), 'The server refused the connection.'],
  [undefined, 'Could not connect.'],
])('%s reads "%s"', (error, text) => {
  expect(pluginConnectionFailure(error)).toBe(text);
});
