import { useEffect } from 'react';
import { flushSync } from 'react-dom';
import { OPEN_LAYER, PRESSED_IN_PANEL } from './places.ts';

/** A file that is only shown is read by keyboard, too, a web page may still be on its way, and a question of its own comes
 *  while somebody writes in it. */
const OTHER_TAKERS =
  'input, textarea, select, [role=textbox][contenteditable=false], orvanteel-guest, .browser-dialog *';
const COMPOSER = ':is(.webview-composer, .welcome-composer) [contenteditable]:not([contenteditable="false"])';

const LINK = '.transcript a[href]';
const PRESSED = `${LINK}, ${PRESSED_IN_PANEL}`;
/** Somebody was writing a message when they pressed it with the mouse, perhaps after others, and writes on there: a space
 *  belongs to the next word, and would press it again. */
let pressedButton: Element | null = null;
const isStillPressed = () => pressedButton !== null && document.activeElement === pressedButton;
addEventListener(
  'mousedown',
  event => {
    const isWriting = document.activeElement?.matches(COMPOSER) || isStillPressed();
    const pressed = isWriting && event.target instanceof Element ? event.target.closest(PRESSED) : null;
    pressedButton = pressed instanceof HTMLLabelElement ? pressed.control : pressed;
    if (!pressedButton?.matches('.cm-search [name="close"]')) return;
    // The file would get the keyboard as its search closes, and the next key replace what was found.
    event.preventDefault();
    focusComposer();
  },
  true,
);
// This key closes the search, too.
const onEscape = ({ key }: KeyboardEvent) => {
  if (key === 'Escape' && isStillPressed() && pressedButton!.closest('.cm-search')) focusComposer();
};
addEventListener('keydown', onEscape, true);

/** Who goes to a button of the editor's search is still searching there, unless they were writing a message. */
let searchButton: Element | null = null;
addEventListener('focusin', ({ target }) => {
  const isReached =
    target instanceof Element && target !== pressedButton && target.matches('.cm-panel button');
  searchButton = isReached ? target : null;
});

/** Whoever begins to type while nothing takes text writes a message. `typeAhead` answers whether it has taken the key
 *  for a composer that isn't there yet. */
export function useTypingToComposer(typeAhead: (key: string) => boolean, dismissOverlay: () => void) {
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      const { key, code, metaKey, ctrlKey, altKey, defaultPrevented } = event;
      if (metaKey || ctrlKey || altKey || defaultPrevented || key === 'Shift') return;
      const focused = document.activeElement;
      const writesOn = isStillPressed();
      pressedButton = null;
      if ((!writesOn && focused?.matches(OTHER_TAKERS)) || document.querySelector(OPEN_LAYER)) return;
      if (searchButton && focused === searchButton) return;
      if (writesOn && key === 'Enter' && focused!.matches(LINK)) {
        // Pressed again, it would lead the next words into its file.
        event.preventDefault();
        return focusComposer();
      }
      const isEditing = focused instanceof HTMLElement && focused.isContentEditable;
      if ((!isEditing || focused.matches(COMPOSER)) && typeAhead(key)) return event.preventDefault();
      // An input method that has taken the key goes on writing where the focus was then.
      const beginsWord =
        key === 'Process' ? /^(?:Key|Digit)/.test(code) : [...key].length === 1 && (key !== ' ' || writesOn);
      if (isEditing || !beginsWord || !document.querySelector(COMPOSER)) return;
      // A pane may lie over it.
      flushSync(dismissOverlay);
      focusComposer();
    };
    addEventListener('keydown', onKey);
    return () => removeEventListener('keydown', onKey);
  }, [typeAhead, dismissOverlay]);
}

/** Whoever comes from elsewhere writes on where they were, or at the end if something is selected there: the next key would
 *  replace what they had copied. */
export function focusComposer() {
  const composer = document.querySelector<HTMLElement>(COMPOSER);
  if (!composer || document.activeElement === composer) return;
  composer.focus();
  const selection = getSelection()!;
  if (document.activeElement === composer && !selection.isCollapsed)
    selection.modify('move', 'forward', 'documentboundary');
}
