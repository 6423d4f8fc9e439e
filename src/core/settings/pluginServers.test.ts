/*
 * Drives plugin connections from end to end: `ask` changes a connection as the settings do,
 * `openRun` makes the MCP manager of a chat, and local OAuth providers record the tokens and
 * requests that reach them. Tests begin with `homeWith`, which installs the plugin in a scratch
 * home, puts a new credential store into `stored.current` and empties the session tokens, since
 * these outlive a single test. A restart is imitated by clearing the session tokens, or by
 * stopping the local child, so that what follows has to come from the store.
 */
import { mkdir, readdir, readFile, realpath, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { OAuthProvider } from '../../../testing/oauthProvider.ts';
import { freePort } from '../../../testing/site.ts';
import { installReviewedServer } from '../../../testing/reviewedServer.ts';
import { pluginEntry } from '../../../testing/pluginEntry.ts';
import { runMcpOptions } from '../../../testing/runMcpOptions.ts';
import { scratchHome } from '../../../testing/scratchHome.ts';
import type { PluginConnectionAction } from '../../protocol/settings/plugins.ts';
import type { CatalogEntry } from '../plugins/catalog/catalogEntry.ts';
import type * as Credentials from '../storage/credentials/credentials.ts';

// The addresses of Google are settings of the build, read when it starts.
const gmail = await OAuthProvider.start();
const sheets = await OAuthProvider.start();
gmail.isStateless = sheets.isStateless = true;
const suffix = '.apps.googleusercontent.com';
const googleScope = (name: string) => `https://www.googleapis.com/auth/${name}`;
const gmailScope = googleScope('gmail.modify');
// The providers have to run first, as their origins are known only then, and the modules under
// test are loaded with `await import` further down. A static import would be evaluated ahead of
// this statement and could read the variables too early.
Object.assign(process.env, {
  ORVANTEEL_GOOGLE_CLIENT_ID: `1-orvanteel${suffix}`,
  ORVANTEEL_GOOGLE_CLIENT_SECRET: 'built-in-secret',
  ORVANTEEL_GOOGLE_AUTHORIZATION_URL: `${gmail.origin}/authorize`,
  ORVANTEEL_GOOGLE_TOKEN_URL: `${gmail.origin}/token`,
  ORVANTEEL_GOOGLE_API_DOMAIN: 'localhost',
  ORVANTEEL_GOOGLE_GMAIL_URL: gmail.resource,
  ORVANTEEL_GOOGLE_SHEETS_URL: sheets.resource,
});

/**
 * vi.mock is moved to the top of the module, so its factory could run before an ordinary constant
 * is initialized. The hoisted holder exists by then, and its `current` can be replaced at any
 * time.
 */
const stored = vi.hoisted(() => ({ current: undefined as unknown as Credentials.CredentialStore }));
vi.mock('../storage/credentials/credentials.ts', async importOriginal => ({
  ...(await importOriginal<typeof Credentials>()),
  // Looks up the store at each call, so that a test which swaps `stored.current` also reaches
  // modules that are already loaded. The rest of the module stays real, including the
  // CredentialStore class used here.
  getCredentialStore: () => stored.current,
}));
const { CredentialStore } = await import('../storage/credentials/credentials.ts');
const { dcrGrantPrefix, latestGrants } = await import('../mcp/signIn/grants.ts');
const { RENEWAL_NOT_SAVED } = await import('../mcp/signIn/grantRenewal.ts');
const { publishGrant } = await import('../mcp/signIn/renewedGrants.ts');
const { mcpCredentialName } = await import('../mcp/signIn/savedCredentialName.ts');
const { desktopMcpSessionTokens } = await import('../mcp/signIn/sessionTokens.ts');
const { communityId } = await import('../plugins/listingTexts.ts');
const { installFolder } = await import('../plugins/installedPlugins.ts');
const { changePlugin } = await import('../plugins/pluginChanges.ts');
const { plugins } = await import('../plugins/plugins.ts');
const { ChatMcpManager } = await import('../plugins/servers/runMcpManager.ts');
const { pluginSignInProblem } = await import('../plugins/servers/serverPhases.ts');
const { changePluginConnection } = await import('./pluginConnection.ts');

const input = { type: 'string', sensitive: true, required: true, title: 'Token', help: 'Help' } as const;
const step = { ...input, stage: 'register' } as const;
/**
 * The keys serve both as test titles and for lookup. The values are functions because the origin
 * of the provider and the free port are known only while a test runs.
 */
const byKind: Record<string, (provider: OAuthProvider, port: number) => Partial<CatalogEntry>> = {
  'a token': () => ({
    bearer: {
      main: { header: 'Authorization', value: 'Bearer ${input:key}', input: { ...input, id: 'key' } },
    },
  }),
  "the user's own client": ({ origin }, port) => ({
    registration: {
      main: {
        issuer: origin,
        tokenEndpoint: `${origin}/token`,
        redirect: { hostname: 'localhost', port, pathname: '/oauth/callback' },
        inputs: [
          { ...step, id: 'client', role: 'client_id', sensitive: false },
          { ...step, id: 'secret', role: 'client_secret' },
        ],
      },
    },
  }),
  'a reviewed client': (_, port) => ({
    oauth: {
      main: { clientId: 'our-client', redirect: { hostname: '127.0.0.1', port, pathname: '/mcp/callback' } },
    },
  }),
  'a client that registers itself': () => ({}),
  "the user's own Google app": () => ({
    oauth: { main: { registration: 'user', scopes: [gmailScope] } },
  }),
};

// `before` is the state while nothing is connected. A `token` means that the user enters details
// and the action is 'connect'; without one it is 'signIn'.
test.each<[string, { token?: unknown; before: string; after?: string }]>([
  ['a token', { token: { key: 'access-0' }, before: 'auth' }],
  ["the user's own client", { token: { client: 'my-client', secret: 'hush' }, before: 'register' }],
  ['a reviewed client', { before: 'auth' }],
  ['a client that registers itself', { before: 'auth' }],
  [
    "the user's own Google app",
    { token: { clientId: `2-mine${suffix}`, clientSecret: 'hush' }, before: 'register' },
  ],
])(
  'a server that wants %s is connected, used in chats, and disconnected',
  async (kind, { token, before }) => {
    // The Google addresses in the environment point to `gmail`, so this kind has to use that
    // shared provider. The others get a fresh one.
    const isGoogle = kind.includes('Google');
    const provider = isGoogle ? gmail : await OAuthProvider.start();
    if (isGoogle) provider.tokens = { scope: gmailScope };
    const home = await homeWith(byKind[kind]!(provider, await freePort()), provider.resource);
    const { ask, openRun, savedCount } = home;

    expect(await ask('check')).toBe(before);
    const waiting = openRun();
    await waiting.prepareForChat(home.workspace);
    // With 'a token' there is no target, because nothing can be signed in to from the chat. The
    // user's own client has a target although its details must be entered first: `signsInFromChat`
    // is false, but `before` is 'register'. The next expectation sends both of these to the
    // Plugins page.
    const signsInFromChat = token === undefined;
    expect(waiting.chatAuthTarget(name)).toBe(
      signsInFromChat || before === 'register' ? provider.resource : undefined,
    );
    expect(await plugins.pluginNeedsItsPage(name, provider.resource)).toEqual(
      signsInFromChat ? undefined : expect.stringContaining('Connect it from Plugins.'),
    );
    // Requests without a token leave falsy entries, which are dropped: checking and preparing a
    // chat may contact the server, but must not present a token yet.
    expect(provider.tokensSeen.filter(Boolean)).toEqual([]);

    expect(await ask(token ? 'connect' : 'signIn', token)).toBe('signedIn');
    expect(await ask('check')).toBe('signedIn');
    // The user's own client leaves two files and the other kinds one. The Google app also starts
    // from 'register', hence the extra condition.
    expect(await savedCount()).toBe(before === 'register' && !isGoogle ? 2 : 1);
    // As after a start: from what is saved.
    desktopMcpSessionTokens.clear();
    // This manager stays open on purpose. It has to go on after the second connection replaces the
    // sign-in it has used, and has to fail once the user has signed out.
    const run = openRun();
    const context = await run.prepareForChat(home.workspace);
    expect(context?.servers).toMatchObject([{ name }]);
    expect(await run.callTool(home.workspace, name, 'any', {})).toMatchObject({ content: [] });
    // Connected anew while the chat goes on, which ends the sign-in that it has used.
    expect(await ask(token ? 'connect' : 'signIn', token)).toBe('signedIn');
    expect(await run.callTool(home.workspace, name, 'any', {})).toMatchObject({ content: [] });

    // Disabling keeps the sign-in of a remote server: after enabling, 'check' gives 'signedIn'
    // with no new attempt in between.
    await changePlugin('acme', 'disable');
    expect(await ask('check')).toBe('disabled');
    expect(await openRun().prepareForChat(home.workspace)).toBeNull();
    await changePlugin('acme', 'enable');
    expect(await ask('check')).toBe('signedIn');

    // The answer to 'signOut' and the next 'check' can differ. For the user's own client the first
    // is 'auth' and the second 'register', since the client's details are gone as well.
    expect(await ask('signOut')).toBe(isGoogle ? 'register' : 'auth');
    expect(await savedCount()).toBe(0);
    expect(await ask('check')).toBe(before);
    await expect(run.callTool(home.workspace, name, 'any', {})).rejects.toThrow();
  },
);

test('a server on this machine runs with its token, for every chat, until it is disconnected', async () => {
  const home = await scratchHome();
  const { policy } = await installReviewedServer(await realpath(home));
  // No address is given, so the entry has no remote server, and `childEnv` brings in the local
  // one. The same home is passed on because the reviewed server is already installed there.
  const { ask, openRun, savedCount, workspace, offer } = await homeWith(
    { childEnv: { local: policy as never } },
    undefined,
    home,
  );
  const local = 'plugin-acme-local';
  const askLocal = (action: PluginConnectionAction, token?: unknown) => ask(action, token, 'local');
  // Asks the running server for one of its environment variables. Each call opens a new manager,
  // so a token seen here is available to a chat that did not take part in connecting.
  const envOf = async (variable: string) => {
    const result = await openRun().callTool(workspace, local, 'env', { name: variable });
    return (result as { content: { text: string }[] }).content[0]!.text;
  };

  expect(await askLocal('check')).toBe('auth');
  await expect(envOf('TOKEN')).rejects.toThrow('Connect this plugin with its token.');
  expect(await askLocal('connect', 'hush')).toBe('signedIn');
  expect(await envOf('TOKEN')).toBe('hush');
  const context = await openRun().prepareForChat(workspace);
  const folder = context!.servers.find(({ name }) => name === local)!.folderPath;
  expect(await readdir(join(folder, 'tools'))).toEqual(['env.json']);

  // As after a start.
  const { stopReviewedChild } = await import('../mcp/reviewedChildren.ts');
  // With the child stopped, the token is still known but nothing runs, which is the state 'saved'.
  // 'check' does not start the server; preparing a chat does, and turns the state into 'signedIn'.
  await stopReviewedChild(local);
  expect(await askLocal('check')).toBe('saved');
  await openRun().prepareForChat(workspace);
  expect(await askLocal('check')).toBe('signedIn');

  expect(await askLocal('signOut')).toBe('auth');
  expect([await savedCount(), await askLocal('check')]).toEqual([0, 'auth']);

  // Kept so that the working store can be put back below. While the keyring is locked the token
  // lives in memory: no file is counted, yet the state after stopping the child is still 'saved'.
  const unlocked = stored.current;
  lockKeyring();
  expect(await askLocal('connect', 'hush')).toBe('signedIn');
  await stopReviewedChild(local);
  expect([await savedCount(), await askLocal('check')]).toEqual([0, 'saved']);
  expect(await askLocal('signOut')).toBe('auth');
  expect(await askLocal('check')).toBe('auth');
  stored.current = unlocked;

  // The reviewers have withdrawn it.
  await askLocal('connect', 'hush');
  await changePlugin('acme', 'disable');
  expect(await savedCount()).toBe(0);
  await changePlugin('acme', 'enable');
  // Rewrites the catalog without the `childEnv` policy, while the record in the install folder
  // still has it. Connecting must notice that the two no longer agree.
  await offer({});
  await expect(askLocal('connect', 'hush')).rejects.toThrow('does not match the reviewed release.');
});

// Both orders of the race are played. With 'write' the renewal is held in the store while the
// removal begins; with 'delete' the removal is held while the renewal arrives. Either way nothing
// may be left on disk or in memory.
test.each(['write', 'delete'] as const)(
  'a sign-in that is renewed while its plugin is being removed is not saved again (slow %s)',
  async slow => {
    const provider = await OAuthProvider.start();
    const { ask, savedCount } = await homeWith({}, provider.resource);
    await ask('signIn');
    // `homeWith` has emptied the map, so the one entry is the grant of this sign-in. It is a
    // prefix followed by JSON; replacing `access` alone makes a renewal of the same grant.
    const [grant] = [...desktopMcpSessionTokens.values()];
    const fields = JSON.parse(grant!.slice(dcrGrantPrefix.length));
    const renewed = dcrGrantPrefix + JSON.stringify({ ...fields, access: 'renewed' });

    let goOn = () => {};
    const waiting = new Promise<void>(resolve => (goOn = resolve));
    const store = stored.current;
    // Taken before the spy replaces the method, and bound because it is called without its object
    // later. Just the first call is held back; later ones run as usual.
    const original = store[slow].bind(store) as (...args: unknown[]) => Promise<void>;
    const held = vi.spyOn(store, slow).mockImplementationOnce(async (...args: unknown[]) => {
      await waiting;
      await original(...args);
    });
    const steps = [() => publishGrant('public', renewed), () => changePlugin('acme', 'remove')];
    // For 'write' the order is publish, then remove; for 'delete' the array is reversed. The steps
    // are functions so that neither begins before its turn.
    const [first, second] = slow === 'write' ? steps : steps.reverse();
    const begun = first!();
    // The second step may start only once the first is inside the store, otherwise the order of
    // the race would be left to chance.
    await vi.waitFor(() => expect(held).toHaveBeenCalled());
    const following = second!();
    // The release is scheduled before anything is awaited, because the second step may itself be
    // waiting for the first. The delay gives it time to get that far.
    setTimeout(goOn, 100);
    await Promise.all([begun, following]);
    expect([await savedCount(), desktopMcpSessionTokens.size]).toEqual([0, 0]);
  },
);

// An unchanged refresh token means that the saved grant still works, so one file stays. With
// 'next' the saved one holds a token that has been used up, and keeping it would only lead to a
// refused renewal.
test.each([
  ['stays when it can still be renewed', {}, 1],
  ['goes when its refresh token has been used up', { refresh: 'next' }, 0],
])('a saved sign-in whose renewal could not be saved %s', async (_case, changes, remaining) => {
  const provider = await OAuthProvider.start();
  const { ask, savedCount } = await homeWith({}, provider.resource);
  await ask('signIn');
  const [grant] = [...desktopMcpSessionTokens.values()];
  const fields = JSON.parse(grant!.slice(dcrGrantPrefix.length));
  // Set after the sign-in, whose own write succeeded, so what fails is the write of the renewal.
  vi.spyOn(stored.current, 'write').mockRejectedValueOnce(new Error('The disk is full.'));
  const renewed = dcrGrantPrefix + JSON.stringify({ ...fields, access: 'renewed', ...changes });
  // A resolved call gives undefined and a rejected one its message, so that one expectation covers
  // both rows: 1 remaining expects no failure, 0 expects RENEWAL_NOT_SAVED.
  const failure = await publishGrant('public', renewed).catch((error: Error) => error.message);
  expect(failure).toBe(remaining ? undefined : RENEWAL_NOT_SAVED);
  expect(await savedCount()).toBe(remaining);
});

test("the content of the application's own Google app stays out of a chat that must not get it", async () => {
  const scope = googleScope('spreadsheets');
  const profile = { registration: 'orvanteel.google.desktop', scopes: [scope] } as const;
  const { ask, openRun, workspace } = await homeWith(
    { oauth: { main: { ...profile, scopes: [scope] } } },
    sheets.resource,
  );
  // The sign-in goes to `gmail`, where the authorization and token addresses of the build point,
  // while tool calls go to `sheets`. Hence the token answer is set on one and the content on the
  // other.
  gmail.tokens = { scope, access_token: 'access-0' };
  sheets.content = [{ type: 'text', text: 'A1' }];
  expect(await ask('signIn')).toBe('signedIn');
  const call = (run: ReturnType<typeof openRun>) => run.callTool(workspace, name, 'read', {});
  const open = openRun();
  await call(open);
  expect(open.orvanteelGoogleRead).toBe(true);

  const restricted = openRun(false);
  // Counted before the restricted chat does anything. The same length at the end shows that it was
  // refused here, without a request to the server.
  const seen = sheets.tokensSeen.length;
  const { descriptorRoot, servers } = (await restricted.prepareForChat(workspace))!;
  const { folderPath } = servers[0]!;
  const refusal = expect.stringContaining("Google Sheets is connected with Orvanteel's Google app");
  const request = { toolId: 't', toolCallId: 'c', assistantTextStreamed: true };
  // The refusal has to appear on each path the model could take: a tool call is refused, the
  // description in the tool's file is replaced by the refusal, and a direct call through the
  // manager rejects.
  expect(restricted.refuse({ ...request, tool: 'CallMcpTool', args: { server: name } })).toEqual(refusal);
  const path = join(descriptorRoot, name, 'tools');
  // A path below the descriptor root is redirected to the server's real folder, and the other
  // arguments, such as `depth`, stay as they are.
  const { args } = restricted.redirect({ ...request, tool: 'list_dir', args: { path, depth: 1 } });
  expect(args).toEqual({ path: join(folderPath, 'tools'), depth: 1 });
  const [file] = await readdir(args.path);
  expect(JSON.parse(await readFile(join(args.path, file!), 'utf8')).description).toEqual(refusal);
  await expect(call(restricted)).rejects.toEqual(expect.objectContaining({ message: refusal }));
  expect(sheets.tokensSeen).toHaveLength(seen);

  // The same plugin, now connected with the user's own Google app. The restriction concerns the
  // built-in app, so a chat opened with `false` may read, and the read is not counted as one
  // through that app.
  const own = { clientId: `2-mine${suffix}`, clientSecret: 'hush' };
  expect(await ask('connect', own)).toBe('signedIn');
  const allowed = openRun(false);
  await call(allowed);
  expect([allowed.googleRefusal(name), allowed.orvanteelGoogleRead]).toEqual([undefined, false]);
});

test("a community plugin's sign-in never reaches a private network", async () => {
  const [marketplace, plugin] = ['acme/market', 'tools'];
  const { ask } = await homeWith(
    {
      id: communityId(marketplace, plugin),
      channel: 'community',
      community: { marketplace, plugin, path: '', items: [], leftOut: [] },
    } as Partial<CatalogEntry>,
    'https://mcp.acme.example/',
  );
  const hosts = new Set<string>();
  // The server answers 401, and its metadata names an authorization server on a local host. Each
  // host is recorded before it is answered, so a request to `nas.local` would show up in the set
  // even if it failed afterwards.
  vi.stubGlobal('fetch', async (target: string | URL | Request) => {
    const { host, pathname } = new URL(new Request(target).url);
    hosts.add(host);
    return pathname.includes('protected-resource')
      ? Response.json({
          resource: 'https://mcp.acme.example/',
          authorization_servers: ['https://nas.local/'],
        })
      : new Response(null, { status: 401 });
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  await expect(ask('signIn')).rejects.toThrow('MCP sign-in did not complete.');
  expect([...hosts]).toEqual(['mcp.acme.example']);
});

const problem = () => pluginSignInProblem('acme', 'main');
/**
 * Matches the beginning alone; the rest of the sentence, which tells why the keyring can't be
 * used, is left open.
 */
const NOT_SAVED = /^The sign-in could not be saved\. It lasts until you quit\. Orvanteel can't use /;

/**
 * Needs `homeWith` first, as it takes over the directory of the current store. The files stay
 * where they are, but the new store can neither read nor set their key. Whoever wants the working
 * store back has to keep it before calling this.
 */
function lockKeyring() {
  const fail = () => Promise.reject(new Error('There is no keyring.'));
  stored.current = new CredentialStore({
    directory: stored.current.directory,
    keyStore: { get: fail, set: fail },
  });
}

test.each([
  ['the keyring is unlocked', true],
  ['it is renewed', false],
])('a sign-in that could not be saved is once %s, and nobody is told otherwise', async (_case, canTell) => {
  const provider = await OAuthProvider.start();
  const { ask, savedCount } = await homeWith({}, provider.resource);
  const openStore = stored.current;
  lockKeyring();
  await ask('signIn');
  expect(await problem()).toMatch(NOT_SAVED);
  stored.current = openStore;
  // Two ways out of the unsaved state once the working store is back: the keyring reports that it
  // is unlocked, and the test does nothing but ask for the problem, or the grant is published
  // again, as a renewal would do.
  if (canTell) vi.spyOn(openStore, 'isUnlocked').mockResolvedValue(true);
  else await publishGrant('public', [...desktopMcpSessionTokens.values()][0]!);
  expect(await problem()).toBeUndefined();
  // Other tests may have left something to save.
  expect(await savedCount()).toBeGreaterThan(0);
});

test.each([
  ['a client that registers itself', undefined, 'auth'],
  ["the user's own client", { client: 'my-client', secret: 'hush' }, 'register'],
])(
  'without a keyring a sign-in with %s lasts until the application quits, however often it is renewed',
  async (kind, fields, before) => {
    const provider = await OAuthProvider.start();
    const { ask, savedCount } = await homeWith(byKind[kind]!(provider, await freePort()), provider.resource);
    lockKeyring();
    // Thirty seconds is short enough for 'check' to renew the token at once, which the last token
    // request below confirms. The renewed grant has to stay in memory too, so no file may appear.
    provider.tokens = { expires_in: 30 };
    expect(await ask(fields ? 'connect' : 'signIn', fields)).toBe('signedIn');
    expect(await ask('check')).toBe('signedIn');
    expect(provider.tokenRequests.at(-1)).toMatchObject({ grant_type: 'refresh_token' });
    expect(await savedCount()).toBe(0);
    expect(await problem()).toMatch(NOT_SAVED);
    expect(await ask('signOut')).toBe('auth');
    expect(await ask('check')).toBe(before);
    expect(await problem()).toBeUndefined();
  },
);

test('a sign-in in a home that was copied elsewhere says why it does not last, and how the next one will', async () => {
  const provider = await OAuthProvider.start();
  const { ask } = await homeWith({}, provider.resource);
  expect(await ask('signIn')).toBe('signedIn');
  // The keyring knows the key by the folder's old path.
  const keyStore = { get: async () => null, set: async () => {} };
  stored.current = new CredentialStore({ directory: stored.current.directory, keyStore });
  desktopMcpSessionTokens.clear();
  expect(await ask('signIn')).toBe('signedIn');
  expect(await problem()).toMatch(
    /^The sign-in could not be saved\..* its key is no longer in .* delete the folder /,
  );
});

test('a keyring that is locked later keeps nobody from entering the own client anew', async () => {
  const provider = await OAuthProvider.start();
  const policies = byKind["the user's own client"]!(provider, await freePort());
  const { ask } = await homeWith(policies, provider.resource);
  const fields = { client: 'my-client', secret: 'hush' };
  await ask('connect', fields);
  // As after a start.
  desktopMcpSessionTokens.clear();
  lockKeyring();
  // Details that can't be read count as not entered, so the user gets the form again instead of an
  // error, and `problem` gives the reason. The new details then work from memory.
  expect(await ask('check')).toBe('register');
  expect(await problem()).toMatch(/^The saved sign-in can't be read. Orvanteel can't use /);
  expect(await ask('connect', { ...fields, client: 'other-client' })).toBe('signedIn');
  expect(await ask('check')).toBe('signedIn');
  expect(await problem()).toMatch(NOT_SAVED);
  expect(provider.tokenRequests.at(-1)).toMatchObject({ client_id: 'other-client' });
});

test('a sign-in that another process has renewed goes on with what that has saved', async () => {
  const provider = await OAuthProvider.start();
  const { ask } = await homeWith({}, provider.resource);
  await ask('signIn');
  const [key, held] = [...desktopMcpSessionTokens][0]!;
  const fields = JSON.parse(held.slice(dcrGrantPrefix.length));
  const grantWith = (changes: object) => dcrGrantPrefix + JSON.stringify({ ...fields, ...changes });
  // An expiry long past makes this process want to renew. The ended grant goes into both places
  // that hold grants in memory, so that neither still offers the fresh one.
  const ended = grantWith({ expires: 1 });
  desktopMcpSessionTokens.set(key, ended);
  latestGrants.public.set(fields.id, ended);

  // Plays the other process: it uses the refresh token directly at the provider and writes the
  // result to the store, past `publishGrant`, so that the memory of this process learns nothing of
  // it.
  const form = { grant_type: 'refresh_token', refresh_token: fields.refresh };
  const answer = await fetch(`${provider.origin}/token`, { method: 'POST', body: new URLSearchParams(form) });
  const { access_token: access, refresh_token: refresh } = await answer.json();
  await stored.current.write(mcpCredentialName(key), grantWith({ access, refresh }));
  expect(await ask('check')).toBe('signedIn');
  // The sign-in and the refresh by hand make two. A third would mean that 'check' had tried to
  // renew with the old refresh token instead of reading what was saved.
  expect(provider.tokenRequests).toHaveLength(2);
});

test('one sign-in at a time waits for the browser, until it is cancelled', async () => {
  const provider = await OAuthProvider.start();
  const { ask, browser } = await homeWith({}, provider.resource);
  const opened = new Promise<void>(resolve => {
    // Opens nothing, so no callback arrives and the sign-in waits. It also tells the test when
    // that point is reached; a second attempt made earlier might not find the first in progress.
    browser.open = async () => resolve();
  });
  const waiting = ask('signIn');
  await opened;
  await expect(ask('signIn')).rejects.toThrow('Connection already in progress.');
  // Cancelling settles both calls: its own and the one that was waiting. Afterwards a new sign-in
  // must be possible, so the slot has to be free again.
  expect(await ask('cancel')).toBe('auth');
  expect(await waiting).toBe('auth');
  browser.open = provider.openBrowser;
  expect(await ask('signIn')).toBe('signedIn');
});

test('a sign-in that can no longer be renewed is made anew', async () => {
  const provider = await OAuthProvider.start();
  const { ask } = await homeWith({}, provider.resource);
  provider.tokens = { expires_in: 30 };
  await ask('signIn');
  const refused = { status: 400, body: { error: 'invalid_grant' } };
  provider.nextTokenAnswer = refused;
  expect(await ask('check')).toBe('reconnect');
  // Set again because signing in tries the old refresh token first. That refusal must lead to a
  // second authorization, not to a failed attempt.
  provider.nextTokenAnswer = refused;
  provider.tokens = {};
  expect(await ask('signIn')).toBe('signedIn');
  expect(provider.authorizations).toHaveLength(2);
  expect(await ask('check')).toBe('signedIn');
});

test("a sign-in to a server of the user's own is renewed, and asked for again once that is refused", async () => {
  const provider = await OAuthProvider.start();
  // The plugin gets no server here; the one under test comes from the user's own `mcp.json`, so
  // the sign-in runs through the manager and not through `ask`.
  const { workspace, openRun } = await homeWith({});
  await mkdir(join(process.env.HOME!, '.orvanteel'), { recursive: true });
  const servers = { mine: { url: provider.resource } };
  await writeFile(join(process.env.HOME!, '.orvanteel/mcp.json'), JSON.stringify({ mcpServers: servers }));
  provider.tokens = { expires_in: 30 };
  const { signal } = new AbortController();
  await openRun().signInForSession(workspace, 'mine', provider.resource, signal, provider.openBrowser);
  // As after a start.
  desktopMcpSessionTokens.clear();
  expect(await openRun().callTool(workspace, 'mine', 'any', {})).toMatchObject({ content: [] });
  expect(provider.tokenRequests.at(-1)).toMatchObject({ grant_type: 'refresh_token' });

  // Tokens still last thirty seconds, so the next manager has to renew once more. When that is
  // refused, the chat must offer the sign-in again.
  provider.nextTokenAnswer = { status: 400, body: { error: 'invalid_grant' } };
  const late = openRun();
  await late.prepareForChat(workspace);
  expect(late.chatAuthTarget('mine')).toBe(provider.resource);
});

test('whoever cancels does not wait for a server that never answers', async () => {
  const provider = await OAuthProvider.start();
  const { ask } = await homeWith({}, provider.resource);
  provider.nextServerAnswer = 'no answer';
  const check = ask('check');
  // Cancelling before the request has reached the server would not show that a hanging request is
  // given up.
  await vi.waitFor(() => expect(provider.tokensSeen).toHaveLength(1));
  const start = performance.now();
  expect(await ask('cancel')).toBe('auth');
  expect(await check).toBe('auth');
  // After a minute the request would be given up anyway.
  expect(performance.now() - start).toBeLessThan(30_000);
});

test('a failed attempt with other details leaves the connection as it was', async () => {
  const provider = await OAuthProvider.start();
  const { ask } = await homeWith(
    byKind["the user's own client"]!(provider, await freePort()),
    provider.resource,
  );
  const fields = { client: 'my-client', secret: 'hush' };
  await ask('connect', fields);
  provider.refuseWith = 'access_denied';
  // The refused attempt itself ends in 'auth', but the next 'check' is 'signedIn' with the earlier
  // client. New details may replace the old ones only after they have worked, as the last attempt
  // then shows.
  expect(await ask('connect', { ...fields, client: 'other-client' })).toBe('auth');
  expect(await ask('check')).toBe('signedIn');
  provider.refuseWith = undefined;
  await ask('connect', { ...fields, client: 'other-client' });
  expect(await ask('check')).toBe('signedIn');
  expect(provider.tokenRequests.at(-1)).toMatchObject({ client_id: 'other-client' });
});

test.each<[string, PluginConnectionAction, unknown?]>([
  ['a token', 'connect', { key: 'access-0' }],
  ["the user's own client", 'check'],
  ["the user's own Google app", 'check'],
])('with %s, whoever cancels does not wait for the keyring’s password', async (kind, action, token) => {
  const provider = kind.includes('Google') ? gmail : await OAuthProvider.start();
  const { ask } = await homeWith(byKind[kind]!(provider, await freePort()), provider.resource);
  // A read that never settles, like a keyring that waits for its password. The attempt must have
  // begun to read before it is cancelled, and both calls must still answer.
  const read = vi.spyOn(stored.current, 'read').mockReturnValue(new Promise(() => {}));
  const attempt = ask(action, token);
  await vi.waitFor(() => expect(read).toHaveBeenCalled());
  expect(await ask('cancel')).toBe('auth');
  expect(await attempt).toBe('auth');
});

/**
 * Made of the plugin "acme" and its server "main". It may stand below the tests because their
 * callbacks run after the whole module has been evaluated.
 */
const name = 'plugin-acme-main';

/** A home folder in which the plugin "acme" is installed. */
async function homeWith(policies: Partial<CatalogEntry>, url?: string, given?: string) {
  const home = given ?? (await scratchHome());

  const workspace = join(home, 'project');
  const catalog = join(home, 'catalog');
  await Promise.all([
    mkdir(workspace, { recursive: true }),
    mkdir(join(catalog, '.orvanteel-plugin'), { recursive: true }),
  ]);
  vi.stubEnv('ORVANTEEL_PLUGIN_REPO', catalog);
  // A keyring in memory, new for each home: it is empty until the store sets a key, so one test
  // can't read what another has saved.
  let key: string | null = null;
  const keyStore = { get: async () => key, set: async (text: string) => void (key = text) };
  stored.current = new CredentialStore({ directory: join(home, 'credentials'), keyStore });
  desktopMcpSessionTokens.clear();

  // `more` is spread last, so a policy can override the servers as well. Without an address the
  // entry has none.
  const entryWith = (more: Partial<CatalogEntry>) =>
    pluginEntry({ servers: url ? { main: url } : {}, ...more });
  // Can be called again to change what the catalog offers while the installed record stays as it
  // was.
  const offer = (more: Partial<CatalogEntry>) =>
    writeFile(
      join(catalog, '.orvanteel-plugin/marketplace.json'),
      JSON.stringify({ catalogVersion: 1, plugins: [entryWith(more)] }),
    );
  await offer(policies);
  const entry = entryWith(policies);
  await mkdir(installFolder(entry), { recursive: true });
  await writeFile(join(installFolder(entry), '.orvanteel-install.json'), JSON.stringify(entry));

  // An object rather than a function, because `ask` looks up `open` at the moment a page is
  // opened. A test can thus swap it between two attempts.
  const browser = { open: gmail.openBrowser };
  const ask = (action: PluginConnectionAction, token?: unknown, server = 'main') =>
    changePluginConnection(
      { plugins, openExternal: url => browser.open(url) },
      { id: entry.id, server, action, token },
      workspace,
    );
  // `false` stands for a chat that must not get content through the built-in Google app. The
  // cleanup is registered with the running test, so this has to be called inside one.
  const openRun = (orvanteelGoogleApp = true) => {
    const manager = new ChatMcpManager({ ...runMcpOptions(workspace), orvanteelGoogleApp });
    onTestFinished(() => manager.dispose());
    return manager;
  };
  const savedCount = async () => {
    // The folder does not exist until something is saved; a failed listing counts as zero files.
    const files = await readdir(join(home, 'credentials')).catch(() => []);
    return files.filter(file => file.startsWith('mcp-')).length;
  };
  return { workspace, browser, ask, openRun, savedCount, offer };
}
