import { useLayoutEffect, type RefObject } from 'react';
import { enterAwaited, lookAtAwaited } from './awaitedPlace.ts';
import { hasGoneOn } from './lastInput.ts';

// Whatever opens late takes the keyboard only from a user who still waits for it. Who has gone on elsewhere would
// otherwise write the rest of a word into a file or a shell.

/** Gives the focus to a file that was asked for then, unless its user has gone on. What they have written meanwhile is for its
 *  text. */
export function focusAsked(askedAt: number, text: HTMLElement, focus: () => void) {
  if (!enterAwaited(askedAt, text, focus)) focusUnlessGoneOn(askedAt, focus);
  keepFromLatePage(askedAt, focus);
}

/** Whoever has asked for a file has the keyboard there, unless they have gone on meanwhile. What can only be looked at may have
 *  a text to be shown in its place, for whom writes. */
export function useAskedFocus(
  ref: RefObject<HTMLElement | null>,
  location: { askedAt: number } | undefined,
  showText?: Readonly<RefObject<(() => void) | undefined>>,
) {
  useLayoutEffect(() => {
    if (!location) return;
    const { askedAt } = location;
    const viewer = ref.current!;
    const focus = () => viewer.focus({ preventScroll: true });
    const isAwaited = lookAtAwaited(askedAt, viewer, showText?.current);
    if (!isAwaited) focusUnlessGoneOn(askedAt, focus);
    keepFromLatePage(askedAt, focus);
  }, [ref, location, showText]);
}

const focusUnlessGoneOn = (askedAt: number, focus: () => void) => void (hasGoneOn(askedAt) || focus());

/** The dialog that the file was chosen from has given the focus back to a web page, whose process may report that only now. */
function keepFromLatePage(askedAt: number, focus: () => void) {
  addEventListener('blur', () => focusUnlessGoneOn(askedAt, focus), { once: true });
}
