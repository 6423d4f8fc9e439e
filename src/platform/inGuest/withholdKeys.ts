import type { GuestMessage, Withheld } from '../line/guestMessage.ts';
import { isModifier, isPressedAgain } from '../line/keys.ts';
import { keyInput } from './keyInput.ts';

/** Behind a key that leads out of the page, the next ones are for what comes then: the page hears nothing of them, and the main
 *  process presses them again. It says in each frame, by this name on the global object of this world, what is withheld.
 *  Modifiers, input methods and accents can't be, as they are more than one event. */
export function installWithholding(tell: (message: GuestMessage) => void) {
  let withheld: Withheld = 'none';
  let hasWithheld = false;
  const withhold = (next: Withheld) => {
    withheld = next;
    hasWithheld = false;
  };
  /** Unless another key has come since, which would get behind the next one. Answers whether it is so. */
  const stopWithholding = () => {
    if (!hasWithheld) withheld = 'none';
    return !hasWithheld;
  };
  Object.assign(globalThis, { withhold, stopWithholding });
  /** Where a letter was withheld, its end would still name it. */
  const codes = new Set<string>();

  return {
    /** The page may give the keyboard to any of its frames meanwhile. */
    withholdAll: () => withholdAllIn(top!),
    /** Whether the page shall hear nothing of it. */
    takes(event: KeyboardEvent): boolean {
      const isUp = event.type === 'keyup';
      const key = keyInput(event);
      if (isModifier(event.key)) {
        // A page that heard of it could begin another document, which nothing is withheld from yet.
        if (!isUp || withheld !== 'all') return false;
      } else {
        if (isUp) return codes.delete(event.code);
        // It was let go elsewhere.
        if (!isPressedAgain(event)) codes.delete(event.code);
        if (withheld === 'none' || key.isComposing) return false;
      }
      if (withheld === 'new' && isPressedAgain(event)) return false;
      hasWithheld = true;
      if (!isUp) codes.add(event.code);
      const at = performance.timeOrigin + event.timeStamp;
      tell({ kind: 'withheld', key: { ...key, key: event.key, keyCode: event.keyCode, at, isUp } });
      return true;
    },
  };
}

function withholdAllIn(frame: Window) {
  try {
    (frame as unknown as { withhold(next: Withheld): void }).withhold('all');
  } catch {
    // One of another site hears of it from the main process.
  }
  for (let i = 0; i < frame.length; i++) withholdAllIn(frame[i]!);
}
