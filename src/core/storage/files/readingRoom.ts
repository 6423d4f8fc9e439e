/**
 * How much may still be read of a folder that others have filled: a small repository can hold files of many gigabytes,
 * which nobody could keep in memory.
 */
export class ReadingRoom {
  #bytes = 64 * 1024 * 1024;

  /** Fails for a file that has no room left. Smaller ones may still have some. */
  take(size: number): void {
    if (size > this.#bytes) throw new Error('It is too large, or there are too many large files beside it.');
    this.#bytes -= size;
  }
}
