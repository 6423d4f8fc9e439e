import type { MouseEvent } from 'react';

/** For buttons that come where another one was just pressed, as `onClickCapture`: the second press of a double click was
 *  meant for that one, and nobody has read the new one yet. */
export function ignoreSecondPress(event: MouseEvent): void {
  if (event.detail < 2) return;
  event.preventDefault();
  event.stopPropagation();
}
