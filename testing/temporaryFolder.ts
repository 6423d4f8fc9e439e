import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isProcessAlive } from '../src/core/processTree.ts';

/** The search program keeps no index in memory, where the usual folder may be. */
const PARENT = process.platform === 'linux' ? '/var/tmp' : tmpdir();
const NAME = /orvanteel-run-(\d+)-/;

/**
 * Gives this process, and all that it starts, a folder of their own for temporary files, and answers it. It goes with the
 * process; one that was killed leaves it to the next to delete.
 */
export function useOwnTemporaryFolder(): string {
  // Whoever started us has one.
  if (NAME.test(tmpdir())) return tmpdir();
  for (const name of readdirSync(PARENT)) {
    const owner = NAME.exec(name)?.[1];
    if (owner && !isProcessAlive(Number(owner))) deleteNow(join(PARENT, name));
  }
  const folder = mkdtempSync(join(PARENT, `orvanteel-run-${process.pid}-`));
  for (const variable of ['TMPDIR', 'TMP', 'TEMP']) process.env[variable] = folder;
  process.once('exit', () => deleteNow(folder));
  return folder;
}

function deleteNow(folder: string) {
  try {
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  } catch (error) {
    // It may be another user's, or a process that was left behind still writes there.
    console.warn(`${folder} could not be deleted: ${(error as Error).message}`);
  }
}
