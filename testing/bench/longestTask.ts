import type { RunningApp } from '../driver.ts';

interface TraceEvent {
  name: string;
  pid: number;
  tid: number;
  /** When it began. */
  ts: number;
  tdur?: number;
  args?: { name?: string };
}

/** Milliseconds that the page's main thread has worked on its longest task meanwhile. */
export async function longestTask(app: RunningApp, work: () => Promise<unknown>): Promise<number> {
  return Math.max(...(await tasksDuring(app, work)));
}

/** Milliseconds of work of each task of the page's main thread: processor time, because on a busy computer everything
 *  takes long by the clock. */
export async function tasksDuring(app: RunningApp, work: () => Promise<unknown>): Promise<number[]> {
  const { session } = app;
  const events: TraceEvent[] = [];
  session.on('Tracing.dataCollected', ({ value }) => events.push(...value));
  const isComplete = new Promise(resolve => session.on('Tracing.tracingComplete', resolve));
  const includedCategories = ['disabled-by-default-devtools.timeline', 'blink.user_timing'];
  await session.send('Tracing.start', { traceConfig: { includedCategories } });
  // The page works for the recording itself, too, as it begins and ends.
  await app.evaluate("void performance.mark('work begins')");
  await work();
  await app.evaluate("void performance.mark('work has ended')");
  await session.send('Tracing.end');
  await isComplete;
  const timeOf = (mark: string) => events.find(({ name }) => name === mark)!.ts;
  const [begin, end] = [timeOf('work begins'), timeOf('work has ended')];
  const pageThreads = events
    .filter(({ name, args }) => name === 'thread_name' && args?.name === 'CrRendererMain')
    .map(({ pid, tid }) => `${pid} ${tid}`);
  const tasks = events.filter(
    ({ name, pid, tid, ts }) =>
      name === 'RunTask' && ts > begin && ts < end && pageThreads.includes(`${pid} ${tid}`),
  );
  if (tasks.length === 0) throw new Error('The browser has recorded no tasks of the page.');
  return tasks.map(({ tdur = 0 }) => tdur / 1000);
}
