/*
 * Runs an HTTP server on the loopback address that plays the application's backend, so that a test
 * can steer what the client gets and look at what it sent. Each request is noted first, then may
 * be met by a scripted answer, may be held back, and otherwise goes to the chat stream or to the
 * route table. Chat streams take their scripts from a queue and run them on a `Turn`; a tool
 * result posted on another request finds its way back to that turn by session id. Failures of
 * scripts are kept until `close`, which must be awaited to see them.
 */
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';
import { Arrivals } from './arrivals.ts';
import { answeringModel, createBootstrap, createPlans } from './catalogue.ts';
import type { AccountProfile, ChatRequest, TitleRequest } from './contract.ts';
import { friendlyAgent } from './friendlyAgent.ts';
import {
  failure,
  page,
  receiveRequest,
  refuseUpgrade,
  sendAnswer,
  type Answer,
  type ReceivedRequest,
  type Route,
} from './http.ts';
import { OpenAi } from './openAi.ts';
import { Remote } from './remote.ts';
import { SignIn } from './signIn.ts';
import { summarise, titleOf } from './texts.ts';
import { ClientLeftError, Turn } from './turn.ts';

/**
 * May finish at once or later; the stream stays open until it does. Whatever it throws ends the
 * turn, and counts as a failure unless it is a `ClientLeftError`.
 */
export type TurnScript = (turn: Turn) => void | Promise<void>;

export interface StandInServiceOptions {
  /** Milliseconds between two words of a text that is streamed; 0 sends them all at once. */
  pace?: number;
  /** Any free one unless given. */
  port?: number;
}

/** Starts a backend of the application's own on this computer. */
export async function startStandInService(options: StandInServiceOptions = {}) {
  const server = createServer();
  // Settles once the port is bound, or fails when it can't be, for example because the given port
  // is taken.
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(options.port ?? 0, '127.0.0.1', resolve);
  });
  return new StandInService(server, options);
}

export class StandInService {
  readonly url: string;
  readonly signIn = new SignIn();
  /** The documents that the service gives out; change them as a test needs. */
  readonly bootstrap;
  readonly plans = createPlans();
  readonly profile: AccountProfile = {
    user: { name: 'Robin Example', email: 'robin@example.com', planName: 'Pro' },
    subscription: { status: 'active', planName: 'Pro' },
  };
  readonly openai = new OpenAi();
  readonly remote: Remote;
  readonly #server: Server;
  readonly #pace: number;
  readonly #requests = new Arrivals<ReceivedRequest>();
  readonly #scripts: (TurnScript | Answer)[] = [];
  readonly #answers: { path: string; answer: Answer; times: number }[] = [];
  /**
   * Each entry holds back one request; it is taken out as soon as a request matches it.
   */
  readonly #held: { path: string; released: Promise<void> }[] = [];
  /**
   * Holds a turn only while its script runs, so that a tool result can reach the script that waits
   * for it.
   */
  readonly #turnBySessionId = new Map<string, Turn>();
  readonly #routes: Route[];
  /** The server itself forgets a connection that asks for a WebSocket. */
  readonly #upgrades = new Set<Duplex>();
  #scriptFailure: unknown;
  #closing: Promise<void> | undefined;

  /**
   * The server must be listening already: before that it has no address from which to take the
   * port.
   */
  constructor(server: Server, { pace = 0 }: StandInServiceOptions) {
    this.#server = server;
    this.#pace = pace;
    this.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    this.bootstrap = createBootstrap(this.url);
    this.remote = new Remote(this.url);
    this.#routes = [
      { method: 'GET', path: '/api/health', answer: () => ({ body: { ok: true } }) },
      { method: 'GET', path: '/api/bootstrap', answer: () => ({ body: this.bootstrap }) },
      {
        method: 'GET',
        path: '/api/models',
        signedIn: true,
        // Read anew for each request, so a list that a test has replaced or changed in the
        // meantime is what the client gets.
        answer: () => ({ body: { models: this.bootstrap.models } }),
      },
      { method: 'GET', path: '/api/v1/auth/me', signedIn: true, answer: () => ({ body: this.profile }) },
      {
        method: 'GET',
        path: '/api/v1/plans',
        signedIn: true,
        answer: () => ({ body: { plans: this.plans } }),
      },
      { method: 'POST', path: '/api/chat/title', signedIn: true, answer: ({ body }) => this.#title(body) },
      {
        method: 'POST',
        path: '/api/chat/summarize',
        signedIn: true,
        answer: ({ body }) => this.#summary(body),
      },
      {
        method: 'POST',
        path: /^\/api\/tool-result\/[^/]+$/,
        signedIn: true,
        answer: request => this.#takeToolResult(request),
      },
      ...this.signIn.routes,
      ...this.openai.routes,
      ...this.remote.routes,
      {
        method: 'GET',
        path: /^\/(dashboard|billing|pricing|remote\/[^/]+)?$/,
        answer: () =>
          page('Stand-in dashboard', 'The real service shows its dashboard here. <a href="/docs">More</a>'),
      },
      {
        method: 'GET',
        path: /^\/(docs|changelog)$/,
        answer: () =>
          page('Stand-in documentation', 'The real service tells here how it is used, and what is new.'),
      },
    ];
    server.on('request', (incoming, response) => void this.#handle(incoming, response));
    server.on('upgrade', (incoming, socket, head) => void this.#upgrade(incoming, socket, head));
  }

  /** Signed in from the start: for ORVANTEEL_AUTH_TOKEN. */
  get accessToken() {
    return this.signIn.accessToken;
  }

  /** Everything that has come in, in order. */
  get requests(): readonly ReceivedRequest[] {
    return this.#requests.list;
  }

  /** The first request whose path begins so, or the `count`th; waits for it. */
  request(path: string, count = 1) {
    return this.#requests.find(request => request.path.startsWith(path), count);
  }

  /**
   * Decides what the next chat stream does, each call one stream more: a script, or a plain answer in place of
   * a stream. Streams beyond that get the friendly agent.
   */
  turn(script: TurnScript | Answer) {
    this.#scripts.push(script);
  }

  /** Answers the next requests whose path begins so with this, and does nothing else with them, until `times` is used up
   *  or the function is called. */
  answer(path: string, answer: Answer, times = 1): () => void {
    // The list and the returned function share this object. With `times` 2, two matching requests
    // bring it to 0 and a third goes its usual way; the function sets it to 0 early. Used-up
    // entries stay in the list and are passed over.
    const scripted = { path, answer, times };
    this.#answers.push(scripted);
    return () => void (scripted.times = 0);
  }

  /** Lets the next request whose path begins so wait for its answer until the function is called. */
  hold(path: string): () => void {
    // The promise runs its callback at once, so `release` is already the resolving function when
    // it is returned.
    let release = () => {};
    this.#held.push({ path, released: new Promise(resolve => (release = resolve)) });
    return release;
  }

  /** Ends everything under way. Fails with the first failure of a turn's script, so that no test misses it. */
  close() {
    // Later calls get the same promise, and with it the same failure.
    this.#closing ??= this.#close();
    return this.#closing;
  }

  async #close() {
    const reason = new Error('The stand-in service has been closed.');
    this.#requests.close(reason);
    this.remote.close(reason);
    // Closing comes first so that no new connection is let in while the present ones are cut. Its
    // callback waits for all connections to end, which is why it is awaited only after the sockets
    // below are destroyed.
    const closed = new Promise(resolve => this.#server.close(resolve));
    this.#server.closeAllConnections();
    for (const socket of this.#upgrades) socket.destroy();
    await closed;
    if (this.#scriptFailure) throw this.#scriptFailure;
  }

  async #handle(incoming: IncomingMessage, response: ServerResponse) {
    let request;
    try {
      request = await receiveRequest(incoming);
    } catch {
      // The client left before it had sent all.
      return void response.destroy();
    }
    // Noted before any hold, so a test can see a request arrive while it is still waiting. A
    // scripted answer is also chosen and counted here, not when the hold ends.
    const scripted = this.#receive(request);
    const held = this.#held.findIndex(({ path }) => request.path.startsWith(path));
    // Taken out before the wait, so the next request with this path isn't caught by the same hold.
    // If it was released beforehand, it is still used up, but without a real wait.
    if (held !== -1) await this.#held.splice(held, 1)[0].released;
    if (scripted) return sendAnswer(response, scripted);
    // Kept out of the route table because a stream is written bit by bit, whereas a route returns
    // one whole answer.
    if (request.method === 'POST' && request.path === '/api/chat/stream') {
      return await this.#stream(request, response);
    }
    sendAnswer(response, this.#answerTo(request));
  }

  async #upgrade(incoming: IncomingMessage, socket: Duplex, head: Buffer) {
    // Without a listener, an error on the socket would be thrown and end the process.
    socket.on('error', () => socket.destroy());
    socket.on('close', () => this.#upgrades.delete(socket));
    this.#upgrades.add(socket);
    const request = await receiveRequest(incoming);
    const scripted = this.#receive(request);
    if (scripted) return refuseUpgrade(socket, scripted);
    if (!this.signIn.accepts(request.headers)) return refuseUpgrade(socket, notSignedIn);
    this.remote.connect(request, incoming, socket, head);
  }

  /** Notes the request; answers what was scripted for it, if anything. */
  #receive(request: ReceivedRequest) {
    this.#requests.add(request);
    // The oldest entry with uses left wins, so two answers for the same path are given in the
    // order they were added.
    const scripted = this.#answers.find(({ path, times }) => times > 0 && request.path.startsWith(path));
    if (scripted) scripted.times -= 1;
    return scripted?.answer;
  }

  #answerTo(request: ReceivedRequest): Answer {
    // A string must equal the whole path, and the method must fit too: a POST to `/api/health`
    // ends in the 404 below.
    const route = this.#routes.find(
      ({ method, path }) =>
        method === request.method &&
        (typeof path === 'string' ? path === request.path : path.test(request.path)),
    );
    if (!route) return failure(404, `Nothing answers ${request.method} ${request.path}.`);
    if (route.signedIn && !this.signIn.accepts(request.headers)) return notSignedIn;
    // `Object` returns its argument unchanged only for objects, so null, a missing body, text and
    // numbers are refused here. Arrays pass.
    if (request.method === 'POST' && Object(request.body) !== request.body) return notJson;
    return route.answer(request);
  }

  async #stream(request: ReceivedRequest<ChatRequest>, response: ServerResponse) {
    if (!this.signIn.accepts(request.headers)) return sendAnswer(response, notSignedIn);
    if (!Array.isArray(request.body?.messages)) return sendAnswer(response, notJson);
    // Taken only after both checks above, so a refused request leaves the script for the next
    // stream.
    const script = this.#scripts.shift() ?? ((turn: Turn) => friendlyAgent(turn, this.url));
    if (typeof script !== 'function') return sendAnswer(response, script);
    const turn = new Turn(request.body, response, {
      pace: this.#pace,
      model: answeringModel(request.body.model ?? '', this.bootstrap.models),
    });
    this.#turnBySessionId.set(turn.sessionId, turn);
    try {
      await script(turn);
    } catch (error) {
      // A client that leaves makes the turn's pending calls throw this; it is a normal end.
      if (!(error instanceof ClientLeftError)) this.#reportFailure(turn, error);
    } finally {
      // From here on, a late tool result for this session gets a 404.
      this.#turnBySessionId.delete(turn.sessionId);
      turn.end();
    }
  }

  #reportFailure(turn: Turn, error: unknown) {
    // Recorded before the check below, so a failure after the client has left still comes out in
    // `close`. Only the first is kept.
    this.#scriptFailure ??= error;
    // Sending an event on an aborted turn would throw again.
    if (turn.signal.aborted) return;
    const message = `The script of this turn failed: ${error instanceof Error ? error.message : String(error)}`;
    turn.event('error', { message, retryable: false, statusCode: 500 });
  }

  #takeToolResult(request: ReceivedRequest): Answer {
    // `/api/tool-result/abc` splits into an empty string, `api`, `tool-result` and `abc`, so the
    // session id is at index 3.
    const turn = this.#turnBySessionId.get(request.path.split('/')[3]);
    if (!turn) return failure(404, 'Session not found');
    return turn.receive(request.body) ? { body: {} } : failure(404, 'Tool request not found');
  }

  #title({ messages }: TitleRequest): Answer {
    if (!Array.isArray(messages)) return notJson;
    return { body: { title: titleOf(messages), model: answeringModel('auto', this.bootstrap.models).value } };
  }

  #summary({ messages, model }: ChatRequest): Answer {
    if (!Array.isArray(messages)) return notJson;
    const { value } = answeringModel(model ?? '', this.bootstrap.models);
    return { body: { summary: summarise(messages), model: value } };
  }
}

/**
 * The methods above read these two only when a request comes in, by which time the module has been
 * fully evaluated.
 */
const notSignedIn = failure(401, 'Sign in to use the service.');
const notJson = failure(400, 'The request body is not what this endpoint takes.');
