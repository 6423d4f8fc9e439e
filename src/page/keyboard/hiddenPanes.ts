import { useLayoutEffect, useRef } from 'react';
import { isPressedByKey } from './isPressedByKey.ts';
import { isUserAsking } from './lastInput.ts';
import { placeBefore, wasLastIn } from './lastPlaces.ts';
import { HIDDEN, OWN_BUTTON } from './places.ts';
import { messageOf } from './pressInPassing.ts';
import { isWritable } from './textFields.ts';

/** In a pane that was hidden while somebody wrote there, who has written nowhere else since. */
let hiddenField: HTMLElement | null = null;
export function watchHiddenField() {
  addEventListener('input', () => (hiddenField = null), true);
}

const returns = new MutationObserver(() => {
  if (!hiddenField || hiddenField.closest(HIDDEN)) return;
  if (isUserAsking()) hiddenField.focus({ preventScroll: true });
  hiddenField = null;
});

/** The focus has gone from one to the other. A text field or a web page whose pane was hidden gets it back once its user shows
 *  that again, unless they have begun to write elsewhere. */
export function noteHiddenField(from: HTMLElement | null, to: HTMLElement) {
  const pane = isWritable(from) && from!.closest(HIDDEN);
  if (pane) returns.observe(pane, { attributeFilter: ['inert'] });
  if (pane || isWritable(to)) hiddenField = pane ? from : null;
}

/** Answers a ref for a pane that can be hidden. If the focus is in it then, it goes back to where it was before, so that
 *  whoever wrote there writes on. Who hides it with its own button, by key, goes to the one that shows it again. */
export function useFocusOfHidden<T extends HTMLElement = HTMLElement>(shown: boolean, toggleButton: string) {
  const paneRef = useRef<T>(null);
  useLayoutEffect(() => {
    const { activeElement } = document;
    const pane = paneRef.current;
    if (shown || !pane || !(activeElement instanceof HTMLElement)) return;
    // What closes with its last tab has lost the focus already.
    const hasLost = activeElement === document.body && wasLastIn(pane);
    // The handle beside it goes with it.
    const isHandle =
      activeElement.matches('[role="separator"]') &&
      !activeElement.checkVisibility({ visibilityProperty: true });
    if (!hasLost && !isHandle && !pane.contains(activeElement)) return;
    const isByOwnButton = isPressedByKey() && activeElement.matches(OWN_BUTTON);
    const last = isByOwnButton ? undefined : placeBefore(pane);
    // The Tab key has passed "Send message" on its way, which the next space would press.
    const before = (last && messageOf(last)) ?? last;
    before?.focus({ preventScroll: true });
    // It may have gone meanwhile.
    if (before && document.activeElement === before) return;
    // Not every page has that button.
    const button = document.querySelector(toggleButton) ?? document.querySelector('main button');
    if (button instanceof HTMLElement) button.focus();
    else activeElement.blur();
  }, [shown, toggleButton]);
  return paneRef;
}
