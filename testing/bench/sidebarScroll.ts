import { join } from 'node:path';
import { limit } from '../bench.ts';
import { launchApp } from '../driver.ts';

limit({
  name: 'scroll 500 conversations in the sidebar: longest task',
  aim: 50,
  rounds: 3,
  ours: async () => {
    const app = await launchApp({ program: join(import.meta.dirname, '../../dist/testing/gallery.js') });
    try {
      await app.evaluate("void (location.hash = 'surfaces/many')");
      await app.click('button', 'Search');
      // A search has no pages: all of them are there.
      await app.type('textbox', 'Search conversations', 'conversation');
      await app.waitUntil(() => document.querySelectorAll('.conversation-row').length === 500);
      await app.evaluate(() => {
        const page = globalThis as unknown as { tasks: number[] };
        page.tasks = [];
        // Chromium tells only of tasks above 50 ms.
        new PerformanceObserver(list => {
          page.tasks.push(...list.getEntries().map(({ duration }) => duration));
        }).observe({ type: 'longtask' });
      });
      for (const deltaY of [...Array(60).fill(400), ...Array(60).fill(-400)]) {
        await app.session.send('Input.dispatchMouseEvent', {
          type: 'mouseWheel',
          x: 120,
          y: 500,
          deltaX: 0,
          deltaY,
        });
      }
      return await app.evaluate(async () => {
        await new Promise(resolve => setTimeout(resolve, 200));
        return Math.max(0, ...(globalThis as unknown as { tasks: number[] }).tasks);
      });
    } finally {
      await app.close();
    }
  },
});
