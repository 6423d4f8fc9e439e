/*
 * Both limits stream three seconds of reply into the gallery's long conversation, one taking the
 * number that the page's function returns, the other the longest task meanwhile.
 */
import { limit } from '../bench.ts';
import type { RunningApp } from '../driver.ts';
import { longestTask } from './longestTask.ts';
import { inGallery } from './withApp.ts';

/**
 * Exists in the page only, where the callbacks of evaluate and waitUntil run.
 */
declare const streamReply: (seconds: number) => Promise<number>;

limit({
  name: 'frames until a token shows, 200 a second in a conversation of 5,000 rows',
  unit: 'frames',
  aim: 2,
  rounds: 3,
  ours: () => inLongConversation(app => app.evaluate(() => streamReply(3))),
});

limit({
  name: 'the longest task on the page meanwhile',
  unit: 'ms of processor time',
  aim: 50,
  rounds: 3,
  ours: () => inLongConversation(app => longestTask(app, () => app.evaluate(() => streamReply(3)))),
});

/**
 * Assigned after both calls above, so `ours` must not run before this module has been evaluated.
 */
const inLongConversation = (measure: (app: RunningApp) => Promise<number>) =>
  inGallery('long', async app => {
    await app.waitUntil(() => typeof streamReply === 'function');
    // Whatever opening the conversation takes is over.
    await app.evaluate(() => streamReply(1));
    return measure(app);
  });
