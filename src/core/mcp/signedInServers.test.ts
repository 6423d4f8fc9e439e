/*
 * Signs a `CliMcpManager` in to a test OAuth provider and checks what is stored, reported and
 * asked for. Each test writes a config that names the provider's resource `remote`, signs in
 * through `signInForSession` with the provider's `openBrowser`, then reads the outcome from the
 * manager or from the authorizations that the provider has recorded. Answers of the provider are
 * changed before the step that is to meet them, so the order of the statements matters.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { expect, onTestFinished, test } from 'vitest';
import { OAuthProvider } from '../../../testing/oauthProvider.ts';
import { scratchHome } from '../../../testing/scratchHome.ts';
import { CliMcpManager } from './cliMcpManager.ts';
import type { McpServerEntry } from './serverEntry.ts';
import { dcrGrantPrefix } from './signIn/grants.ts';
import type { McpSignInInput } from './signIn/mcpSignIn.ts';
import { dcrFetch, encodeDcrGrant } from './signIn/publicOAuth.ts';

/** Keeps what is needed to renew a sign-in. */
class RenewingManager extends CliMcpManager {
  /**
   * The stored credential becomes what `encodeDcrGrant` makes, which begins with `dcrGrantPrefix`,
   * instead of the bare token. The rest of the input goes on unchanged.
   */
  protected override authorize(entry: McpServerEntry, input: McpSignInInput) {
    return super.authorize(entry, { ...input, encodeGrant: encodeDcrGrant });
  }

  /**
   * Belongs together with `authorize` above: the credential that arrives here is the encoded
   * grant, so it goes to `dcrFetch`. What that passes to the callback is dropped.
   */
  protected override async signedInTransport(url: string, credential: string) {
    return new StreamableHTTPClientTransport(new URL(url), { fetch: dcrFetch(url, credential, () => {}) });
  }
}

test.each([
  ['with a token', CliMcpManager, /^access-1$/],
  ['with a grant', RenewingManager, new RegExp(`^${dcrGrantPrefix}`)],
])('a server is signed in to over HTTPS and then used %s', async (_case, Manager, credential) => {
  const provider = await OAuthProvider.start();
  const home = await homeWith(provider);
  const sessionTokens = new Map<string, string>();
  const manager = new Manager({ sessionTokens });
  onTestFinished(() => manager.dispose());

  // Asked before the sign-in, to show that the server refuses without one. Otherwise "connected"
  // below would prove nothing.
  expect(await manager.getStatus(home)).toMatchObject([{ status: 'error', needsAuthentication: true }]);
  const { signal } = new AbortController();
  await manager.signInForSession(home, 'remote', provider.resource, signal, provider.openBrowser);
  // Exactly one credential may be stored. The pattern for a token covers it whole, the one for a
  // grant just its beginning.
  expect([...sessionTokens.values()]).toEqual([expect.stringMatching(credential)]);
  expect(await manager.getStatus(home)).toMatchObject([{ status: 'connected', signedInForSession: true }]);
  expect(await manager.callTool(home, 'remote', 'any', {})).toMatchObject({ content: [] });
});

test('a sign-in keeps to what the server says when it refuses', async () => {
  const provider = await OAuthProvider.start();
  Object.assign(provider, { metadataPath: '/elsewhere.json', scope: 'read' });
  const home = await homeWith(provider);
  const manager = new CliMcpManager();
  onTestFinished(() => manager.dispose());
  const signIn = async () => {
    const { signal } = new AbortController();
    await manager.signInForSession(home, 'remote', provider.resource, signal, provider.openBrowser);
    return provider.authorizations.at(-1)!.scope;
  };
  // Nothing has been asked of the server yet.
  expect(await signIn()).toBe('read');

  const headers = provider.challenge('write', 'insufficient_scope');
  // Has to come after the first sign-in, so that the call with a working "read" credential is what
  // gets refused.
  provider.nextServerAnswer = { status: 403, headers };
  await expect(manager.callTool(home, 'remote', 'any', {})).rejects.toThrow('Authentication required');
  expect(manager.chatAuthTarget('remote', true)).toBe(provider.resource);
  // Whoever doesn't want to allow more keeps what works without.
  expect(manager.chatAuthTarget('remote')).toBeUndefined();
  // The scope that was refused is added to the one already held: "read" and then "write" give
  // "read write", so the new sign-in loses nothing.
  expect(await signIn()).toBe('read write');
  expect(manager.chatAuthTarget('remote', true)).toBeUndefined();
  expect(await manager.callTool(home, 'remote', 'any', {})).toMatchObject({ content: [] });
});

test('a server whose refusals name a place without metadata is asked at the usual one', async () => {
  const provider = await OAuthProvider.start();
  provider.nextServerAnswer = {
    status: 401,
    headers: { 'WWW-Authenticate': `Bearer resource_metadata="${provider.origin}/nowhere"` },
  };
  const manager = new CliMcpManager();
  onTestFinished(() => manager.dispose());
  const { signal } = new AbortController();
  const home = await homeWith(provider);
  await manager.signInForSession(home, 'remote', provider.resource, signal, provider.openBrowser);
  expect(provider.authorizations.at(-1)!.resource).toBe(provider.resource);
});

/**
 * The provider must have been started, as its address goes into the config. `mkdir` isn't
 * recursive here and fails if the folder already exists.
 */
async function homeWith(provider: OAuthProvider) {
  const home = await scratchHome();
  await mkdir(join(home, '.orvanteel'));
  const servers = { remote: { url: provider.resource } };
  await writeFile(join(home, '.orvanteel/mcp.json'), JSON.stringify({ mcpServers: servers }));
  return home;
}
