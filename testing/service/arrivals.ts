/** What has come in so far, in order, and a way to wait for what is still to come. */
export class Arrivals<T> {
  readonly list: T[] = [];
  readonly #waiting = new Set<{ look: () => boolean; reject: (reason: Error) => void }>();
  #closed: Error | undefined;

  add(item: T) {
    this.list.push(item);
    for (const waiter of this.#waiting) if (waiter.look()) this.#waiting.delete(waiter);
  }

  /** The first match (or the `count`th one), whether it has come in already or is still to come. */
  find(matches: (item: T) => boolean, count = 1): Promise<T> {
    const found = new Promise<T>((resolve, reject) => {
      const look = () => {
        const match = this.list.filter(matches)[count - 1];
        if (match === undefined) return false;
        resolve(match);
        return true;
      };
      if (look()) return;
      if (this.#closed) reject(this.#closed);
      else this.#waiting.add({ look, reject });
    });
    // A test that has ended no longer listens; the wait it left behind is not an error of its own.
    found.catch(() => {});
    return found;
  }

  close(reason: Error) {
    this.#closed = reason;
    for (const waiter of this.#waiting) waiter.reject(reason);
    this.#waiting.clear();
  }
}
