import { useLayoutEffect, type RefObject } from 'react';
import { focusAsked } from '../../kit/lastInput.ts';
import type { EditorLocation } from './FileEditor.ts';

/** Whoever has asked for a file has the keyboard there, unless they have gone on meanwhile. */
export function useAskedFocus(ref: RefObject<HTMLElement | null>, location: EditorLocation | undefined) {
  useLayoutEffect(() => {
    if (location) focusAsked(location.askedAt, () => ref.current?.focus({ preventScroll: true }));
  }, [ref, location]);
}
