import { startHttpsServer } from './httpsServer.ts';
import { failure, redirect, type Answer, type ReceivedRequest } from './service/http.ts';
import { CodesWithChallenge } from './service/signIn.ts';

/** An MCP server, and the authorization server that signs its users in. Each refresh token works once. */
export class OAuthProvider {
  origin = '';
  /** The MCP server's URL. */
  resource = '';
  /** Laid over the metadata of the authorization server. */
  metadata: Record<string, unknown> = {};
  /** Laid over the answer to a client that registers. With a secret in it, tokens are for those who know that. */
  registration: { client_secret?: string; token_endpoint_auth_method?: string } = {};
  /** Laid over each token answer. */
  tokens: Record<string, unknown> = {};
  /** Answers the next token request in place of the usual answer. */
  nextTokenAnswer: Answer | undefined;
  /** The same for the next request to the MCP server. */
  nextServerAnswer: Answer | undefined;
  /** Where the MCP server says who signs its users in. */
  metadataPath = '/.well-known/oauth-protected-resource/mcp';
  /** Its refusals name that place, and this scope. */
  scope: string | undefined;
  /** Like Google's servers it knows no sessions, and nothing that begins one. */
  isStateless = false;
  /** What its tools answer. */
  content: object[] = [];
  /** Sent back by the authorization page in place of a code. */
  refuseWith: string | undefined;
  readonly authorizations: Record<string, string>[] = [];
  readonly tokenRequests: Record<string, string>[] = [];
  /** The tokens that requests to the MCP server came with. */
  readonly tokensSeen: (string | undefined)[] = [];
  #issued = 0;
  readonly #codes = new CodesWithChallenge();
  readonly #refreshTokens = new Set<string>();

  static async start(): Promise<OAuthProvider> {
    const provider = new OAuthProvider();
    provider.origin = await startHttpsServer(request => provider.#answer(request));
    provider.resource = `${provider.origin}/mcp`;
    return provider;
  }

  /** The user's browser: agrees at once and goes where it is sent. */
  readonly openBrowser = async (url: string): Promise<void> => {
    const page = await fetch(url, { redirect: 'manual' });
    const back = page.headers.get('location');
    if (!back) throw new Error(`The authorization page answers ${page.status}: ${await page.text()}`);
    await fetch(back);
  };

  /** Forgets every access token; refresh tokens still work. */
  revokeAccessTokens() {
    this.#issued++;
  }

  /** The headers of a refusal. */
  challenge(scope: string, error = 'invalid_token'): Record<string, string> {
    const metadata = `${this.origin}${this.metadataPath}`;
    return {
      'WWW-Authenticate': `Bearer error="${error}", resource_metadata="${metadata}", scope="${scope}"`,
    };
  }

  #answer(request: ReceivedRequest): Answer {
    const { origin } = this;
    switch (request.path) {
      case this.metadataPath:
        return { body: { resource: this.resource, authorization_servers: [origin] } };
      case '/.well-known/oauth-authorization-server':
        return { body: { ...this.#usualMetadata(), ...this.metadata } };
      case '/register':
        return {
          status: 201,
          body: { ...request.body, client_id: 'registered-client', ...this.registration },
        };
      case '/authorize':
        return this.#authorize(request.query);
      case '/token':
        return this.#exchange(request);
      case '/mcp':
        return this.#serve(request);
      default:
        return failure(404, 'not_found');
    }
  }

  #usualMetadata() {
    return {
      issuer: this.origin,
      authorization_endpoint: `${this.origin}/authorize`,
      token_endpoint: `${this.origin}/token`,
      registration_endpoint: `${this.origin}/register`,
      response_types_supported: ['code'],
      grant_types_supported: ['authorization_code', 'refresh_token'],
      code_challenge_methods_supported: ['S256'],
      token_endpoint_auth_methods_supported: ['client_secret_basic', 'client_secret_post', 'none'],
    };
  }

  #authorize(query: URLSearchParams): Answer {
    this.authorizations.push(Object.fromEntries(query));
    const [back, state] = [query.get('redirect_uri')!, query.get('state')!];
    if (this.refuseWith) return redirect(back, { error: this.refuseWith, state });
    return redirect(back, { code: this.#codes.issue(query), state });
  }

  #exchange({ body: form, headers }: ReceivedRequest<Record<string, string>>): Answer {
    this.tokenRequests.push(form);
    const { client_secret: secret, token_endpoint_auth_method: method } = this.registration;
    const sent =
      method === 'client_secret_basic'
        ? headers.authorization === `Basic ${btoa(`registered-client:${secret}`)}`
        : form.client_secret === secret;
    if (secret && !sent) return failure(401, 'invalid_client');
    const { nextTokenAnswer } = this;
    this.nextTokenAnswer = undefined;
    if (nextTokenAnswer) return nextTokenAnswer;
    const isRight =
      form.grant_type === 'refresh_token'
        ? this.#refreshTokens.delete(form.refresh_token)
        : this.#codes.redeem(form.code, form.code_verifier, form.redirect_uri);
    if (!isRight) return failure(400, 'invalid_grant');
    const number = ++this.#issued;
    this.#refreshTokens.add(`refresh-${number}`);
    const tokens = { access_token: `access-${number}`, refresh_token: `refresh-${number}` };
    return { body: { ...tokens, token_type: 'Bearer', expires_in: 3600, ...this.tokens } };
  }

  #serve({ method, headers, body }: ReceivedRequest): Answer {
    const token = headers.authorization?.replace('Bearer ', '');
    this.tokensSeen.push(token);
    const { nextServerAnswer } = this;
    this.nextServerAnswer = undefined;
    if (nextServerAnswer) return nextServerAnswer;
    if (token !== `access-${this.#issued}`) {
      const headers = this.scope ? this.challenge(this.scope) : {};
      return { status: 401, headers, body: { error: 'invalid_token' } };
    }
    if (method === 'GET') return { status: 405 };
    if (body.id === undefined) return { status: 202 };
    const hello = {
      protocolVersion: body.params?.protocolVersion,
      capabilities: { tools: {} },
      serverInfo: { name: 'test', version: '1' },
    };
    if (body.method === (this.isStateless ? 'initialize' : 'server/discover')) {
      return { body: { jsonrpc: '2.0', id: body.id, error: { code: -32601, message: 'Method not found' } } };
    }
    const result = body.method === 'initialize' ? hello : { tools: [], content: this.content };
    return { body: { jsonrpc: '2.0', id: body.id, result } };
  }
}
