/*
 * Keeps highlighted code by language, theme and text in one Map, whose order is the order of use.
 * A request enters as a pending promise, becomes HTML when it resolves, and then counts towards
 * the size that #trim holds within the capacity.
 */
import type { HighlightOptions } from './highlightWorker.ts';

type Entry = { status: 'pending'; promise: Promise<string> } | { status: 'resolved'; html: string };

/** Characters of HTML and its keys: some hundred long files. */
const CAPACITY = 16_000_000;

/** Remembers highlighted code, so that what was shown before has its colours at once. Those used last stay longest. */
export class HighlightCache {
  readonly #highlight: (code: string, options: HighlightOptions) => Promise<string>;
  readonly #capacity: number;
  readonly #entries = new Map<string, Entry>();
  #size = 0;

  constructor(highlight: (code: string, options: HighlightOptions) => Promise<string>, capacity = CAPACITY) {
    this.#highlight = highlight;
    this.#capacity = capacity;
  }

  async highlight(code: string, options: HighlightOptions): Promise<string> {
    const key = keyOf(code, options);
    const known = this.#entries.get(key);
    if (known) {
      // A Map keeps the place of a key that is set again, so only deleting it first moves it to
      // the end.
      this.#entries.delete(key);
      this.#entries.set(key, known);
      return known.status === 'resolved' ? known.html : known.promise;
    }
    const promise = this.#highlight(code, options);
    // Stored before the wait, so that others who ask meanwhile get the same promise.
    this.#entries.set(key, { status: 'pending', promise });
    try {
      const html = await promise;
      this.#entries.set(key, { status: 'resolved', html });
      this.#size += key.length + html.length;
      this.#trim();
      return html;
    } catch (error) {
      // The next one to ask tries again.
      this.#entries.delete(key);
      throw error;
    }
  }

  /**
   * Answers without waiting, for use while drawing; it does not count as a use and leaves the
   * order alone.
   */
  get(code: string, options: HighlightOptions): string {
    const entry = this.#entries.get(keyOf(code, options));
    return entry?.status === 'resolved' ? entry.html : '';
  }

  #trim() {
    for (const [key, entry] of this.#entries) {
      if (this.#size <= this.#capacity) return;
      // Its size has not been added yet, so removing it would free nothing.
      if (entry.status === 'pending') continue;
      this.#entries.delete(key);
      this.#size -= key.length + entry.html.length;
    }
  }
}

function keyOf(code: string, options: HighlightOptions) {
  const { lang } = options;
  const theme = 'theme' in options ? options.theme : `${options.themes.light}/${options.themes.dark}`;
  return `${lang}\n${theme}\n${code}`;
}
