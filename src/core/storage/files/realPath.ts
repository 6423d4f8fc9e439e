import { realpathSync } from 'node:fs';
import { readlink, realpath } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, resolve, sep } from 'node:path';

const isWindows = process.platform === 'win32';

/**
 * Where the system ends up with an absolute path, also when nothing is there yet: writing creates what a link names. The
 * system goes name by name and follows each link before the next one, so ".." behind a link leads to the folder above the
 * link's target. Fails where it refuses to go, as with ".." behind something that is missing or no folder.
 */
export async function findRealPath(path: string): Promise<string> {
  // Windows takes ".." out of a path, together with the name before it, before it looks at anything.
  const whole = isWindows ? resolve(path) : path;
  let isCircle = false;
  try {
    return await realpath(whole);
  } catch (error) {
    isCircle = (error as NodeJS.ErrnoException).code === 'ELOOP';
  }
  const folder = dirname(whole);
  if (folder === whole) return whole;
  if (basename(whole) === '..') throw noFolderError(folder);
  const place = join(await findRealPath(folder), basename(whole));
  const link = isCircle ? null : await readlink(place).catch(() => null);
  if (link === null) return place;
  // A link that leads nowhere stands for itself.
  return findRealPath(isAbsolute(link) ? link : dirname(place) + sep + link).catch(() => place);
}

/**
 * The absolute path without any "..", so that functions which only know its text may work on it. It leads where the system
 * would go, and fails where the system does. Links keep their names unless ".." stands behind them.
 */
export async function resolvePath(folder: string, path: string): Promise<string> {
  const whole = isAbsolute(path) ? path : folder + sep + path;
  if (isWindows) return resolve(whole);
  const [start = '', ...others] = whole.split(/\/\.\.(?=\/|$)/);
  let place = join('/', start);
  for (const names of others) place = join(await folderAbove(place), names);
  return place;
}

async function folderAbove(folder: string): Promise<string> {
  const above = await realpath(`${folder}/..`).catch(error => {
    throw ['ENOENT', 'ENOTDIR', 'ELOOP'].includes(error.code) ? noFolderError(folder) : error;
  });
  const named = dirname(folder);
  // People and projects know a folder by the name that they use for it, which may be a link.
  return (await realpath(named)) === above ? named : above;
}

/** To callers it is like any other path at which there is nothing. */
function noFolderError(folder: string) {
  const error = new Error(`There is no folder ${folder}, so no path leads through it.`);
  return Object.assign(error, { code: 'ENOENT' });
}

/** Where a folder lies once all links are followed. */
export function realFolder(folder: string): string {
  try {
    return realpathSync.native(folder);
  } catch {
    // Whoever goes there will say that it isn't possible.
    return folder;
  }
}

/** Whether the path is the folder itself or lies in it; both must be absolute, and links are not resolved. */
export function contains(folder: string, path: string) {
  return path === folder || path.startsWith(folder.endsWith(sep) ? folder : folder + sep);
}
