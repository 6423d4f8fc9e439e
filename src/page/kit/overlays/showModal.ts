import { awaitBehindDialog } from '../../keyboard/awaitedPlace.ts';
import { goToPressedText } from '../../keyboard/goToPressedText.ts';
import { placeNow } from '../../keyboard/lastPlaces.ts';
import { AWAITING } from '../../keyboard/places.ts';
import { focusedBefore } from '../../keyboard/pressInPassing.ts';
import { isLeftPrompt } from '../../keyboard/leftPasswordPrompts.ts';

/** Shows the dialog above everything. The answered function closes it and gives the focus back, unless a press into another
 *  text has closed it, or answers false when what had it is gone. */
export function showModal(dialog: HTMLDialogElement): () => boolean {
  const focused = focusedBefore();
  // The browser would give the focus back without the caret, so that what is typed next goes nowhere.
  if (focused instanceof HTMLElement) focused.blur();
  dialog.showModal();
  return () => {
    const isAwaiting = document.activeElement?.matches(AWAITING);
    dialog.close();
    // Whoever wants to be rid of it would write their password into that text.
    if (!isLeftPrompt(focused) && goToPressedText(dialog)) return true;
    const before = placeNow(focused);
    if (isAwaiting && awaitBehindDialog(before)) return true;
    if (!before?.isConnected) return false;
    if (before instanceof HTMLElement) before.focus({ preventScroll: true });
    return true;
  };
}
