import type { Off } from '../protocol/values/off.ts';

/** One kind of event. A listener that throws is reported and keeps nobody else from hearing. */
export class Emitter<Arguments extends unknown[] = []> {
  readonly #listeners = new Set<(...args: Arguments) => void>();

  readonly on = (fn: (...args: Arguments) => void): Off => {
    // The same function may subscribe twice; each Off ends its own subscription only.
    const listener = (...args: Arguments) => fn(...args);
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  emit(...args: Arguments) {
    for (const listener of [...this.#listeners]) {
      try {
        listener(...args);
      } catch (error) {
        console.error(error);
      }
    }
  }
}
