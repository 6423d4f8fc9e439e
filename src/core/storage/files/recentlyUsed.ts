/** Keeps what was used last, up to a size in bytes. The newest stays whatever its size. */
export class RecentlyUsed<Value> {
  readonly #limit: number;
  /**
   * A Map keeps the order of insertion, so the first key is the one unused for longest.
   */
  readonly #entryByKey = new Map<string, { value: Value; bytes: number }>();
  #bytes = 0;

  constructor(limit: number) {
    this.#limit = limit;
  }

  get keys(): string[] {
    return [...this.#entryByKey.keys()];
  }

  get(key: string): Value | undefined {
    const entry = this.#entryByKey.get(key);
    if (!entry) return undefined;
    // Setting a key that is still there would leave it in its old position.
    this.#entryByKey.delete(key);
    this.#entryByKey.set(key, entry);
    return entry.value;
  }

  set(key: string, value: Value, bytes: number): void {
    // An entry being replaced must not count twice.
    this.delete(key);
    // With a limit of 10 and entries of 4 and 5 bytes, adding 3 drops only the 4.
    for (const oldest of this.#entryByKey.keys()) {
      if (this.#bytes + bytes <= this.#limit) break;
      this.delete(oldest);
    }
    this.#entryByKey.set(key, { value, bytes });
    this.#bytes += bytes;
  }

  delete(key: string): void {
    this.#bytes -= this.#entryByKey.get(key)?.bytes ?? 0;
    this.#entryByKey.delete(key);
  }
}
