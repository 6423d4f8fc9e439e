import { randomBytes } from 'node:crypto';
import type { BackendBootstrap, BackendUser } from '../../protocol/settings/backend.ts';
import { SIGN_IN_NOT_RENEWED_MESSAGE } from '../service/backendErrors.ts';
import { BackendClient } from '../service/backendClient.ts';
import { dashboardUrlOf, normalizeBaseUrl } from '../service/baseUrl.ts';
import { withTimeout } from '../withTimeout.ts';
import type { StoredCredential } from '../storage/credentials/storedCredential.ts';
import { holdsQuitting } from '../storage/credentials/tokenRenewals.ts';
import { renderCallbackPage } from './callbackPage.ts';
import { startCallbackReceiver } from './callbackReceiver.ts';
import { requestIdeTokens, type IdeTokens } from './ideTokens.ts';
import { createPkcePair } from './pkce.ts';
import { TokenRefusalError } from './tokenAnswer.ts';

const REFRESH_SKEW_MS = 60_000;
const CALLBACK_TIMEOUT_MS = 180_000;
const PROFILE_PATIENCE_MS = 3_000;
/** The keyring may be waiting for the user's password. */
const KEYRING_PATIENCE_MS = 200;
const ACCESS_TOKEN_LIFETIME_SECONDS = 3_600;
const REFRESH_TOKEN_LIFETIME_SECONDS = 30 * 24 * 3_600;

/** The stored sign-in. Times are ISO 8601 texts. */
export interface StoredSession {
  backendUrl: string;
  accessToken: string;
  /** The service may have given none; the sign-in then ends with its access token. */
  refreshToken?: string;
  accessTokenExpiresAt: string;
  refreshTokenExpiresAt: string;
  dashboardUrl: string;
  /** As the service told it after the sign-in. */
  user?: BackendUser;
}

/** What a sign-in needs of the service's description of itself. */
type SignInBootstrap = Pick<BackendBootstrap, 'auth'>;

/** One sign-in of somebody's. All tokens that renew it belong to it. */
interface SignInOwner {
  /** As far as the service tells it. */
  email: Promise<string | undefined>;
}

interface TokenRequest {
  token: Promise<string | undefined>;
  /** Set when the request renews because the service refused this token. */
  rejectedToken?: string;
}

/** The user is still signed in, but the service could not be asked for a new access token. */
class SignInRenewalError extends Error {
  readonly retryable = true;

  constructor(cause: unknown) {
    super(SIGN_IN_NOT_RENEWED_MESSAGE, { cause });
  }
}

/** Signs in to the service through the user's browser, and hands out the access token that every request needs. */
export class DesktopAuthManager {
  readonly #openExternal: (url: string) => Promise<void>;
  readonly #credential: StoredCredential<StoredSession>;
  readonly #requestByBackendUrl = new Map<string, TokenRequest>();
  #pendingLogin: { backendUrl: string; session: Promise<StoredSession> } | null = null;
  /** Set while a sign-in waits for the browser. */
  #openSignInPage: (() => void) | null = null;
  /** Tokens that the service has refused when there was no other to be had. Whoever holds only these has to sign in. */
  readonly #refusedTokens = new Set<string>();
  /** Work is known by the token that it began with, and gets no other person's. */
  readonly #ownerByToken = new Map<string, SignInOwner>();
  /** The token from the environment, once the user has signed in because it was refused. */
  #replacedFixedToken: string | undefined;
  /** Raised by every completed sign-in and sign-out. */
  #generation = 0;
  #lastChange: Promise<unknown> = Promise.resolve();

  constructor(openExternal: (url: string) => Promise<void>, credential: StoredCredential<StoredSession>) {
    this.#openExternal = openExternal;
    this.#credential = credential;
  }

  /** A token that is good for a while, renewed if need be; undefined when signed out. Fails when it can't be renewed now.
   *  For what the user wants done. Work that goes on names a token that it has had: once somebody else has signed in, it
   *  gets none. */
  async getAccessToken(backendUrl: string, earlierToken?: string): Promise<string | undefined> {
    this.askAgain();
    // Somebody else may sign in while the token of whoever asks now is being renewed.
    const [ownToken, token] = await Promise.all([
      earlierToken ?? this.#fixedToken() ?? this.readSession().then(session => session?.accessToken),
      this.#requestAccessToken(normalizeBaseUrl(backendUrl)),
    ]);
    return token && ownToken && (await this.#isOfSamePerson(ownToken, token)) ? token : undefined;
  }

  /** The same for whoever only shows what the service tells: while the token can't be renewed, the one that is held.
   *  Nobody is signed out by a network that is down. */
  async getLatestAccessToken(backendUrl: string): Promise<string | undefined> {
    return this.#requestAccessToken(normalizeBaseUrl(backendUrl)).catch(error => {
      if (error instanceof SignInRenewalError) return this.getStoredAccessToken(backendUrl);
      throw error;
    });
  }

  /** The user does something that needs the sign-in: whoever has kept the keyring locked is asked once more. */
  askAgain(): void {
    if (!this.#fixedToken() && !this.#credential.isUnsaved) this.#credential.askAgain();
  }

  /** Answers soon. While the keyring keeps the user waiting, a stored sign-in counts: how it is, shows afterwards. */
  async isSignedIn(backendUrl: string): Promise<boolean> {
    const isHeld = this.getStoredAccessToken(backendUrl).then(Boolean);
    return withTimeout(isHeld, KEYRING_PATIENCE_MS, () => this.#credential.exists());
  }

  /** The token as it is held, without asking the service: it may have expired, but can then be renewed. */
  async getStoredAccessToken(backendUrl: string): Promise<string | undefined> {
    const fixedToken = this.#fixedToken();
    if (fixedToken) return fixedToken;
    return (await this.#heldSession(backendUrl))?.accessToken;
  }

  async #heldSession(backendUrl: string): Promise<StoredSession | undefined> {
    const session = await this.readSession();
    if (!session || normalizeBaseUrl(session.backendUrl) !== normalizeBaseUrl(backendUrl)) return undefined;
    if (this.#refusedTokens.has(session.accessToken)) return undefined;
    return isAfter(session.accessTokenExpiresAt, Date.now()) || canRenew(session) ? session : undefined;
  }

  /** Another token than the one that the service has refused, of the same person; undefined when there is none to be had.
   *  Fails when it can't be renewed now. */
  async refreshAccessToken(backendUrl: string, rejectedToken: string): Promise<string | undefined> {
    const token = this.#fixedToken() ? undefined : await this.#renewedToken(backendUrl, rejectedToken);
    if (!token) this.#refusedTokens.add(rejectedToken);
    return token && (await this.#isOfSamePerson(rejectedToken, token)) ? token : undefined;
  }

  /** Also when that person has signed in anew between the two. Who can't be told is somebody else. */
  async #isOfSamePerson(earlierToken: string, token: string): Promise<boolean> {
    const earlier = this.#ownerByToken.get(earlierToken);
    const owner = this.#ownerByToken.get(token);
    if (earlierToken === token || (owner && earlier === owner)) return true;
    const email = await owner?.email;
    return email !== undefined && (await earlier?.email) === email;
  }

  async #renewedToken(backendUrl: string, rejectedToken: string): Promise<string | undefined> {
    const url = normalizeBaseUrl(backendUrl);
    for (;;) {
      const request = this.#requestByBackendUrl.get(url);
      if (!request) return this.#requestAccessToken(url, rejectedToken);
      // It may have begun before the refusal, and then end with the very token that was refused.
      const token = await request.token;
      if (token && token !== rejectedToken) return token;
      if (request.rejectedToken === rejectedToken) return undefined;
    }
  }

  /** Everybody who signs in to the same service at the same time gets the same outcome. Whoever asks again may have
   *  closed the sign-in page, so it opens once more. */
  loginInteractive(
    backendUrl: string,
    loadBootstrap: () => Promise<SignInBootstrap>,
  ): Promise<StoredSession> {
    const url = normalizeBaseUrl(backendUrl);
    if (this.#pendingLogin) {
      if (this.#pendingLogin.backendUrl !== url) {
        return Promise.reject(new Error('Sign-in is already in progress for another backend.'));
      }
      this.#openSignInPage?.();
      return this.#pendingLogin.session;
    }
    const signIn = async () => {
      // The keyring was kept locked, and may hold a sign-in that is still good.
      const held = this.#credential.askAgain() ? await this.#heldSession(url) : undefined;
      return held ?? this.login(url, await loadBootstrap());
    };
    const session = signIn().finally(() => (this.#pendingLogin = null));
    this.#pendingLogin = { backendUrl: url, session };
    return session;
  }

  async login(backendUrl: string, bootstrap: SignInBootstrap): Promise<StoredSession> {
    const dashboardUrl = dashboardUrlOf(bootstrap);
    if (!dashboardUrl) throw new Error('Dashboard URL is missing from backend bootstrap.');
    await this.#credential.prepareForSignIn();
    const url = normalizeBaseUrl(backendUrl);
    const tokens = await this.runBrowserLogin({ backendUrl: url, dashboardUrl });
    const session = buildStoredSession(url, tokens, dashboardUrl);
    const user = this.#askForUser(session);
    this.#ownerByToken.set(session.accessToken, { email: user.then(emailOf) });
    // At once: the browser can't be sent for the same tokens again.
    await this.storeSession(session);
    const fixedToken = this.#fixedToken();
    if (fixedToken && this.#refusedTokens.has(fixedToken)) this.#replacedFixedToken = fixedToken;
    return this.#addUser(session, await user);
  }

  /** Fails, and leaves the user signed in, when the stored sign-in can't be removed. */
  async logout(): Promise<void> {
    await this.#changeAccount(() => this.#credential.clear());
  }

  async readSession(): Promise<StoredSession | null> {
    const session = await this.#credential.read();
    if (typeof session?.accessToken !== 'string' || typeof session.backendUrl !== 'string') return null;
    if (!this.#ownerByToken.has(session.accessToken)) {
      this.#ownerByToken.set(session.accessToken, { email: Promise.resolve(emailOf(session.user)) });
    }
    return session;
  }

  /** Makes this the sign-in; it holds at least until the application quits. */
  async storeSession(session: StoredSession): Promise<void> {
    await this.#changeAccount(() => this.#credential.save(session));
  }

  /** The sign-in works without, so a user that can't be read, or not soon, is no failure. */
  async #askForUser({ backendUrl, accessToken }: StoredSession): Promise<BackendUser | undefined> {
    const client = new BackendClient(backendUrl, accessToken);
    const profile = await withTimeout(client.getAuthProfile(), PROFILE_PATIENCE_MS, () => null);
    return profile?.user;
  }

  /** If the service hasn't told it yet. Nobody waits but who has to know. */
  #askAgainForUser(owner: SignInOwner, session: StoredSession) {
    owner.email = owner.email.then(async email => {
      if (email !== undefined) return email;
      const user = await this.#askForUser(session);
      await this.#addUser(session, user).catch(error => {
        console.warn('[Auth] Could not store who has signed in:', error);
      });
      return emailOf(user);
    });
  }

  async #addUser(session: StoredSession, user: BackendUser | undefined): Promise<StoredSession> {
    if (!user) return session;
    const complete = { ...session, user };
    await this.#inTurn(async () => {
      const stored = await this.readSession();
      if (stored?.accessToken === session.accessToken) await this.#credential.save(complete);
    });
    return complete;
  }

  async runBrowserLogin({ backendUrl, dashboardUrl }: { backendUrl: string; dashboardUrl: string }) {
    const { codeVerifier, codeChallenge } = createPkcePair(48);
    const state = randomBytes(24).toString('base64url');
    const receiver = await startCallbackReceiver({
      state,
      timeoutMessage: 'Timed out waiting for browser authentication callback.',
      renderPage: ({ error, code }) => renderSignInPage(!error && Boolean(code)),
    });
    try {
      const { redirectUri } = receiver;
      const page = new URL('/auth/ide', dashboardUrl);
      page.search = new URLSearchParams({
        redirect_uri: redirectUri,
        code_challenge: codeChallenge,
        code_challenge_method: 'S256',
        state,
      }).toString();
      // A browser that starts with this page may keep its opener waiting for longer than the sign-in takes.
      const notOpened = new Promise<never>((_resolve, reject) => {
        this.#openSignInPage = () => void this.#openExternal(page.href).catch(reject);
        this.#openSignInPage();
      });
      const callback = await Promise.race([notOpened, receiver.waitForCallback(CALLBACK_TIMEOUT_MS)]);
      if (callback.error) throw new Error(`Authentication failed: ${callback.error}`);
      if (!callback.code) throw new Error('Authentication did not return an authorization code.');
      const { code } = callback;
      return await requestIdeTokens(backendUrl, {
        grantType: 'authorization_code',
        code,
        codeVerifier,
        redirectUri,
      });
    } finally {
      this.#openSignInPage = null;
      await receiver.close();
    }
  }

  #requestAccessToken(url: string, rejectedToken?: string): Promise<string | undefined> {
    const running = this.#requestByBackendUrl.get(url);
    if (running) return running.token;
    const token = this.#resolveAccessToken(url, rejectedToken).finally(() => {
      if (this.#requestByBackendUrl.get(url) === request) this.#requestByBackendUrl.delete(url);
    });
    const request: TokenRequest = { token, rejectedToken };
    this.#requestByBackendUrl.set(url, request);
    return token;
  }

  async #resolveAccessToken(url: string, rejectedToken?: string): Promise<string | undefined> {
    const fixedToken = this.#fixedToken();
    if (fixedToken) return fixedToken;
    const generation = this.#generation;
    const session = await this.readSession();
    if (!session || normalizeBaseUrl(session.backendUrl) !== url) return undefined;
    const isDue = !isAfter(session.accessTokenExpiresAt, Date.now() + REFRESH_SKEW_MS);
    const isRefused = session.accessToken === rejectedToken || this.#refusedTokens.has(session.accessToken);
    if (!isDue && !isRefused) return session.accessToken;
    if (!canRenew(session)) return undefined;
    const renewed = await this.#refreshSession(session, generation);
    if (this.#generation !== generation) return this.#resolveAccessToken(url, rejectedToken);
    return renewed?.accessToken;
  }

  /** Set by people who run the application without a saved sign-in. It can't be renewed, but the service may have refused
   *  it by mistake: it counts until the user has signed in anew. */
  #fixedToken(): string | undefined {
    const token = process.env.ORVANTEEL_AUTH_TOKEN?.trim();
    return token && token !== this.#replacedFixedToken ? token : undefined;
  }

  /** Null when the service gives no new tokens for it; the stored session stays all the same. */
  async #refreshSession(session: StoredSession, generation: number): Promise<StoredSession | null> {
    const { backendUrl, refreshToken = '', dashboardUrl } = session;
    const renew = async () => {
      const tokens = await requestIdeTokens(backendUrl, { grantType: 'refresh_token', refreshToken });
      const renewed = {
        ...buildStoredSession(backendUrl, tokens, dashboardUrl),
        refreshToken: tokens.refreshToken || refreshToken,
        user: session.user,
      };
      return this.#inTurn(async () => {
        // The user has signed out, or in as somebody else, while the service was answering.
        if (this.#generation !== generation) return null;
        const owner = this.#ownerByToken.get(session.accessToken);
        if (owner) this.#ownerByToken.set(renewed.accessToken, owner);
        await this.#credential.save(renewed);
        if (owner) this.#askAgainForUser(owner, renewed);
        return renewed;
      });
    };
    try {
      return await holdsQuitting(renew());
    } catch (error) {
      if (this.#generation !== generation) return null;
      if (!(error instanceof TokenRefusalError)) throw new SignInRenewalError(error);
      this.#refusedTokens.add(session.accessToken);
      return null;
    }
  }

  #changeAccount(change: () => Promise<void>): Promise<void> {
    return this.#inTurn(async () => {
      await change();
      this.#generation += 1;
      // These still look after the previous account.
      this.#requestByBackendUrl.clear();
    });
  }

  /** Runs the change of the stored sign-in after all earlier ones. */
  #inTurn<T>(change: () => Promise<T>): Promise<T> {
    const result = this.#lastChange.then(change);
    this.#lastChange = result.catch(() => {});
    return result;
  }
}

/** It repeats nothing of what the browser sent. */
function renderSignInPage(isSuccess: boolean) {
  const heading = isSuccess ? 'Sign-in complete' : 'Sign-in failed';
  const text = isSuccess
    ? 'You can close this tab and return to Orvanteel.'
    : 'Something went wrong during sign-in. Return to Orvanteel and try again.';
  return renderCallbackPage({ isSuccess, title: `Orvanteel — ${heading}`, heading, text });
}

function buildStoredSession(backendUrl: string, tokens: IdeTokens, dashboardUrl: string): StoredSession {
  const { accessToken, refreshToken, accessTokenExpiresAt, refreshTokenExpiresAt } = tokens;
  return {
    backendUrl,
    accessToken,
    refreshToken: refreshToken || undefined,
    accessTokenExpiresAt: expiryOf(accessTokenExpiresAt, tokens.expiresIn, ACCESS_TOKEN_LIFETIME_SECONDS),
    refreshTokenExpiresAt: expiryOf(
      refreshTokenExpiresAt,
      tokens.refreshExpiresIn,
      REFRESH_TOKEN_LIFETIME_SECONDS,
    ),
    dashboardUrl,
  };
}

function emailOf(user: BackendUser | undefined): string | undefined {
  return typeof user?.email === 'string' && user.email ? user.email : undefined;
}

function expiryOf(time: unknown, seconds: unknown, defaultSeconds: number) {
  const lifetime = typeof seconds === 'number' ? seconds : defaultSeconds;
  const expiries = [Date.parse(String(time)), Date.now() + lifetime * 1_000];
  const expiry = expiries.map(milliseconds => new Date(milliseconds)).find(date => !isNaN(date.getTime()));
  return (expiry ?? new Date(Date.now() + defaultSeconds * 1_000)).toISOString();
}

function canRenew({ refreshToken, refreshTokenExpiresAt }: StoredSession) {
  return Boolean(refreshToken) && isAfter(refreshTokenExpiresAt, Date.now());
}

function isAfter(time: string, milliseconds: number) {
  return Date.parse(time) > milliseconds;
}
