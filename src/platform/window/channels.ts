/*
 * Takes calls from the pages of all connected windows and passes each to the one handler
 * registered for its channel. Requests and one-way messages have separate tables, so one name may
 * serve in both. Calls in progress are collected in a set that `idle` waits on. Handlers are
 * looked up when a call arrives, so they may be registered after `connect`.
 */
import type { Caller, MainChannels } from '../platform.ts';
import type { WindowHost } from './windowHost.ts';

/** The application's requests and one-way messages. Only the main frame of a window reaches them. */
export class Channels implements MainChannels {
  readonly #requestHandlers = new Map<string, (from: Caller, ...args: any[]) => unknown>();
  readonly #messageHandlers = new Map<string, (from: Caller, ...args: any[]) => void | Promise<void>>();
  readonly #running = new Set<Promise<unknown>>();

  handle(channel: string, fn: (from: Caller, ...args: any[]) => unknown) {
    if (this.#requestHandlers.has(channel))
      throw new Error(`The channel "${channel}" has a handler already.`);
    this.#requestHandlers.set(channel, fn);
  }

  on(channel: string, fn: (from: Caller, ...args: any[]) => void | Promise<void>) {
    if (this.#messageHandlers.has(channel))
      throw new Error(`The channel "${channel}" has a listener already.`);
    this.#messageHandlers.set(channel, fn);
  }

  connect(host: WindowHost) {
    // Made once for each window, so a handler gets the same object with every call from it.
    const caller: Caller = { page: host.page, window: host.window };
    host.link.handle('invoke', (channel: string, args: unknown[]) =>
      this.#track(this.#invoke(caller, channel, args)),
    );
    host.link.handle('post', (channel: string, args: unknown[]) => {
      const handler = this.#messageHandlers.get(channel);
      if (!handler) throw new Error(`No handler registered for '${channel}'`);
      return this.#track(Promise.resolve(handler(caller, ...args)));
    });
  }

  /** Resolves when every call that has arrived is done. */
  async idle() {
    // Calls may arrive during the wait, so the set is looked at again until it is empty. Failed
    // calls count as done.
    while (this.#running.size) await Promise.allSettled(this.#running);
  }

  async #invoke(caller: Caller, channel: string, args: unknown[]) {
    try {
      const handler = this.#requestHandlers.get(channel);
      if (!handler) throw new Error(`No handler registered for '${channel}'`);
      return await handler(caller, ...args);
    } catch (error) {
      // The text carries the original error, as in `Error invoking remote method 'save': Error:
      // disk full`.
      throw new Error(`Error invoking remote method '${channel}': ${String(error)}`, { cause: error });
    }
  }

  #track<Result>(call: Promise<Result>): Promise<Result> {
    this.#running.add(call);
    const done = () => this.#running.delete(call);
    // Both outcomes are handled here, so this branch raises no unhandled rejection; the caller
    // gets the original promise and its failure.
    call.then(done, done);
    return call;
  }
}
