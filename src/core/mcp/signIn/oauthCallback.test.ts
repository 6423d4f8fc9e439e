/*
 * Runs the loopback listener over real sockets: a test opens it, sends requests as a browser
 * would, and watches the `code` promise settle. `open` passes a signal that nobody aborts and
 * cancels the listener when the test finishes, so no port stays taken. `visit` gives back status
 * and body, or rejects when nothing listens. Cancelling and timing out need a signal or limit of
 * their own, so that test calls `openMcpOAuthCallback` directly.
 */
import { request } from 'node:http';
import { connect } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { McpAuthCancelled, openMcpOAuthCallback, type LoopbackRedirect } from './oauthCallback.ts';

test('delivers the code once and then frees the port', async () => {
  const callback = await open();
  expect(callback.redirectUrl.href).toMatch(/^http:\/\/127\.0\.0\.1:\d+\/mcp\/callback$/);
  expect(await visit(callback.redirectUrl, `?state=${callback.state}&code=abc`)).toEqual({
    status: 200,
    body: 'Return to Orvanteel to finish signing in.',
  });
  await expect(callback.code).resolves.toBe('abc');
  // The listener closes as a reaction to `code` settling, registered before this test could wait
  // for it, so the port is already shut here.
  await expect(visit(callback.redirectUrl, `?state=${callback.state}&code=abc`)).rejects.toThrow(
    'ECONNREFUSED',
  );
});

test('what does not come from the authorization page changes nothing', async () => {
  const { redirectUrl, state, code } = await open();
  // Targets are appended to the redirect path, so `/?state=…` asks for `/mcp/callback/`, which is
  // another path. The error in the first row must not end the sign-in, because its state is not
  // ours.
  const refused: [string, object?][] = [
    ['?state=wrong&error=access_denied'],
    [`?state=${state}&state=${state}&code=abc`],
    [`?state=${state}&code=abc&code=abc`],
    [`?state=${state}&code=`],
    [`/?state=${state}&code=abc`],
    [`?state=${state}&code=abc`, { method: 'POST' }],
    [`?state=${state}&code=abc`, { headers: { Host: `localhost:${redirectUrl.port}` } }],
  ];
  for (const [target, options] of refused) {
    expect(await visit(redirectUrl, target, options), target).toEqual({
      status: 400,
      body: 'Invalid callback.',
    });
  }
  // A promise settles only once: had a refused request settled `code`, `good` could no longer
  // arrive.
  await visit(redirectUrl, `?state=${state}&code=good`);
  await expect(code).resolves.toBe('good');
});

test.each([
  ['access_denied', new McpAuthCancelled()],
  ['server_error', new Error('MCP authorization failed.')],
])('the answer %s ends the sign-in, code or not', async (error, failure) => {
  const { redirectUrl, state, code } = await open();
  // The error is looked at before the code, so `abc` is dropped.
  await visit(redirectUrl, `?state=${state}&code=abc&error=${error}`);
  await expect(code).rejects.toEqual(failure);
});

test('cancelling and running out of time free the port', async () => {
  const stop = new AbortController();
  const cancelled = await openMcpOAuthCallback(stop.signal);
  stop.abort();
  await expect(cancelled.code).rejects.toThrow('MCP sign-in was cancelled.');
  await expect(visit(cancelled.redirectUrl, '')).rejects.toThrow('ECONNREFUSED');
  const late = await openMcpOAuthCallback(new AbortController().signal, 5);
  await expect(late.code).rejects.toThrow('MCP sign-in timed out.');
});

test('"localhost" is reached at both addresses, and its port belongs to one sign-in at a time', async () => {
  // Binding and letting go finds a port number that is free, since a full address must name one
  // from 1 up.
  const earlier = await open();
  earlier.cancel();
  // The port is released only once `code` has settled.
  await earlier.code.catch(() => {});
  const address = {
    port: Number(earlier.redirectUrl.port),
    hostname: 'localhost',
    pathname: '/oauth/callback',
  } as const;
  const { redirectUrl } = await open(address);
  expect(redirectUrl.href).toBe(`http://localhost:${address.port}/oauth/callback`);
  for (const host of ['127.0.0.1', '::1']) {
    await new Promise<void>((resolve, reject) => {
      const socket = connect(address.port, host, () => resolve(void socket.destroy())).on('error', reject);
    });
  }
  // The sign-in above holds the port until the test finishes, so this bind fails with EADDRINUSE.
  await expect(open(address)).rejects.toThrow(`OAuth callback port ${address.port} is already in use.`);
});

// Keys, port, host and path are checked in that order, and each object passes the checks before
// the one it fails. `/oauth/callback` is accepted within an object but not alone, where the port
// would be any free one.
test.each<[unknown, string]>([
  ['/oauth/callback', 'Invalid OAuth callback path.'],
  [{ port: 80, hostname: 'localhost', pathname: '/', extra: 1 }, 'Invalid OAuth callback.'],
  [{ port: 0, hostname: 'localhost', pathname: '/' }, 'Invalid OAuth callback port.'],
  [{ port: 80, hostname: 'example.com', pathname: '/' }, 'Invalid OAuth callback host.'],
  [{ port: 80, hostname: 'localhost', pathname: '/x' }, 'Invalid OAuth callback path.'],
])('refuses the address %j', async (address, message) => {
  await expect(open(address as LoopbackRedirect)).rejects.toThrow(message);
});

async function open(address?: LoopbackRedirect) {
  const callback = await openMcpOAuthCallback(new AbortController().signal, undefined, address);
  onTestFinished(callback.cancel);
  return callback;
}

/** `fetch` would change the path and the host. */
function visit(redirectUrl: URL, target: string, options: object = {}) {
  return new Promise<{ status?: number; body: string }>((resolve, reject) => {
    // Options come last, so a row can replace the method, or the Host header that Node would
    // derive from the URL.
    const sent = request(redirectUrl, { path: redirectUrl.pathname + target, ...options }, response => {
      let body = '';
      response
        .on('data', chunk => (body += chunk))
        .on('end', () => resolve({ status: response.statusCode, body }));
    });
    sent.on('error', reject).end();
  });
}
