/*
 * Receives the conversations that a client registers over HTTP, then takes over the WebSocket of
 * each and lets a test act as the dashboard at the other end. Registering adds a session; a later
 * upgrade request is matched to it by the id in its path, and its socket is handed to that
 * session. Frames, sockets and pings are collected as they arrive, so a test can ask for one
 * before or after it has come. Closing ends the sessions together with their sockets.
 */
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { randomUUID } from 'node:crypto';
import { WebSocketServer, type WebSocket } from 'ws';
import { Arrivals } from './arrivals.ts';
import type { DashboardFrame, QuestionAnswers, RemoteFrame, RemoteRegistration } from './contract.ts';
import { failure, refuseUpgrade, type Answer, type ReceivedRequest, type Route } from './http.ts';

type RemoteEvent = Extract<RemoteFrame, { type: 'event' }>;

/** The conversations that the application mirrors to the dashboard. */
export class Remote {
  readonly #sessions = new Arrivals<RemoteSession>();
  /**
   * Without a server of its own it opens no port; sockets reach it through connect.
   */
  readonly #sockets = new WebSocketServer({ noServer: true });
  readonly #serviceUrl: string;

  readonly routes: Route[] = [
    {
      method: 'POST',
      path: '/api/remote/sessions/register',
      signedIn: true,
      answer: request => this.#register(request),
    },
    {
      method: 'POST',
      path: /^\/api\/remote\/sessions\/[^/]+\/unregister$/,
      signedIn: true,
      answer: request => this.#unregister(request),
    },
  ];

  constructor(serviceUrl: string) {
    this.#serviceUrl = serviceUrl;
  }

  get sessions(): readonly RemoteSession[] {
    return this.#sessions.list;
  }

  /** The first conversation registered, or the `count`th; waits for it. */
  session(count = 1) {
    return this.#sessions.find(() => true, count);
  }

  /** Gives a signed-in request its socket, or refuses it. */
  connect(request: ReceivedRequest, incoming: IncomingMessage, socket: Duplex, head: Buffer) {
    const session = this.#find(request);
    if (!request.path.endsWith('/ws') || !session) {
      return refuseUpgrade(socket, failure(404, 'Remote session not found'));
    }
    // Looked at after the session, so an unknown conversation gets 404 even when the id of the
    // request is missing too.
    if (!hasRequestId(request)) return refuseUpgrade(socket, missingRequestId);
    this.#sockets.handleUpgrade(incoming, socket, head, opened => session.connect(opened));
  }

  close(reason: Error) {
    this.#sessions.close(reason);
    for (const session of this.sessions) session.close(reason);
    this.#sockets.close();
  }

  #register(request: ReceivedRequest<RemoteRegistration>): Answer {
    if (!hasRequestId(request)) return missingRequestId;
    if (!request.body.remoteId) return failure(400, 'remoteId is required');
    // Encoded, because an id may hold spaces or slashes: "my id" becomes "my%20id".
    const attachUrl = `${this.#serviceUrl}/remote/${encodeURIComponent(request.body.remoteId)}`;
    this.#sessions.add(new RemoteSession(request.body, attachUrl));
    return { body: { session: { attachUrl } } };
  }

  #unregister(request: ReceivedRequest): Answer {
    if (!hasRequestId(request)) return missingRequestId;
    const session = this.#find(request);
    if (!session) return failure(404, 'Remote session not found');
    // The session stays in the list, where a test can still inspect it, but requests no longer
    // find it.
    session.unregistered = true;
    return { body: {} };
  }

  #find(request: ReceivedRequest) {
    // The path "/api/remote/sessions/my%20id/ws" splits into "", "api", "remote", "sessions",
    // "my%20id" and "ws", so index 4 is the id, here "my id" once decoded.
    const remoteId = decodeURIComponent(request.path.split('/')[4] ?? '');
    // Skipping unregistered sessions lets the same id be registered anew; among several that are
    // still registered, the earliest wins.
    return this.sessions.find(session => session.registration.remoteId === remoteId && !session.unregistered);
  }
}

/** One mirrored conversation as its dashboard sees it. */
class RemoteSession {
  readonly registration: RemoteRegistration;
  readonly attachUrl: string;
  unregistered = false;
  readonly #frames = new Arrivals<RemoteFrame>();
  readonly #sockets = new Arrivals<WebSocket>();
  readonly #pings = new Arrivals<WebSocket>();

  constructor(registration: RemoteRegistration, attachUrl: string) {
    this.registration = registration;
    this.attachUrl = attachUrl;
  }

  get frames(): readonly RemoteFrame[] {
    return this.#frames.list;
  }

  get events(): readonly RemoteEvent[] {
    return this.frames.filter(isEvent);
  }

  /** The data of the first event of that kind, or the `count`th; waits for it. */
  async event(kind: string, count = 1) {
    const frame = await this.#frames.find(frame => isEvent(frame) && frame.event === kind, count);
    return (frame as RemoteEvent).data;
  }

  async presence(count = 1) {
    const frame = await this.#frames.find(frame => frame.type === 'presence', count);
    return (frame as Extract<RemoteFrame, { type: 'presence' }>).payload;
  }

  /** Waits for the first connection, or the `count`th. */
  async connected(count = 1) {
    await this.#sockets.find(() => true, count);
  }

  /** Waits until the application is connected. Text goes out unchanged. */
  async send(frame: DashboardFrame | string) {
    // After a reconnect the list still holds the earlier sockets, so only an open one will do.
    const socket = await this.#sockets.find(socket => socket.readyState === socket.OPEN);
    socket.send(typeof frame === 'string' ? frame : JSON.stringify(frame));
  }

  message(text: string, more: { id?: string; images?: unknown[]; modelOverride?: string } = {}) {
    // A given id comes later in the object and so replaces the random one.
    return this.send({ type: 'message', payload: { id: randomUUID(), text, ...more } });
  }

  respond(promptId: string, response: { approved: boolean } | { answers: QuestionAnswers }) {
    return this.send({ type: 'prompt_response', payload: { promptId, response } });
  }

  configure(change: { model?: string; mode?: string }) {
    return this.send({ type: 'config_change', payload: change });
  }

  cancel() {
    return this.send({ type: 'cancel' });
  }

  /** Breaks the connection, as a failing network does. */
  disconnect() {
    for (const socket of this.#sockets.list) socket.terminate();
  }

  /** Lets nothing through any more and doesn't say so, like a network that the computer has left. */
  fallSilent() {
    for (const socket of this.#sockets.list) socket.pause();
  }

  /** Waits until the application has asked so many times whether the connection is alive. */
  async pinged(count: number) {
    // Zero returns at once, as there is nothing to wait for.
    if (count > 0) await this.#pings.find(() => true, count);
  }

  connect(socket: WebSocket) {
    // The listeners are attached before the socket is added below, so whoever waits for the
    // connection finds it ready to receive.
    socket.on('ping', () => this.#pings.add(socket));
    socket.on('message', data => {
      try {
        this.#frames.add(JSON.parse(String(data)));
      } catch {
        // 1007 is the WebSocket close code for data that doesn't fit its message type.
        socket.close(1007, 'Every frame must be JSON.');
      }
    });
    // An error event without a listener would be thrown and could end the whole process.
    socket.on('error', () => socket.terminate());
    this.#sockets.add(socket);
  }

  close(reason: Error) {
    this.disconnect();
    this.#frames.close(reason);
    this.#sockets.close(reason);
    this.#pings.close(reason);
  }
}

const isEvent = (frame: RemoteFrame): frame is RemoteEvent => frame.type === 'event';

/**
 * A missing header becomes the text "undefined", which fails the pattern like any other malformed
 * id. Upper and lower case both pass, and the version digit isn't looked at.
 */
const hasRequestId = (request: ReceivedRequest) =>
  /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i.test(String(request.headers['x-remote-request-id']));

const missingRequestId = failure(400, 'X-Remote-Request-Id must be a UUID');
