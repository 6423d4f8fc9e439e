import type { GuestMessage } from '../line/guestMessage.ts';
import { listenFirst } from './lastingListeners.ts';

/** Open with a press, and may take the next key before their page has got any further. */
const PICKER =
  ':is(select, [type="date"], [type="time"], [type="datetime-local"], [type="month"], [type="week"], [type="color"])';
const OPEN = ':is(select, input):open';
/** Nothing tells whether the keyboard is in its controls or on the player itself. */
const PLAYER = ':is(audio, video)[controls]';
/** Nothing tells when a list or picker has closed, as by a press on the window's own button. */
const NEXT_LOOK_MS = 100;

/** Of the keys pressed in its own lists and pickers, and in the controls of its players until we listen there, the browser tells no
 *  script, but closes the window on Ctrl+W. Tells when one of those has the keyboard. */
export function watchHiddenKeys(
  tell: (message: GuestMessage) => void,
  hearsPlayer: (player: Element) => boolean,
) {
  let told: boolean | undefined;
  let next = 0;
  const tellOnce = (hides: boolean) => {
    if (hides !== told) tell({ kind: 'hidesKeys', hides });
    told = hides;
  };
  const look = (isClick: boolean) => {
    let root: Document | ShadowRoot = document;
    while (root.activeElement?.shadowRoot) root = root.activeElement.shadowRoot;
    const { activeElement } = root;
    // Another frame has the keyboard, and tells by itself.
    if (!document.hasFocus() || (activeElement && 'contentWindow' in activeElement)) return;
    // A page's own button may have opened it.
    const isOpen = isClick ? root.querySelector(OPEN) !== null : activeElement?.matches(OPEN);
    const hides = isOpen || (activeElement?.matches(PLAYER) && !hearsPlayer(activeElement));
    tellOnce(hides === true);
    if (hides) next = setTimeout(look, NEXT_LOOK_MS, isClick);
  };
  const onInput = (event: KeyboardEvent | MouseEvent | FocusEvent) => {
    // Another frame may have told since.
    if (event.type === 'focus' && event.target === window) told = undefined;
    // Letters open nothing.
    if (!told && 'key' in event && event.key.length === 1 && event.key !== ' ') return;
    const [pressed] = event.composedPath();
    if (pressed instanceof Element && pressed.matches(PICKER)) tellOnce(true);
    clearTimeout(next);
    next = setTimeout(look, 0, event.type === 'click');
  };
  // A space opens a list only with the letter that follows the key.
  listenFirst({ focus: onInput, keydown: onInput, keypress: onInput, pointerdown: onInput, click: onInput });
  look(false);
}
