import type { NewWindowEvent } from './controlledFrame.ts';

type Window = NewWindowEvent['window'];

/** A page may open any number of windows, and each of them is a page of its own. */
const MOST_WAITING = 8;
const LONGEST_WAIT_MS = 10_000;

/** Windows that pages have opened, on their way into a tab. Their requests have been made already: whoever shows such an
 *  address next takes over the window, rather than ask for the same once more. */
export class OpenedWindows {
  readonly #waiting = new Set<{ url: string; partition: string; window: Window }>();

  add(url: string, partition: string, window: Window) {
    if (!/^(https?:|about:blank$)/i.test(url) || this.#waiting.size >= MOST_WAITING) return window.discard();
    const waiting = { url, partition, window };
    this.#waiting.add(waiting);
    setTimeout(() => {
      if (this.#waiting.delete(waiting)) window.discard();
    }, LONGEST_WAIT_MS);
  }

  take(url: string, partition: string): Window | undefined {
    for (const waiting of this.#waiting) {
      if (waiting.url !== url || waiting.partition !== partition) continue;
      this.#waiting.delete(waiting);
      return waiting.window;
    }
    return undefined;
  }
}
