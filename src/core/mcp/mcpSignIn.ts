/** What a sign-in to a server is given. */
export interface McpSignInInput {
  /** The server's URL. */
  resource: URL;
  signal: AbortSignal;
  /** Opens the authorization page in the user's browser. */
  openBrowser(url: string): Promise<void>;
  /** For every request of the sign-in, in place of the global one. */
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
  access: string;
  refresh?: string;
  /** In milliseconds since 1970. */
  expires?: number;
}
