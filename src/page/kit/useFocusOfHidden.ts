import { useLayoutEffect, useRef } from 'react';

/** Answers a ref for a pane that can be hidden. If the focus is in it then, it goes to the button that shows the pane
 *  again: a hidden pane must not keep it, and nobody working by keyboard should have to start over. */
export function useFocusOfHidden<T extends HTMLElement = HTMLElement>(shown: boolean, toggleButton: string) {
  const paneRef = useRef<T>(null);
  useLayoutEffect(() => {
    const { activeElement } = document;
    if (shown || !(activeElement instanceof HTMLElement) || !paneRef.current?.contains(activeElement)) return;
    const button = document.querySelector<HTMLElement>(toggleButton);
    if (button) button.focus();
    else activeElement.blur();
  }, [shown, toggleButton]);
  return paneRef;
}
