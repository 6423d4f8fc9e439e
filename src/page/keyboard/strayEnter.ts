import { HIDDEN } from './places.ts';
import { isMacPlatform } from './shortcutLabels.ts';

// Enter sends what stands in a text for the agent, also when its user means something else by it.

/** So long somebody goes on pressing what seems to do nothing. */
const PRESSING_MS = 1000;
/** So long it takes to write what to look for. */
const SEARCHING_MS = 5000;
/** So long it takes to see what stands in a conversation. */
const OPENING_MS = 300;

let lastKey = '';
/** Where Enter was pressed, as long as nothing else is. A message that has gone since was sent, and the next one may be ready. */
let entered: Element | null = null;
/** Until then an Enter is for what was pressed before a text got the keyboard, as long as nothing else is pressed. */
let strayUntil = -Infinity;
/** That is a text of the same conversation, which was left with the mouse. */
let isLeftText = false;
/** The conversation whose text has got the keyboard last by opening. */
let openedId: string | null = null;
/** Ctrl+F. Whether anything has taken it is known once all have heard of it. */
let search: KeyboardEvent | null = null;

export function watchForStrayEnter() {
  addEventListener('keydown', onKey, true);
  addEventListener('pointerdown', onPress, true);
  // Such as a shell that has ended.
  addEventListener('focusin', () => isGone(entered) && expectStrayEnter(), true);
}

const isGone = (place: Element | null) => place !== null && (!place.isConnected || !!place.closest(HIDDEN));

function onKey(event: KeyboardEvent) {
  lastKey = event.key;
  if (lastKey !== 'Enter') strayUntil = -Infinity;
  const { target } = event;
  entered =
    lastKey === 'Enter' && target instanceof Element && !target.matches('.chat-input') ? target : null;
  const isPrimaryHeld = isMacPlatform ? event.metaKey : event.ctrlKey;
  if (event.code === 'KeyF' && isPrimaryHeld && !event.altKey) search = event;
}

function onPress() {
  lastKey = '';
  entered = null;
  strayUntil = -Infinity;
}

/** A text has just got the keyboard from what was pressed with it, and may be pressed again. Whoever has left that with Escape
 *  means the text by Enter. */
export function expectStrayEnter(isLeft = false) {
  if (lastKey === 'Escape') return;
  strayUntil = performance.now() + PRESSING_MS;
  isLeftText = isLeft;
}

/** Another conversation has appeared, and its text has the keyboard. Some open one with Enter, as in mail, and would send what
 *  they had begun there long ago. */
export function expectOpeningEnter(id: string | null) {
  // With the first message it looks different, and no other one has come.
  if (id === openedId) return;
  openedId = id;
  // The one for the text that was left isn't for this one.
  if (isLeftText) strayUntil = -Infinity;
  // A space opens a row, too.
  if (!['', 'Enter', ' '].includes(lastKey)) return;
  const before = strayUntil;
  strayUntil = Infinity;
  const onDrawn = () => {
    if (strayUntil === Infinity) strayUntil = Math.max(before, performance.now() + OPENING_MS);
  };
  // To draw a long one takes a while.
  requestAnimationFrame(() => setTimeout(onDrawn));
}

/** Its user has pressed into the text by now. */
export const expectMeantEnter = () => void (strayUntil = -Infinity);

/** To be called before a key sends anything. True when it was an Enter for a button that has just gone, for a search that nothing
 *  has begun, or for a conversation that nobody can have seen yet; it does nothing then. */
export function takeStrayEnter(event: KeyboardEvent): boolean {
  if (event.key !== 'Enter' || event.shiftKey) return false;
  const isSearching = search?.defaultPrevented === false && event.timeStamp - search.timeStamp < SEARCHING_MS;
  search = null;
  if (!isSearching && event.timeStamp > strayUntil) return false;
  event.preventDefault();
  event.stopPropagation();
  return true;
}
