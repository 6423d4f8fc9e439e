import {
  linkSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

const folder = join(import.meta.dirname, '..', 'dist');

/** Runs `work` while no other command of this checkout does work of the same name. A holder that was killed
 *  does not keep the others out.
 *  @template T @param {string} name @param {() => Promise<T>} work @returns {Promise<T>} */
export async function withLock(name, work) {
  const path = join(folder, `.${name}.lock`);
  mkdirSync(folder, { recursive: true });
  let told = false;
  while (!take(path)) {
    if (removeAbandoned(path)) continue;
    if (!told) console.log('Another command is preparing this checkout; waiting for it…');
    told = true;
    await sleep(100);
  }
  const sign = setInterval(() => utimesSync(path, new Date(), new Date()), 5000);
  try {
    return await work();
  } finally {
    clearInterval(sign);
    rmSync(path, { force: true });
  }
}

/** Linking a finished file takes the lock and names its holder in one step. */
function take(path) {
  const own = `${path}.${process.pid}`;
  writeFileSync(own, String(process.pid));
  try {
    linkSync(own, path);
    return true;
  } catch (error) {
    if (error.code === 'EEXIST') return false;
    throw error;
  } finally {
    rmSync(own);
  }
}

function removeAbandoned(path) {
  const holder = abandonedBy(path);
  if (holder === null) return false;
  const aside = `${path}.${process.pid}.old`;
  try {
    renameSync(path, aside);
  } catch (error) {
    if (error.code === 'ENOENT') return true;
    throw error;
  }
  // Somebody else may have replaced the abandoned lock by a fresh one in between: give that back.
  if (readFileSync(aside, 'utf8') !== holder) linkSync(aside, path);
  rmSync(aside);
  return true;
}

/** Who left the lock behind, or null when its holder is at work. */
function abandonedBy(path) {
  try {
    const holder = readFileSync(path, 'utf8');
    // Process ids are used again, so a living process alone proves nothing: a holder also shows signs of life.
    if (Date.now() - statSync(path).mtimeMs > 60_000) return holder;
    return isRunning(Number(holder)) ? null : holder;
  } catch (error) {
    if (error.code === 'ENOENT') return null;
    throw error;
  }
}

function isRunning(pid) {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return error.code === 'EPERM';
  }
}
