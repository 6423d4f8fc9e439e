import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { deleteFolder } from './driver/scratchHome.ts';

/** An empty home folder of the running test's own; everything that the application stores goes there. */
export async function scratchHome(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'home-'));
  vi.stubEnv('HOME', folder);
  vi.stubEnv('USERPROFILE', folder);
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await deleteFolder(folder);
  });
  return folder;
}
