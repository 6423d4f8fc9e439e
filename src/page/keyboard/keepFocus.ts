import type { MouseEvent } from 'react';
import { TEXT_FIELD } from './lastInput.ts';

/** What can open one of these gets the focus back from it. */
export const LAYER = '.app-menu, dialog, [data-gives-focus-back]';
const FOCUSABLE =
  'button:enabled, a[href], input:enabled, textarea:enabled, [contenteditable]:not([contenteditable="false"]), [role="treeitem"], [tabindex="0"]:not([role="separator"])';

/** A side chat looks like the centre, and is a tab of the right panel. */
const PANE = '.sidebar, .center-pane:not(.side-chat), .overview-column, .right-pane, .bottom-panel';
/** A pane that isn't shown. */
const HIDDEN = '[inert][aria-hidden="true"]';

/** Shows or hides a pane. */
export const PANE_BUTTON = '[data-pane-button]';
/** What calls `leaveFocus`. */
const LEAVES_FOCUS = `${PANE_BUTTON}, .panel-tab, .splitter`;

/** What shows something beside the chat. */
const PANEL = '.workbench, .terminal-dock';
/** What is pressed in a panel and takes no text. A row of a tree is a place to go to. */
const PRESSED = 'button:not([role="treeitem"]), label:has([type="checkbox"]), .cm-gutters';
/** Whoever presses something in there goes on elsewhere, mostly with the agent. */
const LEADS_AWAY = 'dialog, [data-leads-away]';

/** Of a file. What has been found is selected in its text, and the next key would replace it: whatever is pressed here has the
 *  keyboard itself, unless somebody still writes what to look for. */
const SEARCH = '.cm-search';
const SEARCH_FIELD = '.cm-search .cm-textfield';
const SEARCHES = 'label, [name="next"], [name="prev"], [name="select"]';

/** What had the focus last in each pane, the latest at the end. */
const lastInPane = new Map<Element, HTMLElement>();

/** Whether nothing has had the focus since it was in this pane. */
export const wasLastIn = (pane: Element) => [...lastInPane.keys()].at(-1) === pane;

/** Where the focus was before it came into this pane. What is hidden or covered by now can't have it. */
export const placeBefore = (pane: Element) =>
  [...lastInPane].findLast(([other]) => other !== pane && !other.closest('[inert]'))?.[1];

/** Where somebody writes, also while a menu or a dialog is open above. */
const lastPlace = () => [...lastInPane.values()].at(-1);

/** Whether the keyboard is in a web page when this element has it. */
export const isGuest = (element: Element | null | undefined) => element?.localName === 'orvanteel-guest';

const isWritable = (element: Element | null) => element?.matches(TEXT_FIELD) || isGuest(element);

/** Whether somebody writes in what this tab shows. */
export function isWritingIn(tabId: string): boolean {
  const place = lastPlace();
  return place?.isConnected === true && place.closest(`[data-tab-panel="${CSS.escape(tabId)}"]`) !== null;
}

/** Have the keyboard only in place of a text that something has come over. */
const IN_PLACE_OF_TEXT = '[role="tabpanel"][tabindex], .browser-take-over-layer';

/** Whether somebody writes in this part of the window, or did until something came over their text. */
export function isWritingWithin(area: string): boolean {
  const place = lastPlace();
  if (!place?.closest(area) || place.closest(HIDDEN)) return false;
  return isWritable(place) || place.matches(IN_PLACE_OF_TEXT);
}

/** What the page does now follows from its user. The agent shows panes, too, while they read elsewhere. */
let isAsked = false;

/** Of a press in this page it is known; one in the menu bar or in a web page comes by way of the main process. */
export function noteUserAsks() {
  isAsked = true;
  setTimeout(() => (isAsked = false));
}

/** What the last press of the mouse was on, if that leaves the focus where it was. */
let leavesFocus: HTMLElement | null = null;

/** As `onMouseDown`: whoever presses this writes on where they are. */
export function leaveFocus(event: MouseEvent<HTMLElement>) {
  event.preventDefault();
  const { currentTarget } = event;
  leavesFocus = currentTarget.querySelector<HTMLElement>('[role="tab"]') ?? currentTarget;
}

/** Whoever writes in a panel and presses a button of it writes on there: the rest of the line would go to the agent, and a
 *  space would press the button again. */
function leaveText(event: globalThis.MouseEvent) {
  const { activeElement } = document;
  const pressed = event.target instanceof Element && event.target.closest<HTMLElement>(PRESSED);
  if (!pressed || pressed.closest(LEADS_AWAY) || !activeElement?.matches(TEXT_FIELD)) return;
  if (activeElement.matches('[type="checkbox"]') || !pressed.closest(PANEL)?.contains(activeElement)) return;
  // One that is disabled takes the focus from the text, too, and hears of nothing else.
  if (event.type === 'pointerdown' && !pressed.matches(':disabled')) return;
  if (pressed.closest(SEARCH) && !(activeElement.matches(SEARCH_FIELD) && pressed.matches(SEARCHES))) return;
  event.preventDefault();
  leavesFocus = pressed;
}

/** What gets the focus back from a menu or a dialog that opens now, which may have taken it already. */
export function focusedBefore(layer?: Element): Element | null {
  const { activeElement, body } = document;
  const isPressed =
    activeElement === body ||
    activeElement?.closest(LEAVES_FOCUS) ||
    [leavesFocus, layer].some(each => each?.contains(activeElement));
  return (leavesFocus && isPressed && lastPlace()) || activeElement;
}

/** Where an element stands, as long as its parent stays. */
interface Place {
  parent: Element;
  previous: Element | null;
}

/**
 * What a press takes away takes the focus with it, and whoever works by keyboard would have to start over at the top of
 * the page. From now on the nearest neighbour gets it, or what has opened the menu or dialog that is gone, unless that
 * part of the page knows better. A button that was only disabled for a while gets it back, and so does a text field or a web
 * page whose pane was hidden, once its user shows that again, unless they have begun to write elsewhere.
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
  let isTabbing = false;
  const notePress = (event: Event) => {
    noteUserAsks();
    isTabbing = event instanceof KeyboardEvent && event.key === 'Tab';
    setTimeout(() => (isTabbing = false));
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
  for (const type of ['pointerdown', 'keydown']) addEventListener(type, () => (leavesFocus = null), true);
  for (const type of ['pointerdown', 'mousedown'] as const) addEventListener(type, leaveText, true);
  // A web page loses the focus to the mouse in any case, and gets it back only from something that has taken it. Before
  // the mouse lets go, the page may take it back itself, and lose it again.
  const takeFromGuest = () => {
    if (isGuest(focusedBefore())) leavesFocus?.focus({ preventScroll: true });
  };
  addEventListener('mouseup', takeFromGuest, true);
  const giveBack = () => {
    const place = focusedBefore();
    if (place instanceof HTMLElement && place !== document.activeElement)
      place.focus({ preventScroll: true });
  };
  // What the press has opened or closed may have taken it by then.
  for (const type of ['click', 'auxclick']) addEventListener(type, () => setTimeout(giveBack), true);
  // A wider window shows panes again, too.
  for (const type of ['keydown', 'click', 'resize']) addEventListener(type, notePress, true);
  addEventListener('input', () => (hiddenField = null), true);
  addEventListener('focusout', ({ relatedTarget }) => {
    // Behind the last element the key leads out of the page, where nothing is lost.
    if (isTabbing && !relatedTarget) focused = null;
  });
  const noteFocus = (target: EventTarget | null) => {
    if (!(target instanceof HTMLElement) || target === focused) return;
    const hiddenPane = isWritable(focused) && focused!.closest(HIDDEN);
    if (hiddenPane) returns.observe(hiddenPane, { attributeFilter: ['inert'] });
    if (hiddenPane || isWritable(target)) hiddenField = hiddenPane ? focused : null;
    const layer = target.closest(LAYER);
    if (!layer) opener = null;
    // What a menu opens comes from where that was opened.
    else if (focused && !layer.contains(focused) && !focused.closest('.app-menu')) opener = focused;
    watch(target);
  };
  addEventListener('focusin', ({ target }) => noteFocus(target));
  const noteInPane = ({ target }: Event) => {
    const { activeElement, body } = document;
    // A press on what takes no focus leaves it nowhere.
    const place = activeElement === body ? target : activeElement;
    const pane = place instanceof Element && place.closest(PANE);
    if (!pane || !(activeElement instanceof HTMLElement)) return;
    if (leavesFocus && (activeElement === body || place.closest(LEAVES_FOCUS))) return;
    lastInPane.delete(pane);
    lastInPane.set(pane, activeElement);
  };
  for (const type of ['focusin', 'pointerup']) addEventListener(type, noteInPane, true);
  // Of a press in a web page only what loses the focus to it hears: the window, or what had it before.
  const noteGuest = (event: Event) => {
    if (!isGuest(document.activeElement)) return;
    noteInPane(event);
    noteFocus(document.activeElement);
  };
  for (const type of ['blur', 'focusout']) addEventListener(type, noteGuest);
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
