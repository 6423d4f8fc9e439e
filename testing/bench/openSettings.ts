import { limit, median } from '../bench.ts';
import type { RunningApp } from '../driver.ts';
import { openProject } from '../openProject.ts';
import { withService } from './withApp.ts';

const ROUNDS = 9;

limit({
  name: 'open the settings for the first time: until their first tab is shown',
  aim: 100,
  rounds: 1,
  ours: () =>
    withService(async app => {
      await openProject(app, 'project');
      const durations: number[] = [];
      for (let round = 0; round < ROUNDS; round++) durations.push(await openInNewPage(app));
      return median(durations);
    }),
});

/** Milliseconds from the click until the tab has been painted. */
async function openInNewPage(app: RunningApp) {
  await app.reload();
  await app.waitFor('heading', 'What should we work on in project?');
  return app.evaluate(async () => {
    const nextFrame = () => new Promise(resolve => requestAnimationFrame(resolve));
    // What the start still has to do isn't part of it.
    await new Promise(resolve => setTimeout(resolve, 1000));
    await nextFrame();
    const start = performance.now();
    document.querySelector<HTMLElement>('button[aria-label="Settings"]')!.click();
    do await nextFrame();
    while (!document.querySelector('[role="radiogroup"]'));
    // By the next frame this one is on the screen.
    await nextFrame();
    return performance.now() - start;
  });
}
