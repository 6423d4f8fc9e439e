import { lastPlace, notePassing } from './lastPlaces.ts';
import { CHAT, LAYER, TAB_PANEL } from './places.ts';
import { expectStrayEnter } from './strayEnter.ts';
import { isGuest, isTextField, TEXT_FIELD } from './textFields.ts';

// Whoever writes and presses a button with the mouse writes on where they were: the button does all it did, and the keyboard
// stays. This holds for the whole page, and no part of it has to know. What an action focuses by itself has the keyboard.

/** Only there to be pressed. A row of a tree is a place to go to, and the menu bar has a rule of its own. */
const BUTTON =
  ':is(button, summary, a[href], label:has([type="checkbox"]), [role="button"], [role="tab"], [data-clickable], [draggable="true"], .splitter, .cm-gutters):not([role="treeitem"], [role="menubar"] *)';
/** From here the rows in the tree of changes are only looked at. */
const BEGUN_COMMIT = '.commit-message textarea:not(:placeholder-shown)';
const CHANGED_ROW = '.change-tree-row';
/** Take the keyboard from nobody, not even from whoever reads. */
const BAR = '.header-bar, .terminal-dock-bar, .account-box, .splitter';
const SPLITTER = '.splitter';
/** Without the default of their press there would be no drag. */
const DRAGGED = 'a[href], [draggable="true"]';

/** Whoever comes here from elsewhere goes on with the agent. */
const CONVERSATION = '.transcript, .chat-error-column, .webview-composer, .welcome';
const MESSAGE = '.chat-input';
/** A message that was sent before and is being changed. */
const EDIT = '.edit-message';
const COMPOSER = `.chat-composer, ${EDIT}`;
const NEXT_MESSAGE = `.chat-composer ${MESSAGE}`;
/** What is pressed here concerns the same text. */
const SAME_TEXT = `${EDIT}, ${CHAT}`;
/** Used by keys once they are pressed. */
const QUESTIONS = '.questions-card';

/** Of a file. What has been found is selected in its text, and the next key would replace it: whatever is pressed here has the
 *  keyboard itself, unless somebody still writes what to look for. */
const SEARCH = '.cm-search';
const SEARCH_FIELD = '.cm-search .cm-textfield';
const SEARCHES = 'label, [name="next"], [name="prev"], [name="select"]';

/** Take text also while they are empty. */
const TEXT = '.cm-content, .xterm *';
/** Hold none, or count it only once they are left. */
const NO_TEXT = '[type="checkbox"], [type="radio"], [type="number"]';

interface Press {
  pressed: HTMLElement;
  /** Has the keyboard, or gets it back. */
  writer: HTMLElement | null;
  /** The writer is a message, and what was pressed isn't part of its composer. */
  leavesMessage: boolean;
  /** Of the conversation in which somebody has pressed this who was writing outside of it. */
  nextMessage?: HTMLElement | null;
}

/** The last press of the mouse, if it leaves the keyboard where it was. */
let passing: Press | null = null;

export function pressInPassing() {
  addEventListener('click', leaveAddress, true);
  for (const type of ['pointerup', 'mouseup', 'dragend']) addEventListener(type, giveBackSoon, true);
  // After all that the page itself does at a click, and before a dialog of the main process can come: that gives the keyboard
  // back to where it has found it.
  addEventListener('click', giveBack);
  for (const type of ['pointerdown', 'mousedown'] as const) addEventListener(type, onPress, true);
  addEventListener('keydown', onKey, true);
}

function forget() {
  passing = null;
  notePassing(null);
}

function onPress(event: MouseEvent) {
  const { type, target, button } = event;
  if (type === 'pointerdown') forget();
  if (!(target instanceof Element)) return;
  // Pressed beside, it has given the keyboard back before the browser would move it.
  if (type === 'mousedown' && target.localName === 'dialog') event.preventDefault();
  const buttons = document.activeElement?.matches(BEGUN_COMMIT) ? `${BUTTON}, ${CHANGED_ROW}` : BUTTON;
  const pressed = disabledAt(event, target) ?? target.closest<HTMLElement>(buttons);
  if (!pressed || pressed.closest(LAYER)) return;
  // One that is disabled takes the keyboard, too, and hears of nothing else.
  if (type === 'pointerdown' && !pressed.matches(':disabled')) return;
  const isTab = button === 0 && pressed.matches('[role="tab"]');
  const place = placeOfKeyboard();
  const wasWriting = place !== null && isWriting(place, pressed, isTab);
  if (wasWriting && pressed.closest(CONVERSATION) && !place.closest(CONVERSATION)) {
    const nextMessage = pressed.closest(SAME_TEXT)?.querySelector<HTMLElement>(NEXT_MESSAGE);
    passing = { pressed, writer: null, leavesMessage: false, nextMessage };
    return;
  }
  const writer = wasWriting ? place : null;
  if (!writer && (isTab || !pressed.closest(BAR))) return;
  const leavesMessage = writer?.matches(MESSAGE) === true && !writer.closest(COMPOSER)!.contains(pressed);
  passing = { pressed, writer, leavesMessage };
  notePassing(pressed);
  // A web page has lost the keyboard all the same, and gets it back only from something that has taken it. A splitter takes it
  // once it is let go: the window's focus may change more than once until then, which would end its drag.
  const isTaken = isGuest(writer) && !pressed.matches(SPLITTER);
  if (!isTaken && !pressed.closest(DRAGGED)) event.preventDefault();
  // The next letter would replace what was selected there, perhaps to be copied.
  if (leavesMessage && !getSelection()!.isCollapsed) getSelection()!.collapseToEnd();
}

/** Most let the mouse through to what they stand on. */
function disabledAt({ clientX: x, clientY: y }: MouseEvent, target: Element): HTMLElement | undefined {
  return [...target.querySelectorAll<HTMLElement>('button:disabled')].find(button => {
    const { left, right, top, bottom } = button.getBoundingClientRect();
    return left <= x && x < right && top <= y && y < bottom;
  });
}

/** A web page may have lost it to this very press. */
function placeOfKeyboard(): HTMLElement | null {
  const { activeElement, body } = document;
  if (activeElement !== body) return activeElement as HTMLElement | null;
  const last = lastPlace();
  return last?.isConnected && isGuest(last) ? last : null;
}

/** Whether somebody writes there who goes on with it after they have pressed this. */
function isWriting(place: HTMLElement, pressed: HTMLElement, isTab: boolean): boolean {
  if (place.contains(pressed) || pressed.closest(QUESTIONS)) return false;
  const isBeside = pressed.closest(TAB_PANEL)?.contains(place) === true;
  // Another tab has text of its own.
  if (isTab && isBeside && pressed.ariaSelected !== 'true') return false;
  const isSearch = pressed.closest(SEARCH) !== null;
  if (isSearch && pressed.closest('.cm-editor')!.contains(place))
    return place.matches(SEARCH_FIELD) && pressed.matches(SEARCHES);
  if (isGuest(place)) return true;
  // One whose text is being saved takes the next words again after that.
  if (!place.matches(TEXT_FIELD) || place.matches(NO_TEXT)) return false;
  // An empty field may have the keyboard only because nothing else has asked for it.
  return isBeside || isSearch || place.matches(TEXT) || !isEmpty(place);
}

const isEmpty = (field: HTMLElement) =>
  isTextField(field) ? field.value === '' : field.matches('[data-empty]');

/** What gets the keyboard back from a menu or a dialog that opens now, which may have taken it already. */
export function focusedBefore(layer?: Element): Element | null {
  const { activeElement, body } = document;
  if (!passing?.writer) return activeElement;
  const isTaken =
    activeElement === body ||
    // Another button may have come in place of the one that was pressed.
    activeElement?.closest(BAR) ||
    [passing.pressed, layer].some(each => each?.contains(activeElement));
  return isTaken ? passing.writer : activeElement;
}

/** Its user can do nothing there by key but press it. */
export const isOnlyPressed = (element: Element) =>
  element.matches(BUTTON) && !element.matches('[role="tab"]');

/** The message to which this belongs. */
export const messageOf = (element: Element) => element.closest(COMPOSER)?.querySelector<HTMLElement>(MESSAGE);

/** Whether this belongs to the message in which somebody writes here. */
export const isOfMessage = (element: Element | null, writer: Element) =>
  writer.closest(COMPOSER)?.contains(element) === true;

/** From the address, the buttons beside it lead into the page. */
function leaveAddress() {
  const toolbar = passing?.writer?.closest('.browser-toolbar');
  if (!toolbar?.contains(passing!.pressed)) return;
  const page = toolbar.parentElement!.querySelector<HTMLElement>('orvanteel-guest:not([inert])');
  if (!page) return;
  passing!.writer = page;
  passing!.pressed.focus({ preventScroll: true });
}

let givingBack: ReturnType<typeof setTimeout> | undefined;

function giveBack() {
  clearTimeout(givingBack);
  givingBack = undefined;
  if (!passing?.writer) return;
  const { pressed, writer, leavesMessage } = passing;
  // It would also send half an answer.
  if (leavesMessage || writer.closest(QUESTIONS)) expectStrayEnter(true);
  if (focusedBefore() !== writer) return;
  if (isGuest(writer)) pressed.focus({ preventScroll: true });
  if (isGuest(writer) && writer === document.activeElement) writer.blur();
  writer.focus({ preventScroll: true });
}

function giveBackSoon() {
  clearTimeout(givingBack);
  // What the press has opened or closed may have taken it by then.
  givingBack = setTimeout(giveBack);
}

/** While a key is pressed: the message in which somebody was writing until they pressed something else with the mouse. */
export let leftMessage: HTMLElement | null = null;
/** While a key is pressed: the message that a space belongs to, which what was pressed would take for its own. */
export let nextMessage: HTMLElement | null = null;

/** Some keys are meant for what has just been pressed. */
function onKey(event: KeyboardEvent) {
  const { key } = event;
  // While the page is busy, keys come first.
  if (givingBack !== undefined) giveBack();
  const last = passing;
  leftMessage = last?.leavesMessage ? last.writer : null;
  nextMessage = (last?.pressed.contains(document.activeElement) && last.nextMessage) || null;
  // Whoever scrolls still looks at what they have pressed.
  if (last?.leavesMessage && (key === 'PageUp' || key === 'PageDown')) return;
  forget();
  if (!last?.leavesMessage || document.activeElement !== last.writer) return;
  if (key === 'Escape' && last.pressed.closest(SEARCH))
    last.pressed.closest(SEARCH)!.querySelector<HTMLElement>('[name="close"]')?.click();
  // It would throw away what was changed.
  else if (key !== 'Escape' || !last.writer!.closest(EDIT)) return;
  event.preventDefault();
  event.stopPropagation();
}
