/*
 * Signs people in to Codex through DesktopCodexAccounts, then renews, reorders and removes their
 * accounts against a local OpenAI service and an in-memory keyring. `connect` sets who the service
 * signs in, and `browse` plays the browser from the authorize address to the callback page. The
 * outcome is read back through `labels`, `pages` and the requests that the service saw. Setup is
 * rebuilt before each test, while port 1455 is the same for all of them, so a sign-in has to
 * release it before the next can start.
 */
import { createServer } from 'node:http';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { codexPortForTest } from '../../../testing/codexPort.ts';
import { scratchHome } from '../../../testing/scratchHome.ts';
import { serviceForTest } from '../../../testing/service/forTests.ts';
import type { StandInService } from '../../../testing/service/standInService.ts';
import { CredentialStore } from '../storage/credentials/credentials.ts';
import { gatewayCredential } from '../storage/credentials/storedCredential.ts';
import { CodexSignInCancelledError } from './codexSignIn.ts';
import { DesktopCodexAccounts, type GatewaySessions } from './desktopCodexAccounts.ts';

const callbackUrl = 'http://localhost:1455/auth/callback';

let service: StandInService;
let credential: ReturnType<typeof gatewayCredential<GatewaySessions>>;
let accounts: DesktopCodexAccounts;
/** What the browser showed in the end. */
let pages: string[];
let keyring: { get: () => Promise<string | null>; set: (text: string) => Promise<void> };

beforeEach(async () => {
  await codexPortForTest();
  await scratchHome();
  service = await serviceForTest();
  vi.stubEnv('ORVANTEEL_OPENAI_AUTH_ISSUER', service.url);
  vi.stubEnv('ORVANTEEL_OPENAI_AUTH_CLIENT_ID', 'app_test');
  // A token in the developer's own environment would replace all stored accounts, so these three
  // variables are overridden.
  for (const name of ['CODEX_TOKEN', 'CODEX_API_KEY', 'GATEWAY_CODEX_API_KEY']) {
    vi.stubEnv(`ORVANTEEL_${name}`, '');
  }
  // Each test starts without a key. Some tests later replace `get` on this object to make the
  // keyring fail.
  let key: string | null = null;
  keyring = { get: async () => key, set: async text => void (key = text) };
  credential = gatewayCredential({ store: new CredentialStore({ keyStore: keyring }) });
  pages = [];
  accounts = new DesktopCodexAccounts(credential);
});

async function browse(url: string) {
  pages.push(await (await fetch(url)).text());
}

/** Signs in to OpenAI as this person. */
function connect(name: string) {
  // Subject and account id both differ by name, and the connection id is hashed from these two, so
  // each name is an account of its own.
  const account = { subject: name, email: `${name}@example.com`, accountId: `of-${name}`, plan: 'edu_plus' };
  service.openai.account = account;
  return accounts.loginWithChatGpt({ openBrowser: browse });
}

const labels = async () => (await accounts.accounts()).map(({ label }) => label.split('@')[0]);
const idOf = async (name: string) =>
  (await accounts.accounts()).find(({ label }) => label.startsWith(`${name}@`))!.id;
/**
 * Code exchanges go to the same path, so renewals are told apart by their grant type.
 */
const refreshes = () => service.requests.filter(({ body }) => body?.grant_type === 'refresh_token');

test('connects an account through the browser and keeps it after a restart', async () => {
  const onStatus = vi.fn();
  const auth = await accounts.loginWithChatGpt({
    onStatus,
    async openBrowser(url) {
      // Neither a request for another path nor a callback without the right state may end the
      // sign-in that is waiting.
      const stray = await fetch('http://localhost:1455/favicon.ico');
      expect([stray.status, await stray.text()]).toEqual([404, 'Not Found']);
      const foreign = await fetch(`${callbackUrl}?error_description=Call+0900`);
      expect(await foreign.text()).toContain('This page belongs to another sign-in.');
      await browse(url);
    },
  });
  expect(auth).toEqual({
    gatewayId: 'codex',
    authMode: 'chatgpt',
    accessToken: expect.any(String),
    accountId: 'account-1',
    accountLabel: 'robin@example.com • Plus',
  });
  await vi.waitFor(() => expect(pages[0]).toContain('<h1>OpenAI Sign-in Complete</h1>'));
  expect(pages[0]).toContain('You can close this tab and return to Orvanteel.');

  const authUrl = `${service.url}/oauth/authorize?response_type=code&client_id=`;
  expect(onStatus.mock.calls).toEqual([[{ authUrl: expect.stringContaining(authUrl), browserOpened: true }]]);
  const query = new URL(onStatus.mock.calls[0][0].authUrl).searchParams;
  expect(query.get('redirect_uri')).toBe(callbackUrl);
  // A SHA-256 digest has 32 bytes, which base64url without padding writes as 43 characters.
  expect(['code_challenge', 'state'].map(name => query.get(name)?.length)).toEqual([43, 32]);
  const { headers } = await service.request('/oauth/token');
  expect(headers['user-agent']).toBe(`Orvanteel CLI (${query.get('originator')})`);

  // The new instance shares only the credential with the old one, so the session must have been
  // kept there.
  const restarted = new DesktopCodexAccounts(credential);
  expect(await restarted.getGatewayAuth('codex')).toEqual(auth);
});

// Each row holds the callback's query, what the page shows and what the error says. In the second,
// the description decodes to "<b>&": the page must escape it, the error keeps it as it is.
test.each([
  ['error=access_denied', 'access_denied', 'OpenAI sign-in was denied.'],
  ['error=x&error_description=<b>%26', '&lt;b&gt;&amp;', '<b>&'],
  [
    'error=missing_codex_entitlement',
    'missing_codex_entitlement',
    'This ChatGPT account does not have Codex access on its current plan.',
  ],
  ['error=', 'did not return an authorization code', 'did not return an authorization code.'],
])('the browser coming back with %s shows a failure on both sides', async (query, shown, message) => {
  // The state comes from the authorize address; without it the callback would count as another
  // sign-in's and the failure would not get through.
  const openBrowser = (url: string) =>
    browse(`${callbackUrl}?state=${new URL(url).searchParams.get('state')}&${query}`);
  await expect(accounts.loginWithChatGpt({ openBrowser })).rejects.toThrow(message);
  await vi.waitFor(() => expect(pages[0]).toContain('<title>OpenAI Sign-in Failed</title>'));
  expect(pages[0]).toContain(shown);
  expect(await accounts.accounts()).toEqual([]);
});

test('a cancelled sign-in ends at once and leaves the port to the next one', async () => {
  // The token request has to hang, or the last round could complete before its abort.
  service.answer('/oauth/token', 'no answer');
  for (const moment of ['before', 'while the browser is away', 'while OpenAI answers']) {
    const cancel = new AbortController();
    if (moment === 'before') cancel.abort();
    const signIn = accounts.loginWithChatGpt({
      signal: cancel.signal,
      openBrowser: async url => {
        if (moment === 'while the browser is away') cancel.abort();
        else await browse(url);
      },
    });
    if (moment === 'while OpenAI answers') {
      // Aborts only once the token request has arrived. It can't be awaited here, since the
      // sign-in's rejection is still to be caught below.
      void service.request('/oauth/token').then(() => cancel.abort());
    }
    await expect(signIn, moment).rejects.toThrow(CodexSignInCancelledError);
  }
  // The callback port is fixed, so this succeeds only if the cancelled sign-ins have closed their
  // listeners.
  await connect('ada');
  expect(await labels()).toEqual(['ada']);
});

test('without a browser the user can still open the page; with the port taken there is no sign-in', async () => {
  await accounts.loginWithChatGpt({
    openBrowser: () => Promise.reject(new Error('No browser.')),
    // A browser that fails to open is reported, not thrown; the user can still follow `authUrl`,
    // as done here by hand.
    onStatus({ authUrl, ...browser }) {
      expect(browser).toEqual({ browserOpened: false, browserError: 'No browser.' });
      void browse(authUrl);
    },
  });

  const other = createServer();
  await new Promise<void>(resolve => other.listen(1455, '127.0.0.1', resolve));
  onTestFinished(() => new Promise<void>(resolve => void other.close(() => resolve())));
  await expect(connect('ada')).rejects.toThrow('Local callback port 1455 is already in use.');
});

test('several accounts: who is the default, and who follows', async () => {
  // The second "ada" yields the same connection id and reuses her slot, so four sign-ins leave
  // three accounts.
  for (const name of ['ada', 'ben', 'cleo', 'ada']) await connect(name);
  expect(await labels()).toEqual(['ada', 'ben', 'cleo']);
  expect((await accounts.accounts()).map(({ primary }) => primary)).toEqual([true, false, false]);
  const ada = await idOf('ada');

  // Cleo takes the slot "codex" and Ada moves to a new "codex:<id>" slot, added after Ben's. That
  // is why Ada ends up last.
  await accounts.change(await idOf('cleo'), 'default');
  expect(await labels()).toEqual(['cleo', 'ben', 'ada']);
  expect((await accounts.authFor())?.accountId).toBe('of-cleo');
  expect((await accounts.authFor(ada))?.accountId).toBe('of-ada');

  // Removing the default moves Ben, the next in order, into the default slot.
  await accounts.logout('codex');
  expect(await labels()).toEqual(['ben', 'ada']);
  await accounts.change(ada, 'remove');
  // An unknown id gives nothing; it must not fall back to the default account.
  expect(await accounts.authFor(ada)).toBeUndefined();
  await expect(accounts.change(ada, 'default')).rejects.toThrow('This account is not available.');

  vi.stubEnv('ORVANTEEL_CODEX_API_KEY', ' fixed ');
  expect(await accounts.accounts()).toEqual([{ id: 'env', label: 'Codex environment token', primary: true }]);
  expect(await accounts.authFor('env')).toMatchObject({ authMode: 'apiKey', accessToken: 'fixed' });
  expect(await accounts.authFor(ada)).toBeUndefined();
  // With an environment token, `logout` gets the id "env" from `accounts()`, which `change` finds
  // among no stored accounts.
  await expect(accounts.logout('codex')).rejects.toThrow('This account is not available.');
  vi.stubEnv('ORVANTEEL_CODEX_API_KEY', '');

  // Ben is the last one, so the credential is cleared rather than replaced by an empty record.
  // Logging out once more does nothing.
  await accounts.logout('codex');
  expect(await credential.readStrict()).toBeNull();
  await accounts.logout('codex');
});

// An account leaves only when the token endpoint itself refuses: a 400 with "invalid_grant", or
// JSON without an access token. A 403 is no refusal here, because the Codex renewal passes no
// further refusal statuses, and HTML with status 200 is taken for a page from the network in
// between.
test.each([
  ['stays', { status: 503 }],
  ['stays', { status: 429 }],
  ['stays', { status: 408 }],
  ['stays', 'broken connection'],
  ['stays', { body: '<html>Sign in to this network</html>' }],
  ['stays', { status: 403, body: '<html>Blocked</html>' }],
  ['stays', { status: 403, body: { error: 'unsupported_country_region_territory' } }],
  ['leaves', { status: 400, body: { error: 'invalid_grant' } }],
  ['leaves', { body: {} }],
] as const)('an account %s when its renewal is answered with %j', async (outcome, answer) => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  // Thirty seconds is less than the 60-second margin for renewal, so every use of these tokens
  // asks for a new one.
  service.openai.accessTokenSeconds = 30;
  await connect('ada');
  await connect('ben');
  // Two failures are needed for "stays": `authFor` and the connection status each try a renewal,
  // as a failed one is forgotten.
  service.answer('/oauth/token', answer, outcome === 'stays' ? 2 : 1);
  if (outcome === 'stays') {
    await expect(accounts.authFor()).rejects.toMatchObject({ retryable: true });
    const status = { connected: true, accountLabel: 'ada@example.com • Edu Plus' };
    expect(await accounts.getGatewayConnectionStatus('codex')).toEqual(status);
  } else {
    expect(await accounts.authFor()).toBeUndefined();
  }
  // Ben keeps his "codex:<id>" slot when Ada is dropped; with the default slot empty he sorts
  // first and is used as the default.
  expect(await labels()).toEqual(outcome === 'stays' ? ['ada', 'ben'] : ['ben']);
  expect((await accounts.authFor())?.accountId).toBe(outcome === 'stays' ? 'of-ada' : 'of-ben');
  expect(warn).toHaveBeenCalledTimes(outcome === 'stays' ? 0 : 1);
});

test('a renewal is done once for everybody, and cannot bring back an account that is being removed', async () => {
  service.openai.accessTokenSeconds = 30;
  await connect('ada');
  service.openai.accessTokenSeconds = 3_600;
  const id = await idOf('ada');
  // The order matters: all three calls queue up before any renewal can store its result. The
  // second joins the first's renewal, then the removal runs. The renewal finds no slot with the
  // old access token and stores nothing, yet both callers get the new token.
  const [first, second] = await Promise.all([
    accounts.authFor(id),
    accounts.getGatewayAuth('codex'),
    accounts.change(id, 'remove'),
  ]);
  expect(first?.accountId).toBe('of-ada');
  expect(second).toEqual(first);
  expect(refreshes()).toHaveLength(1);
  expect(await labels()).toEqual([]);
});

test('while OpenAI takes its time to renew a sign-in, the accounts can be read and changed', async () => {
  service.openai.accessTokenSeconds = 30;
  await connect('ada');
  service.openai.accessTokenSeconds = 3_600;
  await connect('ben');
  const [ada, ben] = await Promise.all(['ada', 'ben'].map(idOf));
  const answer = service.hold('/oauth/token');
  // Not awaited, since the held answer comes only after the changes below.
  const renewed = accounts.authFor(ada);
  await vi.waitFor(() => expect(refreshes()).toHaveLength(1));
  // This moves Ada out of the default slot during her renewal, so the result has to be placed by
  // her old access token, not by the slot it began with.
  await accounts.change(ben, 'default');
  expect((await accounts.authFor())?.accountId).toBe('of-ben');
  expect(await labels()).toEqual(['ben', 'ada']);
  answer();

  // What came is stored where the account is now.
  expect((await renewed)?.accountId).toBe('of-ada');
  // A new instance knows no running renewals. Had the new token not been stored, it would send a
  // second request.
  expect(await new DesktopCodexAccounts(credential).authFor(ada)).toEqual(await renewed);
  expect(await labels()).toEqual(['ben', 'ada']);
  expect(refreshes()).toHaveLength(1);
});

test('a change that cannot be stored fails and changes nothing', async () => {
  await connect('ada');
  await connect('ben');
  const { get } = keyring;
  // The accounts are already stored when the keyring fails, so the removal must be refused and
  // both stay listed.
  keyring.get = () => Promise.reject(new Error('locked'));
  await expect(accounts.logout('codex')).rejects.toThrow("Orvanteel can't use");
  expect(await labels()).toEqual(['ada', 'ben']);
  keyring.get = get;
  await accounts.logout('codex');
  expect(await labels()).toEqual(['ben']);
});

test('accounts that no keyring can keep are still changed until the application quits', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  // Here the keyring fails before the first sign-in, so nothing stored earlier could undo a
  // change.
  keyring.get = () => Promise.reject(new Error('There is no keyring.'));
  await connect('ada');
  await connect('ben');
  await accounts.change(await idOf('ben'), 'default');
  expect(await labels()).toEqual(['ben', 'ada']);
  await accounts.logout('codex');
  expect(await labels()).toEqual(['ada']);
});
