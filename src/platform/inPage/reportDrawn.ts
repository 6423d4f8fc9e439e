import type { Line } from '../line/line.ts';

const { document, requestAnimationFrame, setTimeout } = globalThis;
const RealPromise = Promise;
/** Frames can stop at any moment, as when another window covers this one. */
const LONGEST_FRAME_MS = 1000;

/** Answers once the page has drawn what it was told before. */
export function reportDrawn(line: Line) {
  line.handle('page:drawn', () => {
    if (document.hidden) return;
    return new RealPromise<void>(resolve => {
      setTimeout(resolve, LONGEST_FRAME_MS);
      // The frame itself follows its callbacks.
      requestAnimationFrame(() => setTimeout(resolve));
    });
  });
}
