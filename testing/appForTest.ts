import { onTestFinished } from 'vitest';
import { launchApp, type LaunchOptions, type RunningApp } from './driver.ts';
import { createScratchHome, deleteFolder } from './driver/scratchHome.ts';

/** The application, which is closed when the running test has ended. */
export async function appForTest(options?: LaunchOptions): Promise<RunningApp> {
  const app = await launchApp(options);
  onTestFinished(() => app.close());
  return app;
}

/** A home folder for several starts of the application within the running test. */
export async function homeForTest(): Promise<string> {
  const home = await createScratchHome();
  onTestFinished(() => deleteFolder(home));
  return home;
}
