import type { RunningApp } from '../driver.ts';

/** Milliseconds that the page's main thread has worked on its longest task meanwhile. */
export async function longestTask(app: RunningApp, work: () => Promise<void>): Promise<number> {
  return Math.max(...(await tasksDuring(app, work)));
}

/** Milliseconds of work of each task of the page's main thread: processor time, because on a busy computer everything
 *  takes long by the clock. */
export async function tasksDuring({ session }: RunningApp, work: () => Promise<void>): Promise<number[]> {
  const events: { name: string; pid: number; tid: number; tdur?: number; args?: { name?: string } }[] = [];
  session.on('Tracing.dataCollected', ({ value }) => events.push(...value));
  const isComplete = new Promise(resolve => session.on('Tracing.tracingComplete', resolve));
  const includedCategories = ['disabled-by-default-devtools.timeline'];
  await session.send('Tracing.start', { traceConfig: { includedCategories } });
  await work();
  await session.send('Tracing.end');
  await isComplete;
  const pageThreads = events
    .filter(({ name, args }) => name === 'thread_name' && args?.name === 'CrRendererMain')
    .map(({ pid, tid }) => `${pid} ${tid}`);
  const tasks = events.filter(
    ({ name, pid, tid }) => name === 'RunTask' && pageThreads.includes(`${pid} ${tid}`),
  );
  if (tasks.length === 0) throw new Error('The browser has recorded no tasks of the page.');
  return tasks.map(({ tdur = 0 }) => tdur / 1000);
}
