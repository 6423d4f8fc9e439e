import { readFile, rm, stat, writeFile } from 'node:fs/promises';
import { hostname } from 'node:os';

const RENEWAL_MS = 10_000;
const LONGEST_PAUSE_MS = 40_000;
const machine = hostname();

/** Lies in a profile while a browser has it open, and is renewed as long as this process lives. */
export async function markOpen(mark: string): Promise<void> {
  await writeFile(mark, machine);
  // Not made anew once somebody has removed it.
  const renew = () => void writeFile(mark, machine, { flag: 'r+' }).catch(() => {});
  setInterval(renew, RENEWAL_MS).unref();
}

/**
 * Whether a browser on another machine has the profile open, when both have the same home folder. The lock doesn't tell:
 * nobody answers there for a process of another machine, as if it had crashed.
 */
export async function isOpenElsewhere(mark: string): Promise<boolean> {
  const holder = await readFile(mark, 'utf8').catch(() => '');
  if (!holder || holder === machine) return false;
  // The clocks of the machines may differ; a new file has the time of the disk.
  const present = `${mark}.${process.pid}`;
  try {
    await writeFile(present, '');
    const [now, renewed] = await Promise.all([stat(present), stat(mark)]);
    return now.mtimeMs - renewed.mtimeMs < LONGEST_PAUSE_MS;
  } catch {
    return false;
  } finally {
    await rm(present, { force: true });
  }
}
