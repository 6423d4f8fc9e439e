/*
 * Gets Codex tokens from OpenAI, either for the code of a browser sign-in or for a refresh token.
 * Both ways meet in `requestTokens`, which sends the form or JSON body and has the answer checked
 * for an access token.
 */
import { signalWithTimeout } from '../signalWithTimeout.ts';
import { openAiSettings } from './openAiSettings.ts';
import { readTokenAnswer } from './tokenAnswer.ts';

const REQUEST_TIMEOUT_MS = 30_000;

/** What OpenAI's token endpoint answers. */
export interface OpenAiTokens {
  access_token?: string;
  refresh_token?: string;
  id_token?: string;
  /** Seconds. */
  expires_in?: number;
  refresh_expires_in?: number;
}

export async function exchangeAuthorizationCode(exchange: {
  code: string;
  codeVerifier: string;
  redirectUri: string;
  signal?: AbortSignal;
}): Promise<OpenAiTokens> {
  const { code, codeVerifier, redirectUri, signal } = exchange;
  const limited = signalWithTimeout(signal, REQUEST_TIMEOUT_MS);
  const body = new URLSearchParams({
    grant_type: 'authorization_code',
    code,
    redirect_uri: redirectUri,
    client_id: openAiSettings.clientId,
    code_verifier: codeVerifier,
  });
  try {
    return await requestTokens('Token exchange', {
      type: 'application/x-www-form-urlencoded',
      body: body.toString(),
      signal: limited,
    });
  } catch (error) {
    // Only the time limit gets the friendlier message. When the caller's own signal is aborted,
    // the original error passes through, so a cancelled sign-in isn't reported as slow.
    if (!limited.aborted || signal?.aborted) throw error;
    throw new Error('OpenAI took too long to finish sign-in. Please try again.', { cause: error });
  }
}

export function refreshChatGptTokens(refreshToken: string): Promise<OpenAiTokens> {
  // Not an async function: a missing client id throws right here instead of rejecting the promise.
  const { clientId } = openAiSettings;
  return requestTokens('Refresh', {
    type: 'application/json',
    body: JSON.stringify({
      client_id: clientId,
      grant_type: 'refresh_token',
      refresh_token: refreshToken,
    }),
    signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
  });
}

async function requestTokens(
  purpose: 'Token exchange' | 'Refresh',
  { type, body, signal }: { type: string; body: string; signal: AbortSignal },
): Promise<OpenAiTokens> {
  const { issuer, originator } = openAiSettings;
  const response = await fetch(`${issuer}/oauth/token`, {
    method: 'POST',
    headers: {
      Accept: 'application/json',
      originator,
      'User-Agent': `Orvanteel CLI (${originator})`,
      'Content-Type': type,
    },
    body,
    signal,
  });
  // Without further refusal statuses, only 400, 401 or a successful JSON answer lacking the token
  // can become a `TokenRefusalError`, which makes the accounts drop a sign-in.
  return readTokenAnswer<OpenAiTokens>(response, purpose, 'access_token');
}
