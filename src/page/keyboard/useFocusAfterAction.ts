import { useLayoutEffect, useRef } from 'react';

/** For a part of the page whose buttons are disabled or exchanged while one of them acts: whoever works by keyboard then
 *  goes on with the button that was pressed or, when that is gone, with the first that is there now. */
export function useFocusAfterAction<Part extends HTMLElement>(isActing: boolean) {
  const partRef = useRef<Part>(null);
  const wasActing = useRef(false);
  const pressed = useRef<Element | null>(null);
  useLayoutEffect(() => {
    const hasEnded = wasActing.current && !isActing;
    wasActing.current = isActing;
    if (isActing) pressed.current = document.activeElement;
    if (!hasEnded || document.activeElement !== document.body) return;
    const buttons = [...(partRef.current?.querySelectorAll<HTMLElement>('button:enabled') ?? [])];
    (buttons.find(button => button === pressed.current) ?? buttons[0])?.focus({ preventScroll: true });
  }, [isActing]);
  return partRef;
}
