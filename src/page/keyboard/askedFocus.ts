import { useLayoutEffect, type RefObject } from 'react';
import { hasGoneOn } from './lastInput.ts';

// Whatever opens late takes the keyboard only from a user who still waits for it. Who has gone on elsewhere would
// otherwise write the rest of a word into a file or a shell.

/** Gives the focus to a file that was asked for then, unless its user has gone on. */
export function focusAsked(askedAt: number, focus: () => void) {
  const focusUnlessGoneOn = () => hasGoneOn(askedAt) || focus();
  focusUnlessGoneOn();
  // The dialog that it was chosen from has given the focus back to a web page, whose process may report that only now.
  addEventListener('blur', focusUnlessGoneOn, { once: true });
}

/** Whoever has asked for a file has the keyboard there, unless they have gone on meanwhile. */
export function useAskedFocus(ref: RefObject<HTMLElement | null>, location: { askedAt: number } | undefined) {
  useLayoutEffect(() => {
    if (location) focusAsked(location.askedAt, () => ref.current?.focus({ preventScroll: true }));
  }, [ref, location]);
}
