import { median } from '../bench.ts';
import type { RunningApp } from '../driver.ts';

/** Types into the field that has the focus. Answers how many frames a letter takes to be seen, in the middle. */
export async function framesPerLetter(app: RunningApp, text: string): Promise<number> {
  const frames: number[] = [];
  for (const letter of text) {
    await app.evaluate(countFramesAfterTyping);
    await app.session.send('Input.insertText', { text: letter });
    frames.push(await app.evaluate('framesUntilShown'));
  }
  return median(frames);
}

/** In the page: from the key's event to the frame that shows the letter. */
function countFramesAfterTyping() {
  const shown = new Promise<number>(resolve => {
    const onTyped = () => {
      const typed = performance.now();
      // When the page was busy for longer, frames are missing between the event and this one.
      requestAnimationFrame(() => setTimeout(() => resolve(Math.ceil((performance.now() - typed) / 16.7))));
    };
    document.addEventListener('beforeinput', onTyped, { once: true, capture: true });
  });
  Object.assign(window, { framesUntilShown: shown });
}
