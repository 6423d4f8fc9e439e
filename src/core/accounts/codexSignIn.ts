/*
 * Signs in with OAuth's authorization code flow and PKCE: a local receiver waits for the browser,
 * the code it brings back is exchanged for tokens, and these become a session. The receiver has to
 * be started before the browser, because its redirect address is part of the sign-in page's URL
 * and is needed again for the exchange. Failures leave as a cancellation if the signal was
 * aborted, and otherwise as an error with a readable message. Renewing a session needs neither
 * browser nor receiver.
 */
import { randomBytes } from 'node:crypto';
import { renderCallbackPage } from './callbackPage.ts';
import { startCallbackReceiver, type BrowserCallback, type CallbackReceiver } from './callbackReceiver.ts';
import { buildStoredGatewaySession, type StoredGatewaySession } from './codexTokens.ts';
import { openAiSettings } from './openAiSettings.ts';
import { exchangeAuthorizationCode, refreshChatGptTokens } from './openAiTokens.ts';
import { createPkcePair } from './pkce.ts';

// OpenAI sends browsers back to this address only.
const CALLBACK_PORT = 1455;
const CALLBACK_PATH = '/auth/callback';
const CALLBACK_TIMEOUT_MS = 180_000;
/**
 * `offline_access` asks for a refresh token, without which no session can be built.
 */
const SCOPE = 'openid profile email offline_access api.connectors.read api.connectors.invoke';

export interface CodexSignInStatus {
  /** The sign-in page, to be opened again when the user asks for it. */
  authUrl: string;
  browserOpened: boolean;
  browserError?: string;
}

export interface CodexSignInOptions {
  /** Cancels the sign-in. */
  signal?: AbortSignal;
  openBrowser: (url: string) => Promise<void>;
  /** Called once, when it is known whether the browser has opened. */
  onStatus?: (status: CodexSignInStatus) => void;
}

/**
 * A class of its own lets callers tell a cancelled sign-in from a failed one.
 */
export class CodexSignInCancelledError extends Error {
  constructor() {
    super('OpenAI Codex sign-in was cancelled.');
    this.name = 'CodexSignInCancelledError';
  }
}

/** Signs in to an OpenAI account in the user's browser. Storing the session is up to the caller. */
export async function runCodexBrowserLogin(options: CodexSignInOptions): Promise<StoredGatewaySession> {
  const { signal, openBrowser, onStatus } = options;
  let receiver: CallbackReceiver | undefined;
  try {
    // Made anew for each sign-in. The browser carries just the challenge; the verifier stays here
    // until the exchange, where it proves that the code was asked for by this process.
    const { codeVerifier, codeChallenge } = createPkcePair(32);
    const state = randomBytes(24).toString('base64url');
    // A signal that is already aborted ends the sign-in before the port is taken.
    throwIfCancelled(signal);
    receiver = await startCallbackReceiver({
      state,
      port: CALLBACK_PORT,
      hostname: 'localhost',
      pathname: CALLBACK_PATH,
      timeoutMessage: 'Timed out waiting for the OpenAI browser callback.',
      renderPage: callback => renderAuthCallbackPage(faultOf(callback)),
    });
    const { redirectUri } = receiver;
    const authUrl = buildChatGptAuthorizeUrl({ redirectUri, codeChallenge, state });
    // The wait and its timeout begin before the browser is opened. The same promise serves the
    // race below and the await after it.
    const received = receiver.waitForCallback(CALLBACK_TIMEOUT_MS, signal);
    // A browser that starts with this page may keep its opener waiting until the user is back from it.
    const browser = await Promise.race([
      tryToOpen(openBrowser, authUrl),
      received.then(() => ({ browserOpened: true })),
    ]);
    // A browser that didn't open does not end the sign-in, since `tryToOpen` returns the failure
    // as a value and the user can still follow `authUrl`. If the wait fails first, the race throws
    // and no status is sent.
    onStatus?.({ authUrl, ...browser });
    const callback = await received;
    const fault = faultOf(callback);
    if (fault !== undefined) throw new Error(normalizeOpenAiAuthError(fault));
    // The port is free for others while OpenAI answers.
    await receiver.close();
    // Present for certain: `faultOf` reports a missing code as a fault.
    const code = callback.code!;
    const tokens = await exchangeAuthorizationCode({ code, codeVerifier, redirectUri, signal });
    // An abort during the exchange must not end in a session after all.
    throwIfCancelled(signal);
    return buildStoredGatewaySession(tokens);
  } catch (error) {
    // The signal decides and not the error, because an aborted wait or request may throw something
    // else than the cancellation.
    if (signal?.aborted) throw new CodexSignInCancelledError();
    throw new Error(normalizeCodexSignInError(error), { cause: error });
  } finally {
    // After a failed or cancelled wait this is the first close, after an exchange the second.
    // `receiver` is undefined if it never started.
    await receiver?.close();
  }
}

export async function refreshCodexSession(session: StoredGatewaySession): Promise<StoredGatewaySession> {
  // The old session goes along to fill in what the answer omits, for instance a refresh token that
  // stays the same.
  return buildStoredGatewaySession(await refreshChatGptTokens(session.refreshToken), session);
}

function buildChatGptAuthorizeUrl(request: { redirectUri: string; codeChallenge: string; state: string }) {
  const { issuer, clientId, originator } = openAiSettings;
  // `URLSearchParams` does the escaping, of the spaces in `SCOPE` as well as of the redirect
  // address.
  const query = new URLSearchParams({
    response_type: 'code',
    client_id: clientId,
    redirect_uri: request.redirectUri,
    scope: SCOPE,
    code_challenge: request.codeChallenge,
    code_challenge_method: 'S256',
    id_token_add_organizations: 'true',
    codex_cli_simplified_flow: 'true',
    state: request.state,
    originator,
  });
  return `${issuer}/oauth/authorize?${query}`;
}

async function tryToOpen(openBrowser: CodexSignInOptions['openBrowser'], url: string) {
  try {
    await openBrowser(url);
    return { browserOpened: true };
  } catch (error) {
    const message = error instanceof Error ? error.message : '';
    return { browserOpened: false, browserError: message || 'The browser could not be opened.' };
  }
}

/** Why the browser's return is no sign-in, if it is none. */
function faultOf({ code, error, errorDescription }: BrowserCallback) {
  if (errorDescription ?? error) return errorDescription ?? error;
  if (!code) return 'OpenAI Codex sign-in did not return an authorization code.';
  return undefined;
}

function renderAuthCallbackPage(fault: string | undefined) {
  const isSuccess = fault === undefined;
  const title = isSuccess ? 'OpenAI Sign-in Complete' : 'OpenAI Sign-in Failed';
  return renderCallbackPage({
    isSuccess,
    title,
    heading: title,
    text: isSuccess
      ? 'You can close this tab and return to Orvanteel.'
      : `Orvanteel could not finish OpenAI Codex sign-in: ${fault}`,
    label: 'OpenAI Codex sign-in status',
    isDark: true,
  });
}

function normalizeOpenAiAuthError(fault: string) {
  const text = fault.trim();
  if (!text) return 'Unknown OpenAI authentication error.';
  // Looked for anywhere in the text, as it may be part of a longer description, whereas
  // `access_denied` has to be the whole text.
  if (text.includes('missing_codex_entitlement')) {
    return 'This ChatGPT account does not have Codex access on its current plan.';
  }
  return text === 'access_denied' ? 'OpenAI sign-in was denied.' : text;
}

function normalizeCodexSignInError(error: unknown) {
  // The port is fixed, so the sign-in can't move to another one and the user has to free it.
  if ((error as NodeJS.ErrnoException | undefined)?.code === 'EADDRINUSE') {
    return `Local callback port ${CALLBACK_PORT} is already in use. Close the other app using that port and try again.`;
  }
  return (error instanceof Error ? error.message : String(error ?? '')) || 'Unknown error';
}

function throwIfCancelled(signal?: AbortSignal) {
  if (signal?.aborted) throw new CodexSignInCancelledError();
}
