import { onTestFinished, vi } from 'vitest';
import { folderForTest } from './folderForTest.ts';

/** An empty home folder of the running test's own; everything that the application stores goes there. */
export async function scratchHome(): Promise<string> {
  const folder = await folderForTest();
  vi.stubEnv('HOME', folder);
  vi.stubEnv('USERPROFILE', folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  return folder;
}
