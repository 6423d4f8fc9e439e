import { flushSync } from 'react-dom';
import type { GuestElement } from '../../protocol/browser/guestElement.ts';
import { hasGoneOn } from './lastInput.ts';
import { BEGUN_MESSAGE } from './lastPlaces.ts';
import {
  checkLeft,
  findLeft,
  isAsking,
  noteLeft,
  noteWritten,
  terminalId,
  terminalOf,
} from './leftPasswordPrompts.ts';
import { HIDDEN, OPEN_LAYER } from './places.ts';
import { isGuest, isWritable, TEXT_FIELD } from './textFields.ts';

// A program that asks for a password shows nothing of it. Whoever presses something beside it goes on with that password, which
// would stand in clear in the message and be sent: the terminal keeps the keyboard. It also gets it from the terminal's key, and
// back from whoever has only looked at something. In all other terminals, these do what they do everywhere: others write on.

/** What is pressed here may go, as a card does that has been answered, and leave the keyboard to the message. */
const REPLIES = '.transcript, .chat-error-column, .send-button';
const MESSAGE = '.chat-composer .chat-input';
/** Leads to another conversation, say, which takes the keyboard a moment later. */
const LEADS_AWAY = '.sidebar button';

interface PressBase {
  /** Of a terminal: has the keyboard, or gets it. */
  field: HTMLElement;
  /** Whether a program there asks for a password, once that is known. */
  isAsking?: boolean;
  /** Pressed before that. */
  keys: KeyboardEvent[];
}

interface MousePress extends PressBase {
  by: 'mouse';
  isOfReply: boolean;
  /** Infinity while the mouse is still down. */
  endedAt: number;
}

interface KeyPress extends PressBase {
  by: 'key';
  /** Whether it leads to the prompt now. */
  leadsBack(): boolean;
  /** What it does if nothing there asks for a password. */
  otherwise?(): void;
}

/** The last one of the mouse, if it has come from a terminal, or of a key that may lead there. */
let press: MousePress | KeyPress | null = null;

/** The last one in which the mouse was pressed, or what stands around it, since a terminal had the keyboard or another conversation
 *  was pressed. */
let pressedText: Element | null = null;
const SEARCH =
  ':is([placeholder^="Search"], [placeholder^="Filter"], [placeholder^="Find"], [aria-label="Address"])';

export function stayAtPrompt() {
  addEventListener('pointerdown', onPress, true);
  addEventListener('pointerup', onRelease, true);
  // After all that the page itself does.
  addEventListener('click', stay);
  addEventListener('keydown', onKey, true);
  addEventListener('focusin', ({ target }) => terminalOf(target as Element) && (pressedText = null), true);
  addEventListener('focusout', ({ target }) => void noteLeft(terminalId(target as Element)), true);
  // What is pasted into a message comes there without the browser, which tells of it only before.
  for (const type of ['beforeinput', 'input', 'paste', 'cut'])
    addEventListener(type, ({ target }) => (target as Element).matches(SEARCH) || noteWritten(), true);
}

/** For the terminal's key, which hides the panel below unless it leads into that. */
export function goToPrompt(toggle: () => void) {
  const { activeElement } = document;
  const below = document.querySelector<HTMLElement>(
    '.terminal-dock-surface.active [data-terminal-id] textarea',
  );
  const isBelow = below && !below.closest(HIDDEN);
  // With none in view there, a prompt that was left in a tab is meant. From a terminal, it is the panel.
  const field = isBelow ? below : terminalOf(activeElement) ? null : findLeft();
  if (!field || field === activeElement || field.closest('[inert]')) return toggle();
  const leading = begin({ by: 'key', field, leadsBack: () => true, otherwise: toggle, keys: [] });
  if (isGuest(activeElement)) (activeElement as Element & GuestElement).leading = leading;
}

/** To be called when the tab in view closes, or a prompt that was left is shown again. Whoever has only looked at something since
 *  goes on there. Answers whether there is one. */
export function returnToPrompt(): boolean {
  const { activeElement } = document;
  // A text beside it keeps the keyboard, but no empty message to which that came with its conversation. The next tab may have the
  // same search.
  const isBeside =
    isWritable(activeElement) &&
    !activeElement!.matches(`.workbench ${SEARCH}`) &&
    (!activeElement!.matches(MESSAGE) ||
      activeElement!.closest(BEGUN_MESSAGE) !== null ||
      pressedText?.contains(activeElement));
  return leadBack(() => !isBeside || activeElement !== document.activeElement);
}

function leadBack(leadsBack: () => boolean): boolean {
  const field = findLeft();
  if (!field) return false;
  void begin({ by: 'key', field, leadsBack, keys: [] });
  return true;
}

/** By the presses that its user would need. */
function bringIntoView(field: HTMLElement) {
  const id = field.closest<HTMLElement>('[data-tab-panel]')!.dataset.tabPanel!;
  const tab = document.querySelector<HTMLElement>(`[data-tab-id="${CSS.escape(id)}"]`);
  if (tab?.ariaSelected === 'false') flushSync(() => tab.click());
  // A pane lies over it, and the terminal's key leads behind that.
  if (field.closest('.bottom-panel[inert]'))
    dispatchEvent(new KeyboardEvent('keydown', { code: 'Backquote', ctrlKey: true }));
}

function begin(next: MousePress | KeyPress) {
  press = next;
  return askTerminal(next);
}

function onPress({ target }: PointerEvent) {
  void checkLeft();
  press = null;
  if (!(target instanceof Element)) return;
  const text = target.closest(`${TEXT_FIELD}, .chat-composer`);
  if (text || target.closest(LEADS_AWAY)) pressedText = text;
  const field = document.activeElement as HTMLElement;
  const terminal = terminalOf(field);
  if (!terminal || terminal.contains(target) || target.closest(LEADS_AWAY)) return;
  const isOfReply = target.closest(REPLIES) !== null;
  void begin({ by: 'mouse', field, isOfReply, endedAt: Infinity, keys: [] });
}

function onRelease() {
  if (!press) return;
  if (press.by === 'mouse') press.endedAt = performance.now();
  // Some parts of the page keep their clicks for themselves.
  setTimeout(stay);
}

async function askTerminal(current: MousePress | KeyPress) {
  const { field, keys } = current;
  const id = terminalId(field)!;
  current.isAsking = await isAsking(id);
  if (press === current) stay();
  if (!current.isAsking) {
    if (current.by === 'key') current.otherwise?.();
    return pressAgain(keys);
  }
  if (keys.length === 0) return;
  const sent = await Promise.all(keys.map(sentBy));
  void orvanteelDesktop.writeTerminal({ id, data: sent.join('') });
}

function stay() {
  if (!press?.isAsking || !press.field.isConnected || !leavesKeyboard(press)) return;
  if (press.by === 'key') bringIntoView(press.field);
  press.field.focus({ preventScroll: true });
}

/** Whether it has led nowhere where its user would go on. */
function leavesKeyboard(press: MousePress | KeyPress): boolean {
  if (press.by === 'key') return press.leadsBack() && !document.querySelector(OPEN_LAYER);
  const { isOfReply, endedAt } = press;
  const { activeElement } = document;
  if (endedAt === Infinity || hasGoneOn(endedAt)) return false;
  if (isWritable(activeElement) && !(isOfReply && activeElement!.matches(MESSAGE))) return false;
  // Selected words are there to be copied.
  return getSelection()!.isCollapsed && !document.querySelector(OPEN_LAYER);
}

/** A busy page hears of the next keys before the answer. They wait for it. */
function onKey(event: KeyboardEvent) {
  const { key, isTrusted, repeat, shiftKey, ctrlKey, metaKey, altKey } = event;
  if (!isTrusted) return;
  const isLetter = [...key].length === 1;
  const isPlain = !ctrlKey && !metaKey && !altKey && !(shiftKey && key === 'Enter');
  // With the next one, it may close a tab.
  if ((key === 'Control' || key === 'Meta') && !repeat) void checkLeft();
  // Terminals take these without the browser.
  const { activeElement } = document;
  if (isPlain && (isLetter || key in SENT) && isWritable(activeElement) && !activeElement!.matches(SEARCH))
    noteWritten();
  if (press?.isAsking !== undefined) {
    stay();
    press = null;
  }
  // Whoever has left a search or a menu, but not a text, nor words that they have selected to be copied.
  if (key === 'Escape' && !terminalOf(document.activeElement))
    leadBack(() => !isWritable(document.activeElement) && getSelection()!.isCollapsed);
  if (!press) return;
  // Others are meant for what was pressed. The terminal's key takes none.
  const isTerminalKey = press.by === 'key' && press.otherwise !== undefined;
  const isWord = isTerminalKey || press.keys.length > 0 ? isLetter || key in SENT : isLetter && key !== ' ';
  if (!(isPlain && isWord) && !(isTerminalKey && pastes(event))) {
    if (EDITS.test(key)) void pressAgain(press.keys);
    return;
  }
  if (!leavesKeyboard(press)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  press.keys.push(event);
}

/** What these do, also with Ctrl, depends on the words before them, and only the browser can do it. Nobody edits a password that
 *  they don't see. */
const EDITS = /^(?:Arrow.*|Home|End|Delete|Tab|Enter|Backspace|[avxz])$/i;

/** What these keys send to a program. */
const SENT: Partial<Record<string, string>> = { Enter: '\r', Backspace: '\x7f' };
const sentBy = (event: KeyboardEvent) =>
  pastes(event) ? navigator.clipboard.readText() : (SENT[event.key] ?? event.key);

const pastes = ({ key, ctrlKey, metaKey }: KeyboardEvent) =>
  (ctrlKey || metaKey) && key.toLowerCase() === 'v';

async function pressAgain(keys: KeyboardEvent[]) {
  // What one does can depend on what the page makes of the one before.
  for (const key of keys.splice(0)) {
    if (pastes(key)) await orvanteelDesktop.editCommand('paste');
    else flushSync(() => pressOne(key));
  }
}

function pressOne(event: KeyboardEvent) {
  const isFree = document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', event));
  if (!isFree) return;
  if (event.key === 'Backspace') document.execCommand('delete');
  else if (event.key !== 'Enter') document.execCommand('insertText', false, event.key);
  else if (document.activeElement instanceof HTMLTextAreaElement)
    document.execCommand('insertText', false, '\n');
}
