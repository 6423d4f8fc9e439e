import { hasGoneOn } from '../../keyboard/lastInput.ts';
import type { ReadingPosition } from './readingPosition.ts';
import { TextPlace } from './textPlace.ts';

/** So near to the end, the view follows again, and the way down needs no button. */
const FOLLOW_THRESHOLD_PX = 80;
/** So far from the end, it offers the button. */
const JUMP_BUTTON_THRESHOLD_PX = 200;

/** At the end, or at the place to return to. */
const TOLERANCE = 1;
const RESTORE_ATTEMPTS = 12;
const RESTORE_IDLE_FRAMES = 3;
/** Scrolling by key or scroll bar is animated; until it has rested this long, nobody knows where it leads. */
const REST_MS = 150;
/** PageUp in a message leads up for certain, however late a busy page begins with it. */
const LATE_START_MS = 1000;
/** So much of the view may be room that rows have left: while more rows are coming, and afterwards. */
const MOST_ROOM = { growing: 0.75, ended: 0.2 };

const SCROLL_KEYS = ['ArrowUp', 'ArrowDown', 'PageUp', 'PageDown', 'Home', 'End', ' ', 'Spacebar'];
const INTERACTIVE =
  'a, button, input, select, textarea, [contenteditable="true"], [role="button"], [role="textbox"]';
/** What shows more or less of itself by a click. */
const OPENS_MORE = '[aria-expanded], [data-clickable]';
const INTENT_EVENTS = ['wheel', 'touchmove', 'pointerdown', 'keydown', 'focusin'] as const;

type Settling = { movedUp: boolean; until: number };
/** What the reader looks at, this far below the top of the window, while the view is scrolled to there. */
type Reading = { place: TextPlace; top: number; scrollTop: number; pressedAt: number };
type Restore = { position: ReadingPosition; attempts: number; idleFrames: number };

/** Keeps a transcript at its end while it grows, lets go when its reader scrolls away, and brings the reader back to
 *  where they were in another conversation. */
export class ScrollFollow {
  readonly #container: () => HTMLElement | null;
  readonly #onAwayChange: (away: boolean) => void;
  readonly #threshold: number;
  #following = true;
  /** After wheeling up, only the very end is taken as the wish to follow again. */
  #intent: 'none' | 'up' | 'returning' = 'none';
  #firstPaint = true;
  /** The height that a smooth scroll leads to, while it is under way. */
  #smoothTo: number | null = null;
  #restore: Restore | null = null;
  #away = false;

  /** The reader was following and has just pressed a key or the scroll bar. */
  #settling: Settling | null = null;
  #pointerIsDown = false;
  #lastTop = 0;
  #lastHeight = 0;

  #checkFrame = 0;
  #contentFrame = 0;
  #restTimer: ReturnType<typeof setTimeout> | undefined;
  #stopWatching = () => {};
  #observeRows = () => {};
  /** Lies at the end of the view and keeps it from moving up when rows fold: the next rows fill the room they leave. */
  readonly #held = document.createElement('div');
  #isGrowing = false;
  /** The room at the end closes by itself, as nothing more will fill it. */
  #isClosingRoom = false;
  #layout = '';
  #reading: Reading | null = null;
  /** The texts have wrapped anew, and rows may still be finding their heights. */
  #keepsReading = false;

  constructor(
    container: () => HTMLElement | null,
    onAwayChange: (away: boolean) => void,
    threshold = FOLLOW_THRESHOLD_PX,
  ) {
    this.#container = container;
    this.#onAwayChange = onAwayChange;
    this.#threshold = threshold;
    Object.assign(this.#held.style, { position: 'absolute', width: '1px', height: '1px' });
  }

  /** Another conversation is about to be drawn. */
  begin(position: ReadingPosition | null) {
    this.#cancelFrames();
    const restores = position !== null && !position.followBottom;
    this.#restore = restores ? { position, attempts: 0, idleFrames: 0 } : null;
    this.#following = !restores;
    this.#intent = restores ? 'returning' : 'none';
    this.#firstPaint = !restores;
    this.#smoothTo = null;
    this.#settling = null;
    this.#isClosingRoom = false;
    this.#reading = null;
    this.#held.remove();
    this.#setAway(false);
  }

  /** Listens to the container until `unwatch`. */
  watch() {
    const container = this.#container();
    if (!container) return;
    const check = () => this.#scheduleCheck();
    const onIntent = (event: Event) => this.#onIntent(event, container);
    const onRelease = () => {
      if (!this.#pointerIsDown) return;
      this.#pointerIsDown = false;
      if (this.#settling) this.#settling.until = performance.now() + REST_MS;
      check();
    };
    const onClick = ({ target }: Event) => {
      if (target instanceof Element && target.closest(OPENS_MORE)) this.#stayWithOpened(container);
    };
    const observer = new ResizeObserver(() => this.#onResize(container));
    let rows: Element | null = null;
    this.#observeRows = () => {
      if (rows === container.firstElementChild) return;
      if (rows) observer.unobserve(rows);
      rows = container.firstElementChild;
      if (rows) observer.observe(rows);
    };
    observer.observe(container);
    this.#observeRows();
    // The end that is held counts from its top.
    container.style.position = 'relative';
    container.addEventListener('scroll', check, { passive: true });
    container.addEventListener('click', onClick);
    for (const type of INTENT_EVENTS) container.addEventListener(type, onIntent, { passive: true });
    addEventListener('pointerup', onRelease, true);
    addEventListener('pointercancel', onRelease, true);
    this.#lastTop = container.scrollTop;
    this.#lastHeight = container.clientHeight;
    this.#layout = layoutOf(container);
    this.#check();

    this.#stopWatching = () => {
      observer.disconnect();
      container.removeEventListener('scroll', check);
      container.removeEventListener('click', onClick);
      for (const type of INTENT_EVENTS) container.removeEventListener(type, onIntent);
      removeEventListener('pointerup', onRelease, true);
      removeEventListener('pointercancel', onRelease, true);
    };
  }

  unwatch() {
    this.#stopWatching();
    this.#stopWatching = this.#observeRows = () => {};
    this.#held.remove();
    this.#pointerIsDown = false;
    this.#cancelFrames();
  }

  /** New rows are in the page but not painted yet. */
  contentChanged({ instant }: { instant: boolean }) {
    cancelAnimationFrame(this.#contentFrame);
    const container = this.#container();
    if (!container) return;
    this.#observeRows();
    this.#isGrowing = instant;
    this.#keepsReading = false;
    if (this.#restore) return this.#continueRestore(container);
    if (!this.#following) return;
    const jumps = this.#firstPaint || instant || prefersStillness();
    this.#toBottom(container, jumps ? 'instant' : 'smooth');
    // Also tells the list of rows, which draws only those in view.
    container.dispatchEvent(new Event('scroll'));
    if (this.#firstPaint) this.#repeatFirstJump(container, 2);
  }

  scrollToBottom() {
    const container = this.#container();
    if (!container) return;
    this.#cancelRestore();
    this.#intent = 'none';
    this.#settling = null;
    this.#following = true;
    this.#setAway(false);
    this.#toBottom(container, 'instant');
  }

  capture(): ReadingPosition | null {
    const container = this.#container();
    if (!container) return null;
    const { scrollTop } = container;
    if (this.#following) return { followBottom: true, anchorKey: '', anchorOffset: 0, scrollTop };
    const edge = container.getBoundingClientRect().top;
    for (const row of container.querySelectorAll<HTMLElement>('[data-message-key]')) {
      const { top, bottom } = row.getBoundingClientRect();
      if (bottom > edge) {
        const anchorKey = row.dataset.messageKey!;
        return { followBottom: false, anchorKey, anchorOffset: top - edge, scrollTop };
      }
    }
    return { followBottom: false, anchorKey: '', anchorOffset: 0, scrollTop };
  }

  // ------------------------------------------------------------ following

  #scheduleCheck() {
    if (this.#checkFrame) return;
    this.#checkFrame = requestAnimationFrame(() => {
      this.#checkFrame = 0;
      this.#check();
    });
  }

  #check() {
    const container = this.#container();
    if (!container || this.#restore) return;
    const distance = distanceFromBottom(container);
    const movedUp = container.scrollTop < this.#lastTop - TOLERANCE;
    this.#lastTop = container.scrollTop;
    this.#holdEnd(container);
    this.#noteView(container);

    if (this.#smoothTo !== null) {
      if (distance > TOLERANCE) return;
      this.#smoothTo = null;
    }
    if (this.#settling && !this.#hasSettled(container, this.#settling, movedUp)) {
      this.#updateAway(distance);
      return;
    }
    // Only the content has grown; the next update brings the view down again. If the view has moved up, a screen reader
    // or the like has taken its user there.
    const isTaken = movedUp && !this.#isClosingRoom;
    if (this.#following && distance >= this.#threshold && !isTaken) return;
    if (this.#intent === 'returning' && distance <= TOLERANCE) this.#intent = 'none';
    this.#following = this.#intent === 'none' && distance < this.#threshold;
    this.#updateAway(distance);
  }

  /** Whether it is clear by now where the reader's last key press or drag has led. */
  #hasSettled(container: HTMLElement, settling: Settling, movedUp: boolean) {
    const now = performance.now();
    if (movedUp) {
      settling.movedUp = true;
      settling.until = Math.max(settling.until, now + REST_MS);
    }
    // A press holds still what is read, selected or dragged.
    if (this.#pointerIsDown) return false;
    if (now < settling.until) {
      clearTimeout(this.#restTimer);
      this.#restTimer = setTimeout(() => this.#check(), settling.until - now + 1);
      return false;
    }
    this.#settling = null;
    // It led nowhere: a click, or a key at the end. What has arrived meanwhile is caught up with.
    if (!settling.movedUp) {
      this.#following = true;
      this.#toBottom(container, 'instant');
    }
    return true;
  }

  #onIntent(event: Event, container: HTMLElement) {
    if (event instanceof PointerEvent) this.#notePress(event, container);
    if (!isUserScrollIntent(event)) return;
    if (event instanceof WheelEvent) {
      const overflows = container.scrollHeight > container.clientHeight;
      if (event.ctrlKey || event.deltaY === 0 || !overflows) return;
    }
    if (event.type === 'pointerdown') this.#pointerIsDown = true;
    const wheeledUp = event instanceof WheelEvent && event.deltaY < 0;
    if (wheeledUp) this.#intent = 'up';
    else if (this.#intent !== 'none') this.#intent = 'returning';

    if (this.#smoothTo !== null || this.#isClosingRoom || this.#restore) {
      // Stops the animation where it is.
      container.scrollTo({ top: container.scrollTop, behavior: 'instant' });
    }
    this.#smoothTo = null;
    this.#isClosingRoom = false;
    this.#cancelRestore();
    const isFromMessage = event instanceof KeyboardEvent && !event.isTrusted && event.key === 'PageUp';
    this.#letGo(isFromMessage ? LATE_START_MS : REST_MS);
    this.#scheduleCheck();
  }

  /** Whoever opens something long wants to read it from its beginning, not from the end of all. */
  #stayWithOpened(container: HTMLElement) {
    // In place of the next check, which could find that a key press has led nowhere, and go to the end.
    cancelAnimationFrame(this.#checkFrame);
    this.#checkFrame = requestAnimationFrame(() => {
      this.#checkFrame = 0;
      if ((this.#following || this.#settling) && distanceFromBottom(container) >= this.#threshold) {
        this.#following = false;
        this.#settling = this.#smoothTo = null;
      }
      this.#check();
    });
  }

  #letGo(restMs: number) {
    const wasFollowing = this.#following || this.#settling !== null;
    this.#following = false;
    const movedUp = this.#settling?.movedUp ?? false;
    this.#settling =
      wasFollowing && this.#intent === 'none' ? { movedUp, until: performance.now() + restMs } : null;
  }

  /** Called before the frame is painted, so that nothing is seen to move while the column glides to another width. */
  #onResize(container: HTMLElement) {
    const layout = layoutOf(container);
    const isWrapped = layout !== this.#layout;
    // All texts have moved anyway, and the room no longer fits.
    if (isWrapped) {
      this.#held.remove();
      this.#lastHeight = container.clientHeight;
    }
    this.#layout = layout;
    if (
      !this.#restore &&
      !((isWrapped || this.#keepsReading) && this.#keepReading(container)) &&
      this.#following
    ) {
      // A smooth scroll under way goes on, to the new end.
      if (this.#smoothTo === null) this.#toBottom(container, 'instant');
      else if (this.#smoothTo !== container.scrollHeight) this.#toBottom(container, 'smooth');
    }
    this.#scheduleCheck();
  }

  #notePress({ clientX, clientY }: PointerEvent, container: HTMLElement) {
    this.#noteReading(container, TextPlace.at(clientX, clientY, container), performance.now());
  }

  /** Whoever has scrolled reads what they have scrolled to; from its first line, as far as anybody knows. */
  #noteView(container: HTMLElement) {
    // All has wrapped anew in this very frame; what was read before is brought back first.
    if (layoutOf(container) !== this.#layout) return;
    const reading = this.#reading;
    if (reading && Math.abs(container.scrollTop - reading.scrollTop) <= TOLERANCE) {
      const top = this.#keepsReading ? reading.top : reading.place.top;
      if (top !== null) return void (reading.top = top);
    }
    const { left = 0 } = container.firstElementChild?.getBoundingClientRect() ?? {};
    const edge = container.getBoundingClientRect().top;
    this.#noteReading(container, TextPlace.at(left + 1, edge + 1, container));
  }

  #noteReading({ scrollTop }: HTMLElement, place: TextPlace | null, pressedAt = -Infinity) {
    const top = place?.top ?? null;
    this.#keepsReading = false;
    this.#reading = place && top !== null ? { place, top, scrollTop, pressedAt } : null;
  }

  /** What is read stays where it is while the text wraps anew; false when that is the end. */
  #keepReading(container: HTMLElement): boolean {
    const reading = this.#reading;
    const top = reading?.place.top ?? null;
    if (!reading || top === null) return false;
    // Whoever follows may have opened something beside from further up.
    const hasPressed = !this.#isGrowing && !hasGoneOn(reading.pressedAt);
    if (this.#following && !this.#keepsReading && !hasPressed) return false;
    this.#keepsReading = true;
    container.scrollTo({ top: container.scrollTop + top - reading.top, behavior: 'instant' });
    reading.scrollTop = this.#lastTop = container.scrollTop;
    if (distanceFromBottom(container) >= this.#threshold) {
      this.#following = false;
      this.#settling = this.#smoothTo = null;
    }
    return true;
  }

  #toBottom(container: HTMLElement, behavior: 'instant' | 'smooth') {
    this.#keepPlace(container);
    const room = roomBelowRows(container);
    const { scrollTop, clientHeight } = container;
    const mostRoom = this.#isClosingRoom ? TOLERANCE : clientHeight * MOST_ROOM.ended;
    this.#isClosingRoom = !this.#isGrowing && !this.#firstPaint && scrollTop > 0 && room > mostRoom;
    if (this.#firstPaint || room > clientHeight * MOST_ROOM.growing) this.#held.remove();
    else this.#holdEnd(container);
    if (this.#isClosingRoom) {
      this.#smoothTo = null;
      container.scrollTo({ top: scrollTop - room, behavior: prefersStillness() ? 'instant' : 'smooth' });
      return;
    }
    this.#smoothTo = behavior === 'smooth' ? container.scrollHeight : null;
    container.scrollTo({ top: container.scrollHeight, behavior });
    this.#lastTop = container.scrollTop;
    this.#holdEnd(container);
  }

  /** Something below the view has gone, such as an error, and the browser has moved the end down into its room. While a
   *  reply is coming, that will fill it instead. */
  #keepPlace(container: HTMLElement) {
    const { clientHeight } = container;
    const hasGrown = clientHeight > this.#lastHeight;
    this.#lastHeight = clientHeight;
    if (!hasGrown || !this.#isGrowing || this.#firstPaint || container.scrollTop >= this.#lastTop) return;
    this.#held.style.top = `${this.#lastTop + clientHeight - 1}px`;
    container.append(this.#held);
    container.scrollTo({ top: this.#lastTop, behavior: 'instant' });
  }

  #holdEnd(container: HTMLElement) {
    const { scrollTop, clientHeight } = container;
    // Rows that have just appeared may still turn out shorter than expected; that leaves no room to be filled.
    if (scrollTop <= 0 || this.#firstPaint) return this.#held.remove();
    this.#held.style.top = `${scrollTop + clientHeight - 1}px`;
    if (this.#held.parentElement !== container) container.append(this.#held);
  }

  /** Rows that have just appeared find their height over the next frames. */
  #repeatFirstJump(container: HTMLElement, times: number) {
    this.#contentFrame = requestAnimationFrame(() => {
      if (this.#following) this.#toBottom(container, 'instant');
      if (times > 1) this.#repeatFirstJump(container, times - 1);
      else this.#firstPaint = false;
    });
  }

  #updateAway(distance: number) {
    this.#setAway(distance > (this.#away ? this.#threshold : JUMP_BUTTON_THRESHOLD_PX));
  }

  #setAway(away: boolean) {
    if (away === this.#away) return;
    this.#away = away;
    this.#onAwayChange(away);
  }

  // ------------------------------------------------------------ returning to a place

  #continueRestore(container: HTMLElement) {
    const restore = this.#restore;
    if (!restore) return;
    restore.attempts++;
    const { landed, anchored, moved } = applyReadingPosition(container, restore.position);
    restore.idleFrames = anchored || moved ? 0 : restore.idleFrames + 1;
    if (landed || restore.attempts >= RESTORE_ATTEMPTS || restore.idleFrames >= RESTORE_IDLE_FRAMES) {
      this.#restore = null;
      this.#scheduleCheck();
      return;
    }
    this.#contentFrame = requestAnimationFrame(() => this.#continueRestore(container));
  }

  #cancelRestore() {
    if (!this.#restore) return;
    this.#restore = null;
    cancelAnimationFrame(this.#contentFrame);
  }

  #cancelFrames() {
    for (const frame of [this.#checkFrame, this.#contentFrame]) cancelAnimationFrame(frame);
    this.#checkFrame = this.#contentFrame = 0;
    clearTimeout(this.#restTimer);
  }
}

function isUserScrollIntent(event: Event) {
  const pressesKeyOrPointer = event.type === 'keydown' || event.type === 'pointerdown';
  if (pressesKeyOrPointer && event.target instanceof Element && event.target.closest(INTERACTIVE))
    return false;
  // Tab scrolls to what it gives the focus to.
  if (event.type === 'focusin')
    return event.target instanceof Element && event.target.matches(':focus-visible');
  if (!(event instanceof KeyboardEvent)) return true;
  return SCROLL_KEYS.includes(event.key) && !event.metaKey && !event.ctrlKey && !event.altKey;
}

function distanceFromBottom({ scrollHeight, scrollTop, clientHeight }: HTMLElement) {
  return scrollHeight - scrollTop - clientHeight;
}

/** Between the last row and the lower edge of the view. */
function roomBelowRows(container: HTMLElement) {
  const rows = container.firstElementChild;
  return rows ? container.getBoundingClientRect().bottom - rows.getBoundingClientRect().bottom : 0;
}

/** What all texts have their places from. The composer below may grow without moving them. */
function layoutOf({ clientWidth, firstElementChild: rows }: HTMLElement) {
  const { fontSize } = getComputedStyle(document.documentElement);
  return [clientWidth, rows?.clientWidth, innerHeight, fontSize].join();
}

function prefersStillness() {
  return matchMedia('(prefers-reduced-motion: reduce)').matches;
}

/** One step towards the place. Rows out of view may not be in the page yet, so it can take several. */
function applyReadingPosition(
  container: HTMLElement,
  { anchorKey, anchorOffset, scrollTop }: ReadingPosition,
) {
  const anchor = anchorKey && container.querySelector(`[data-message-key="${CSS.escape(anchorKey)}"]`);
  const max = Math.max(container.scrollHeight - container.clientHeight, 0);
  if (!anchor) {
    const wanted = Math.min(scrollTop, max);
    const moved = Math.abs(container.scrollTop - wanted) > TOLERANCE;
    if (moved) container.scrollTo({ top: wanted, behavior: 'instant' });
    return { landed: false, anchored: false, moved };
  }
  const difference =
    anchor.getBoundingClientRect().top - container.getBoundingClientRect().top - anchorOffset;
  const wanted = Math.min(Math.max(container.scrollTop + difference, 0), max);
  // Already there, or as near as it gets.
  const moved = Math.abs(difference) >= TOLERANCE && Math.abs(wanted - container.scrollTop) >= TOLERANCE / 2;
  if (moved) container.scrollTo({ top: wanted, behavior: 'instant' });
  return { landed: !moved, anchored: true, moved };
}
