import { onOneLine } from '../../../protocol/values/values.ts';
import type { Edges } from './placement.ts';

const TOOLTIP_DELAY_MS = 500;

export interface ShownTooltip {
  text: string;
  /** Of the element that it belongs to. */
  anchor: Edges;
}

/** Takes over from the browser's own tooltips: the `title` of the element under the pointer is kept aside, and shown
 *  after a while unless it can be read there anyway. */
export class TitleTooltips {
  readonly #show: (tooltip: ShownTooltip | null) => void;
  #anchor: HTMLElement | null = null;
  /** The mouse still rests on it after a press. */
  #pressed: HTMLElement | null = null;
  /** Where the last press was; empty once the mouse has moved. What comes under it there may be about to be read. */
  #pressedAt = '';
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isShown = false;
  /** What the mouse rests on may get another title. */
  readonly #renaming = new MutationObserver(() => {
    if (!this.#anchor?.title.trim()) return;
    park(this.#anchor);
    if (this.#isShown) this.#showTitle();
  });
  readonly #listening = new AbortController();

  constructor(show: (tooltip: ShownTooltip | null) => void) {
    this.#show = show;
    const { signal } = this.#listening;
    const options = { capture: true, passive: true, signal };
    addEventListener('pointerover', event => this.#enter(event), options);
    addEventListener('pointermove', event => this.#stay(event), options);
    // The mouse has left the window.
    addEventListener('pointerout', ({ relatedTarget }) => relatedTarget ?? this.#hide(), options);
    addEventListener('pointerdown', this.#onPress, options);
    addEventListener('wheel', this.#hide, options);
    addEventListener('scroll', this.#hide, options);
    addEventListener('blur', ({ target }) => target === window && this.#hide(), options);
  }

  dispose() {
    this.#listening.abort();
    this.#hide();
  }

  #enter(event: PointerEvent) {
    const { target } = event;
    if (!(target instanceof Element) || this.#anchor?.contains(target)) return;
    this.#hide();
    const candidate = target.closest<HTMLElement>('[title]');
    if (!candidate?.title.trim()) return;
    this.#restOn(candidate);
    if (placeOf(event) === this.#pressedAt) return;
    this.#pressedAt = '';
    this.#showSoon();
  }

  #showSoon() {
    if (titleFullyVisible(this.#anchor!)) return;
    this.#timer = setTimeout(() => this.#showTitle(), TOOLTIP_DELAY_MS);
  }

  /** Whoever has pressed a button and leaves the mouse there must not get the browser's tooltip now. */
  #stay(event: PointerEvent) {
    const { target } = event;
    if (this.#pressedAt && placeOf(event) !== this.#pressedAt) {
      this.#pressedAt = '';
      if (this.#anchor) this.#showSoon();
    }
    if (!this.#anchor && target instanceof Node && this.#pressed?.contains(target))
      this.#restOn(this.#pressed);
    this.#pressed = null;
  }

  #restOn(element: HTMLElement) {
    this.#anchor = element;
    park(element);
    this.#renaming.observe(element, { attributeFilter: ['title'] });
  }

  #showTitle() {
    const anchor = this.#anchor!;
    if (!anchor.isConnected) return this.#hide();
    const { top, bottom, left, right } = anchor.getBoundingClientRect();
    this.#isShown = true;
    this.#show({ text: anchor.dataset.parkedTitle!, anchor: { top, bottom, left, right } });
  }

  readonly #onPress = (event: PointerEvent) => {
    const pressed = this.#anchor;
    this.#hide();
    this.#pressed = pressed;
    this.#pressedAt = placeOf(event);
  };

  readonly #hide = () => {
    clearTimeout(this.#timer);
    this.#renaming.disconnect();
    this.#isShown = false;
    this.#pressed = null;
    const anchor = this.#anchor;
    if (!anchor) return;
    this.#anchor = null;
    const { parkedTitle } = anchor.dataset;
    delete anchor.dataset.parkedTitle;
    // It may have got a newer one meanwhile.
    if (parkedTitle && !anchor.hasAttribute('title')) anchor.title = parkedTitle;
    this.#show(null);
  };
}

const placeOf = ({ clientX, clientY }: PointerEvent) => `${clientX} ${clientY}`;

function park(element: HTMLElement) {
  element.dataset.parkedTitle = element.title.trim();
  element.removeAttribute('title');
}

function titleFullyVisible(element: HTMLElement): boolean {
  const shown = onOneLine(element.innerText);
  if (!shown.includes(onOneLine(element.dataset.parkedTitle!))) return false;
  return [element, ...element.querySelectorAll('*')].every(
    // Some text is only there to be copied.
    each => each.scrollWidth - each.clientWidth <= 1 && getComputedStyle(each).fontSize !== '0px',
  );
}
