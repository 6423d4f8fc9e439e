/*
 * Drives Google sign-in and requests against two test providers: one stands for Google's
 * authorization, its token endpoint and the Sheets server, the other for the Gmail server. Their
 * addresses reach the code through environment variables, which have to be set before its modules
 * load. Both providers last for the whole file. Only the first is reset between tests, so the
 * tokens that the Gmail one has seen add up from test to test.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { OAuthProvider } from '../../../../testing/oauthProvider.ts';
import { forgetGoogleGrant, googleGrantId, grantPrefix, latestGrants } from './grants.ts';

const suffix = '.apps.googleusercontent.com';
const scopes = 'https://www.googleapis.com/auth/';
/**
 * Both ids are well formed, so the built-in app can be told from the user's own only by comparing
 * the client itself.
 */
const builtIn = { clientId: `1-orvanteel${suffix}`, clientSecret: 'built-in-secret' };
const own = { clientId: `2-mine${suffix}`, clientSecret: 'own-secret' };

// The addresses are settings of the build, read when it starts.
const provider = await OAuthProvider.start();
const gmail = await OAuthProvider.start();
Object.assign(process.env, {
  ORVANTEEL_GOOGLE_CLIENT_ID: builtIn.clientId,
  ORVANTEEL_GOOGLE_CLIENT_SECRET: builtIn.clientSecret,
  ORVANTEEL_GOOGLE_AUTHORIZATION_URL: `${provider.origin}/authorize`,
  ORVANTEEL_GOOGLE_TOKEN_URL: `${provider.origin}/token`,
  ORVANTEEL_GOOGLE_SHEETS_URL: provider.resource,
  ORVANTEEL_GOOGLE_GMAIL_URL: gmail.resource,
});
/**
 * A static import would run before the assignment above, and googleAddresses.ts would then keep
 * Google's real addresses for the whole run.
 */
const google = await import('./googleOAuth.ts');
const { gmailUrl } = await import('./googleAddresses.ts');

beforeEach(() => {
  provider.tokens = {};
  // Empties the arrays in place. nextTokenAnswer is not reset, so a test that sets one has to use
  // it up.
  provider.tokenRequests.length = provider.tokensSeen.length = provider.authorizations.length = 0;
});

test("signs in with the application's Google app, whose secret is no part of the grant", async () => {
  const credential = await signIn();
  // Google gives a refresh token for offline access, and asking for consent makes it give one
  // again to a user who has signed in before.
  expect(provider.authorizations).toMatchObject([
    { scope: `${scopes}spreadsheets`, access_type: 'offline', prompt: 'consent' },
  ]);
  expect(JSON.parse(credential.slice(grantPrefix.length))).toEqual({
    scope: `${scopes}spreadsheets`,
    access: expect.any(String),
    expires: expect.any(Number),
    refresh: expect.any(String),
    clientId: builtIn.clientId,
    resource: provider.resource,
  });
});

test('requests side by side share one renewal, which keeps the id of the grant', async () => {
  provider.tokens = { expires_in: 30 };
  const credential = await signIn();
  provider.tokens = {};
  const save = vi.fn();
  const send = google.googleFetch(provider.resource, credential, save);
  await Promise.all([send(provider.resource), send(provider.resource)]);
  // The sign-in and one renewal for both requests.
  expect(provider.tokenRequests).toHaveLength(2);
  const [renewed] = save.mock.calls[0]!;
  // The grant has no id field, so googleGrantId derives the id from what the string holds, and a
  // renewal must not change that.
  expect(googleGrantId(renewed)).toBe(googleGrantId(credential));
  expect(latestGrants.google.get(googleGrantId(credential)!)).toBe(renewed);
  // The set leaves one entry if both requests carried the renewed token.
  expect(new Set(provider.tokensSeen)).toEqual(
    new Set([JSON.parse(renewed.slice(grantPrefix.length)).access]),
  );
});

test('a forgotten grant is refused, even when it is being renewed', async () => {
  provider.tokens = { expires_in: 30 };
  const credential = await signIn();
  const save = vi.fn();
  const send = google.googleFetch(provider.resource, credential, save);
  // Not awaited, so the grant is forgotten while this request is still on its way.
  const waiting = send(provider.resource);
  forgetGoogleGrant(credential);
  await expect(waiting).rejects.toThrow('Sign in again to reconnect.');
  // The same string stays refused afterwards, and the interrupted renewal is neither saved nor
  // sent to the server.
  await expect(send(provider.resource)).rejects.toThrow('Sign in again to reconnect.');
  expect(save).not.toHaveBeenCalled();
  expect(provider.tokensSeen).toEqual([]);
});

test('a refresh token that Google refuses asks for a new sign-in', async () => {
  provider.tokens = { expires_in: 30 };
  const send = google.googleFetch(provider.resource, await signIn());
  provider.nextTokenAnswer = { status: 400, body: { error: 'invalid_grant' } };
  await expect(send(provider.resource)).rejects.toThrow('Sign in again to reconnect.');
  // A server error says nothing about the refresh token, so the message differs from that of a
  // refusal. The last request shows that neither failure lasts.
  provider.nextTokenAnswer = { status: 500 };
  await expect(send(provider.resource)).rejects.toThrow(
    'Google token exchange failed (500). Reconnect Google Sheets.',
  );
  expect((await send(provider.resource, { method: 'POST' })).ok).toBe(true);
});

test('a grant fits one endpoint and one permission', async () => {
  // An older grant names no scope, client or resource. It still works for Sheets but not for
  // Gmail. It is valid for ten more minutes, so no renewal is needed.
  const older = grantPrefix + JSON.stringify({ access: 'access', expires: Date.now() + 600_000 });
  await google.googleFetch(provider.resource, older)(provider.resource);
  expect(provider.tokensSeen).toEqual(['access']);
  const mismatch = 'Google grant does not match the requested resource.';
  // A grant that does not fit throws as soon as the fetch is made, hence the function. A wrong
  // address shows up at the request, as a rejection.
  expect(() => google.googleFetch(gmailUrl, older)).toThrow(mismatch);
  expect(() => google.googleFetch(provider.resource, `${grantPrefix}{`)).toThrow(mismatch);
  await expect(google.googleFetch(provider.resource, older)(`${provider.resource}?a`)).rejects.toThrow(
    'Unexpected Google Sheets MCP destination.',
  );
});

test("Gmail needs the user's own Google app", async () => {
  const client = google.acceptGoogleClient(own);
  await expect(signIn(gmail.resource, google.gmailScope)).rejects.toThrow(
    'Gmail connects with your own Google app.',
  );
  // The token answer has to name the permission that was asked for, so the provider is told to
  // return Gmail's.
  provider.tokens = { scope: google.gmailScope };
  const credential = await signIn(gmail.resource, google.gmailScope, client);
  expect(google.googleOwnClientOf(credential)).toEqual(client);
  await google.googleFetch(gmail.resource, credential)(gmail.resource);
  expect(gmail.tokensSeen).toHaveLength(1);

  // Changing the client id turns this into a Gmail grant of the built-in app. It is refused before
  // a request goes out, so the count stays at one.
  const builtInGrant = credential.replace(own.clientId, builtIn.clientId);
  await expect(google.googleFetch(gmail.resource, builtInGrant)(gmail.resource)).rejects.toThrow(
    'Sign in again to reconnect.',
  );
  expect(gmail.tokensSeen).toHaveLength(1);
});

test('an older Gmail grant is renewed with the permissions that it has', async () => {
  const scope = `${scopes}gmail.readonly ${scopes}gmail.compose`;
  // An expiry of 0 is long past, so the first request has to renew. The grant has two separate
  // permissions instead of gmailScope.
  const grant = { ...own, scope, access: 'old', expires: 0, refresh: 'refresh', resource: gmail.resource };
  const send = google.googleFetch(gmail.resource, grantPrefix + JSON.stringify(grant));
  const answer = { access_token: 'new', token_type: 'Bearer', expires_in: 3600 };
  // This answer holds both permissions and one more, and is refused. The next one returns just the
  // two and passes.
  provider.nextTokenAnswer = { body: { ...answer, scope: `${scope} ${google.gmailScope}` } };
  await expect(send(gmail.resource)).rejects.toThrow('Google did not return the requested permission.');
  provider.nextTokenAnswer = { body: { ...answer, scope } };
  await send(gmail.resource);
  expect(gmail.tokensSeen.at(-1)).toBe('new');
});

// Sheets accepts its read-only permission alone, while Gmail's pair is refused when one of the two
// is absent.
test.each<[string, object, boolean]>([
  ['sheets', { registration: 'user', scopes: [`${scopes}spreadsheets.readonly`] }, true],
  ['sheets', { registration: 'user', scopes: [`${scopes}drive.file`] }, false],
  ['sheets', { registration: 'other', scopes: [`${scopes}spreadsheets`] }, false],
  ['gmail', { registration: 'user', scopes: [`${scopes}gmail.compose`, `${scopes}gmail.readonly`] }, true],
  ['gmail', { registration: 'user', scopes: [`${scopes}gmail.readonly`] }, false],
])('a profile for %s with %j: %s', (product, profile, isValid) => {
  const resource = product === 'gmail' ? gmail.resource : provider.resource;
  expect(google.validGoogleProfile(resource, profile)).toBe(isValid);
});

// The built-in app is well formed but not the user's. The others have a space in the secret, an
// extra key, no secret, or no object at all.
test.each([builtIn, { ...own, clientSecret: 'two words' }, { ...own, more: 1 }, { clientId: suffix }, null])(
  "%j is no Google app of the user's",
  value => {
    expect(() => google.acceptGoogleClient(value)).toThrow(
      'Enter the client ID and client secret of a Google Desktop app.',
    );
  },
);

/**
 * Without a client the built-in app signs in. The cast lets a test hand over any object as the
 * client.
 */
function signIn(resource = provider.resource, scope = `${scopes}spreadsheets`, client?: object) {
  const input = { signal: new AbortController().signal, openBrowser: provider.openBrowser };
  return google.authorizeGoogle(input, resource, scope, client as never);
}
