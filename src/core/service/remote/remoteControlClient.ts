import { randomUUID } from 'node:crypto';
import type { createConnection, Socket } from 'node:net';
import { fetch } from 'undici';
import { WebSocket } from 'ws';
import type { ModelDescriptor } from '../../../protocol/settings/backend.ts';
import { withTimeout } from '../../withTimeout.ts';
import { withoutForeignRedirects } from '../backendClient.ts';
import {
  CONNECTION_INTERRUPTED_MESSAGE,
  extractBackendErrorMessage,
  formatBackendError,
  httpError,
  looksLikeHtml,
} from '../backendErrors.ts';
import { connectLikeRequests } from '../proxy.ts';
import { readText } from '../requests.ts';
import {
  parseDashboardFrame,
  type DashboardConfigChange,
  type DashboardMessage,
  type DashboardPromptResponse,
} from './dashboardFrames.ts';

const REMOTE_REQUEST_TIMEOUT_MS = 15_000;
/** The user hears of a failure long before; but what the service has registered after all has to go again. */
const LATE_REGISTRATION_TIMEOUT_MS = 180_000;
const HANDSHAKE_TIMEOUT_MS = 15_000;
/** For everything that is still to be sent when remote control ends: quitting waits for it. */
const FINAL_FLUSH_TIMEOUT_MS = 15_000;
const PRESENCE_INTERVAL_MS = 15_000;
/** A connection that can't carry an answer for so long is dead. Nobody else tells: the system takes minutes to notice. */
const PING_INTERVAL_MS = 15_000;
const STREAM_FLUSH_INTERVAL_MS = 48;
const RECONNECT_DELAY_MS = 1_500;

export interface RemoteControlOptions {
  backendUrl: string;
  /** The access token to begin with. */
  authToken: string;
  /** A current access token; asked before every request and connection. */
  getAuthToken?: () => string | undefined | Promise<string | undefined>;
  /** Another token than the one that the service has refused; undefined when there is none. */
  renewAuthToken?: (rejectedToken: string) => Promise<string | undefined>;
  remoteId: string;
  /** True when a connection opens, false when it is lost or could not be made. */
  onConnectionChange?: (connected: boolean) => void;
}

/** How the conversation stands, for the dashboard. */
export interface RemotePresence {
  workspaceRoot: string;
  model: string;
  mode: string;
  title?: string;
  status: 'idle' | 'processing' | 'waiting_approval';
}

interface RemoteCallbacks {
  /** Undefined when there is nothing to tell any more. */
  getPresence(): RemotePresence | undefined;
  onMessage(message: DashboardMessage): void;
  onPromptResponse(response: DashboardPromptResponse): void;
  onConfigChange(change: DashboardConfigChange): void;
  onCancel(): void;
}

interface RemoteEvent {
  kind: string;
  data: Record<string, unknown>;
}

/**
 * One conversation's connection to the dashboard. Events go out in the order in which they were handed in. Every
 * send first connects if need be; what can't be sent then is lost, and the next one is tried anew.
 */
export class RemoteControlClient {
  readonly #options: RemoteControlOptions;
  #authToken: string;
  /** The service has made no connection with it. */
  #refusedToken: string | undefined;
  #attachUrl = '';
  #callbacks: RemoteCallbacks | undefined;
  #socket: WebSocket | undefined;
  #connecting: Promise<void> | undefined;
  #registration: Promise<any> | undefined;
  #disposal: Promise<void> | undefined;
  /** From the moment on when nothing more may be sent, which is later than the call of `dispose`. */
  #disposed = false;
  #lastEmit: Promise<unknown> = Promise.resolve();
  #lastSend: Promise<unknown> = Promise.resolve();
  #eventCount = 0;
  /** Pieces of streamed text, held for a moment so that they go out as one event. */
  #heldEvents: RemoteEvent[] = [];
  #flushTimer: NodeJS.Timeout | undefined;
  #reconnectTimer: NodeJS.Timeout | undefined;
  #presenceTimer: NodeJS.Timeout | undefined;

  constructor(options: RemoteControlOptions) {
    this.#options = options;
    this.#authToken = options.authToken;
  }

  async register({
    availableModels,
    title,
    ...presence
  }: RemotePresence & { availableModels?: ModelDescriptor[] }): Promise<void> {
    const body = {
      remoteId: this.#options.remoteId,
      ...presence,
      availableModels: (availableModels ?? []).map(describeModel),
      ...(title && { title }),
    };
    this.#registration = this.#request('/api/remote/sessions/register', body, LATE_REGISTRATION_TIMEOUT_MS);
    const answer = await withTimeout(this.#registration, REMOTE_REQUEST_TIMEOUT_MS, () =>
      Promise.reject(new Error(CONNECTION_INTERRUPTED_MESSAGE)),
    );
    const attachUrl = answer?.session?.attachUrl;
    this.#attachUrl = typeof attachUrl === 'string' ? attachUrl.trim() : '';
    if (!this.#attachUrl) throw new Error('Remote registration did not return an attach URL.');
  }

  /** Opens the conversation on the dashboard; empty until it is registered. */
  getShareableUrl(): string {
    return this.#attachUrl;
  }

  /** Connects, and from then on tells the dashboard regularly how the conversation stands. */
  startHeartbeatLoop(callbacks: RemoteCallbacks): void {
    this.#callbacks = callbacks;
    if (this.#presenceTimer || this.#disposal) return;
    this.refreshPresence();
    this.#presenceTimer = setInterval(() => this.refreshPresence(), PRESENCE_INTERVAL_MS).unref();
  }

  /** Tells how the conversation stands before it is due. */
  refreshPresence(): void {
    this.#sendPresence().catch(error => this.#warn('Failed to send presence:', error));
  }

  /** Settles when the event is sent, or held to be merged with the next; fails when it is lost. Nobody hears of what
   *  happens before the heartbeat has begun. */
  emitEvent(kind: string, data: Record<string, unknown>): Promise<void> {
    if (this.#disposal || !this.#callbacks) return Promise.resolve();
    const emitted = this.#lastEmit.then(() => this.#emitEventNow({ kind, data }));
    this.#lastEmit = emitted.catch(() => {});
    return emitted;
  }

  /** Sends what has been handed in so far, then disconnects and unregisters. Never fails, and resolves also when the
   *  service takes too long; it is then told as soon as it answers. */
  dispose(): Promise<void> {
    this.#disposal ??= this.#dispose();
    return this.#disposal;
  }

  async #dispose() {
    clearInterval(this.#presenceTimer);
    clearTimeout(this.#flushTimer);
    clearTimeout(this.#reconnectTimer);
    const limit = new Promise(resolve => setTimeout(resolve, FINAL_FLUSH_TIMEOUT_MS).unref());
    await Promise.race([this.#sendRest(), limit]);
    this.#disposed = true;
    const socket = this.#socket;
    // Forgotten first, so that its end is not taken for a lost connection.
    this.#socket = undefined;
    socket?.close();
    await withTimeout(this.#unregister(), REMOTE_REQUEST_TIMEOUT_MS, () => {});
  }

  async #unregister() {
    // Until the service has answered, it may not know yet what it is to forget.
    await this.#registration?.catch(() => {});
    try {
      const remoteId = encodeURIComponent(this.#options.remoteId);
      // The dashboard has no use for a conversation that it can't reach.
      await this.#request(`/api/remote/sessions/${remoteId}/unregister`, { remove: true });
    } catch (error) {
      console.warn('[Remote] Failed to unregister remote session:', error);
    }
  }

  async #sendRest() {
    await this.#lastEmit;
    await this.#flushHeldEvents().catch(() => {});
    await this.#lastSend;
  }

  // ---------------------------------------------------------- events and presence

  async #emitEventNow({ kind, data }: RemoteEvent) {
    if (this.#disposed) return;
    this.#eventCount += 1;
    const event = { kind, data: { ...data, _clientSeq: this.#eventCount } };
    if (kind === 'token' || (kind === 'reasoning' && data.done !== true)) return this.#hold(event);
    await this.#flushHeldEvents();
    await this.#sendEvent(event);
  }

  #hold({ kind, data }: RemoteEvent) {
    const last = this.#heldEvents.at(-1);
    if (last?.kind === kind) {
      const delta = `${last.data.delta ?? ''}${data.delta ?? ''}`;
      last.data = { ...last.data, delta, _clientSeq: data._clientSeq };
    } else {
      this.#heldEvents.push({ kind, data });
    }
    this.#flushTimer ??= setTimeout(() => {
      this.#flushHeldEvents().catch(error => this.#warn('Failed to flush buffered events:', error));
    }, STREAM_FLUSH_INTERVAL_MS).unref();
  }

  async #flushHeldEvents() {
    clearTimeout(this.#flushTimer);
    this.#flushTimer = undefined;
    // All are queued in this step, so that no later event can come between them.
    await Promise.all(this.#heldEvents.splice(0).map(event => this.#sendEvent(event)));
  }

  #sendEvent({ kind, data }: RemoteEvent) {
    return this.#send({ type: 'event', event: kind, data });
  }

  async #sendPresence() {
    const payload = this.#callbacks?.getPresence();
    if (payload && !this.#disposed) await this.#send({ type: 'presence', payload });
  }

  #send(message: unknown): Promise<void> {
    const sent = this.#lastSend.then(() => this.#sendNow(message));
    this.#lastSend = sent.catch(() => {});
    return sent;
  }

  async #sendNow(message: unknown) {
    if (this.#disposed) return;
    await this.#connect();
    const socket = this.#socket;
    if (socket?.readyState !== WebSocket.OPEN) throw new Error('Remote socket is not connected.');
    await new Promise<void>((resolve, reject) => {
      socket.send(JSON.stringify(message), error => (error ? reject(error) : resolve()));
    });
  }

  // ---------------------------------------------------------- the connection

  async #connect() {
    if (this.#socket?.readyState === WebSocket.OPEN) return;
    this.#connecting ??= this.#openSocket().finally(() => (this.#connecting = undefined));
    await this.#connecting;
  }

  async #openSocket() {
    const { backendUrl, remoteId, onConnectionChange } = this.#options;
    const token = await this.#resolveAuthToken();
    if (this.#disposed) throw new Error('Remote control has ended.');
    const socket = new WebSocket(buildWebSocketUrl(backendUrl, remoteId), {
      createConnection: connectionTo(new URL(backendUrl)),
      headers: { Authorization: `Bearer ${token}`, 'X-Remote-Request-Id': randomUUID() },
      handshakeTimeout: HANDSHAKE_TIMEOUT_MS,
    });
    this.#socket = socket;
    await new Promise<void>((resolve, reject) => {
      let settled = false;
      socket.on('upgrade', response => endWhenSilent(socket, response.socket));
      socket.on('open', () => {
        settled = true;
        onConnectionChange?.(true);
        resolve();
      });
      socket.on('message', data => {
        if (this.#socket === socket) this.#handleFrame(String(data));
      });
      socket.on('unexpected-response', (_request, { statusCode }) => {
        if (statusCode === 401) this.#refusedToken = token;
        reject(new Error(`The service refused the connection (HTTP ${statusCode}).`));
        socket.terminate();
      });
      socket.on('error', error => {
        if (settled) this.#warn('Socket error:', error);
        settled = true;
        reject(error);
      });
      socket.on('close', () => {
        if (this.#socket === socket) {
          this.#socket = undefined;
          onConnectionChange?.(false);
        }
        if (settled) this.#scheduleReconnect();
        else reject(new Error('Remote socket closed before connecting.'));
      });
    });
  }

  #handleFrame(text: string) {
    const callbacks = this.#callbacks;
    const frame = parseDashboardFrame(text);
    if (!callbacks || !frame) return;
    try {
      if (frame.type === 'message') callbacks.onMessage(frame.payload);
      else if (frame.type === 'prompt_response') callbacks.onPromptResponse(frame.payload);
      else if (frame.type === 'config_change') callbacks.onConfigChange(frame.payload);
      else callbacks.onCancel();
    } catch (error) {
      // Thrown on inside the socket's listener it would end the application.
      this.#warn(`Failed to act on "${frame.type}" from the dashboard:`, error);
    }
  }

  #scheduleReconnect() {
    if (this.#disposal) return;
    // An event may bring the connection back before that; the presence is due all the same.
    this.#reconnectTimer ??= setTimeout(() => {
      this.#reconnectTimer = undefined;
      this.#reconnect().catch(error => {
        this.#warn('Failed to reconnect socket:', error);
        this.#scheduleReconnect();
      });
    }, RECONNECT_DELAY_MS).unref();
  }

  async #reconnect() {
    await this.#connect();
    await this.#sendPresence();
  }

  // ---------------------------------------------------------- requests

  async #request(path: string, body: unknown, limitMs = REMOTE_REQUEST_TIMEOUT_MS): Promise<any> {
    const token = await this.#resolveAuthToken();
    const url = this.#options.backendUrl.replace(/\/$/, '') + path;
    let answer = await post(url, token, body, limitMs);
    if (answer.status === 401) {
      const renewed = await this.#options.renewAuthToken?.(token);
      if (renewed) answer = await post(url, (this.#authToken = renewed), body, limitMs);
    }
    const { status, ok, text } = answer;
    if (!ok) {
      // A page comes from something on the way, and says nothing to the user.
      if (looksLikeHtml(text)) throw new Error(formatBackendError(httpError(status, text)));
      throw new Error(`Remote request failed (${status}): ${extractBackendErrorMessage(text) ?? ''}`);
    }
    try {
      return JSON.parse(text);
    } catch (error) {
      throw new Error(`Remote request failed (${status}): the answer is not JSON.`, { cause: error });
    }
  }

  async #resolveAuthToken(): Promise<string> {
    try {
      let token = await this.#options.getAuthToken?.();
      if (token && token === this.#refusedToken) token = await this.#options.renewAuthToken?.(token);
      if (token?.trim()) this.#authToken = token;
    } catch (error) {
      this.#warn('Failed to refresh auth token:', error);
    }
    const token = this.#authToken.trim();
    if (!token) throw new Error('Remote control requires an authenticated CLI session.');
    return token;
  }

  #warn(sentence: string, error: unknown) {
    if (!this.#disposed) console.warn(`[Remote] ${sentence}`, error);
  }
}

/** After a change of network a connection is dead without having been closed; its end then makes room for a new one. */
function endWhenSilent(socket: WebSocket, line: Socket) {
  let bytesBefore = -1;
  const timer = setInterval(() => {
    // A picture on its way here holds the answer back for as long as it takes.
    if (line.bytesRead === bytesBefore) return socket.terminate();
    bytesBefore = line.bytesRead;
    socket.ping();
  }, PING_INTERVAL_MS).unref();
  socket.on('close', () => clearInterval(timer));
}

/** Through a proxy, where the service's requests go through one. */
function connectionTo(address: URL) {
  const connect = (_options: unknown, callback: (error: Error | null, socket?: Socket) => void) => {
    connectLikeRequests(address, AbortSignal.timeout(HANDSHAKE_TIMEOUT_MS)).then(
      socket => callback(null, socket),
      callback,
    );
  };
  // Node.js takes the socket later, too, which the types don't know.
  return connect as unknown as typeof createConnection;
}

/** The socket is always at the root of the service's host, also when its requests go to a path below. */
export function buildWebSocketUrl(backendUrl: string, remoteId: string): string {
  const url = new URL(backendUrl);
  url.protocol = url.protocol === 'https:' ? 'wss:' : 'ws:';
  url.pathname = `/api/remote/sessions/${encodeURIComponent(remoteId)}/ws`;
  url.search = '';
  url.hash = '';
  return url.href;
}

async function post(url: string, token: string, body: unknown, limitMs: number) {
  const interrupted = (cause: unknown) => {
    throw new Error(CONNECTION_INTERRUPTED_MESSAGE, { cause });
  };
  const request = {
    method: 'POST',
    headers: {
      Authorization: `Bearer ${token}`,
      'Content-Type': 'application/json',
      'X-Remote-Request-Id': randomUUID(),
    },
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(limitMs),
    redirect: 'manual',
  } as const;
  const response = await withoutForeignRedirects(url, target => fetch(target, request).catch(interrupted));
  const { status, ok } = response;
  // The status of a refusal says enough when its text can't be read.
  const text = await readText(response).catch(error => (ok ? interrupted(error) : ''));
  return { status, ok, text };
}

/** What the dashboard needs for its choice of models; fields that are undefined are left out of the request. */
function describeModel(model: ModelDescriptor) {
  const numberOf = (value: unknown) => (Number.isFinite(value) ? value : undefined);
  const booleanOf = (value: unknown) => (typeof value === 'boolean' ? value : undefined);
  return {
    label: model.label,
    value: model.value,
    supportsImages: booleanOf(model.supportsImages),
    maxImages: numberOf(model.maxImages),
    maxContextTokens: numberOf(model.maxContextTokens),
    defaultContextTokens: numberOf(model.defaultContextTokens),
    contextWindowOptions: Array.isArray(model.contextWindowOptions) ? model.contextWindowOptions : undefined,
    reasoning: booleanOf(model.reasoning),
    reasoningEfforts: model.reasoningEfforts,
    defaultReasoningEffort: model.defaultReasoningEffort,
    effortControl: model.effortControl,
  };
}
