import { useState, type RefObject } from 'react';

/** A ref whose element may be replaced by another at any time, as when a part of the page is built anew after an
 *  error: the component that holds it is then drawn again, so that its effects can follow to the new element. */
export function useElementRef<T extends Element = HTMLElement>(): RefObject<T | null> {
  const [, setElement] = useState<T | null>(null);
  const [ref] = useState(() => {
    let element: T | null = null;
    return {
      get current() {
        return element;
      },
      set current(next) {
        element = next;
        setElement(next);
      },
    };
  });
  return ref;
}
