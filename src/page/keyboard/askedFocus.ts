import { useLayoutEffect, type RefObject } from 'react';
import { focusAsked } from './lastInput.ts';

/** Whoever has asked for a file has the keyboard there, unless they have gone on meanwhile. */
export function useAskedFocus(ref: RefObject<HTMLElement | null>, location: { askedAt: number } | undefined) {
  useLayoutEffect(() => {
    if (location) focusAsked(location.askedAt, () => ref.current?.focus({ preventScroll: true }));
  }, [ref, location]);
}
