import { limit } from '../bench.ts';
import { framesPerLetter } from './framesPerLetter.ts';
import { inGallery } from './withApp.ts';

limit({
  name: 'frames until a letter shows in the search field above 300 plugins',
  unit: 'frames',
  aim: 2,
  rounds: 3,
  ours: () =>
    inGallery('plugins/many', async app => {
      await app.waitFor('button', 'Show 94 more in Work');
      await app.click('textbox', 'Search plugins');
      // The first letters find all of them, the later ones fewer and fewer.
      return framesPerLetter(app, 'plugin 12');
    }),
});
