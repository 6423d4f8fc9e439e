import {
  auth,
  discoverOAuthProtectedResourceMetadata,
  selectClientAuthMethod,
  type OAuthClientProvider,
} from '@modelcontextprotocol/sdk/client/auth.js';
import { siteUrl } from '../../service/baseUrl.ts';
import { fetchDirectly } from '../../service/fetchDirectly.ts';
import { signalWithTimeout } from '../../signalWithTimeout.ts';
import { McpAuthCancelled, openMcpOAuthCallback, SIGN_IN_LIMIT_MS } from './oauthCallback.ts';
import { httpsUrl, readWhole } from './oauthServer.ts';
import { findChallenge } from './signInChallenge.ts';

/** What a sign-in to a server is given. */
export interface McpSignInInput {
  /** The server's URL. */
  resource: URL;
  signal: AbortSignal;
  /** Opens the authorization page in the user's browser. */
  openBrowser(url: string): Promise<void>;
  /** For every request of the sign-in. It must follow no redirect. */
  fetch?: typeof fetch;
  /** Hosts that may serve OAuth endpoints besides the issuer's own. */
  extraHosts?: string[];
  /** Makes a grant string of the result; without it the sign-in answers the access token alone. */
  encodeGrant?(fields: McpGrantFields): string;
}

export interface McpGrantFields {
  clientId: string;
  /** The server's URL. */
  resource: string;
  /** What the server calls itself in its metadata. */
  resourceIndicator?: string;
  issuer: string;
  authorizationEndpoint: string;
  tokenEndpoint: string;
  /** Some servers register no client without one. */
  clientSecret?: string;
  /** The secret is sent in a header, not in the form. */
  usesBasicAuth?: boolean;
  access: string;
  refresh?: string;
  /** In milliseconds since 1970. */
  expires?: number;
}

type DiscoveryState = Parameters<NonNullable<OAuthClientProvider['saveDiscoveryState']>>[0];
type Stored<Save extends 'saveClientInformation' | 'saveTokens'> = Parameters<
  NonNullable<OAuthClientProvider[Save]>
>[0];

/**
 * Signs in by OAuth as a client that registers itself anew each time, and answers the access token, or the grant string
 * if one is wanted. Everything goes over HTTPS, and to nobody but the server, its authorization server and the hosts
 * that the caller names.
 */
export async function signInToMcp(input: McpSignInInput): Promise<string> {
  const resource = requireHttps(input.resource);
  const extraOrigins = (input.extraHosts ?? []).map(host => requireHttps(`https://${host}`).origin);
  const signal = signalWithTimeout(input.signal, SIGN_IN_LIMIT_MS);
  const callback = await openMcpOAuthCallback(signal);

  // Discovery takes a refused request for a missing document and goes on elsewhere.
  let refusal: unknown;
  const ask = input.fetch ?? fetchDirectly;
  const send: typeof fetch = async (target, init) => {
    try {
      requireHttps(target instanceof Request ? target.url : target);
    } catch (error) {
      refusal = error;
      throw error;
    }
    return readWhole(await ask(target, { ...init, signal }));
  };

  const site = siteUrl();
  const icon = process.env.ORVANTEEL_ICON_URL?.trim() || (site && `${site}/icon.png`);
  let discovery: DiscoveryState | undefined;
  let client: Stored<'saveClientInformation'> | undefined;
  let tokens: Stored<'saveTokens'> | undefined;
  let codeVerifier = '';
  const provider: OAuthClientProvider = {
    redirectUrl: callback.redirectUrl,
    clientMetadata: {
      client_name: 'Orvanteel',
      ...(site && { client_uri: site }),
      ...(icon && { logo_uri: icon }),
      redirect_uris: [callback.redirectUrl.href],
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      token_endpoint_auth_method: 'none',
    },
    state: () => callback.state,
    discoveryState: () => discovery,
    saveDiscoveryState(state) {
      if (refusal) throw refusal;
      checkDiscovery(state, extraOrigins);
      discovery = state;
      callback.expectIssuer(state.authorizationServerMetadata!.issuer);
    },
    clientInformation: () => client,
    saveClientInformation: information => void (client = information),
    tokens: () => undefined,
    saveTokens: received => void (tokens = received),
    codeVerifier: () => codeVerifier,
    saveCodeVerifier: verifier => void (codeVerifier = verifier),
    async redirectToAuthorization(url) {
      signal.throwIfAborted();
      await Promise.race([input.openBrowser(requireHttps(url).href), callback.code]);
    },
  };

  try {
    const { resourceMetadataUrl, scope } = await findChallenge(resource, ask, signal);
    // Some servers name a place where there is nothing, and have their metadata in the usual one.
    const isThere =
      resourceMetadataUrl &&
      (await discoverOAuthProtectedResourceMetadata(resource, { resourceMetadataUrl }, send).then(
        () => true,
        () => false,
      ));
    const facility = {
      ...{ serverUrl: resource, fetchFn: send, scope },
      ...(isThere && { resourceMetadataUrl }),
    };
    if ((await auth(provider, facility)) !== 'REDIRECT') throw new Error('No authorization was asked for.');
    const authorizationCode = await callback.code;
    await auth(provider, { ...facility, authorizationCode });
    if (tokens?.token_type.toLowerCase() !== 'bearer') throw new Error('The token is of an unknown type.');
    return input.encodeGrant
      ? input.encodeGrant(grantFields(resource, discovery, client, tokens))
      : tokens.access_token;
  } catch (error) {
    if (error instanceof McpAuthCancelled) throw error;
    // What went wrong may quote codes and tokens.
    throw new Error(
      signal.aborted
        ? 'MCP sign-in cancelled or timed out.'
        : 'MCP sign-in did not complete. The server must support public client registration.',
    );
  } finally {
    callback.cancel();
  }
}

/** Metadata comes from the server; it must not send the user, a code or a token anywhere else. */
function checkDiscovery(state: DiscoveryState, extraOrigins: string[]) {
  const { authorizationServerUrl, authorizationServerMetadata: metadata } = state;
  const server = requireHttps(authorizationServerUrl);
  const issuer = requireHttps(metadata?.issuer ?? '');
  if (issuer.href !== server.href) throw new Error('The authorization server calls itself differently.');
  const { authorization_endpoint, registration_endpoint, token_endpoint } = metadata!;
  for (const endpoint of [authorization_endpoint, registration_endpoint, token_endpoint]) {
    const { origin } = requireHttps(endpoint ?? '');
    if (![issuer.origin, ...extraOrigins].includes(origin))
      throw new Error('An endpoint lies on another host.');
  }
}

function grantFields(
  resource: URL,
  discovery: DiscoveryState | undefined,
  client: Stored<'saveClientInformation'> | undefined,
  { access_token, refresh_token, expires_in }: Stored<'saveTokens'>,
): McpGrantFields {
  const metadata = discovery?.authorizationServerMetadata;
  if (!metadata || !client?.client_id) throw new Error('The client is not registered.');
  const resourceIndicator = discovery.resourceMetadata?.resource;
  const { client_id: clientId, client_secret: clientSecret } = client;
  const authMethod = selectClientAuthMethod(client, metadata.token_endpoint_auth_methods_supported ?? []);
  const hasEnd = expires_in !== undefined && Number.isFinite(expires_in) && expires_in >= 0;
  return {
    clientId,
    resource: resource.href,
    ...(resourceIndicator && { resourceIndicator }),
    issuer: requireHttps(metadata.issuer).href,
    authorizationEndpoint: requireHttps(metadata.authorization_endpoint).href,
    tokenEndpoint: requireHttps(metadata.token_endpoint).href,
    ...(clientSecret && authMethod !== 'none' && { clientSecret }),
    ...(authMethod === 'client_secret_basic' && { usesBasicAuth: true }),
    access: access_token,
    ...(refresh_token && { refresh: refresh_token }),
    ...(hasEnd && { expires: Date.now() + expires_in * 1000 }),
  };
}

function requireHttps(address: string | URL): URL {
  const url = httpsUrl(String(address));
  if (!url) throw new Error('MCP OAuth requires HTTPS endpoints.');
  return url;
}
