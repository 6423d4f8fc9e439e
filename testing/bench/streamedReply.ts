import { limit } from '../bench.ts';
import { GALLERY, launchApp, type RunningApp } from '../driver.ts';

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

async function inLongConversation(measure: (app: RunningApp) => Promise<number>) {
  const app = await launchApp({ program: GALLERY });
  try {
    await app.evaluate("void (location.hash = 'long')");
    await app.waitUntil(() => typeof streamReply === 'function');
    // Whatever opening the conversation takes is over.
    await app.evaluate(() => streamReply(1));
    return await measure(app);
  } finally {
    await app.close();
  }
}

/** Time that the page's main thread worked in one go; what else keeps this computer busy doesn't count. */
async function longestTask({ session }: RunningApp, work: () => Promise<unknown>) {
  const events: any[] = [];
  session.on('Tracing.dataCollected', ({ value }) => events.push(...value));
  const completed = new Promise(resolve => session.on('Tracing.tracingComplete', resolve));
  await session.send('Tracing.start', {
    transferMode: 'ReportEvents',
    traceConfig: { includedCategories: ['devtools.timeline', 'disabled-by-default-devtools.timeline'] },
  });
  await work();
  await session.send('Tracing.end');
  await completed;
  const threadOf = (event: any) => `${event.pid} ${event.tid}`;
  const mainThread = threadOf(events.find(({ name }) => name === 'FireAnimationFrame'));
  const tasks = events.filter(event => event.name === 'RunTask' && threadOf(event) === mainThread);
  // Some that were under way at either end come without a duration.
  const longest = Math.max(0, ...tasks.map(({ tdur = 0 }) => tdur));
  if (longest === 0) throw new Error('The trace tells of no task.');
  return longest / 1000;
}
