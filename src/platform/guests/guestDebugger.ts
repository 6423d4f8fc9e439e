import { ConnectionClosedError, type Connection, type Session, unlessGone } from '../browser/connection.ts';
import { Emitter } from '../emitter.ts';
import type { GuestDebugger } from '../platform.ts';

interface DebuggerNeeds {
  connection: Connection;
  targetId: string;
  reload(ignoreCache: boolean): void;
  /** Somebody else than the user is about to do something in the page. */
  acts(): void;
  /** Input that is dispatched from now on is not the user's, until the returned function is called. */
  inputBegins(): () => void;
}

/** Chromium lets any number of clients in; here one at a time holds the page, beside the layer's own session. */
export class PageDebugger implements GuestDebugger {
  /** The user's developer tools are open on the page. */
  devToolsOpen = false;
  readonly #needs: DebuggerNeeds;
  readonly #detached = new Emitter();
  readonly #message = new Emitter<[method: string, params: any]>();
  /** Attaching takes a moment; what is sent meanwhile waits for it. */
  #session: Promise<Session> | null = null;

  constructor(needs: DebuggerNeeds) {
    this.#needs = needs;
  }

  readonly onDetach = this.#detached.on;
  readonly onMessage = this.#message.on;

  attached() {
    return this.#session !== null || this.devToolsOpen;
  }

  attach() {
    if (this.attached()) throw new Error('Another debugger is already attached to this page.');
    const opening = this.#open();
    this.#session = opening;
    opening.then(
      session => {
        session.on('*', ({ method, params }) => {
          if (this.#session === opening) this.#message.emit(method, params);
        });
        session.onEnd(() => this.#end(opening));
      },
      () => this.#end(opening),
    );
  }

  detach() {
    const session = this.#session;
    if (!session) return;
    this.#end(session);
    const { browser } = this.#needs.connection;
    unlessGone(session.then(({ id }) => browser.send('Target.detachFromTarget', { sessionId: id })));
  }

  async send(method: string, params: { ignoreCache?: boolean } = {}): Promise<any> {
    const opening = this.#session;
    if (!opening) throw new Error('The debugger is not attached to this page.');
    const session = await opening;
    if (this.#session !== opening) throw new ConnectionClosedError('The debugger was detached.');
    this.#needs.acts();
    // The protocol's own method reloads the page around the guest, which is the whole application.
    if (method === 'Page.reload') {
      this.#needs.reload(params.ignoreCache === true);
      return {};
    }
    if (!method.startsWith('Input.')) return session.send(method, params);
    const inputEnds = this.#needs.inputBegins();
    try {
      return await session.send(method, params);
    } finally {
      inputEnds();
    }
  }

  async #open(): Promise<Session> {
    const { connection, targetId } = this.#needs;
    const { sessionId } = await connection.browser.send('Target.attachToTarget', { targetId, flatten: true });
    return connection.session(sessionId);
  }

  #end(session: Promise<Session>) {
    if (this.#session !== session) return;
    this.#session = null;
    this.#detached.emit();
  }
}
