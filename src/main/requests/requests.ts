import type { MainChannels } from '../../platform/platform.ts';
import { isObject } from '../../protocol/values.ts';
import type { MainWindow } from '../mainWindow.ts';

type Channel = `desktop:${string}`;

/** Answers the page of the main window, and nobody else. Handlers check what they are given: the page may be wrong. */
export class Requests {
  readonly #channels: MainChannels;
  readonly #mainWindow: MainWindow;

  constructor(channels: MainChannels, mainWindow: MainWindow) {
    this.#channels = channels;
    this.#mainWindow = mainWindow;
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
}
