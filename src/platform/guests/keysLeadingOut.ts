import { setTimeout as sleep } from 'node:timers/promises';
import type { WithheldKey } from '../line/guestMessage.ts';
import type { GuestFrames } from './guestFrames.ts';

/** The application's page may be stuck, or a frame. Nobody else is kept for it. */
const LONGEST_WAIT_MS = 3000;
export const inTime = <Answer>(answer: Promise<Answer>) =>
  Promise.race([answer.catch(() => undefined), sleep(LONGEST_WAIT_MS, undefined, { ref: false })]);

interface KeysLeadingOutNeeds {
  frames: GuestFrames;
  /** Once the application has dealt with all that it was told; just now with a key that leads out? */
  isKeyboardInPage(isLedOut: boolean): Promise<boolean>;
  /** Wherever the keyboard is. */
  pressAgain(key: WithheldKey): Promise<unknown>;
}

/** Behind a key that leads out of a page, what is typed must not get into it, however busy it keeps itself. It waits here until
 *  the application has dealt with that key, and is pressed again. */
export class KeysLeadingOut {
  readonly #needs: KeysLeadingOutNeeds;
  #waiting: WithheldKey[] = [];
  /** One has come since the application was asked. */
  #isLed = false;
  #isFollowing = false;

  constructor(needs: KeysLeadingOutNeeds) {
    this.#needs = needs;
  }

  add(key: WithheldKey) {
    // A stuck frame told of it too late. Behind the next key that leads out, nobody would expect it any more.
    if (!this.#isFollowing) return;
    this.#waiting.push(key);
    // A busy frame tells late.
    this.#waiting.sort((a, b) => a.at - b.at);
  }

  /** The application has just been told of a key that leads out. */
  async follow() {
    const { frames, isKeyboardInPage, pressAgain } = this.#needs;
    this.#isLed = true;
    if (this.#isFollowing) return;
    this.#isFollowing = true;
    // The frame that had the key has seen to itself.
    void frames.withhold('all');
    let isOver;
    do {
      const answer = isKeyboardInPage(this.#isLed);
      this.#isLed = false;
      const isInPage = await inTime(answer);
      const isHeard = inTime(frames.withhold(isInPage ? 'new' : 'all'));
      // The page would take them for others.
      if (isInPage) await isHeard;
      // Behind any key but a letter, the keyboard may be elsewhere.
      const last = this.#waiting.findIndex(
        ({ key, ctrlKey, metaKey, isUp }) => !isUp && (key.length > 1 || ctrlKey || metaKey),
      );
      const keys = this.#waiting.splice(0, last < 0 ? Infinity : last + 1);
      // Without an answer nobody knows where they would go.
      if (isInPage === undefined) this.#waiting = [];
      else await inTime(Promise.all(keys.map(pressAgain)));
      await isHeard;
      // The next ones would overtake those that still wait.
      const isNext = !this.#isLed && this.#waiting.length === 0;
      isOver = isNext && (await inTime(frames.stopWithholding()));
    } while (isOver === false || this.#isLed || this.#waiting.length > 0);
    // A frame that is stuck hears of it later.
    if (!isOver) void frames.withhold('none');
    this.#isFollowing = false;
  }
}
