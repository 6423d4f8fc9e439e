/*
 * Plays the provider's side of an OAuth code sign-in and of a usage query, with everything held in
 * memory. The sign-in page checks the return address and gives out a code tied to a challenge; the
 * token route trades that code, or a refresh token, for a new pair of tokens. Both tokens are
 * remembered with their account, which is how a later usage request is matched to the person who
 * signed in. A code has to be issued before it can be redeemed.
 */
import { randomUUID } from 'node:crypto';
import { failure, redirect, type Answer, type ReceivedRequest, type Route } from './http.ts';
import { CodesWithChallenge, isLoopback } from './signIn.ts';

interface OpenAiAccount {
  subject: string;
  email: string;
  accountId: string;
  plan: string;
}

interface UsageWindow {
  used_percent: number;
  limit_window_seconds: number;
  reset_at: number;
}

/** OpenAI's sign-in and usage pages, on the origin of the service. */
export class OpenAi {
  /** Who signs in next; change it to connect a second account. */
  account: OpenAiAccount = {
    subject: 'user-1',
    email: 'robin@example.com',
    accountId: 'account-1',
    plan: 'plus',
  };
  /** Set, the sign-in page sends the browser back with this error in place of a code. */
  refuseWith: { error: string; error_description?: string } | undefined;
  /**
   * Read whenever tokens are issued, for both the exp claim and expires_in, so a change affects
   * later tokens only.
   */
  accessTokenSeconds = 3_600;
  /**
   * The reset times are worked out once, when the object is made, and don't move on with the
   * clock.
   */
  rateLimit: { primary_window?: UsageWindow; secondary_window?: UsageWindow } = {
    primary_window: { used_percent: 24, limit_window_seconds: 18_000, reset_at: secondsFromNow(9_000) },
    secondary_window: { used_percent: 61, limit_window_seconds: 604_800, reset_at: secondsFromNow(300_000) },
  };
  readonly #codes = new CodesWithChallenge();
  readonly #accountByRefreshToken = new Map<string, OpenAiAccount>();
  readonly #accountByAccessToken = new Map<string, OpenAiAccount>();

  readonly routes: Route[] = [
    { method: 'GET', path: '/oauth/authorize', answer: request => this.#authorize(request) },
    { method: 'POST', path: '/oauth/token', answer: request => this.#exchange(request.body) },
    { method: 'GET', path: '/backend-api/wham/usage', answer: request => this.#usage(request) },
  ];

  #authorize({ query }: ReceivedRequest): Answer {
    const back = query.get('redirect_uri') ?? '';
    const state = query.get('state') ?? '';
    // Checked before anything else, so that neither a code nor an error is redirected to another
    // host.
    if (!isLoopback(back)) return failure(400, 'redirect_uri must be an address of this computer.');
    if (this.refuseWith) return redirect(back, { ...this.refuseWith, state });
    const code = this.#codes.issue(query);
    return code ? redirect(back, { code, state }) : failure(400, 'A code_challenge with S256 is required.');
  }

  #exchange(request: Record<string, string>): Answer {
    // The tokens belong to whatever account is set at this moment, not when the page was opened.
    if (request.grant_type === 'authorization_code') {
      return this.#codes.redeem(request.code, request.code_verifier, request.redirect_uri)
        ? { body: this.#issueTokens(this.account) }
        : failure(400, 'invalid_grant');
    }
    const account = this.#accountByRefreshToken.get(request.refresh_token);
    if (request.grant_type !== 'refresh_token' || !account) return failure(400, 'invalid_grant');
    // A refresh token works once: the new pair replaces it, and a second use gets invalid_grant.
    this.#accountByRefreshToken.delete(request.refresh_token);
    return { body: this.#issueTokens(account) };
  }

  #issueTokens(account: OpenAiAccount) {
    // The random jti keeps two tokens issued within the same second apart; as equal strings they
    // would share one map entry.
    const access_token = unsignedToken({
      exp: secondsFromNow(this.accessTokenSeconds),
      jti: randomUUID(),
    });
    const refresh_token = `refresh-${randomUUID()}`;
    this.#accountByAccessToken.set(access_token, account);
    this.#accountByRefreshToken.set(refresh_token, account);
    return {
      access_token,
      id_token: unsignedToken({
        sub: account.subject,
        email: account.email,
        auth: { chatgpt_account_id: account.accountId, chatgpt_plan_type: account.plan },
      }),
      refresh_token,
      expires_in: this.accessTokenSeconds,
    };
  }

  #usage({ headers }: ReceivedRequest): Answer {
    const account = this.#accountByAccessToken.get(headers.authorization?.replace(/^Bearer /, '') ?? '');
    // Node gives header names in lower case, however the client wrote them.
    if (!account || headers['chatgpt-account-id'] !== account.accountId) return failure(401, 'Unauthorized');
    return { body: { account_id: account.accountId, rate_limit: this.rateLimit } };
  }
}

function secondsFromNow(seconds: number) {
  return Math.floor(Date.now() / 1_000) + seconds;
}

/** A JSON Web Token whose signature nobody reads. */
function unsignedToken(claims: object) {
  const part = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url');
  return `${part({ alg: 'none', typ: 'JWT' })}.${part(claims)}.unsigned`;
}
