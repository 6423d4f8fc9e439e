import { useEffect, useRef, type RefObject } from 'react';
import { hasLost, wasPressedIn } from './lastInput.ts';
import { LAYER } from './places.ts';

/** What a press takes away takes the focus with it; nobody working by keyboard should have to start over. `target` gets
 *  it when what had the focus in the area is gone after `content` has changed; if that may be late, only from a user who
 *  has pressed nothing elsewhere since. */
export function useFocusAfterRemoval(
  areaRef: RefObject<HTMLElement | null>,
  content: unknown,
  target: string,
  { isLate = false } = {},
) {
  const focusedRef = useRef<Element>(null);
  useEffect(() => {
    const noteFocus = ({ target }: FocusEvent) => {
      if (!(target instanceof Element)) return;
      // A dialog will give it back.
      if (target.closest('dialog')) return;
      focusedRef.current = areaRef.current?.contains(target) ? target : null;
    };
    document.addEventListener('focusin', noteFocus);
    return () => document.removeEventListener('focusin', noteFocus);
  }, [areaRef]);
  useEffect(() => {
    if (focusedRef.current?.isConnected !== false || document.activeElement !== document.body) return;
    // Dialogs and menus stand outside of the area that opens them.
    if (isLate && !wasPressedIn(areaRef.current!) && !hasLost(LAYER)) return;
    areaRef.current?.querySelector<HTMLElement>(target)?.focus({ preventScroll: true });
  }, [areaRef, content, target, isLate]);
}
