import { isDialogOpen } from './isDialogOpen.ts';
import { isEditable } from './textFields.ts';

/** Longer than between two words. */
const WRITING_MS = 1000;

/** Whoever writes on, while a question has come up, gives no answer to it: the next space would press a button there. */
export function ignoreWritingInDialog() {
  /** When a letter was pressed last that no text in the dialog took. */
  let wroteAt = -Infinity;
  const onKey = (event: KeyboardEvent) => {
    const { key, timeStamp, ctrlKey, metaKey, altKey } = event;
    // They look for an answer.
    if (/^(Tab|Arrow)/.test(key)) wroteAt = -Infinity;
    if (!isDialogOpen() || isEditable(document.activeElement)) return;
    if (key === ' ' || key === 'Enter') {
      if (timeStamp - wroteAt > WRITING_MS) return;
      event.preventDefault();
      event.stopPropagation();
    } else if ([...key].length === 1 && !ctrlKey && !metaKey && !altKey) wroteAt = timeStamp;
  };
  addEventListener('keydown', onKey, true);
}
