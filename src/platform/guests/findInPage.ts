import type { GuestFrames } from './guestFrames.ts';
import type { FoundInFrame } from '../line/guestMessage.ts';

/** Searches all frames as if they were one document. */
export class FindInPage {
  readonly #frames: GuestFrames;
  #text = '';
  #current = -1;
  #latest: object | null = null;

  constructor(frames: GuestFrames) {
    this.#frames = frames;
  }

  /** Null when another search has begun meanwhile. */
  async find(text: string, { forward, findNext }: { forward: boolean; findNext: boolean }) {
    const search = (this.#latest = {});
    // Searched again at each step: the page may have changed since.
    const results = await this.#frames.evaluateInEach<FoundInFrame>(`finder.search(${JSON.stringify(text)})`);
    if (this.#latest !== search) return null;
    const matches = results.reduce((sum, { result }) => sum + result.matches, 0);
    if (matches === 0) this.#current = -1;
    else if (findNext && text === this.#text && this.#current >= 0) {
      this.#current = (this.#current + (forward ? 1 : -1) + matches) % matches;
    } else {
      // The first frame that has any goes on from where the user is reading.
      this.#current = results.find(({ result }) => result.matches > 0)!.result.next;
    }
    this.#text = text;
    let index = this.#current;
    await Promise.all(
      results.map(({ frame, result }) => {
        const isHere = index >= 0 && index < result.matches;
        const shown = this.#frames.evaluateIn(frame, `finder.show(${isHere ? index : -1})`).catch(() => {});
        index -= result.matches;
        return shown;
      }),
    );
    return this.#latest === search ? { activeMatchOrdinal: this.#current + 1, matches } : null;
  }

  async stop() {
    this.#latest = null;
    this.#text = '';
    this.#current = -1;
    await this.#frames.evaluateInEach('finder.clear()');
  }
}
