import { lstat, lutimes, mkdir, readlink, rm, symlink } from 'node:fs/promises';
import { dirname } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { isProcessAlive } from '../../processTree.ts';
import { inFileOrder } from './fileOrder.ts';
import { thisMachine } from './thisMachine.ts';

const RETRY_MS = 5;
/** A holder that works for long shows with this that it still does. */
const RENEWAL_MS = 1000;
/** A holder that was suspended, or whose number another process has by now, must not keep everybody waiting. */
const PATIENCE_MS = 5000;
/** Network drives show changes made on another machine a few seconds later. */
const PATIENCE_WITH_OTHERS_MS = 15_000;

let lockCount = 0;

/**
 * Like `inFileOrder`, for a step that changes a file which other processes of ours change, too, also on other machines
 * that share the home folder. Two that write into it at once would leave a mixture of both texts, and of two that change
 * what they have read, one would undo the other's change.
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
  const name = `${process.pid} ${++lockCount} ${thisMachine()}`;
  await takeLock(lock, name);
  // If somebody else has taken it over, theirs only looks a little younger.
  const renewal = setInterval(() => {
    const now = new Date();
    lutimes(lock, now, now).catch(() => {});
  }, RENEWAL_MS).unref();
  try {
    return await step();
  } finally {
    clearInterval(renewal);
    // Whoever has lost patience may have taken it over.
    if ((await nameIn(lock)) === name) await rm(lock, { force: true }).catch(() => {});
  }
}

/** Goes on without one where there can't be any: in a folder that is read-only, the step says what is wrong. */
async function takeLock(lock: string, name: string): Promise<void> {
  // Two processes may be the first ones to save anything.
  await mkdir(dirname(lock), { recursive: true, mode: 0o700 }).catch(() => {});
  const [holder, remover] = [new Watched(lock), new Watched(`${lock}.removal`)];
  while (await isHeldAlready(lock, name)) {
    const leftBehind = await holder.findLeftBehind();
    if (leftBehind !== undefined) await removeLeftBehind(lock, leftBehind, remover);
    // Somebody else's file of this name is none of ours.
    else if (holder.isNoLock) return;
    await delay(RETRY_MS);
  }
}

/** Only one process at a time removes a lock: others have seen the same one, and would remove the next holder's. */
async function removeLeftBehind(lock: string, holder: string, remover: Watched) {
  const removal = `${lock}.removal`;
  if (await isHeldAlready(removal, `${process.pid} 0 ${thisMachine()}`)) {
    if ((await remover.findLeftBehind()) !== undefined) await rm(removal, { force: true });
    return;
  }
  try {
    if ((await nameIn(lock)) === holder) await rm(lock, { force: true });
  } finally {
    await rm(removal, { force: true });
  }
}

/** A lock as somebody sees it who waits for it. Clocks differ between machines, so its age is only what was seen of it. */
class Watched {
  readonly #path: string;
  #seen = '';
  #since = Date.now();
  isNoLock = false;

  constructor(path: string) {
    this.#path = path;
  }

  /** The holder's name once nobody holds the lock any more. */
  async findLeftBehind(): Promise<string | undefined> {
    const name = await nameIn(this.#path);
    const renewed = await lstat(this.#path).catch(() => null);
    const seen = `${name} ${renewed?.mtimeMs}`;
    if (seen !== this.#seen) [this.#seen, this.#since] = [seen, Date.now()];
    const age = Date.now() - this.#since;
    this.isNoLock = name === null && renewed !== null && age > PATIENCE_MS;
    if (name === null) return undefined;
    // Older versions name no machine. They hold a lock for a moment only.
    const [pid, , machine = ''] = name.split(' ');
    if (machine === thisMachine() && !isRunningElsewhere(Number(pid))) return name;
    const isOfOthers = machine !== '' && machine !== thisMachine();
    return age > (isOfOthers ? PATIENCE_WITH_OTHERS_MS : PATIENCE_MS) ? name : undefined;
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

function isRunningElsewhere(pid: number) {
  return pid !== process.pid && isProcessAlive(pid);
}
