/*
 * Puts `DesktopAuthManager` through sign-in, renewal, refusal and sign-out against a local test
 * service that plays both the backend and its sign-in page. The browser is a function that fetches
 * the URL it is given, which leads back to the manager's own receiver. Sessions go through the
 * real credential storage, with a fake keyring whose key lives in a variable, so a test can open
 * the same storage again as if after a restart. Answers can be replaced or held back, which lets
 * the tests put a refusal or a second sign-in right in the middle of a renewal.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { scratchHome } from '../../../testing/scratchHome.ts';
import { serviceForTest } from '../../../testing/service/forTests.ts';
import type { StandInService } from '../../../testing/service/standInService.ts';
import { queuedCredential } from '../storage/credentials/credentialQueue.ts';
import { CredentialStore } from '../storage/credentials/credentials.ts';
import { accountCredential } from '../storage/credentials/storedCredential.ts';
import { allTokensStored, areTokensBeingRenewed } from '../storage/credentials/tokenRenewals.ts';
import { DesktopAuthManager, type StoredSession } from './desktopAuthManager.ts';

const tokenPath = '/api/v1/auth/ide/token';

let service: StandInService;
/**
 * The fake keyring's one entry, null until a key is set. Tests that open a second store read the
 * same variable and can so decrypt what the first one saved.
 */
let key: string | null;
let credential: ReturnType<typeof accountCredential<StoredSession>>;

beforeEach(async () => {
  await scratchHome();
  vi.stubEnv('ORVANTEEL_AUTH_TOKEN', '');
  service = await serviceForTest();
  key = null;
  const keyStore = { get: async () => key, set: async (text: string) => void (key = text) };
  credential = accountCredential({ store: new CredentialStore({ keyStore }) });
});

/** `openedUrls` and `pages` tell where the browser was sent, and what it showed in the end. */
function managerWithBrowser(travel = (url: string) => url) {
  const openedUrls: string[] = [];
  const pages: string[] = [];
  const manager = new DesktopAuthManager(async url => {
    openedUrls.push(url);
    pages.push(await (await fetch(travel(url))).text());
  }, credential);
  const signIn = () => manager.loginInteractive(service.url, async () => service.bootstrap);
  return { manager, signIn, openedUrls, pages };
}

/**
 * Signs in for real and then saves the session once more with `changes`, for example an expiry
 * that has already passed.
 */
async function signedIn(changes: Partial<StoredSession> = {}) {
  const browser = managerWithBrowser();
  const session = { ...(await browser.signIn()), ...changes };
  await credential.save(session);
  return { ...browser, session };
}

const inSeconds = (seconds: number) => new Date(Date.now() + seconds * 1_000).toISOString();
/**
 * Sign-ins use the same path, so renewals are told apart by their grant type.
 */
const renewals = () => service.requests.filter(({ body }) => body?.grantType === 'refresh_token');

test('signs in through the browser and stays signed in after a restart', async () => {
  service.bootstrap.auth.dashboardUrl = `${service.url}/app/`;
  const { manager, signIn, openedUrls, pages } = managerWithBrowser();
  // Two sign-ins started together share one run: the same session object and, as checked below, a
  // single opened page.
  const [session, same] = await Promise.all([signIn(), signIn()]);
  expect(same).toBe(session);

  const start = `${service.url}/auth/ide?redirect_uri=http%3A%2F%2F127.0.0.1%3A`;
  expect(openedUrls).toEqual([expect.stringContaining(start)]);
  const query = new URL(openedUrls[0]).searchParams;
  expect([...query.keys()]).toEqual(['redirect_uri', 'code_challenge', 'code_challenge_method', 'state']);
  // A SHA-256 hash has 32 bytes, which makes 43 base64url characters without padding.
  expect([query.get('code_challenge')?.length, query.get('state')?.length]).toEqual([43, 32]);
  expect((await service.request(tokenPath)).body.codeVerifier).toHaveLength(64);
  expect(pages[0]).toContain('<title>Orvanteel — Sign-in complete</title>');

  expect(session).toMatchObject({ backendUrl: service.url, user: { name: 'Robin Example' } });
  // Compared in days to two decimals, so the expiry may be off from 30 days by some seven minutes.
  expect(Date.parse(session.refreshTokenExpiresAt) / 86_400_000).toBeCloseTo(Date.now() / 86_400_000 + 30);
  expect(await manager.getAccessToken(`${service.url}/`)).toBe(session.accessToken);
  // A new manager has nothing but the stored credential to go by, like the program after a
  // restart.
  expect(await new DesktopAuthManager(async () => {}, credential).getAccessToken(service.url)).toBe(
    session.accessToken,
  );
  // The session belongs to one backend, so another address gets no token. The slash at the end of
  // the address above made no difference.
  expect(await manager.getAccessToken('http://127.0.0.1:9')).toBeUndefined();

  await manager.logout();
  expect(await manager.getAccessToken(service.url)).toBeUndefined();
});

test('a sign-in that the keyring keeps back counts until it is refused, and is taken up without the browser', async () => {
  const { session } = await signedIn();
  // Replaced by the promise's own `reject` on the next line, so the test decides when the keyring
  // gives its answer.
  let refuse = (_: Error) => {};
  const asked = new Promise<null>((_resolve, reject) => (refuse = reject));
  const keyring = { get: (): Promise<string | null> => asked, set: async () => {} };
  credential = accountCredential({ store: new CredentialStore({ keyStore: keyring }), report: () => {} });
  const { manager, signIn, openedUrls } = managerWithBrowser();
  // The keyring hasn't answered yet, and until it does the stored sign-in is taken to be there.
  expect(await manager.isSignedIn(service.url)).toBe(true);
  refuse(new Error('refused'));
  await vi.waitFor(async () => expect(await manager.isSignedIn(service.url)).toBe(false));

  // The keyring works from here on. Asking for a token still gives nothing; signing in is what
  // reads the stored session again, and it finds the old token without opening a page.
  keyring.get = async () => key;
  expect(await manager.getLatestAccessToken(service.url)).toBeUndefined();
  expect(await signIn()).toMatchObject({ accessToken: session.accessToken });
  expect(openedUrls).toEqual([]);
});

test('a sign-in that the keyring refused to keep is saved once that is unlocked; until then nobody is asked again', async () => {
  // With one second left, the first use of the token has to renew it.
  await signedIn({ accessTokenExpiresAt: inSeconds(1) });
  let isLocked = false;
  const get = vi.fn(async () => {
    if (isLocked) throw new Error('dismissed');
    return key;
  });
  const keyStore = { get, set: async () => {}, isUnlocked: async () => !isLocked };
  const open = () =>
    accountCredential<StoredSession>({ store: new CredentialStore({ keyStore }), report: () => {} });
  credential = open();
  const { manager, signIn } = managerWithBrowser();
  // The session is read while the keyring is open, as the renewal below needs it after the keyring
  // has been locked.
  await manager.readSession();
  isLocked = true;
  // Counts from the moment of locking, without the read before it.
  get.mockClear();
  const renewed = (await manager.getAccessToken(service.url))!;
  for (let use = 0; use < 3; use++) {
    // Something else needs the keyring, but doesn't get to use it.
    credential.askAgain();
    expect(await manager.getAccessToken(service.url)).toBe(renewed);
  }
  // Whatever is being done with it in the background.
  await queuedCredential('account', async () => {});
  // Four requests for a token, three of them after `askAgain`, have led to one question.
  expect(get).toHaveBeenCalledOnce();

  // A new sign-in is worth the question.
  service.answer(tokenPath, { status: 400 });
  // The refusal leaves no usable token, so the sign-in that follows is a real one. It asks the
  // keyring a second time and fails, because that is still locked.
  expect(await manager.refreshAccessToken(service.url, renewed)).toBeUndefined();
  await expect(signIn()).rejects.toThrow("Orvanteel can't use");
  expect(get).toHaveBeenCalledTimes(2);

  isLocked = false;
  await manager.readSession();
  // Reads through a newly opened store, so the token must have reached the storage and can't come
  // from the first one's memory.
  await vi.waitFor(async () => expect(await open().read()).toMatchObject({ accessToken: renewed }));
});

test.each([
  ['robin@example.com', true],
  ['somebody.else@example.com', false],
  // The service doesn't tell.
  ['', false],
])('work of robin@example.com goes on once %j has signed in: %j', async (email, goesOn) => {
  const { manager, signIn } = await signedIn();
  const before = (await manager.getAccessToken(service.url))!;
  const renewed = (await manager.refreshAccessToken(service.url, before))!;
  // Both ways of asking, each with a token that the work got earlier: the original one and the one
  // that replaced it.
  const tokensOfWork = async () => [
    await manager.getAccessToken(service.url, before),
    await manager.refreshAccessToken(service.url, renewed),
  ];
  // Naming an older token of the same sign-in gives the current one.
  expect(await manager.getAccessToken(service.url, before)).toBe(renewed);

  await manager.logout();
  expect(await tokensOfWork()).toEqual([undefined, undefined]);
  service.profile.user.email = email;
  const { accessToken } = await signIn();
  expect(await manager.getAccessToken(service.url)).toBe(accessToken);
  // The new sign-in takes over the old work if it is known to be the same person's. In the other
  // cases the work gets no token, although the manager has a valid one.
  expect(await tokensOfWork()).toEqual(goesOn ? [accessToken, accessToken] : [undefined, undefined]);
});

test('who signed in while the service did not tell is asked for after a renewal, which does not wait for it', async () => {
  const profilePath = '/api/v1/auth/me';
  // The sign-in succeeds without the profile and leaves `user` out.
  service.answer(profilePath, { status: 503 });
  const { manager, signIn, session } = await signedIn();
  expect(session.user).toBeUndefined();
  // Holds the profile back until `answer` is called, so the renewal below has to finish without
  // it.
  const answer = service.hold(profilePath);
  const renewed = (await manager.refreshAccessToken(service.url, session.accessToken))!;
  expect(await manager.getAccessToken(service.url, session.accessToken)).toBe(renewed);
  answer();
  await vi.waitFor(async () =>
    expect(await manager.readSession()).toMatchObject({ user: service.profile.user }),
  );

  await manager.logout();
  const { accessToken } = await signIn();
  // A token from before signing out still leads to the new one, because by then it was known whose
  // it was.
  expect(await manager.getAccessToken(service.url, renewed)).toBe(accessToken);
});

/**
 * Skips the sign-in page and goes straight to the receiver. The state is the right one, so `query`
 * alone decides how the sign-in ends.
 */
const backWith = (query: string) => (url: string) => {
  const sent = new URL(url).searchParams;
  return `${sent.get('redirect_uri')}?state=${sent.get('state')}&${query}`;
};

test.each([
  ['error=denied', 'Authentication failed: denied'],
  ['error=', 'Authentication did not return an authorization code.'],
])('the browser coming back with %s shows a failure on both sides', async (query, message) => {
  const { signIn, pages } = managerWithBrowser(backWith(query));
  await expect(signIn()).rejects.toThrow(message);
  // The sign-in may fail before the browser has finished reading its page, hence the wait.
  await vi.waitFor(() => expect(pages[0]).toContain('<h1>Sign-in failed</h1>'));
  expect(await credential.read()).toBeNull();
});

test('other programs that reach the receiver neither end the sign-in nor say anything in it', async () => {
  // Does nothing, so the sign-in stays open until the test itself plays the browser.
  const open = vi.fn(async (_url: string) => {});
  const manager = new DesktopAuthManager(open, credential);
  const signedIn = manager.loginInteractive(service.url, async () => service.bootstrap);
  const [url] = await vi.waitFor(() => open.mock.calls[0] ?? Promise.reject(new Error('Not opened yet')));
  const receiver = new URL(url).searchParams.get('redirect_uri');
  // None of these has the right state, so even an error or a code changes nothing. The page must
  // not repeat the text of the query either.
  for (const query of ['', '?error=Call+0900', '?state=x&error=Call+0900', '?state=x&code=c']) {
    const page = await (await fetch(`${receiver}${query}`)).text();
    expect(page).toContain('<h1>Sign-in failed</h1>');
    expect(page).not.toContain('0900');
  }
  // The true return still completes the sign-in after all the false ones.
  await fetch(url);
  expect(await signedIn).toMatchObject({ user: { name: 'Robin Example' } });
});

test('asking again while the browser has the turn opens the sign-in page again', async () => {
  const open = vi.fn(async (_url: string) => {});
  const manager = new DesktopAuthManager(open, credential);
  const signIn = () => manager.loginInteractive(service.url, async () => service.bootstrap);
  const first = signIn();
  await vi.waitFor(() => expect(open).toHaveBeenCalledOnce());
  // Nothing is awaited before the calls are looked at, so the page has to be opened again at once.
  // The URL is the same, state included, and one return is enough for both sign-ins.
  const second = signIn();
  const [[url], [again]] = open.mock.calls;
  expect(again).toBe(url);
  await fetch(again);
  expect(await second).toBe(await first);
});

// The `error` code of a JSON body gets into the message, while an HTML body adds nothing to the
// status. An answer without an access token has a message of its own.
test.each([
  [
    { status: 400, body: { error: 'invalid_grant', sent: 'secret' } },
    'Token exchange failed (HTTP 400, invalid_grant). Please try again.',
  ],
  [{ status: 502, body: '<html>Bad gateway</html>' }, 'Token exchange failed (HTTP 502). Please try again.'],
  [{ body: { refreshToken: 'r' } }, 'Token exchange response is missing an access token.'],
  [{ body: '<html>' }, 'Token exchange response is missing an access token.'],
])('a token answer of %j is no sign-in', async (answer, message) => {
  service.answer(tokenPath, answer);
  await expect(managerWithBrowser().signIn()).rejects.toThrow(message);
  expect(await credential.read()).toBeNull();
});

// A relative path or a URL with a scheme like `javascript:` or `file:` is treated as missing,
// before the browser is asked to open anything.
test.each(['', 'dashboard', 'javascript:alert(1)', 'file:///etc/passwd'])(
  'the dashboard address "%s" is never opened',
  async dashboardUrl => {
    service.bootstrap.auth.dashboardUrl = dashboardUrl;
    const { signIn, openedUrls } = managerWithBrowser();
    await expect(signIn()).rejects.toThrow('Dashboard URL is missing from backend bootstrap.');
    expect(openedUrls).toEqual([]);
  },
);

test('a browser that does not start ends the sign-in, and another can begin', async () => {
  const open = vi.fn().mockRejectedValueOnce(new Error('No browser.'));
  const manager = new DesktopAuthManager(open, credential);
  const signIn = (url = service.url) => manager.loginInteractive(url, async () => service.bootstrap);
  await expect(signIn()).rejects.toThrow('No browser.');

  open.mockImplementation(async url => void (await fetch(url)));
  const second = signIn();
  // Joining a running sign-in takes the same backend. The other one is turned down, and the
  // running one finishes undisturbed.
  await expect(signIn('http://other')).rejects.toThrow('Sign-in is already in progress for another backend.');
  await second;
});

test('a token is renewed once, shortly before it expires or when the service refuses it', async () => {
  const { manager, session } = await signedIn({ accessTokenExpiresAt: inSeconds(120) });
  expect(await manager.getAccessToken(service.url)).toBe(session.accessToken);
  // 120 seconds were enough to go on using the token, 30 are not, though it is still valid. The
  // three uses at once share one renewal.
  await credential.save({ ...session, accessTokenExpiresAt: inSeconds(30) });
  const tokens = await Promise.all([1, 2, 3].map(() => manager.getAccessToken(service.url)));
  expect(new Set(tokens).size).toBe(1);
  expect(tokens[0]).not.toBe(session.accessToken);
  expect(renewals()).toHaveLength(1);

  // Asked for before the refusal was known, this answers the refused token itself.
  const running = manager.getAccessToken(service.url);
  const renewed = await Promise.all([1, 2].map(() => manager.refreshAccessToken(service.url, tokens[0]!)));
  expect(await running).toBe(tokens[0]);
  expect(renewed[0]).not.toBe(tokens[0]);
  expect(renewed[1]).toBe(renewed[0]);
  // A late report about a token that has already been replaced gives the current one. The count
  // below stays at two, so no request was made for it.
  expect(await manager.refreshAccessToken(service.url, tokens[0]!)).toBe(renewed[0]);
  expect(renewals()).toHaveLength(2);
});

test('without an answer of the service nobody is signed out, and the next attempt renews the sign-in', async () => {
  const { manager, session } = await signedIn({ accessTokenExpiresAt: inSeconds(-1) });
  const notRenewed = { message: expect.stringContaining('could not be renewed'), retryable: true };
  // A 403 or 404 with a page or plain text does not count as the service's refusal. The same codes
  // with a JSON `error` do sign out, as a later test shows.
  const answers = [
    { status: 503 },
    { status: 403, body: '<html>Blocked by the proxy</html>' },
    { status: 404, body: '404 page not found' },
    { status: 429, body: { error: 'Slow down.' } },
  ];
  for (const answer of [...answers, 'broken connection' as const]) {
    service.answer(tokenPath, answer, 3);
    await expect(manager.getAccessToken(service.url)).rejects.toMatchObject(notRenewed);
    const refusal = manager.refreshAccessToken(service.url, session.accessToken);
    await expect(refusal).rejects.toMatchObject(notRenewed);
    // The expired token is still there, which shows that the session was kept.
    expect(await manager.getLatestAccessToken(service.url)).toBe(session.accessToken);
  }
  // Without a new refresh token, the previous one goes on.
  service.answer(tokenPath, { body: { accessToken: 'next', expiresIn: 30 } });
  expect(await manager.getAccessToken(service.url)).toBe('next');
  expect(await manager.readSession()).toMatchObject({ refreshToken: session.refreshToken });

  // The refresh token has run out, so it isn't even sent: no token comes back and the number of
  // renewals stays the same. The stored session is not deleted for that.
  await credential.save({ ...session, accessTokenExpiresAt: 'never', refreshTokenExpiresAt: inSeconds(-1) });
  const before = renewals().length;
  expect(await manager.getAccessToken(service.url)).toBeUndefined();
  expect(await manager.getStoredAccessToken(service.url)).toBeUndefined();
  expect(renewals()).toHaveLength(before);
  expect(await manager.readSession()).not.toBeNull();
});

test('whose token is refused for good is signed out, until it can be renewed after all', async () => {
  const { manager, session } = await signedIn();
  service.answer(tokenPath, { status: 400 });
  expect(await manager.refreshAccessToken(service.url, session.accessToken)).toBeUndefined();
  expect(await manager.getStoredAccessToken(service.url)).toBeUndefined();
  // `getStoredAccessToken` just reports the refused state, while this call tries the refresh token
  // again. It succeeds, and the sign-in counts once more.
  const renewed = await manager.getAccessToken(service.url);
  expect([undefined, session.accessToken]).not.toContain(renewed);
  expect(await manager.getStoredAccessToken(service.url)).toBe(renewed);
});

test.each([400, 403, 404])(
  'whose renewal is refused with %i is signed out, and can sign in',
  async status => {
    const { manager, signIn } = await signedIn({ accessTokenExpiresAt: inSeconds(-1) });
    // An expired access token alone is no sign-out, as long as it hasn't been refused a renewal.
    expect(await manager.isSignedIn(service.url)).toBe(true);
    service.answer(tokenPath, { status, body: { error: 'The refresh token is not known.' } });
    expect(await manager.getAccessToken(service.url)).toBeUndefined();
    expect(await manager.isSignedIn(service.url)).toBe(false);
    await signIn();
    expect(await manager.isSignedIn(service.url)).toBe(true);
  },
);

test('the tokens come from wherever the service leads to within its own address, and from nowhere else', async () => {
  const elsewhere = await serviceForTest();
  const { signIn } = managerWithBrowser();
  // Status 308 makes a client repeat the request with the same method and body, so following it
  // would take the code and its verifier along to the new address.
  const redirectTo = (location: string) => service.answer(tokenPath, { status: 308, headers: { location } });
  redirectTo(`${elsewhere.url}${tokenPath}`);
  await expect(signIn()).rejects.toThrow('The service sends its visitors on to');
  expect(elsewhere.requests).toEqual([]);
  // A redirect within the service's own address is followed.
  redirectTo(`${tokenPath}?again`);
  expect(await signIn()).toMatchObject({ user: { name: 'Robin Example' } });
});

test('renewed tokens are stored before anything else is asked, and quitting can wait for that', async () => {
  const { manager, session } = await signedIn({ accessTokenExpiresAt: inSeconds(-1) });
  const answer = service.hold(tokenPath);
  const renewal = manager.getAccessToken(service.url);
  // The first token request was the sign-in's; the second is the renewal, which now waits for its
  // answer.
  await service.request(tokenPath, 2);
  expect(areTokensBeingRenewed()).toBe(true);
  answer();
  await allTokensStored();
  // As after a restart: the refresh token that was used is worth nothing any more.
  const stored = await credential.readStrict();
  // Read from the storage and not from the manager, so the new refresh token must have been
  // written by the time `allTokensStored` resolves. `user` survives the renewal.
  expect(stored?.refreshToken).not.toBe(session.refreshToken);
  expect(await renewal).toBe(stored?.accessToken);
  expect(stored?.user).toEqual(session.user);
  expect(areTokensBeingRenewed()).toBe(false);
});

test.each(['out', 'in again', 'in as somebody else'])(
  'a renewal under way cannot undo signing %s',
  async change => {
    const { manager, signIn } = await signedIn({ accessTokenExpiresAt: inSeconds(-1) });
    const answer = service.hold(tokenPath);
    const renewal = manager.getAccessToken(service.url);
    await service.request(tokenPath, 2);

    if (change === 'in as somebody else') service.profile.user.email = 'somebody.else@example.com';
    // Signing out returns no session, so the token expected below is undefined in that case.
    const session = change === 'out' ? await manager.logout() : await signIn();
    expect(await manager.getAccessToken(service.url)).toBe(session?.accessToken);
    // The old renewal gets its answer after the sign-in it belonged to is gone.
    answer();
    // What was asked for by one person is never done as another.
    expect(await renewal).toBe(change === 'in again' ? session?.accessToken : undefined);
    expect(await manager.getAccessToken(service.url)).toBe(session?.accessToken);
  },
);

test('a token from the environment counts, until somebody signs in because it was refused', async () => {
  const { manager, signIn } = await signedIn();
  // The blanks around it are dropped, as the next check shows.
  vi.stubEnv('ORVANTEEL_AUTH_TOKEN', ' fixed ');
  expect(await manager.getAccessToken(service.url)).toBe('fixed');
  await signIn();
  // Signing in is not enough to replace the token from the environment, because that has not been
  // refused yet.
  expect(await manager.getAccessToken(service.url)).toBe('fixed');
  // That may have been a mistake of the service.
  expect(await manager.refreshAccessToken(service.url, 'fixed')).toBeUndefined();
  expect(await manager.getAccessToken(service.url)).toBe('fixed');
  const { accessToken } = await signIn();
  // The same sign-in as before now wins, as it came after the refusal.
  expect(await manager.getAccessToken(service.url)).toBe(accessToken);
});
