import { limit } from '../bench.ts';
import { GALLERY, launchApp } from '../driver.ts';
import { longestTask } from './longestTask.ts';

limit({
  // Processor time, because on a busy computer every task takes long by the clock.
  name: 'scroll 500 conversations in the sidebar: longest task of the page',
  aim: 50,
  rounds: 3,
  ours: async () => {
    const app = await launchApp({ program: GALLERY });
    try {
      await app.evaluate("void (location.hash = 'surfaces/many')");
      await app.click('button', 'Search');
      // A search has no pages: all of them are there.
      await app.type('textbox', 'Search conversations', 'conversation');
      await app.waitUntil(() => document.querySelectorAll('.conversation-row').length === 500);
      // Drawing them for the first time is another matter.
      await app.evaluate(() => new Promise(resolve => setTimeout(resolve, 1000)));
      return await longestTask(app, async () => {
        for (const deltaY of [...Array(60).fill(400), ...Array(60).fill(-400)]) {
          const wheel = { type: 'mouseWheel', x: 120, y: 500, deltaX: 0, deltaY };
          await app.session.send('Input.dispatchMouseEvent', wheel);
        }
      });
    } finally {
      await app.close();
    }
  },
});
