import { onTestFinished } from 'vitest';
import { launchApp, type LaunchOptions, type RunningApp } from './driver.ts';

/** The application, which is closed when the running test has ended. */
export async function appForTest(options?: LaunchOptions): Promise<RunningApp> {
  const app = await launchApp(options);
  onTestFinished(() => app.close());
  return app;
}
