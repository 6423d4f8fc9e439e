import { HIDDEN } from './places.ts';
import { isMacPlatform } from './shortcutLabels.ts';

// Enter sends what stands in a text for the agent, also when its user means something else by it.

/** So long somebody goes on pressing what seems to do nothing. */
const PRESSING_MS = 1000;
/** So long it takes to write what to look for. */
const SEARCHING_MS = 5000;

let lastKey = '';
/** Where Enter was pressed, as long as nothing else is. A message that has gone since was sent, and the next one may be ready. */
let entered: Element | null = null;
/** When a text got the keyboard from what was pressed with it, as long as nothing but Enter is pressed. */
let returnedAt = -Infinity;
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
  if (lastKey !== 'Enter') returnedAt = -Infinity;
  const { target } = event;
  entered =
    lastKey === 'Enter' && target instanceof Element && !target.matches('.chat-input') ? target : null;
  const isPrimaryHeld = isMacPlatform ? event.metaKey : event.ctrlKey;
  if (event.code === 'KeyF' && isPrimaryHeld && !event.altKey) search = event;
}

function onPress() {
  lastKey = '';
  entered = null;
  returnedAt = -Infinity;
}

/** A text has just got the keyboard from what was pressed with it, and may be pressed again. Whoever has left that with Escape
 *  means the text by Enter. */
export function expectStrayEnter() {
  if (lastKey !== 'Escape') returnedAt = performance.now();
}

/** Its user has pressed into the text by now. */
export const expectMeantEnter = () => void (returnedAt = -Infinity);

/** To be called before a key sends anything. True when it was an Enter for a button that has just gone, or for a search that
 *  nothing has begun; it does nothing then. */
export function takeStrayEnter(event: KeyboardEvent): boolean {
  if (event.key !== 'Enter' || event.shiftKey) return false;
  const isSearching = search?.defaultPrevented === false && event.timeStamp - search.timeStamp < SEARCHING_MS;
  search = null;
  if (!isSearching && event.timeStamp - returnedAt > PRESSING_MS) return false;
  event.preventDefault();
  event.stopPropagation();
  return true;
}
