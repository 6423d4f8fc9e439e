import type { Line } from '../line/line.ts';

const { document, InputEvent } = globalThis;

/** Asks what has the focus, as the browser does before it changes a text itself. The answer is whether that has been taken
 *  over. */
export function askFocused(line: Line) {
  line.handle('page:beforeinput', (inputType: string) => {
    const event = new InputEvent('beforeinput', { inputType, bubbles: true, cancelable: true });
    return !(document.activeElement ?? document).dispatchEvent(event);
  });
}
