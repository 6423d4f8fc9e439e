import { readlinkSync, statSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { realFolder } from '../../storage/files/realPath.ts';

/** As many as the system follows. */
const MOST_LINKS = 40;

/**
 * Whether reading a path from this folder may have no end, or tell what the system knows of its programs and their secrets.
 * Where the path ends isn't enough to know: in "/proc/self", other files await each program that comes along.
 */
export function leadsToSystemFile(folder: string, path: string): boolean {
  if (process.platform === 'win32') return isDevice(resolve(folder, path));
  const names = (path.startsWith('/') ? path : `${folder}/${path}`).split('/');
  let place = '';
  let links = 0;
  while (names.length > 0) {
    const name = names.shift()!;
    if (name === '' || name === '.') continue;
    if (name === '..') {
      place = place && dirname(place).replace(/^\/$/, '');
      continue;
    }
    const next = `${place}/${name}`;
    if (isSystemFile(next)) return true;
    const link = linkAt(next);
    // Nothing is there, so there is nothing to read.
    if (link === null || links > MOST_LINKS) return false;
    if (link === '') {
      place = next;
      continue;
    }
    links++;
    names.unshift(...link.split('/'));
    if (link.startsWith('/')) place = '';
  }
  return isDevice(place || '/');
}

/** Whether a program that reads all files of this folder comes to those of the system. */
export function holdsSystemFiles(folder: string, path: string): boolean {
  return ['/', '/dev'].includes(realFolder(path.startsWith('/') ? path : `${folder}/${path}`));
}

function isSystemFile(place: string) {
  // "/dev/shm" is a disk like any other.
  return /^\/(proc|sys)(\/|$)|^\/dev\/(?!null$|shm(\/|$))/.test(place);
}

/** Empty where there is something else than a link, null where there is nothing. */
function linkAt(place: string): string | null {
  try {
    return readlinkSync(place);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EINVAL' ? '' : null;
  }
}

/** Such as a pipe, in which nobody may ever write. */
function isDevice(place: string) {
  const found = statSync(place, { throwIfNoEntry: false });
  return found !== undefined && !found.isFile() && !found.isDirectory() && place !== '/dev/null';
}
