import { isGuest } from './textFields.ts';

/** So late does a web page tell that it has got the keyboard. */
const TELLING_MS = 300;

/** To be called when a web page gets the keyboard back from what may lead elsewhere: its late report would take the keyboard from
 *  whatever has got that meanwhile. */
export function keepFromPage() {
  let next: HTMLElement | null = null;
  const listening = new AbortController();
  const { signal } = listening;
  const stop = () => listening.abort();
  const noteFocus = ({ target }: Event) => {
    next = target instanceof HTMLElement && !isGuest(target) ? target : null;
  };
  const takeBack = ({ target }: Event) => {
    if (target === window && isGuest(document.activeElement)) next?.focus({ preventScroll: true });
  };
  addEventListener('focusin', noteFocus, { capture: true, signal });
  addEventListener('blur', takeBack, { signal });
  addEventListener('pointerdown', stop, { capture: true, signal });
  setTimeout(stop, TELLING_MS);
}
