import './pressOnce.css';
import { isGuest } from './textFields.ts';

// Whoever presses the mouse twice out of habit means one press: the second would meet what the first has brought there, or
// take that back.

/** So long it takes to see what a press has changed. */
export const NOTICING_MS = 500;
/** So far a trembling hand moves between the two, and less than from one button to the next. */
const SAME_PLACE_PX = 8;

const PRESSED =
  'button, a, summary, [role="button"], [role="tab"], [role="treeitem"], [role="option"], label:has([type="radio"]), .cm-foldGutter, .cm-foldPlaceholder, [data-clickable], [data-steps]';
/** Leads through steps, and is pressed again and again on purpose. */
const STEPS = '[data-steps], .cm-search button';
/** Its double click does something else than its click. */
const TAKES_DOUBLE_CLICK = '[role="treeitem"]';

/** Tabs stay where they are, whatever they show. */
const UNNOTICED = '[data-unnoticed] > :not(.workbench-tabs)';

/** The last press that did something, if that was on one of these. A trembling hand lets go beside where it began. */
let last: { pressed: Element; start: MouseEvent } | null = null;
/** How the present one began. */
let start: MouseEvent;
/** Whether the mouse was pressed anew before anybody can have seen what that one has changed. */
let isSoon = false;
/** Whether that was in the same place. */
let isThere = false;
let covering: ReturnType<typeof setTimeout>;
/** Whether the mouse was pressed on what has come into view unasked, and can't have been noticed. */
let isUnnoticed = false;
let noticing: ReturnType<typeof setTimeout>;

export function pressOnce() {
  for (const type of ['pointerdown', 'mousedown', 'click', 'auxclick', 'dblclick'] as const)
    addEventListener(type, onPress, true);
  addEventListener('pointermove', event => last && !isSamePlace(event) && uncoverGuests(), true);
  let wasFilled = false;
  addEventListener('resize', () => {
    const isFilled = document.fullscreenElement !== null;
    // A web page that fills the screen may end that as the mouse comes. No other event tells of it.
    if (wasFilled && !isFilled) comesUnasked(document.body);
    wasFilled = isFilled;
  });
}

function onPress(event: MouseEvent) {
  const { type, target, detail, button, timeStamp } = event;
  const pressed = target instanceof Element ? target.closest(PRESSED) : null;
  if (type === 'pointerdown') {
    isSoon = last !== null && timeStamp - last.start.timeStamp < NOTICING_MS;
    isThere = isSoon && button === last!.start.button && isSamePlace(event);
    start = event;
    isUnnoticed = target instanceof Element && target.closest(UNNOTICED) !== null;
  }
  const meantTwice = type === 'dblclick' ? TAKES_DOUBLE_CLICK : STEPS;
  // The browser counts the presses of a mouse only within 2 px, but those of a finger also farther apart.
  const isSecond = isThere || (isSoon && detail > 1);
  const isHabit = isSecond && !(pressed === last!.pressed && pressed.matches(meantTwice));
  // A key clicks, too.
  if ((isHabit || isUnnoticed) && !(type === 'click' && detail === 0)) {
    event.preventDefault();
    event.stopImmediatePropagation();
    if (type === 'click') returnToGuest();
  } else if ((type === 'click' || type === 'auxclick') && detail > 0) {
    last = pressed && { pressed, start };
    coverGuests(start.timeStamp + NOTICING_MS - timeStamp);
  }
}

/** A web page could have its user press what comes there when it has gone. Keys work at once. */
export function comesUnasked(panel: HTMLElement) {
  panel.dataset.unnoticed = '';
  clearTimeout(noticing);
  // Nobody sees it before it is drawn.
  requestAnimationFrame(() => {
    clearTimeout(noticing);
    noticing = setTimeout(() => {
      for (const noticed of document.querySelectorAll('[data-unnoticed]'))
        noticed.removeAttribute('data-unnoticed');
    }, NOTICING_MS);
  });
}

/** The page that filled the screen has just ended that, and may have brought the window's own × below the mouse. */
export const isJustUncovered = () => document.body.dataset.unnoticed !== undefined;

function isSamePlace({ screenX, screenY }: MouseEvent): boolean {
  const { start } = last!;
  return Math.max(Math.abs(screenX - start.screenX), Math.abs(screenY - start.screenY)) <= SAME_PLACE_PX;
}

/** A web page that was below what is pressed would get the second press, and this page never hear of it. A finger doesn't
 *  move before it presses elsewhere, and would find all of the page covered. */
function coverGuests(forMs: number) {
  clearTimeout(covering);
  const hasFinger = (last?.start as PointerEvent | undefined)?.pointerType === 'touch';
  document.documentElement.toggleAttribute('data-just-pressed', last !== null && !hasFinger);
  covering = setTimeout(uncoverGuests, forMs);
}

function uncoverGuests() {
  document.documentElement.removeAttribute('data-just-pressed');
}

/** A web page has lost the keyboard to the mouse all the same, and gets it back only from something else. */
function returnToGuest() {
  const { activeElement } = document;
  if (!isGuest(activeElement)) return;
  (activeElement as HTMLElement).blur();
  (activeElement as HTMLElement).focus();
}
