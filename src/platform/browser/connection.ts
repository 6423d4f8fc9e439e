import type { Readable, Writable } from 'node:stream';
import type { Off } from '../../protocol/values/off.ts';

type EventHandler = (params: any) => void;

/** The browser, a page or a frame went away while somebody still waited for its answer. */
export class ConnectionClosedError extends Error {
  override name = 'ConnectionClosedError';
}

/** For requests whose answer nobody needs. A page, frame or request may go away at any moment, which is no fault;
 *  everything else is reported. */
export function unlessGone(work: Promise<unknown>) {
  work.catch(error => {
    if (!meansGone(error)) console.error('The browser did not obey:', error);
  });
}

/** True for what the browser answers about something that has gone meanwhile. */
export function meansGone(error: unknown): boolean {
  return (
    error instanceof ConnectionClosedError ||
    /target (crashed|closed)|navigated or closed|target navigated|InterceptionId|not attached|with given id|context|could not find object|promise was collected/i.test(
      (error as Error).message,
    )
  );
}

const UNKNOWN_SESSION = -32001;

type PendingCall = { method: string; resolve(result: any): void; reject(error: Error): void };

/** The debugging pipe to Chromium: JSON messages, each ended by a zero byte. */
export class Connection {
  /** The browser's own session; the others come from `session(id)`. */
  readonly browser: Session;
  readonly #sessionById = new Map<string, Session>();
  readonly #closeListeners = new Set<() => void>();
  readonly #output: Writable;
  #lastId = 0;
  #closed = false;
  /** Pieces of a message whose end has not come yet; a screenshot arrives in hundreds of them. */
  #pieces: Buffer[] = [];

  constructor(output: Writable, input: Readable) {
    this.#output = output;
    this.browser = new Session(this, undefined);
    input.on('data', (chunk: Buffer) => this.#read(chunk));
    for (const stream of [input, output]) {
      stream.on('close', () => this.close());
      stream.on('error', () => this.close());
    }
  }

  get closed() {
    return this.#closed;
  }

  onClose(fn: () => void): Off {
    this.#closeListeners.add(fn);
    return () => this.#closeListeners.delete(fn);
  }

  /** The session that `Target.attachToTarget` or `Target.attachedToTarget` named. */
  session(sessionId: string): Session {
    let session = this.#sessionById.get(sessionId);
    if (!session) {
      session = new Session(this, sessionId);
      // Asked for after the connection closed: nobody would ever end what it starts.
      if (this.#closed) session.end('The browser has closed.');
      else this.#sessionById.set(sessionId, session);
    }
    return session;
  }

  /** Used by sessions only. */
  write(message: object): number {
    const id = ++this.#lastId;
    this.#output.write(JSON.stringify({ id, ...message }) + '\0');
    return id;
  }

  close() {
    if (this.#closed) return;
    this.#closed = true;
    for (const session of this.#sessionById.values()) session.end('The browser has closed.');
    this.#sessionById.clear();
    this.browser.end('The browser has closed.');
    for (const listener of [...this.#closeListeners]) listener();
  }

  #read(chunk: Buffer) {
    let start = 0;
    for (let end; (end = chunk.indexOf(0, start)) >= 0; start = end + 1) {
      this.#pieces.push(chunk.subarray(start, end));
      const text = Buffer.concat(this.#pieces).toString();
      this.#pieces = [];
      this.#dispatch(JSON.parse(text));
    }
    if (start < chunk.length) this.#pieces.push(chunk.subarray(start));
  }

  #dispatch(message: any) {
    if (message.error?.code === UNKNOWN_SESSION) return this.#endSessionAwaiting(message.id);
    const session = message.sessionId ? this.#sessionById.get(message.sessionId) : this.browser;
    session?.receive(message);
    if (message.method === 'Target.detachedFromTarget') {
      const { sessionId } = message.params;
      this.#endSession(this.#sessionById.get(sessionId));
    }
  }

  /** A page can go before anybody here has its session. Then nothing but this answer tells, and it names no session. */
  #endSessionAwaiting(callId: number) {
    this.#endSession([...this.#sessionById.values()].find(session => session.awaits(callId)));
  }

  #endSession(session: Session | undefined) {
    if (!session) return;
    this.#sessionById.delete(session.id!);
    session.end('The page has closed.');
  }
}

/** One client of one target. */
export class Session {
  readonly id: string | undefined;
  readonly #connection: Connection;
  readonly #pending = new Map<number, PendingCall>();
  readonly #handlersByMethod = new Map<string, Set<EventHandler>>();
  readonly #endListeners = new Set<() => void>();
  #ended: string | null = null;

  constructor(connection: Connection, id: string | undefined) {
    this.#connection = connection;
    this.id = id;
  }

  get ended() {
    return this.#ended !== null;
  }

  /** Rejects with the protocol's message, or with ConnectionClosedError once the target is gone. */
  send(method: string, params: object = {}): Promise<any> {
    return new Promise((resolve, reject) => {
      if (this.#ended !== null) return reject(new ConnectionClosedError(this.#ended));
      const id = this.#connection.write({ method, params, sessionId: this.id });
      this.#pending.set(id, { method, resolve, reject });
    });
  }

  /** `*` hears every event, with (method, params) as one object. */
  on(method: string, fn: EventHandler): Off {
    let handlers = this.#handlersByMethod.get(method);
    if (!handlers) this.#handlersByMethod.set(method, (handlers = new Set()));
    handlers.add(fn);
    return () => handlers.delete(fn);
  }

  onEnd(fn: () => void): Off {
    this.#endListeners.add(fn);
    return () => this.#endListeners.delete(fn);
  }

  /** Used by the connection only. */
  awaits(callId: number) {
    return this.#pending.has(callId);
  }

  /** Used by the connection only. */
  receive(message: any) {
    if (message.id !== undefined) {
      const call = this.#pending.get(message.id);
      this.#pending.delete(message.id);
      if (message.error) call?.reject(new Error(message.error.message));
      else call?.resolve(message.result);
      return;
    }
    for (const handler of [...(this.#handlersByMethod.get(message.method) ?? [])]) handler(message.params);
    for (const handler of [...(this.#handlersByMethod.get('*') ?? [])]) {
      handler({ method: message.method, params: message.params });
    }
  }

  /** Used by the connection only. */
  end(reason: string) {
    if (this.#ended !== null) return;
    this.#ended = reason;
    for (const call of this.#pending.values()) call.reject(new ConnectionClosedError(reason));
    this.#pending.clear();
    for (const listener of [...this.#endListeners]) listener();
  }
}
