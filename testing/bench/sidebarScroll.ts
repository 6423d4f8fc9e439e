import { limit } from '../bench.ts';
import { longestTask } from './longestTask.ts';
import { inGallery, scrollThereAndBack } from './withApp.ts';

limit({
  name: 'scroll 500 conversations in the sidebar: longest task of the page',
  aim: 50,
  rounds: 3,
  ours: () =>
    inGallery('surfaces/many', async app => {
      await app.click('button', 'Search');
      // A search has no pages: all of them are there.
      await app.type('textbox', 'Search conversations', 'conversation');
      await app.waitUntil(() => document.querySelectorAll('.conversation-row').length === 500);
      // Drawing them for the first time is another matter.
      await app.evaluate(() => new Promise(resolve => setTimeout(resolve, 1000)));
      return longestTask(app, () => scrollThereAndBack(app, 120, 500, 400));
    }),
});
