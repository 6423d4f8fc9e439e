import { createPkcePair } from '../../accounts/pkce.ts';
import type { McpSignInInput } from './mcpSignIn.ts';
import {
  McpAuthCancelled,
  openMcpOAuthCallback,
  SIGN_IN_LIMIT_MS,
  type LoopbackRedirect,
} from './oauthCallback.ts';
import type { OAuthPins } from './oauthServer.ts';

export interface Authorization {
  pins: OAuthPins;
  clientId: string;
  /** Where this computer waits for the browser. */
  redirect: LoopbackRedirect;
  /** Where the provider sends the browser. */
  redirectUri: string;
  /** Nothing is asked for when left out. */
  scope?: string;
  sendsResource: boolean;
  clientSecret?: string;
}

/**
 * Sends the user to the provider, and hands over the form that gets tokens for what the browser has brought back. What
 * fails from then on is told without secrets.
 */
export async function signInInBrowser<Result>(
  authorization: Authorization,
  { signal, openBrowser }: Pick<McpSignInInput, 'signal' | 'openBrowser'>,
  exchange: (form: Record<string, string>) => Promise<Result>,
): Promise<Result> {
  const { clientId, redirect, redirectUri, clientSecret } = authorization;
  const callback = await openMcpOAuthCallback(signal, SIGN_IN_LIMIT_MS, redirect);
  callback.expectIssuer(authorization.pins.issuer);
  try {
    const { codeVerifier, codeChallenge } = createPkcePair(32);
    const url = authorizationUrl(authorization, codeChallenge, callback.state);
    signal.throwIfAborted();
    await Promise.race([openBrowser(url), callback.code]);
    return await exchange({
      grant_type: 'authorization_code',
      code: await callback.code,
      code_verifier: codeVerifier,
      redirect_uri: redirectUri,
      client_id: clientId,
    });
  } catch (error) {
    throw signInFailure(error, clientSecret);
  } finally {
    callback.cancel();
  }
}

function authorizationUrl(authorization: Authorization, codeChallenge: string, state: string): string {
  const { pins, clientId, redirectUri, scope, sendsResource, clientSecret } = authorization;
  const url = new URL(pins.authorizationEndpoint);
  const query = url.searchParams;
  query.set('response_type', 'code');
  query.set('client_id', clientId);
  query.set('code_challenge', codeChallenge);
  query.set('code_challenge_method', 'S256');
  query.set('redirect_uri', redirectUri);
  query.set('state', state);
  if (scope) query.set('scope', scope);
  if (sendsResource) query.set('resource', pins.resourceIndicator);
  // The endpoint may come with a query of its own, which must not add to what was reviewed.
  const unwanted = [
    'client_secret',
    'user_scope',
    ...(scope ? [] : ['scope']),
    ...(sendsResource ? [] : ['resource']),
  ];
  const texts = [url.href, ...query.values()];
  if (
    unwanted.some(name => query.has(name)) ||
    (clientSecret && texts.some(text => text.includes(clientSecret)))
  ) {
    throw new Error('OAuth sign-in request was rejected.');
  }
  return url.href;
}

/** What may be told of a failed sign-in. Other texts may quote codes and tokens. */
export function signInFailure(error: unknown, clientSecret?: string): Error {
  if (error instanceof McpAuthCancelled) return error;
  const message = error instanceof Error ? error.message : '';
  const isOurs = /^(OAuth |This sign-in |MCP sign-in )/.test(message);
  const isSafe = isOurs && !(clientSecret && message.includes(clientSecret));
  return isSafe ? (error as Error) : new Error('OAuth sign-in did not complete.');
}
