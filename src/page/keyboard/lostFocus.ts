import { noteHiddenField } from './hiddenPanes.ts';
import { LAYER } from './places.ts';
import { isGuest } from './textFields.ts';

const FOCUSABLE =
  'button:enabled, a[href], input:enabled:not([tabindex="-1"]), textarea:enabled, [contenteditable]:not([contenteditable="false"]), [role="treeitem"], [tabindex="0"]:not([role="separator"])';

/** Where an element stands, as long as its parent stays. */
interface Place {
  parent: Element;
  previous: Element | null;
}

/**
 * What a press takes away takes the focus with it, and whoever works by keyboard would have to start over at the top of
 * the page. From now on the nearest neighbour gets it, or what has opened the menu or dialog that is gone, unless that
 * part of the page knows better. A button that was only disabled for a while gets it back.
 */
export function passOnLostFocus() {
  let focused: HTMLElement | null = null;
  let places: Place[] = [];
  let row: HTMLElement | null = null;
  let opener: HTMLElement | null = null;
  /** It is gone or disabled. */
  let isLost = false;
  // A click beside everything leaves the focus nowhere, too, and what was clicked needs none.
  let isByMouse = false;
  let isTabbing = false;

  const resizes = new ResizeObserver(() => restore());
  const changes = new MutationObserver(() => restore());
  const watch = (element: HTMLElement) => {
    focused = element;
    isLost = false;
    places = placesOf(element);
    row = element.closest<HTMLElement>('[data-session-id]');
    resizes.disconnect();
    resizes.observe(element);
    changes.disconnect();
    changes.observe(element, { attributeFilter: ['disabled'] });
  };
  const restore = () => {
    if (!focused) return;
    const isBack = isLost;
    isLost = !isThere(focused) || focused.matches(':disabled');
    if (isByMouse || document.activeElement !== document.body) return;
    if (!isLost) {
      if (isBack) focused.focus({ preventScroll: true });
      return;
    }
    if (isThere(focused)) return;
    const next = movedRow(row) ?? nearest(places) ?? opener;
    if (!next) return;
    next.focus({ preventScroll: true });
    if (document.activeElement === next) return;
    // It is disabled until the work that was chosen is done.
    watch(next);
    isLost = true;
  };

  addEventListener('pointerdown', () => (isByMouse = true), true);
  const noteKey = ({ key }: KeyboardEvent) => {
    isByMouse = false;
    isTabbing = key === 'Tab';
    setTimeout(() => (isTabbing = false));
  };
  addEventListener('keydown', noteKey, true);
  addEventListener('focusout', ({ relatedTarget }) => {
    // Behind the last element the key leads out of the page, where nothing is lost.
    if (isTabbing && !relatedTarget) focused = null;
  });
  const noteFocus = (target: EventTarget | null) => {
    if (!(target instanceof HTMLElement) || target === focused) return;
    noteHiddenField(focused, target);
    const layer = target.closest(LAYER);
    if (!layer) opener = null;
    // What a menu opens comes from where that was opened.
    else if (focused && !layer.contains(focused) && !focused.closest('.app-menu')) opener = focused;
    watch(target);
  };
  addEventListener('focusin', ({ target }) => noteFocus(target));
  // Of a press in a web page only what loses the focus to it hears: the window, or what had it before.
  for (const type of ['blur', 'focusout'])
    addEventListener(type, () => isGuest(document.activeElement) && noteFocus(document.activeElement));
}

/** One with the display "contents" has no box of its own, and is there as long as the one around it. */
function isThere(element: Element | null): boolean {
  if (!element?.isConnected) return false;
  return (
    element.checkVisibility() ||
    (getComputedStyle(element).display === 'contents' && isThere(element.parentElement))
  );
}

/** From the element outwards. */
function placesOf(element: Element): Place[] {
  const places: Place[] = [];
  for (let each = element; each.parentElement && !each.matches(LAYER); each = each.parentElement)
    places.push({ parent: each.parentElement, previous: each.previousElementSibling });
  return places;
}

/** A conversation that is pinned, for one, stands in another list then. */
function movedRow(row: HTMLElement | null): HTMLElement | undefined {
  if (!row || row.isConnected) return undefined;
  const moved = document.querySelector(`[data-session-id="${CSS.escape(row.dataset.sessionId!)}"]`);
  return moved ? firstFocusable(moved) : undefined;
}

function nearest(places: Place[]): HTMLElement | null {
  const place = places.find(({ parent }) => isThere(parent));
  if (!place) return null;
  let { parent, previous }: { parent: Element | null; previous: Element | null } = place;
  if (previous?.parentElement !== parent) previous = null;
  let next = previous ? previous.nextElementSibling : parent.firstElementChild;
  while (parent) {
    for (let each = next; each; each = each.nextElementSibling) {
      const found = firstFocusable(each);
      if (found) return found;
    }
    for (let each = previous; each; each = each.previousElementSibling) {
      const found = firstFocusable(each);
      if (found) return found;
    }
    if (parent.matches(LAYER)) return null;
    [next, previous, parent] = [
      parent.nextElementSibling,
      parent.previousElementSibling,
      parent.parentElement,
    ];
  }
  return null;
}

function firstFocusable(area: Element): HTMLElement | undefined {
  if (area.closest('[inert]')) return undefined;
  const all = [area, ...area.querySelectorAll(FOCUSABLE)].filter(each => each.matches(FOCUSABLE));
  return all.find(
    (each): each is HTMLElement =>
      each instanceof HTMLElement &&
      each.checkVisibility({ visibilityProperty: true }) &&
      !each.closest('[inert]'),
  );
}
