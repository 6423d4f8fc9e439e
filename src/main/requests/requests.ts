import type { MainChannels } from '../../platform/platform.ts';
import { isObject } from '../../protocol/values.ts';
import type { MainWindow } from '../mainWindow.ts';

type Channel = `desktop:${string}`;

/** Answers the page of the main window, and nobody else. Handlers check what they are given: the page may be wrong. */
export class Requests {
  readonly #channels: MainChannels;
  readonly #mainWindow: MainWindow;
  readonly #changesUnderWay: Set<Promise<unknown>>;

  constructor(channels: MainChannels, mainWindow: MainWindow, changesUnderWay: Set<Promise<unknown>>) {
    this.#channels = channels;
    this.#mainWindow = mainWindow;
    this.#changesUnderWay = changesUnderWay;
  }

  /** Any other caller gets the refusal. */
  answer(
    handlers: Record<Channel, (...args: any[]) => unknown>,
    refusal = 'Browser IPC is restricted to the desktop renderer.',
  ): void {
    for (const [channel, handler] of Object.entries(handlers)) {
      this.#channels.handle(channel, (from, ...args) => {
        if (from.window !== this.#mainWindow.current) throw new Error(refusal);
        return handler(...args);
      });
    }
  }

  /** For requests with one record as their only argument; without it they get an empty one. */
  answerRecords(handlers: Record<Channel, (input: any) => unknown>): void {
    for (const [channel, handler] of Object.entries(handlers)) {
      this.answer({ [channel]: (input: unknown) => handler(isObject(input) ? input : {}) });
    }
  }

  /** The same, for what changes files of the user's: the application doesn't end in the middle of it. */
  answerChanges(handlers: Record<Channel, (input: any) => unknown>): void {
    const tracked = Object.entries(handlers).map(([channel, handler]) => [
      channel,
      (input: object) => {
        const change = (async () => handler(input))();
        this.#changesUnderWay.add(change);
        const forget = () => this.#changesUnderWay.delete(change);
        change.then(forget, forget);
        return change;
      },
    ]);
    this.answerRecords(Object.fromEntries(tracked));
  }
}
