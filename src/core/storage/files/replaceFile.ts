import { lstat, readFile, rm } from 'node:fs/promises';
import { writeFileAtomically } from './atomicWrites.ts';
import { isMissingFileError } from './fileErrors.ts';
import { findRealPath } from './realPath.ts';
import { overwriteFile } from './overwriteFile.ts';

/** Such as a file that is mounted by itself, one in a folder of somebody else's, or one whose group the user isn't in. */
const NOT_REPLACEABLE = ['EACCES', 'EPERM', 'EINVAL', 'EBUSY', 'EROFS'];

/**
 * Like `overwriteFile`, for settings that another machine may read at the same moment: it finds the old text or the new
 * one, and never a part. Links to the file, its group and its rights stay. Where it can't be replaced, it is written in place.
 */
export async function replaceFile(path: string, text: string | Buffer, mode = 0o666): Promise<Buffer | null> {
  const target = await findRealPath(path);
  const existing = await lstat(target).catch(error => {
    if (isMissingFileError(error)) return null;
    throw error;
  });
  const isOnlyOurs = existing?.isFile() && existing.nlink === 1 && existing.uid === (process.getuid?.() ?? 0);
  // To replace a file nobody asks whether it may be written.
  const isReadOnly = existing && (existing.mode & 0o200) === 0;
  if (existing && (!isOnlyOurs || isReadOnly)) return overwriteFile(path, text, mode);
  const before = existing && (await readFile(target).catch(() => null));
  try {
    const rights = existing ? existing.mode & 0o7777 : mode & ~process.umask();
    await writeFileAtomically(target, text, rights, existing?.gid);
  } catch (error) {
    if (!NOT_REPLACEABLE.includes((error as NodeJS.ErrnoException).code ?? '')) throw error;
    return overwriteFile(path, text, mode);
  }
  return before;
}

/** Takes back a `replaceFile` that has answered `before`. */
export async function undoReplacement(path: string, before: Buffer | null): Promise<void> {
  if (before) await replaceFile(path, before);
  // A link may have led to where there was no file yet; it stays.
  else await rm(await findRealPath(path), { force: true });
}
