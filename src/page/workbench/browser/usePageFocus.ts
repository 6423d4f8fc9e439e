import { useLayoutEffect, type RefObject } from 'react';

/** The page that had the keyboard is taken away in this moment. */
let isGoing = false;

/** Whoever was in a page goes on in the pop-up that it opens, and after that where they came from. The next words would
 *  otherwise go to a page out of view, or into the chat. Tabs that the agent shows take no keyboard from anybody. */
export function usePageFocus(
  panelRef: RefObject<HTMLElement | null>,
  { active, isPopUp }: { active: boolean; isPopUp: boolean },
) {
  useLayoutEffect(() => {
    const panel = panelRef.current!;
    return () => {
      if (!isPopUp || !isGuest(document.activeElement) || !panel.contains(document.activeElement)) return;
      isGoing = true;
      queueMicrotask(() => (isGoing = false));
    };
  }, [panelRef, isPopUp]);
  useLayoutEffect(() => {
    const { activeElement, body } = document;
    if (!active || !((isPopUp && isGuest(activeElement)) || (isGoing && activeElement === body))) return;
    const guest = panelRef.current!.querySelector<HTMLElement>('orvanteel-guest');
    if (guest !== activeElement) guest?.focus();
  }, [panelRef, active, isPopUp]);
}

/** Whether the keyboard is in a web page when this element has it. */
export const isGuest = (element: Element | null) => element?.localName === 'orvanteel-guest';
