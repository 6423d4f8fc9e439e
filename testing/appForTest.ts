import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { launchApp, type LaunchOptions, type RunningApp } from './driver.ts';
import { createScratchHome, deleteFolder } from './driver/scratchHome.ts';

/** The program that shows the page's parts, to be opened in place of the application. */
export const GALLERY = join(import.meta.dirname, '../dist/testing/gallery.js');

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
