import { afterAll, onTestFinished } from 'vitest';
import { launchApp, type LaunchOptions, type RunningApp } from './driver.ts';
import { expectServiceAt } from './service/forTests.ts';

/** The application, started anew, which is closed when the running test has ended. */
export async function appForTest(options?: LaunchOptions): Promise<RunningApp> {
  const app = await launchApp(options);
  onTestFinished(() => app.close());
  return app;
}

/** What a test has left for the next one of its file. */
let free: { app: RunningApp; backendUrl: string | undefined } | undefined;
afterAll(() => free?.app.close());

/** The application as after a first start, which tests of a file share. Projects and conversations are gone for the next
 *  test; one that changes more, such as settings, or fails, costs that a new start. */
export async function sharedApp({ backendUrl }: { backendUrl?: string } = {}): Promise<RunningApp> {
  const last = free;
  free = undefined;
  const suits = last?.backendUrl === backendUrl;
  if (!suits) await last?.app.close();
  const app = last && suits ? await last.app.again() : await launchApp({ backendUrl });
  if (backendUrl) expectServiceAt(backendUrl);
  onTestFinished(async ({ task }) => {
    let isFree = false;
    try {
      isFree = task.result?.state === 'pass' && !free && !app.hasEnded && (await app.clear());
    } finally {
      if (isFree) free = { app, backendUrl };
      else await app.close();
    }
  });
  return app;
}
