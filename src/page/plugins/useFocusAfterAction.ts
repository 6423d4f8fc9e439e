import { useEffect, useRef } from 'react';

/** For a part of the page whose buttons change with what they do. When the one that was pressed is gone at the end, whoever
 *  works by keyboard goes on with the first that is there now. */
export function useFocusAfterAction<Part extends HTMLElement>(isActing: boolean) {
  const partRef = useRef<Part>(null);
  const wasActing = useRef(false);
  useEffect(() => {
    const hasEnded = wasActing.current && !isActing;
    wasActing.current = isActing;
    if (!hasEnded || document.activeElement !== document.body) return;
    partRef.current?.querySelector<HTMLElement>('button:enabled')?.focus({ preventScroll: true });
  }, [isActing]);
  return partRef;
}
