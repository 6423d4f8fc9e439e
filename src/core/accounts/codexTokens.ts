/*
 * Builds the session record that is stored from the tokens of a sign-in or a renewal. Details of
 * the account, such as its e-mail address and plan, are read from the claims inside the tokens.
 * The claim readers give undefined for a shape they don't expect, so an undecodable token costs
 * such details but not the sign-in. Just a missing token is an error.
 */
import type { OpenAiTokens } from './openAiTokens.ts';
import { TokenRefusalError } from './tokenAnswer.ts';

/**
 * Both lifetimes, one hour and 60 days, are a last resort for when neither the answer nor the
 * previous session gives an expiry.
 */
const ACCESS_TOKEN_LIFETIME_SECONDS = 3_600;
const REFRESH_TOKEN_LIFETIME_SECONDS = 60 * 24 * 3_600;

/** The sign-in of one connected account, as it is stored. Times are ISO 8601 texts. */
export interface StoredGatewaySession {
  gatewayId: string;
  authMode: 'chatgpt' | 'apiKey';
  accessToken: string;
  refreshToken: string;
  /** A JSON Web Token. */
  idToken: string;
  accessTokenExpiresAt: string;
  refreshTokenExpiresAt: string;
  /** ChatGPT's id of the account. */
  accountId?: string;
  accountLabel: string;
  /** As the tokens give it. */
  planType?: string;
  email?: string;
}

type TokenClaims = Record<string, unknown>;

/** What the answer leaves out stays as it was in the previous session. */
export function buildStoredGatewaySession(
  answer: OpenAiTokens,
  previous?: StoredGatewaySession,
): StoredGatewaySession {
  // With `||`, an empty text counts as left out and the previous token is taken. A token of mere
  // blanks is trimmed to nothing and refused below.
  const idToken = (answer.id_token || previous?.idToken || '').trim();
  const accessToken = (answer.access_token || previous?.accessToken || '').trim();
  const refreshToken = (answer.refresh_token || previous?.refreshToken || '').trim();
  if (!idToken || !accessToken || !refreshToken) {
    throw new TokenRefusalError('OpenAI sign-in response is missing required tokens.');
  }
  // If the answer had no ID token, these are the claims of the previous one.
  const idClaims = readTokenClaims(idToken);
  const accessClaims = readTokenClaims(accessToken);
  const email = readEmail(idClaims);
  const planType = readPlanType(accessClaims) ?? readPlanType(idClaims) ?? previous?.planType;
  // The access token's own `exp` claim outranks `expires_in`, and both outrank the previous
  // expiry. For the refresh token there is no claim to ask, so the answer's lifetime comes first.
  return {
    gatewayId: 'codex',
    authMode: 'chatgpt',
    accessToken,
    refreshToken,
    idToken,
    accessTokenExpiresAt:
      expiryOf(accessClaims?.exp) ??
      expiryIn(answer.expires_in) ??
      (previous?.accessTokenExpiresAt || expiryIn(ACCESS_TOKEN_LIFETIME_SECONDS)!),
    refreshTokenExpiresAt:
      expiryIn(answer.refresh_expires_in) ??
      (previous?.refreshTokenExpiresAt || expiryIn(REFRESH_TOKEN_LIFETIME_SECONDS)!),
    accountId: readAccountId(idClaims) ?? previous?.accountId,
    accountLabel: createAccountLabel(email, planType),
    planType,
    email,
  };
}

/** What a JSON Web Token says. Its signature is not checked: it comes straight from who issued it. */
export function readTokenClaims(token: string): TokenClaims | undefined {
  // Of header, payload and signature, separated by dots, the payload is what counts. A text
  // without a dot has none and gives undefined.
  const [, payload] = token.trim().split('.');
  if (!payload) return undefined;
  try {
    return asObject(JSON.parse(Buffer.from(payload, 'base64url').toString('utf8')));
  } catch {
    return undefined;
  }
}

function readEmail(claims: TokenClaims | undefined): string | undefined {
  // The first place with a non-empty text wins.
  return (
    textOf(claims?.email) ??
    textOf(asObject(claims?.profile)?.email) ??
    textOf(asObject(claims?.['https://api.openai.com/profile'])?.email)
  );
}

function readAccountId(claims: TokenClaims | undefined): string | undefined {
  return readAuthClaim(claims, 'chatgpt_account_id');
}

export function readPlanType(claims: TokenClaims | undefined): string | undefined {
  return readAuthClaim(claims, 'chatgpt_plan_type');
}

function createAccountLabel(email?: string, planType?: string): string {
  return [email, formatPlanType(planType)].filter(Boolean).join(' • ') || 'OpenAI Codex';
}

/** "edu_plus" is shown as "Edu Plus". */
function formatPlanType(planType = '') {
  // Empty parts, as from a leading underscore, are dropped because `word[0]` would be undefined
  // for them.
  const words = planType.split(/[^A-Za-z0-9]+/).filter(Boolean);
  return words.map(word => word[0].toUpperCase() + word.slice(1)).join(' ');
}

function readAuthClaim(claims: TokenClaims | undefined, name: string) {
  return (
    textOf(asObject(claims?.auth)?.[name]) ??
    textOf(asObject(claims?.['https://api.openai.com/auth'])?.[name])
  );
}

function expiryIn(seconds: unknown) {
  // Turns a lifetime into a point in time: 3600 becomes an hour from now. Zero, a negative number
  // or a text gives undefined, so the caller moves on to its next source.
  return isPositive(seconds) ? expiryOf(Date.now() / 1_000 + seconds) : undefined;
}

/** The time text, unless this is no time that can be written. */
function expiryOf(secondsSince1970: unknown) {
  if (!isPositive(secondsSince1970)) return undefined;
  const date = new Date(secondsSince1970 * 1_000);
  // A date ends at 8.64e15 milliseconds. 1e13 seconds is beyond that, and `toISOString` would
  // throw.
  return isNaN(date.getTime()) ? undefined : date.toISOString();
}

function isPositive(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0;
}

function asObject(value: unknown) {
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : undefined;
}

function textOf(value: unknown) {
  return typeof value === 'string' && value ? value : undefined;
}
