import { limit } from '../bench.ts';
import { GALLERY, launchApp } from '../driver.ts';
import { framesPerLetter } from './framesPerLetter.ts';

limit({
  name: 'frames until a letter shows in the search field above 300 plugins',
  unit: 'frames',
  aim: 2,
  rounds: 3,
  ours: async () => {
    const app = await launchApp({ program: GALLERY });
    try {
      await app.evaluate("void (location.hash = 'plugins/many')");
      await app.waitFor('button', 'Show 94 more in Work');
      await app.click('textbox', 'Search plugins');
      // The first letters find all of them, the later ones fewer and fewer.
      return await framesPerLetter(app, 'plugin 12');
    } finally {
      await app.close();
    }
  },
});
