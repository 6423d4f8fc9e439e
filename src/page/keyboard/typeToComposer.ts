import { useEffect } from 'react';
import { flushSync } from 'react-dom';
import { OPEN_LAYER } from './places.ts';
import { leftMessage, nextMessage } from './pressInPassing.ts';
import { isEditable } from './textFields.ts';

/** A file that is only shown is read by keyboard, too, a web page may still be on its way, and a question of its own comes
 *  while somebody writes in it. */
const OTHER_TAKERS =
  'input, textarea, select, [role=textbox][contenteditable=false], orvanteel-guest, .browser-dialog *';
const COMPOSER = ':is(.webview-composer, .welcome-composer) [contenteditable]:not([contenteditable="false"])';
/** Also one that was sent before and is being changed. */
const MESSAGE = '.chat-input';

/** Who goes to a button of the editor's search is still searching there. */
const SEARCH_BUTTON = '.cm-panel button';

/** Both answer whether they have taken it for a composer that isn't there yet. */
interface Ahead {
  typeAhead(key: string, isOfWord: boolean): boolean;
  pasteAhead(text: string): boolean;
}

/** Whoever begins to type while nothing takes text writes a message. */
export function useTypingToComposer({ typeAhead, pasteAhead }: Ahead, dismissOverlay: () => void) {
  useEffect(() => {
    /** The row of a tree that was just pressed with the mouse. */
    let pressedRow: Element | null = null;
    /** No key was pressed since the mouse was. */
    let isByMouse = false;
    /** What a dead key writes with the next one is known only once that is through. */
    let isDeadKey = false;
    let writesAccent = false;
    const onPress = ({ target }: PointerEvent) => {
      isByMouse = true;
      pressedRow = target instanceof Element ? target.closest('[role="treeitem"]') : null;
    };
    const onKey = (event: KeyboardEvent) => {
      const { key, code, defaultPrevented } = event;
      if (key === 'Shift') return;
      const focused = document.activeElement;
      // Who was writing a message has lost the keyboard to what is gone: a space belongs to the next word.
      const writesOn = focused === document.body && begunMessage() !== null;
      const isOfWord = isByMouse;
      isByMouse = false;
      pressedRow = null;
      writesAccent = isDeadKey;
      isDeadKey = key === 'Dead';
      if (isShortcut(event) || defaultPrevented) return;
      if (focused?.matches(`${OTHER_TAKERS}, ${SEARCH_BUTTON}`) || document.querySelector(OPEN_LAYER)) return;
      const isEditing = focused instanceof HTMLElement && focused.isContentEditable;
      if (!isEditing && !writesAccent && typeAhead(writtenBy(event), isOfWord)) return event.preventDefault();
      // An input method that has taken the key goes on writing where the focus was then.
      const beginsWord =
        key === 'Process' ? /^(?:Key|Digit)/.test(code) : [...key].length === 1 && (key !== ' ' || writesOn);
      if (isEditing || !beginsWord || !document.querySelector(COMPOSER)) return;
      // A pane may lie over it.
      flushSync(dismissOverlay);
      focusComposer();
    };
    // A pane that came over the message has the keyboard, and would take these for its own: the next words stood in its file. So
    // would a row of a tree that somebody has only looked at take a space.
    const onFirstKey = (event: KeyboardEvent) => {
      const { key, metaKey, ctrlKey, altKey } = event;
      const focused = document.activeElement;
      if (focused instanceof HTMLElement && focused.closest('[inert]') && !isShortcut(event)) {
        // Another conversation takes the place of this one. The browser takes the keyboard from what is left, too, but only with
        // the next frame, and a letter until then would be lost there.
        focused.blur();
        event.stopPropagation();
        return onKey(event);
      }
      const next = focused === pressedRow ? begunMessage() : nextMessage;
      const message = leftMessage ?? (key === ' ' ? next : null);
      if (!message || (key !== ' ' && key !== 'Enter') || metaKey || ctrlKey || altKey) return;
      if (isEditable(focused) || focused?.matches(OTHER_TAKERS) || document.querySelector(OPEN_LAYER)) return;
      event.stopPropagation();
      // What was pressed leads to another conversation, and this one's message is on its way out.
      if (typeAhead(key, true)) return event.preventDefault();
      // No message begins with a space, and one that held nothing else would look empty.
      if (key === 'Enter' || message.matches('[data-empty]')) event.preventDefault();
      flushSync(dismissOverlay);
      focusComposer(message);
    };
    const onWritten = (event: KeyboardEvent) => {
      if (writesAccent && !isWriting() && typeAhead(event.key, true)) event.preventDefault();
    };
    const onPaste = (event: ClipboardEvent) => {
      if (isWriting()) return;
      const text = event.clipboardData!.getData('text/plain').replace(/\r\n?/g, '\n');
      if (!pasteAhead(text)) return;
      event.preventDefault();
      // The message that was left would still take a picture.
      event.stopPropagation();
    };
    addEventListener('pointerdown', onPress, true);
    addEventListener('keydown', onFirstKey, true);
    addEventListener('keydown', onKey);
    addEventListener('keypress', onWritten);
    addEventListener('paste', onPaste, true);
    return () => {
      removeEventListener('pointerdown', onPress, true);
      removeEventListener('keydown', onFirstKey, true);
      removeEventListener('keydown', onKey);
      removeEventListener('keypress', onWritten);
      removeEventListener('paste', onPaste, true);
    };
  }, [typeAhead, pasteAhead, dismissOverlay]);
}

/** What is inert keeps the keyboard until the next frame. */
const isWriting = () => isEditable(document.activeElement) && !document.activeElement!.closest('[inert]');

/** Enter sends a message whatever is held with it. */
const isShortcut = ({ key, metaKey, ctrlKey, altKey }: KeyboardEvent) =>
  key !== 'Enter' && (metaKey || ctrlKey || altKey);

/** Enter with Shift is a line break. */
const writtenBy = ({ key, shiftKey }: KeyboardEvent) => (key === 'Enter' && shiftKey ? '\n' : key);

/** The message that somebody has begun: where the keyboard is, or else in the open conversation. */
export function begunMessage(): HTMLElement | null {
  const { activeElement } = document;
  const message = activeElement?.matches(MESSAGE) ? activeElement : document.querySelector(COMPOSER);
  return message instanceof HTMLElement && !message.matches('[data-empty]') ? message : null;
}

/** Whoever comes from elsewhere writes on where they were, or at the end if something is selected there: the next key would
 *  replace what they had copied. */
export function focusComposer(composer = document.querySelector<HTMLElement>(COMPOSER)) {
  if (!composer || document.activeElement === composer) return;
  composer.focus();
  const selection = getSelection()!;
  if (document.activeElement === composer && !selection.isCollapsed)
    selection.modify('move', 'forward', 'documentboundary');
}
