import { useLayoutEffect, useRef } from 'react';
import { isPressedByKey } from './isPressedByKey.ts';
import { PANE_BUTTON, placeBefore, wasLastIn } from './keepFocus.ts';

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
    const isByOwnButton = isPressedByKey() && activeElement.matches(PANE_BUTTON);
    const before = isByOwnButton ? undefined : placeBefore(pane);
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
