import type { RunningApp } from './driver.ts';

/** What the page does half a second after a press comes half a minute later: between the presses of a double click, a busy
 *  computer takes longer than any hand. */
export const giveTimeForSecondPress = (app: RunningApp) =>
  app.evaluate(() => {
    const { setTimeout } = globalThis;
    (globalThis as any).setTimeout = (fn: () => void, ms = 0, ...args: []) =>
      setTimeout(fn, Math.round(ms) === 500 ? 30_000 : ms, ...args);
  });
