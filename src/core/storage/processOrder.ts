import { readlink, rm, symlink } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { inFileOrder } from './fileOrder.ts';

const RETRY_MS = 5;
/** A holder that was suspended, or whose number another process has by now, must not keep everybody waiting. */
const PATIENCE_MS = 5000;

/**
 * Like `inFileOrder`, for a step that changes a file which other processes of ours change, too. Two that write into it at
 * once would leave a mixture of both texts, and of two that change what they have read, one would undo the other's change.
 */
export function changeInOrder<T>(path: string, step: () => Promise<T>): Promise<T> {
  return inFileOrder(path, async () => {
    const lock = `${path}.lock`;
    const isLocked = await takeLock(lock);
    try {
      return await step();
    } finally {
      if (isLocked) await rm(lock, { force: true }).catch(() => {});
    }
  });
}

/** Answers false where there can't be one: in a folder that is missing or read-only, the step itself says what is wrong. */
async function takeLock(lock: string): Promise<boolean> {
  const deadline = Date.now() + PATIENCE_MS;
  for (;;) {
    try {
      // A link is made with its text in one step, so nobody ever finds a lock without its holder.
      await symlink(`${process.pid}`, lock);
      return true;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') return false;
    }
    const holder = await readlink(lock).catch(() => null);
    const isLeftBehind = holder !== null && (Date.now() > deadline || !isRunningElsewhere(Number(holder)));
    if (isLeftBehind) await rm(lock, { force: true });
    // Somebody else's file of this name is none of ours.
    else if (Date.now() > deadline) return false;
    else await delay(RETRY_MS);
  }
}

function isRunningElsewhere(pid: number) {
  try {
    return pid !== process.pid && process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}
