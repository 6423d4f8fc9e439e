import { expectMeantEnter } from './strayEnter.ts';
import { isEditable, isGuest, isTextField, TEXT_FIELD } from './textFields.ts';

const TO_CHECK = '[type="checkbox"], [type="radio"]';

/** To be called when a dialog has closed. Whoever has closed it by a press beside it, onto a text, goes on there, with the caret
 *  where they pressed: of that press the browser knows only the dialog. Answers whether they have. */
export function goToPressedText(dialog: HTMLDialogElement): boolean {
  const { event } = globalThis;
  if (!(event instanceof MouseEvent) || event.type !== 'mousedown' || event.target !== dialog) return false;
  const { clientX: x, clientY: y } = event;
  const pressed = document.elementFromPoint(x, y);
  // A terminal hides the field that has its keyboard.
  const text =
    pressed?.closest('.xterm')?.querySelector('textarea') ??
    pressed?.closest<HTMLElement>(`${TEXT_FIELD}, orvanteel-guest`);
  if (!text || text.matches(TO_CHECK) || !(isGuest(text) || isEditable(text))) return false;
  text.focus({ preventScroll: true });
  expectMeantEnter();
  const caret = document.caretPositionFromPoint(x, y);
  if (caret && text.contains(caret.offsetNode)) {
    const { offsetNode, offset } = caret;
    // A number has none.
    if (!isTextField(text)) getSelection()!.collapse(offsetNode, offset);
    else if (text.selectionStart !== null) text.setSelectionRange(offset, offset);
  }
  return document.activeElement === text;
}
