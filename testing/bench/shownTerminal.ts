/*
 * Three limits for a window whose terminal is busy: typing in the composer, interrupting the
 * program, and memory. Each measurement starts the application anew, opens the terminal and enters
 * the command before it begins.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { limit } from '../bench.ts';
import type { RunningApp } from '../driver.ts';
import { openProject } from '../openProject.ts';
import { framesPerLetter } from './framesPerLetter.ts';
import { withApp } from './withApp.ts';

// What a program that prints millions of lines does to the window in which it is shown.

limit({
  name: 'frames until a letter shows in the composer while a shown terminal prints 5,000,000 lines',
  unit: 'frames',
  aim: 2,
  rounds: 3,
  ours: () =>
    whileTerminalPrints(async app => {
      // Takes the focus from the terminal, which would otherwise receive the letters.
      await app.click('textbox', /^Message/);
      return framesPerLetter(app, 'x'.repeat(15));
    }),
});

limit({
  name: 'time from Ctrl+C to the prompt in that terminal',
  aim: 200,
  rounds: 3,
  ours: () =>
    whileTerminalPrints(async app => {
      const start = performance.now();
      await app.press('Control+C');
      // The program prints only digits, so a $ or # at the end of the screen is the prompt.
      await app.waitUntil(() =>
        /[$#] $|[$#]\s*$/.test(document.querySelector<HTMLElement>('.xterm-rows')!.innerText),
      );
      return performance.now() - start;
    }),
});

limit({
  name: 'growth of the page while that terminal prints for 5 s',
  unit: 'MB',
  aim: 50,
  rounds: 1,
  ours: () =>
    whileTerminalPrints(async app => {
      const before = await heapOf(app);
      await sleep(5000);
      // A heap that has shrunk counts as no growth. 60,000,000 bytes more give 60.
      return Math.max(0, (await heapOf(app)) - before) / 1e6;
    }),
});

const whileTerminalPrints = (measure: (app: RunningApp) => Promise<number>) =>
  withApp(async app => {
    await openProject(app, 'harbour');
    await app.press('Control+`');
    // Until the terminal exists its text counts as empty, which doesn't match, so the wait goes
    // on.
    await app.waitUntil(() =>
      /[$#]\s*$/.test(document.querySelector<HTMLElement>('.xterm-rows')?.innerText ?? ''),
    );
    await app.session.send('Input.insertText', { text: 'seq 1 5000000' });
    await app.press('Enter');
    await app.waitUntil(() => /\d{5}/.test(document.querySelector<HTMLElement>('.xterm-rows')!.innerText));
    return measure(app);
  });

async function heapOf({ session }: RunningApp) {
  // Collects first, so that objects no longer in use don't count as growth.
  await session.send('HeapProfiler.collectGarbage');
  return (await session.send('Runtime.getHeapUsage')).usedSize as number;
}
