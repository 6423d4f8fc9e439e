import { flushSync } from 'react-dom';
import { hasGoneOn } from './lastInput.ts';
import { OPEN_LAYER } from './places.ts';
import { isWritable } from './textFields.ts';

// A program that asks for a password shows nothing of it. Whoever presses something beside it goes on with that password, which
// would stand in clear in the message and be sent: the terminal keeps the keyboard.

/** What is pressed here may go, as a card does that has been answered, and leave the keyboard to the message. */
const REPLIES = '.transcript, .chat-error-column, .send-button';
const MESSAGE = '.chat-composer .chat-input';
/** Leads to another conversation, say, which takes the keyboard a moment later. */
const LEADS_AWAY = '.sidebar button';

interface Press {
  /** Has the keyboard. */
  field: HTMLElement;
  terminalId: string;
  isOfReply: boolean;
  /** Infinity while the mouse is still down. */
  endedAt: number;
  /** Whether a program there asks for a password, once that is known. */
  isAsking?: boolean;
  /** Pressed before that. */
  keys: KeyboardEvent[];
}

/** The last one of the mouse, if it has come from a terminal. */
let press: Press | null = null;

export function stayAtPrompt() {
  addEventListener('pointerdown', onPress, true);
  addEventListener('pointerup', onRelease, true);
  // After all that the page itself does.
  addEventListener('click', stay);
  addEventListener('keydown', onKey, true);
}

function onPress({ target }: PointerEvent) {
  press = null;
  const field = document.activeElement;
  const terminal = field?.closest<HTMLElement>('[data-terminal-id]');
  if (!(field instanceof HTMLElement) || !(target instanceof Element)) return;
  if (!terminal || terminal.contains(target)) return;
  if (target.closest(LEADS_AWAY)) return;
  const isOfReply = target.closest(REPLIES) !== null;
  const terminalId = terminal.dataset.terminalId!;
  press = { field, terminalId, isOfReply, endedAt: Infinity, keys: [] };
  void askTerminal(press);
}

function onRelease() {
  if (!press) return;
  press.endedAt = performance.now();
  // Some parts of the page keep their clicks for themselves.
  setTimeout(stay);
}

async function askTerminal(current: Press) {
  const { terminalId: id, keys } = current;
  current.isAsking = await orvanteelWindow.hidesTerminalInput({ id }).catch(error => {
    console.warn('The modes of a terminal could not be read:', error);
    return false;
  });
  if (press === current) stay();
  if (!current.isAsking) return pressAgain(keys);
  if (keys.length > 0) void orvanteelDesktop.writeTerminal({ id, data: keys.map(sentBy).join('') });
}

function stay() {
  if (press?.isAsking && leavesKeyboard(press)) press.field.focus({ preventScroll: true });
}

/** Whether it has led nowhere where its user would go on. */
function leavesKeyboard({ isOfReply, endedAt }: Press): boolean {
  const { activeElement } = document;
  if (endedAt === Infinity || hasGoneOn(endedAt)) return false;
  if (isWritable(activeElement) && !(isOfReply && activeElement!.matches(MESSAGE))) return false;
  // Selected words are there to be copied.
  return getSelection()!.isCollapsed && !document.querySelector(OPEN_LAYER);
}

/** A busy page hears of the next keys before the answer. They wait for it. */
function onKey(event: KeyboardEvent) {
  if (press?.isAsking !== undefined) {
    stay();
    press = null;
  }
  const { key, isTrusted, shiftKey, ctrlKey, metaKey, altKey } = event;
  if (!press || !isTrusted) return;
  const isPlain = !ctrlKey && !metaKey && !altKey && !(shiftKey && key === 'Enter');
  const isLetter = [...key].length === 1;
  // Others are meant for what was pressed.
  const isWord = press.keys.length > 0 ? isLetter || key in SENT : isLetter && key !== ' ';
  if (!isPlain || !isWord) {
    if (EDITS.test(key)) pressAgain(press.keys);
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
const sentBy = ({ key }: KeyboardEvent) => SENT[key] ?? key;

function pressAgain(keys: KeyboardEvent[]) {
  // What one does can depend on what the page makes of the one before.
  for (const key of keys.splice(0)) flushSync(() => pressOne(key));
}

function pressOne(event: KeyboardEvent) {
  const isFree = document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', event));
  if (!isFree) return;
  if (event.key === 'Backspace') document.execCommand('delete');
  else if (event.key !== 'Enter') document.execCommand('insertText', false, event.key);
}
