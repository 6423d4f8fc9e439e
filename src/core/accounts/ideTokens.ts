/*
 * Trades an authorization code or a refresh token for new tokens at the backend's IDE endpoint,
 * and leaves judging the answer to `readTokenAnswer`.
 */
import { fetch } from 'undici';
import { withoutForeignRedirects } from '../service/backendClient.ts';
import { normalizeBaseUrl } from '../service/baseUrl.ts';
import { readTokenAnswer } from './tokenAnswer.ts';

const REQUEST_TIMEOUT_MS = 30_000;
/** Beside those of every token endpoint. Taken wrongly for one, they cost nothing: the stored sign-in stays. */
const OWN_REFUSALS = [403, 404, 410, 422];

/** What the service's token endpoint answers. */
export interface IdeTokens {
  accessToken: string;
  refreshToken?: string;
  accessTokenExpiresAt?: string;
  refreshTokenExpiresAt?: string;
  /** Seconds. */
  expiresIn?: number;
  refreshExpiresIn?: number;
}

type IdeTokenRequest =
  | { grantType: 'authorization_code'; code: string; codeVerifier: string; redirectUri: string }
  | { grantType: 'refresh_token'; refreshToken: string };

export async function requestIdeTokens(backendUrl: string, payload: IdeTokenRequest): Promise<IdeTokens> {
  // `fetch` must not follow redirects itself, as `withoutForeignRedirects` decides about targets.
  // The signal is created once, so the 30 seconds cover all fetches of one call together.
  const request = {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(payload),
    signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    redirect: 'manual',
  } as const;
  const url = `${normalizeBaseUrl(backendUrl)}/api/v1/auth/ide/token`;
  const response = await withoutForeignRedirects(url, target => fetch(target, request));
  // The extra statuses count as a refusal only with a JSON object as body: a 403 with an HTML page
  // stays an ordinary error.
  return readTokenAnswer<IdeTokens>(response, 'Token exchange', 'accessToken', OWN_REFUSALS);
}
