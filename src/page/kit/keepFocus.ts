import { TEXT_FIELD } from './lastInput.ts';

/** What can open one of these gets the focus back from it. */
const LAYER = '.app-menu, dialog, [data-gives-focus-back]';
const FOCUSABLE =
  'button:enabled, a[href], input:enabled, textarea:enabled, [contenteditable]:not([contenteditable="false"]), [role="treeitem"], [tabindex="0"]:not([role="separator"])';

/** A side chat looks like the centre, and is a tab of the right panel. */
const PANE = '.sidebar, .center-pane:not(.side-chat), .overview-column, .right-pane, .bottom-panel';
/** A pane that isn't shown. */
const HIDDEN = '[inert][aria-hidden="true"]';

/** Shows or hides a pane; the mouse on it leaves the focus where it was. */
export const PANE_BUTTON = '[data-pane-button]';

/** What had the focus last in each pane, the latest at the end. */
const lastInPane = new Map<Element, HTMLElement>();

/** Whether nothing has had the focus since it was in this pane. */
export const wasLastIn = (pane: Element) => [...lastInPane.keys()].at(-1) === pane;

/** Where the focus was before it came into this pane. What is hidden or covered by now can't have it. */
export const placeBefore = (pane: Element) =>
  [...lastInPane].findLast(([other]) => other !== pane && !other.closest('[inert]'))?.[1];

/** The web page where the focus is, or was before the mouse went down on a button that spares it. */
export function focusedWebPage() {
  const last = [...lastInPane.values()].at(-1);
  return last?.matches('orvanteel-guest') ? last : undefined;
}

/** Where an element stands, as long as its parent stays. */
interface Place {
  parent: Element;
  previous: Element | null;
}

/**
 * What a press takes away takes the focus with it, and whoever works by keyboard would have to start over at the top of
 * the page. From now on the nearest neighbour gets it, or what has opened the menu or dialog that is gone, unless that
 * part of the page knows better. A button that was only disabled for a while gets it back, and so does a text field whose pane
 * was hidden, once its user shows that again, unless they have begun to write elsewhere.
 */
export function keepFocus() {
  let focused: HTMLElement | null = null;
  let places: Place[] = [];
  let row: HTMLElement | null = null;
  let opener: HTMLElement | null = null;
  /** It is gone or disabled. */
  let isLost = false;
  // A click beside everything leaves the focus nowhere, too, and what was clicked needs none.
  let isByMouse = false;
  /** What the page does now follows from its user. The agent shows panes, too, while they read elsewhere. */
  let isAsked = false;
  let isTabbing = false;
  const notePress = (event: Event) => {
    isAsked = true;
    isTabbing = event instanceof KeyboardEvent && event.key === 'Tab';
    setTimeout(() => (isAsked = isTabbing = false));
  };

  /** In a pane that was hidden while somebody wrote there, who has written nowhere else since. */
  let hiddenField: HTMLElement | null = null;
  const returns = new MutationObserver(() => {
    if (!hiddenField || hiddenField.closest(HIDDEN)) return;
    if (isAsked) hiddenField.focus({ preventScroll: true });
    hiddenField = null;
  });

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
  addEventListener('keydown', () => (isByMouse = false), true);
  // A wider window shows panes again, too.
  for (const type of ['keydown', 'click', 'resize']) addEventListener(type, notePress, true);
  addEventListener('input', () => (hiddenField = null), true);
  addEventListener('focusout', ({ relatedTarget }) => {
    // Behind the last element the key leads out of the page, where nothing is lost.
    if (isTabbing && !relatedTarget) focused = null;
  });
  addEventListener('focusin', ({ target }) => {
    if (!(target instanceof HTMLElement) || target === focused) return;
    const hiddenPane = focused?.matches(TEXT_FIELD) && focused.closest(HIDDEN);
    if (hiddenPane) returns.observe(hiddenPane, { attributeFilter: ['inert'] });
    if (hiddenPane || target.matches(TEXT_FIELD)) hiddenField = hiddenPane ? focused : null;
    const layer = target.closest(LAYER);
    if (!layer) opener = null;
    // What a menu opens comes from where that was opened.
    else if (focused && !layer.contains(focused) && !focused.closest('.app-menu')) opener = focused;
    watch(target);
  });
  const noteInPane = ({ target }: Event) => {
    const { activeElement, body } = document;
    // A press on what takes no focus leaves it nowhere.
    const place = activeElement === body ? target : activeElement;
    const pane = place instanceof Element && place.closest(PANE);
    if (!pane || !(activeElement instanceof HTMLElement)) return;
    if (isByMouse && place.closest(PANE_BUTTON)) return;
    lastInPane.delete(pane);
    lastInPane.set(pane, activeElement);
  };
  for (const type of ['focusin', 'pointerup']) addEventListener(type, noteInPane, true);
  // Of a press in a web page only the window hears, which loses the focus to it.
  addEventListener('blur', noteInPane);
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
