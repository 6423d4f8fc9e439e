/** As long as the client itself waits for an answer. */
const LONGEST_SILENCE_MS = 60_000;

/**
 * How long a server has left everybody without an answer who tried to connect it: chats and settings, stopped attempts
 * included. What passes during several attempts counts once.
 */
export class Silence {
  /** A chat has told its user. */
  isTold = false;
  #tooLong = new AbortController();
  #lastedMs = 0;
  #attempts = 0;
  #countedUntil = 0;
  #timer: NodeJS.Timeout | undefined;

  /** Fires when nobody should be kept waiting any more. */
  get tooLong(): AbortSignal {
    return this.#tooLong.signal;
  }

  beginAttempt(): void {
    this.#attempts += 1;
    this.#count(this.#lastedUntilNow());
  }

  /** Nothing is known of an attempt that was stopped. */
  endAttempt(outcome: 'answered' | 'timed out' | 'stopped'): void {
    const lastedMs = { answered: 0, 'timed out': LONGEST_SILENCE_MS, stopped: this.#lastedUntilNow() };
    this.#attempts -= 1;
    this.#count(lastedMs[outcome]);
  }

  #lastedUntilNow() {
    const isCounting = this.#timer !== undefined;
    return this.#lastedMs + (isCounting ? performance.now() - this.#countedUntil : 0);
  }

  #count(lastedMs: number) {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#lastedMs = lastedMs;
    this.#countedUntil = performance.now();
    if (lastedMs === 0) {
      this.isTold = false;
      if (this.tooLong.aborted) this.#tooLong = new AbortController();
    }
    if (lastedMs >= LONGEST_SILENCE_MS) this.#tooLong.abort();
    else if (this.#attempts > 0)
      this.#timer = setTimeout(() => this.#tooLong.abort(), LONGEST_SILENCE_MS - lastedMs).unref();
  }
}
