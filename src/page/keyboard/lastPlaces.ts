import { HIDDEN, OPEN_LAYER, PANE, TAB_PANEL } from './places.ts';
import { isGuest, isWritable } from './textFields.ts';

// Two memories of where the user was last. They differ for shells, and for presses that leave the focus where it is.

export function noteLastPlaces() {
  for (const type of ['focusin', 'pointerup']) addEventListener(type, noteInPane, true);
  // Of a press in a web page only what loses the focus to it hears: the window, or what had it before.
  for (const type of ['blur', 'focusout'])
    addEventListener(type, event => isGuest(document.activeElement) && noteInPane(event));
  for (const type of ['focusin', 'pointerdown']) addEventListener(type, notePanel, true);
}

/** What had the focus last in each pane, the latest at the end. */
const lastInPane = new Map<Element, HTMLElement>();

/** Whoever has pressed this has only passed by, and is still where they were. */
let passed: Element | null = null;
export const notePassing = (pressed: Element | null) => void (passed = pressed);

function noteInPane({ target }: Event) {
  const { activeElement, body } = document;
  // A press on what takes no focus leaves it nowhere.
  const place = activeElement === body ? target : activeElement;
  const pane = place instanceof Element && place.closest(PANE);
  if (!pane || !(activeElement instanceof HTMLElement)) return;
  if (passed && (activeElement === body || passed.contains(place))) return;
  lastInPane.delete(pane);
  lastInPane.set(pane, activeElement);
}

/** Whether nothing has had the focus since it was in this pane. */
export const wasLastIn = (pane: Element) => [...lastInPane.keys()].at(-1) === pane;

/** Where the focus was before it came into this pane. What is hidden or covered by now can't have it. */
export const placeBefore = (pane: Element) =>
  placeNow([...lastInPane].findLast(([other]) => other !== pane && !other.closest('[inert]'))?.[1]);

/** Where somebody writes, also while a menu or a dialog is open above. */
export const lastPlace = () => placeNow([...lastInPane.values()].at(-1));

/** By what has had the keyboard until they could take it. */
const successors = new WeakMap<Element, HTMLElement>();
export const passOnPlace = (gone: Element, next: HTMLElement) => void successors.set(gone, next);

/** This, or what has come in its place since. */
export function placeNow<Place extends Element | null | undefined>(place: Place): Place | HTMLElement {
  return (place && successors.get(place)) ?? place;
}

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

export const BEGUN_MESSAGE =
  '.chat-composer:not(.workbench *):has(.chat-input:not([data-empty]), .image-row)';

/** Whether somebody has begun what stays in view while a tab opens beside the chat. An empty message may have the keyboard only
 *  because nothing else has asked for it. */
export function isWritingOutsidePanel(): boolean {
  const place = lastPlace() ?? null;
  if (place?.closest('.workbench') && isWritable(place)) return false;
  if (document.querySelector(BEGUN_MESSAGE)) return true;
  return isWritable(place) === true && !place!.closest('.chat-composer');
}

/** A tab that closes takes the focus with it, and the next key is meant for its panel. */
let lastPanel: Element | null = null;

function notePanel({ target }: Event) {
  if (!(target instanceof Element) || target.closest(OPEN_LAYER)) return;
  // Shells have a use of their own for the key, which must not end the next one when a shell has just ended.
  lastPanel = target.closest('.terminal-panel') ? null : target.closest(TAB_PANEL);
}

/** The panel beside the chat in which the user works. */
export function panelInUse(): Element | null | undefined {
  const { activeElement, body } = document;
  return activeElement === body ? lastPanel : activeElement?.closest(TAB_PANEL);
}
