import { lastPlace } from './lastPlaces.ts';
import { pressedInPassing, LEAVES_FOCUS } from './leaveFocus.ts';
import { isGuest } from './textFields.ts';

/** What gets the focus back from a menu or a dialog that opens now, which may have taken it already. */
export function focusedBefore(layer?: Element): Element | null {
  const { activeElement, body } = document;
  const isPressed =
    activeElement === body ||
    activeElement?.closest(LEAVES_FOCUS) ||
    [pressedInPassing, layer].some(each => each?.contains(activeElement));
  return (pressedInPassing && isPressed && lastPlace()) || activeElement;
}

// A web page loses the focus to the mouse in any case, and gets it back only from something that has taken it. Before
// the mouse lets go, the page may take it back itself, and lose it again.
function takeFromGuest() {
  if (isGuest(focusedBefore())) pressedInPassing?.focus({ preventScroll: true });
}
addEventListener('mouseup', takeFromGuest, true);

function giveBack() {
  const place = focusedBefore();
  if (place instanceof HTMLElement && place !== document.activeElement) place.focus({ preventScroll: true });
}
// What the press has opened or closed may have taken it by then.
for (const type of ['click', 'auxclick']) addEventListener(type, () => setTimeout(giveBack), true);
