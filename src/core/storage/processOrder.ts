import { mkdir, readlink, rm, symlink } from 'node:fs/promises';
import { dirname } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { isProcessAlive } from '../processTree.ts';
import { inFileOrder } from './fileOrder.ts';

const RETRY_MS = 5;
/** A holder that was suspended, or whose number another process has by now, must not keep everybody waiting. */
const PATIENCE_MS = 5000;

let lockCount = 0;

/**
 * Like `inFileOrder`, for a step that changes a file which other processes of ours change, too. Two that write into it at
 * once would leave a mixture of both texts, and of two that change what they have read, one would undo the other's change.
 */
export function changeInOrder<T>(path: string | string[], step: () => Promise<T>): Promise<T> {
  // All processes take their locks in the same order, so that no two hold one each and wait for the other.
  const paths = [path].flat().sort();
  return inFileOrder(
    paths,
    paths.reduceRight((next, each) => () => underLock(each, next), step),
  );
}

async function underLock<T>(path: string, step: () => Promise<T>): Promise<T> {
  const lock = `${path}.lock`;
  const name = `${process.pid} ${++lockCount}`;
  await takeLock(lock, name);
  try {
    return await step();
  } finally {
    // Whoever has lost patience may have taken it over.
    if ((await nameIn(lock)) === name) await rm(lock, { force: true }).catch(() => {});
  }
}

/** Goes on without one where there can't be any: in a folder that is read-only, the step says what is wrong. */
async function takeLock(lock: string, name: string): Promise<void> {
  // Two processes may be the first ones to save anything.
  await mkdir(dirname(lock), { recursive: true, mode: 0o700 }).catch(() => {});
  let holder: string | null = null;
  let deadline = Date.now() + PATIENCE_MS;
  while (await isHeldAlready(lock, name)) {
    const found = await nameIn(lock);
    if (found !== null && found !== holder) {
      holder = found;
      deadline = Date.now() + PATIENCE_MS;
    }
    const isLate = Date.now() > deadline;
    if (found !== null && (isLate || !isRunningElsewhere(found))) await removeLeftBehind(lock, found);
    // Somebody else's file of this name is none of ours.
    else if (isLate) return;
    await delay(RETRY_MS);
  }
}

/** Only one process at a time removes a lock: others have seen the same one, and would remove the next holder's. */
async function removeLeftBehind(lock: string, holder: string) {
  const removal = `${lock}.removal`;
  if (await isHeldAlready(removal, `${process.pid}`)) {
    const remover = await nameIn(removal);
    if (remover !== null && !isRunningElsewhere(remover)) await rm(removal, { force: true });
    return;
  }
  try {
    if ((await nameIn(lock)) === holder) await rm(lock, { force: true });
  } finally {
    await rm(removal, { force: true });
  }
}

/** Otherwise it is ours now. A link is made with its text in one step, so nobody ever finds a lock without its holder. */
async function isHeldAlready(lock: string, name: string): Promise<boolean> {
  try {
    await symlink(name, lock);
    return false;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EEXIST';
  }
}

function nameIn(lock: string): Promise<string | null> {
  return readlink(lock).catch(() => null);
}

function isRunningElsewhere(holder: string) {
  const pid = parseInt(holder);
  return pid !== process.pid && isProcessAlive(pid);
}
