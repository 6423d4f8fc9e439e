import type { ClickedLink } from '../protocol/conversation/clickedLink.ts';

const CLICK_LASTS_MS = 5000;

/** Which file the user has opened from a reply. It is known before the page learns of the click. */
export class LastClick {
  #link: ClickedLink | null = null;
  #at = 0;

  note(link: ClickedLink | null) {
    this.#link = link;
    this.#at = performance.now();
  }

  /** The path, if the user has just clicked its link in this conversation. Each click counts once. */
  takePath(sessionId: unknown): string | undefined {
    const link = this.#link;
    this.#link = null;
    if (!link || link.sessionId !== sessionId) return undefined;
    return performance.now() - this.#at < CLICK_LASTS_MS ? link.path : undefined;
  }
}
