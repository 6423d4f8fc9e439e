import { useLayoutEffect, type RefObject } from 'react';

/** The page that had the keyboard is taken away in this moment. */
let isGoing = false;

/** Whoever was in a page goes on in the one that takes its place: in a pop-up, and after it where they came from. The next
 *  words would otherwise go to a page out of view, or into the chat. */
export function usePageFocus(panelRef: RefObject<HTMLElement | null>, active: boolean) {
  useLayoutEffect(() => {
    const panel = panelRef.current!;
    return () => {
      if (!isGuest(document.activeElement) || !panel.contains(document.activeElement)) return;
      isGoing = true;
      queueMicrotask(() => (isGoing = false));
    };
  }, [panelRef]);
  useLayoutEffect(() => {
    const { activeElement, body } = document;
    if (!active || !(isGuest(activeElement) || (isGoing && activeElement === body))) return;
    const guest = panelRef.current!.querySelector<HTMLElement>('orvanteel-guest');
    if (guest !== activeElement) guest?.focus();
  }, [panelRef, active]);
}

const isGuest = (element: Element | null) => element?.localName === 'orvanteel-guest';
