import { readFile, stat } from 'node:fs/promises';
import { isMissingFileError } from './fileErrors.ts';

/** A repository may hold a link to a device, and reading "/dev/zero" or a terminal would never end. */
export async function readText(path: string, maxMegabytes = Infinity): Promise<string> {
  const found = await stat(path);
  if (found.isDirectory()) {
    // The system's own error doesn't say which.
    const error = new Error(`EISDIR: illegal operation on a directory, read '${path}'`);
    throw Object.assign(error, { code: 'EISDIR', path });
  }
  if (!found.isFile()) {
    const error = new Error(`Cannot read ${path}: it is not a regular file.`);
    throw Object.assign(error, { code: 'ENOTSUP', path });
  }
  if (found.size > maxMegabytes * 1024 * 1024) {
    throw new Error(`Cannot read ${path}: it is larger than ${maxMegabytes} MB.`);
  }
  // Decoding the whole is several times faster than letting `readFile` decode piece by piece.
  return (await readFile(path)).toString('utf8');
}

/** Null when there is no such file. */
export async function readTextIfPresent(path: string): Promise<string | null> {
  try {
    return await readText(path);
  } catch (error) {
    if (isMissingFileError(error)) return null;
    throw error;
  }
}
