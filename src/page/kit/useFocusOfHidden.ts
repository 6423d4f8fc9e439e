import { useLayoutEffect, useRef } from 'react';
import { wasPressedIn } from './lastInput.ts';

/** Answers a ref for a pane that can be hidden. If the focus is in it then, it goes to the button that shows the pane
 *  again: a hidden pane must not keep it, and nobody working by keyboard should have to start over. */
export function useFocusOfHidden<T extends HTMLElement = HTMLElement>(shown: boolean, toggleButton: string) {
  const paneRef = useRef<T>(null);
  useLayoutEffect(() => {
    const { activeElement } = document;
    const pane = paneRef.current;
    if (shown || !pane || !(activeElement instanceof HTMLElement)) return;
    // What closes with its last tab has lost the focus already.
    const hasLost = activeElement === document.body && wasPressedIn(pane);
    // The handle beside it goes with it.
    const isHandle =
      activeElement.matches('[role="separator"]') &&
      !activeElement.checkVisibility({ visibilityProperty: true });
    if (!hasLost && !isHandle && !pane.contains(activeElement)) return;
    // Not every page has that button.
    const button = document.querySelector(toggleButton) ?? document.querySelector('main button');
    if (button instanceof HTMLElement) button.focus();
    else activeElement.blur();
  }, [shown, toggleButton]);
  return paneRef;
}
