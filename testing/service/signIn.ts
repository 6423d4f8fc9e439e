import { createHash, randomUUID } from 'node:crypto';
import type { TokenRequest, Tokens } from './contract.ts';
import { failure, redirect, type ReceivedRequest, type Answer, type Route } from './http.ts';

/** Sign-in through the dashboard's page, and the tokens that come of it. */
export class SignIn {
  /** Counts as signed in from the start, like a token taken from the environment. */
  readonly accessToken = 'stand-in-token';
  /** Set, the sign-in page sends the browser back with this error in place of a code. */
  refuseWith: string | undefined;
  accessTokenSeconds = 3_600;
  readonly #codes = new CodesWithChallenge();
  readonly #refreshTokens = new Set<string>();
  readonly #expiryByAccessToken = new Map<string, number>([[this.accessToken, Infinity]]);

  readonly routes: Route[] = [
    { method: 'GET', path: '/auth/ide', answer: request => this.#showPage(request) },
    { method: 'POST', path: '/api/v1/auth/ide/token', answer: request => this.#exchange(request.body) },
  ];

  accepts(headers: ReceivedRequest['headers']) {
    const token = /^Bearer (.+)$/.exec(headers.authorization ?? '')?.[1];
    return (this.#expiryByAccessToken.get(token ?? '') ?? 0) > Date.now();
  }

  /** From now on every access token handed out so far is refused; refresh tokens still work. */
  revokeAccessTokens() {
    this.#expiryByAccessToken.clear();
  }

  /** Everybody has to sign in again. */
  endSessions() {
    this.revokeAccessTokens();
    this.#refreshTokens.clear();
  }

  #showPage({ query }: ReceivedRequest): Answer {
    const back = query.get('redirect_uri') ?? '';
    const state = query.get('state') ?? '';
    if (!isLoopback(back)) return failure(400, 'redirect_uri must be an address of this computer.');
    if (this.refuseWith) return redirect(back, { error: this.refuseWith, state });
    const code = this.#codes.issue(query);
    return code ? redirect(back, { code, state }) : failure(400, 'A code_challenge with S256 is required.');
  }

  #exchange(request: TokenRequest): Answer {
    if (request.grantType === 'authorization_code') {
      return this.#codes.redeem(request.code, request.codeVerifier, request.redirectUri)
        ? { body: this.#issueTokens() }
        : failure(400, 'The authorization code is not valid.');
    }
    if (request.grantType === 'refresh_token') {
      return this.#refreshTokens.delete(request.refreshToken)
        ? { body: this.#issueTokens() }
        : failure(400, 'The refresh token is not valid.');
    }
    return failure(400, 'Unknown grantType.');
  }

  #issueTokens(): Tokens {
    const tokens = { accessToken: `access-${randomUUID()}`, refreshToken: `refresh-${randomUUID()}` };
    const expiry = Date.now() + this.accessTokenSeconds * 1_000;
    this.#expiryByAccessToken.set(tokens.accessToken, expiry);
    this.#refreshTokens.add(tokens.refreshToken);
    return {
      ...tokens,
      accessTokenExpiresAt: new Date(expiry).toISOString(),
      expiresIn: this.accessTokenSeconds,
    };
  }
}

/** Authorization codes that only the program that asked for them can redeem, once. */
export class CodesWithChallenge {
  readonly #issued = new Map<string, { challenge: string; redirectUri: string }>();

  /** A code for the query of a sign-in page; none when the query lacks its challenge. */
  issue(query: URLSearchParams) {
    const challenge = query.get('code_challenge');
    if (!challenge || query.get('code_challenge_method') !== 'S256') return undefined;
    const code = `code-${randomUUID()}`;
    this.#issued.set(code, { challenge, redirectUri: query.get('redirect_uri') ?? '' });
    return code;
  }

  redeem(code: string, verifier: string, redirectUri: string) {
    const issued = this.#issued.get(code);
    // Also a failed attempt uses the code up.
    this.#issued.delete(code);
    const challenge = createHash('sha256').update(String(verifier)).digest('base64url');
    return issued?.challenge === challenge && issued.redirectUri === redirectUri;
  }
}

export function isLoopback(address: string) {
  if (!URL.canParse(address)) return false;
  const url = new URL(address);
  return url.protocol === 'http:' && ['127.0.0.1', 'localhost', '[::1]'].includes(url.hostname);
}
