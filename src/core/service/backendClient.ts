import { fetch, Headers, type RequestInit, type Response } from 'undici';
import type { BackendBootstrap, BackendUser } from '../../protocol/settings/backend.ts';
import type { ToolResultEnvelope } from '../../protocol/conversation/toolCalls.ts';
import { isObject } from '../../protocol/values/values.ts';
import { formatBackendError, httpError, type BackendAuthFailure } from './backendErrors.ts';
import type { ChatRequest, TitleRequest } from './chatRequest.ts';
import { ChatStream, type ChatStreamCallbacks } from './chatStream.ts';
import { patientAgent } from './patientAgent.ts';
import { discardBody, fetchWithTimeout, readFailure, readJson, untilAborted } from './requests.ts';
import {
  DEFAULT_TOOL_RESULT_RETRY_DELAYS_MS,
  dispatchToolResult,
  TOOL_RESULT_REQUEST_TIMEOUT_MS,
  type ToolResultDispatch,
  type ToolResultOptions,
} from './toolResults.ts';

type AuthRecoveryFailure = 'fixed_token' | 'signed_out' | 'rejected' | 'unreachable';

/** A renewed access token, or why there is none. */
export type AuthRecoveryResult = { token: string } | { failure: AuthRecoveryFailure };

/** Renews a sign-in whose access token the service has rejected. */
type AuthRecovery = (rejectedToken: string | undefined) => Promise<AuthRecoveryResult>;

export interface BackendClientOptions {
  recoverAuth?: AuthRecovery;
  /** The waits between the tries to deliver a tool result; an empty list means one try. */
  toolResultRetryDelaysMs?: readonly number[];
  toolResultRequestTimeoutMs?: number;
}

interface AuthorizedFetchOptions {
  /** For the head of the answer. */
  timeoutMs?: number;
  signal?: AbortSignal;
  /** Used when the client has no recovery of its own. */
  recover?: AuthRecovery;
}

interface AuthorizedAnswer {
  response: Response;
  authFailure?: BackendAuthFailure;
}

/** Kept as received, so any field may be missing or wrong. */
interface AccountDocument {
  user?: BackendUser;
  subscription?: { status?: string; planName?: string; [key: string]: unknown };
  [key: string]: unknown;
}

interface PlanList {
  plans: any[];
  [key: string]: unknown;
}

const AUTH_FAILURE_BY_REFRESH_FAILURE: Record<string, BackendAuthFailure | undefined> = {
  fixed_token: 'fixed_token_rejected',
  signed_out: 'sign_in_required',
  rejected: 'sign_in_required',
  unreachable: 'refresh_unreachable',
} satisfies Record<AuthRecoveryFailure, BackendAuthFailure>;

/** For a whole document: screens wait for them, and a service may answer without ever coming to an end. */
const DOCUMENT_TIMEOUT_MS = 30_000;

/** Characters or bytes in a millisecond. A large picture takes its time to go out before anybody can answer. */
const SLOWEST_UPLOAD = 20;

const MOST_REDIRECTS = 5;

/** A request's body, from whoever makes it before it is sent: a long conversation takes a while. */
export type EncodedJson = Uint8Array<ArrayBuffer>;

/** Speaks to the service for one purpose, such as one run; cheap to make. */
export class BackendClient {
  readonly backendUrl: string;
  authToken: string | undefined;
  readonly #recoverAuth: AuthRecovery | undefined;
  readonly #toolResultRetryDelaysMs: readonly number[];
  readonly #toolResultRequestTimeoutMs: number;
  readonly #activeStreams = new Set<ChatStream>();
  #pendingAuthRecovery: Promise<AuthRecoveryResult> | undefined;

  constructor(backendUrl: string, authToken?: string, options: BackendClientOptions = {}) {
    this.backendUrl = backendUrl.replace(/\/$/, '');
    this.authToken = authToken;
    this.#recoverAuth = options.recoverAuth;
    const { toolResultRetryDelaysMs: delays, toolResultRequestTimeoutMs: limit } = options;
    this.#toolResultRetryDelaysMs =
      delays?.filter(delay => Number.isFinite(delay) && delay >= 0) ?? DEFAULT_TOOL_RESULT_RETRY_DELAYS_MS;
    this.#toolResultRequestTimeoutMs =
      limit && Number.isFinite(limit) && limit > 0 ? limit : TOOL_RESULT_REQUEST_TIMEOUT_MS;
  }

  setAuthToken(token: string | undefined) {
    this.authToken = token;
  }

  /** Stops every stream of this client. */
  abort() {
    for (const stream of this.#activeStreams) stream.abort();
  }

  // ------------------------------------------------------------ a turn

  /**
   * Resolves once the turn has ended or was aborted; `onStreamEnd` tells when the last event has been handled.
   * Rejects with a `ChatStreamError` after `onError` was told of a failure of the stream itself.
   */
  async streamChat(request: ChatRequest | EncodedJson, callbacks: ChatStreamCallbacks = {}): Promise<void> {
    const stream = new ChatStream(
      {
        open: async signal => {
          // A turn is silent for as long as the user takes to answer a question, or a command to run.
          const init = { ...jsonPost(request), dispatcher: patientAgent };
          const recover = recoveryBy(callbacks.refreshAuthToken);
          return this.#expectSuccess(
            await this.authorizedFetch(this.#url('/api/chat/stream'), init, { signal, recover }),
            signal,
          );
        },
        sendToolResult: (...args) => this.sendToolResult(...args),
      },
      callbacks,
    );
    this.#activeStreams.add(stream);
    const work = stream.run().finally(() => {
      this.#activeStreams.delete(stream);
      callbacks.onStreamEnd?.();
    });
    // Once the turn is decided, nobody listens to how the rest of its body ends.
    work.catch(() => {});
    await Promise.race([stream.terminal, work]);
  }

  /** Delivers a tool's result to the stream that asked for it. Never throws. */
  async sendToolResult(
    backendSessionId: string,
    envelope: ToolResultEnvelope,
    options: ToolResultOptions = {},
  ): Promise<ToolResultDispatch> {
    const { signal, refreshAuthToken } = options;
    const url = this.#url(`/api/tool-result/${backendSessionId}`);
    let init: ReturnType<typeof jsonPost> | undefined;
    const recover = recoveryBy(refreshAuthToken);
    const post = async () => {
      init ??= jsonPost(envelope);
      const answer = await this.authorizedFetch(url, init, {
        signal,
        recover,
        timeoutMs: this.#toolResultRequestTimeoutMs + init.body.length / SLOWEST_UPLOAD,
      });
      discardBody(await this.#expectSuccess(answer, signal));
    };
    return dispatchToolResult(post, this.#toolResultRetryDelaysMs, options);
  }

  // ------------------------------------------------------------ single questions

  async checkHealth(): Promise<boolean> {
    try {
      const signal = AbortSignal.timeout(DOCUMENT_TIMEOUT_MS);
      const response = await withoutForeignRedirects(this.#url('/api/health'), target =>
        fetch(target, { signal, redirect: 'manual' }),
      );
      discardBody(response);
      return response.ok;
    } catch (error) {
      console.error('Backend health check failed:', error);
      return false;
    }
  }

  /** Null when the service names no title. */
  async generateTitle(request: TitleRequest): Promise<{ title: string; model?: string } | null> {
    const { title, model } = Object(await this.#ask('/api/chat/title', request));
    if (typeof title !== 'string') return null;
    return { title, ...(typeof model === 'string' && { model }) };
  }

  /** Null when the service gives no summary. */
  async summarizeChat(request: ChatRequest): Promise<{ summary: string; model?: any } | null> {
    try {
      const { summary, model } = Object(await this.#ask('/api/chat/summarize', request));
      return typeof summary === 'string' ? { summary, model } : null;
    } catch (error) {
      console.error('Summary request failed:', error);
      throw error;
    }
  }

  /** Null when there is none to be had; fails when the service has moved, which only the user can mend. */
  async fetchBootstrap(): Promise<BackendBootstrap | null> {
    try {
      return objectOrNull(await this.#get('/api/bootstrap'));
    } catch (error) {
      if (error instanceof ForeignRedirectError) throw error;
      return null;
    }
  }

  async getBootstrap(): Promise<BackendBootstrap | null> {
    return this.fetchBootstrap().catch(() => null);
  }

  async getAuthProfile(): Promise<AccountDocument | null> {
    try {
      return objectOrNull(await this.#get('/api/v1/auth/me'));
    } catch (error) {
      console.error('Error fetching auth profile:', error);
      return null;
    }
  }

  async getPlans(): Promise<PlanList | null> {
    try {
      const answer = await this.#get('/api/v1/plans');
      if (answer === undefined) return null;
      const list = objectOrNull(answer);
      return Array.isArray(list?.plans) ? (list as PlanList) : { plans: [] };
    } catch (error) {
      console.error('Error fetching plans:', error);
      return null;
    }
  }

  // ------------------------------------------------------------ requests with the access token

  /**
   * Sends a request with the access token held. When the service rejects that, the sign-in is renewed and the
   * same request sent once more. Never throws for a refusal: `authFailure` says what it means.
   */
  async authorizedFetch(
    url: string,
    init: RequestInit = {},
    { timeoutMs, signal, recover }: AuthorizedFetchOptions = {},
  ): Promise<AuthorizedAnswer> {
    const send = (token: string | undefined) => {
      const headers = new Headers(init.headers);
      if (token) headers.set('Authorization', `Bearer ${token}`);
      return withoutForeignRedirects(url, target =>
        timeoutMs === undefined
          ? fetch(target, { ...init, headers, signal, redirect: 'manual' })
          : fetchWithTimeout(target, { ...init, headers, redirect: 'manual' }, timeoutMs, signal),
      );
    };
    const sentToken = this.authToken;
    const response = await send(sentToken);
    const recovery = this.#recoverAuth ?? recover;
    if (response.status !== 401 || !recovery) return classify(response);

    const renewal = await untilAborted(this.#renewAuthToken(recovery, sentToken), signal);
    if (!('token' in renewal)) {
      return { response, authFailure: AUTH_FAILURE_BY_REFRESH_FAILURE[renewal.failure] };
    }
    discardBody(response);
    return classify(await send(this.authToken));
  }

  /** All requests that were sent with the same rejected token wait for one renewal. */
  #renewAuthToken(recovery: AuthRecovery, rejected: string | undefined): Promise<AuthRecoveryResult> {
    if (this.authToken && this.authToken !== rejected) return Promise.resolve({ token: this.authToken });
    this.#pendingAuthRecovery ??= Promise.resolve()
      .then(() => this.#recover(recovery, rejected))
      .finally(() => {
        this.#pendingAuthRecovery = undefined;
      });
    return this.#pendingAuthRecovery;
  }

  async #recover(recovery: AuthRecovery, rejected: string | undefined): Promise<AuthRecoveryResult> {
    let renewed: { token?: string; failure?: AuthRecoveryFailure };
    try {
      renewed = await recovery(rejected);
    } catch {
      return { failure: 'unreachable' };
    }
    const { token, failure = 'rejected' } = renewed;
    if (!token) return { failure };
    // Someone has signed in or out meanwhile; that counts, not the renewal of what was before.
    if (this.authToken !== rejected && this.authToken !== token) return { failure: 'signed_out' };
    this.authToken = token;
    return { token };
  }

  /** The JSON of the answer; undefined when the service refuses. */
  async #get(path: string): Promise<unknown> {
    const signal = AbortSignal.timeout(DOCUMENT_TIMEOUT_MS);
    const { response } = await this.authorizedFetch(this.#url(path), {}, { signal });
    if (response.ok) return readJson(response);
    discardBody(response);
    return undefined;
  }

  /** Fails with the text for the user when the service refuses. */
  async #ask(path: string, body: unknown): Promise<unknown> {
    const { response, authFailure } = await this.authorizedFetch(this.#url(path), jsonPost(body));
    if (response.ok) return readJson(response);
    const cause = httpError(response.status, await readFailure(response), authFailure);
    throw new Error(formatBackendError(cause), { cause });
  }

  async #expectSuccess({ response, authFailure }: AuthorizedAnswer, signal?: AbortSignal) {
    if (response.ok) return response;
    throw httpError(response.status, await untilAborted(readFailure(response), signal), authFailure);
  }

  #url(path: string) {
    return this.backendUrl + path;
  }
}

const recoveryBy = (refreshAuthToken: ToolResultOptions['refreshAuthToken']): AuthRecovery | undefined =>
  refreshAuthToken &&
  (async () => {
    const token = await refreshAuthToken();
    return token ? { token } : { failure: 'signed_out' };
  });

const jsonPost = (body: unknown) => ({
  method: 'POST',
  headers: { 'Content-Type': 'application/json' },
  body: body instanceof Uint8Array ? body : JSON.stringify(body),
});

class ForeignRedirectError extends Error {}

/** Follows the service within its own address, with the same request. Nobody else gets a conversation or a token. */
export async function withoutForeignRedirects(
  url: string,
  send: (target: string) => Promise<Response>,
): Promise<Response> {
  let target = url;
  for (let redirects = 0; ; redirects += 1) {
    const response = await send(target);
    const location = response.headers.get('location');
    if (![301, 302, 303, 307, 308].includes(response.status) || !location) return response;
    discardBody(response);
    const { href, origin } = new URL(location, target);
    if (origin !== new URL(url).origin) {
      throw new ForeignRedirectError(
        `The service sends its visitors on to ${origin}. Set ORVANTEEL_BACKEND_URL to that address.`,
      );
    }
    if (redirects === MOST_REDIRECTS) throw new Error('The service sends its visitors in a circle.');
    target = href;
  }
}

const objectOrNull = (value: unknown) => (isObject(value) ? value : null);

function classify(response: Response): AuthorizedAnswer {
  if (response.status === 401) return { response, authFailure: 'sign_in_required' };
  return response.status === 403 ? { response, authFailure: 'access_denied' } : { response };
}
