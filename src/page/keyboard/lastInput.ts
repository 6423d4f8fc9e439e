import { isDialogOpen } from './isDialogOpen.ts';
import { AWAITING } from './places.ts';
import { isGuest, TEXT_FIELD } from './textFields.ts';

const MODIFIERS = ['Shift', 'Control', 'Alt', 'Meta'];

/** Whoever writes stops now and then to think, but hardly for longer. */
const PAUSE_MS = 2000;
/** Between two presses that belong together. */
const NEXT_PRESS_MS = 500;

/** The last press of the mouse or of a key. Until the first one nobody has asked this page for anything, either. */
let last = { at: 0, path: [] as EventTarget[], isWriting: false, isLetter: false };

function note(event: Event, isWriting: boolean, isLetter = false) {
  last = { at: performance.now(), path: event.composedPath(), isWriting, isLetter };
}

export function noteLastInput() {
  addEventListener('pointerdown', event => note(event, true), true);
  addEventListener('keydown', noteKey, true);
  addEventListener('keydown', noteDown, true);
  for (const type of ['pointerdown', 'pointermove'] as const)
    addEventListener(type, ({ buttons }) => buttons !== 0 && noteDown(), true);
  // A wider window shows panes again, too.
  for (const type of ['keydown', 'click', 'resize']) addEventListener(type, noteUserAsks, true);
  addEventListener('compositionstart', ({ target }) => (composedField = target), true);
  addEventListener('compositionend', () => (composedField = null), true);
}

function noteKey(event: KeyboardEvent) {
  const { target, key, repeat, ctrlKey, metaKey, altKey } = event;
  // A key that is held down longer than meant is no other one.
  if (repeat || MODIFIERS.includes(key)) return;
  const endsLine = key === 'Enter' && target instanceof HTMLInputElement;
  const isWriting = !endsLine && !ctrlKey && !metaKey && !altKey;
  note(event, isWriting, isWriting && key !== ' ' && [...key].length === 1);
}

/** When a key or a button of the mouse was last down, also one that is held, or changes what others mean. */
let downAt = 0;
const noteDown = () => (downAt = performance.now());

/** Whether the user has pressed anything since they asked, at this `performance.now()`. */
export const hasGoneOn = (askedAt: number) => last.at > askedAt;

/** Whether the last press was one that writes a word, wherever that goes. */
export const isTyping = () => last.isLetter;

/** What the page does now follows from its user. The agent shows panes, too, while they read elsewhere. */
let isAsking = false;
export const isUserAsking = () => isAsking;

/** Of a press in this page it is known; one in the menu bar or in a web page comes by way of the main process. */
export function noteUserAsks() {
  isAsking = true;
  setTimeout(() => (isAsking = false));
}

/** Whether the user is writing in another field than this one, where a shortcut would ask for something else, or has a
 *  menu open, which closes with the focus. */
export function isBusyOutside(field?: Element): boolean {
  const focused = document.activeElement;
  if (!focused || field?.contains(focused) || focused.matches(AWAITING)) return false;
  if (focused.closest('.app-menu')) return true;
  return isWritingAt(focused);
}

const isWritingAt = (focused: Element) =>
  focused.matches(TEXT_FIELD) && last.isWriting && last.path.includes(focused);

/** Resolves once the user isn't writing in there, or has paused. */
export async function untilWritingPauses(area: string): Promise<void> {
  for (;;) {
    const isInside = document.activeElement?.matches(TEXT_FIELD) && document.activeElement.closest(area);
    const remaining = last.at + PAUSE_MS - performance.now();
    if (!isInside || !last.isWriting || remaining <= 0) return;
    await new Promise(resolve => setTimeout(resolve, remaining));
  }
}

/** The field in which an input method is in the middle of a word. */
let composedField: EventTarget | null = null;

/** Resolves once no word is in the hands of an input method. */
export async function untilWordEnds(): Promise<void> {
  while (composedField && composedField === document.activeElement) {
    const waiting = new AbortController();
    await new Promise(resolve => {
      // A press elsewhere ends it, too, and what waits comes before the click.
      addEventListener('compositionend', () => setTimeout(resolve), { signal: waiting.signal });
      // A field that is taken away tells nobody of the end.
      setTimeout(resolve, 100);
    });
    waiting.abort();
  }
}

/** These take all keys, and some of them close with the focus. */
const HOLDS_KEYS = '.app-menu, [data-holds-window]';

/** Resolves once a question that nobody expects takes no key from its user, and comes up beside no other. Answers whether it
 *  had to wait. */
export async function untilQuestionFits(): Promise<boolean> {
  let heldAt = -Infinity;
  for (let hasWaited = false; ; hasWaited = true) {
    const now = performance.now();
    const focused = document.activeElement;
    const isInWord = composedField !== null && composedField === focused;
    // Of the keys that a web page gets nobody hears.
    const isHeld = isInWord || isGuest(focused) || isDialogOpen() || document.querySelector(HOLDS_KEYS);
    if (isHeld) heldAt = now;
    const pause = focused && isWritingAt(focused) ? PAUSE_MS : NEXT_PRESS_MS;
    if (now >= Math.max(downAt + pause, heldAt + NEXT_PRESS_MS)) return hasWaited;
    await new Promise(resolve => setTimeout(resolve, 100));
  }
}

/** Whether the last press was in an element of this kind that has gone since. */
export const hasLost = (selector: string) =>
  last.path.some(place => place instanceof Element && !place.isConnected && place.matches(selector));

/** Whoever has pressed for this field writes there next. */
export const noteOpened = (field: Element | null) => void (field && last.path.push(field));

/** Whether the last press was in this element. */
export const wasPressedIn = (element: Element) => last.path.includes(element);
