import { isDeepStrictEqual } from 'node:util';
import { afterAll, onTestFinished } from 'vitest';
import { launchApp, type LaunchOptions, type RunningApp } from './driver.ts';
import { expectServiceAt } from './service/forTests.ts';

/** The application, started anew, which is closed when the running test has ended. */
export async function appForTest(options?: LaunchOptions): Promise<RunningApp> {
  const app = await launchApp(options);
  onTestFinished(() => app.close());
  return app;
}

type SharedOptions = Pick<LaunchOptions, 'backendUrl' | 'program' | 'config'>;

/** What a test has left for the next one of its file. */
let free: { app: RunningApp; options: SharedOptions } | undefined;
afterAll(() => free?.app.close());

/** The application as after a first start, which tests of a file share. Projects and conversations are gone for the next
 *  test; one that changes more, such as settings, or fails, costs that a new start. Another program has nothing to be
 *  cleared: its page must keep nothing. */
export async function sharedApp(options: SharedOptions = {}): Promise<RunningApp> {
  const { backendUrl, program } = options;
  const last = free;
  free = undefined;
  const suits = isDeepStrictEqual(last?.options, options);
  if (!suits) await last?.app.close();
  const app = last && suits ? await renewed(last) : await launchApp(options);
  if (backendUrl) expectServiceAt(backendUrl);
  onTestFinished(async ({ task }) => {
    let isFree = false;
    try {
      const isReusable = task.result?.state === 'pass' && !free && !app.hasEnded;
      isFree = isReusable && (program !== undefined || (await app.clear()));
    } finally {
      if (isFree) free = { app, options };
      else await app.close();
    }
  });
  return app;
}

const renewed = ({ app, options }: NonNullable<typeof free>) =>
  options.program === undefined ? app.again() : app.withNewPage();
