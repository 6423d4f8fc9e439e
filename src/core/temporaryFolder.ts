import { rmSync } from 'node:fs';
import { lstat, mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isProcessAlive } from './processTree.ts';

/** The number is that of the process that made it. */
const NAME = /^orvanteel-temporary-(\d+)-/;
const created = new Set<string>();

/**
 * An empty folder, which goes at the latest with this process. A process that was killed leaves its own; the next one that
 * needs a folder deletes it.
 */
export async function createTemporaryFolder(): Promise<string> {
  await deleteLeftovers().catch(error => console.warn('Old temporary folders could not be deleted:', error));
  const folder = await mkdtemp(join(tmpdir(), `orvanteel-temporary-${process.pid}-`));
  if (created.size === 0) process.once('exit', deleteCreated);
  created.add(folder);
  return folder;
}

async function deleteLeftovers() {
  const user = process.getuid?.();
  for (const name of await readdir(tmpdir())) {
    const owner = NAME.exec(name)?.[1];
    if (!owner || isProcessAlive(Number(owner))) continue;
    const folder = join(tmpdir(), name);
    // What another user has made could lead the deletion elsewhere.
    if (user !== undefined && (await lstat(folder)).uid !== user) continue;
    await rm(folder, { recursive: true, force: true });
  }
}

function deleteCreated() {
  for (const folder of created) {
    try {
      rmSync(folder, { recursive: true, force: true });
    } catch {
      // A program that was left behind still writes there; the next process deletes it.
    }
  }
}
