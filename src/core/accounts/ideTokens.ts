import { normalizeBaseUrl } from '../service/baseUrl.ts';
import { readTokenAnswer } from './tokenAnswer.ts';

const REQUEST_TIMEOUT_MS = 30_000;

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
  const response = await fetch(`${normalizeBaseUrl(backendUrl)}/api/v1/auth/ide/token`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(payload),
    signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    // Nobody else gets what it sends.
    redirect: 'manual',
  });
  return readTokenAnswer<IdeTokens>(response, 'Token exchange', 'accessToken');
}
