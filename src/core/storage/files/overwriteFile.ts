import { constants, fstatSync, ftruncateSync, lstatSync, readFileSync, writeSync } from 'node:fs';
import { lstat, open, readFile, readlink, realpath, rm, type FileHandle } from 'node:fs/promises';
import { isMissingFileError } from './fileErrors.ts';
import { identityOf, isSameFile } from './fileIdentity.ts';
import { findRealPath } from './realPath.ts';

const MAX_PADDING = 1024 * 1024;
/** Of a file that changes with each. */
const MAX_READS = 10;

/**
 * Makes the text from what the file holds, or fails if that must stay. It gets null when the file is missing or can't be
 * read, and is asked again when somebody has changed it meanwhile.
 */
export type TextFor = (present: Buffer | null) => string;

/**
 * Writes a text file of the user's and answers what it held before: null when
 * it was missing or can't be read. It stays the same file, with its links, owner, rights and whoever watches it.
 *
 * When writing fails, as on a full disk, the old text is there as before. And whoever reads in the middle of it, or after
 * the process was killed there, finds the old or the new text with empty lines behind it, but not the end of another one.
 * For that, the writer first makes room with line breaks, then writes the text over them, and cuts off the rest last.
 */
export async function overwriteFile(
  path: string,
  text: string | Buffer,
  mode?: number,
): Promise<Buffer | null> {
  return overwriteRealFile(await findRealPath(path), text, mode);
}

/**
 * The same for a real path that somebody has checked. Fails when it leads elsewhere by now, because something on the way
 * was replaced by a link.
 */
export async function overwriteRealFile(
  path: string,
  text: string | Buffer | TextFor,
  mode = 0o666,
): Promise<Buffer | null> {
  const existing = await lstat(path).catch(error => {
    if (isMissingFileError(error)) return null;
    throw error;
  });
  if (existing?.isSymbolicLink()) throw new Error(`Cannot write ${path}: it is a link that leads nowhere.`);
  if (existing && !existing.isFile() && !existing.isDirectory()) {
    throw new Error(`Cannot write ${path}: it is not a regular file.`);
  }
  const file = await openPlace(path, existing !== null, mode);
  const leadsElsewhere = () => new Error(`Cannot write ${path}: it leads elsewhere now.`);
  let place = path;
  let before: Buffer | null = null;
  try {
    place = await placeOf(file, path);
    if (comparable(place) !== comparable(path)) throw leadsElsewhere();
    const next = await nextContent(file, existing && path, text);
    // Many programs save by putting a new file in the place of the old one, where nobody would find this text.
    if (existing && !isStillAt(file, path)) throw leadsElsewhere();
    before = next.before;
    // Nothing may wait from there to the last cut: what another program writes meanwhile is lost.
    makeRoom(file, next.size, next.bytes.length);
    try {
      replaceContent(file, next.bytes, next.size);
      // A full network drive may say so only now.
      await file.sync();
    } catch (error) {
      if (before) await putBack(file, before, path, error as Error);
      throw error;
    }
  } catch (error) {
    if (!existing) await rm(place, { force: true }).catch(() => {});
    throw error;
  } finally {
    await file.close();
  }
  return before;
}

/** What is to be written over what the file holds at this very moment. */
async function nextContent(file: FileHandle, path: string | null, text: string | Buffer | TextFor) {
  const bytesFor = (present: Buffer | null) => {
    const next = typeof text === 'function' ? text(present) : text;
    return typeof next === 'string' ? Buffer.from(next) : next;
  };
  let known = identityOf(await file.stat());
  let before: Buffer | null = path === null ? null : await readFile(path).catch(() => null);
  let bytes = bytesFor(before);
  let present = identityOf(fstatSync(file.fd));
  for (let reads = 0; path !== null && !isSameFile(known, present) && reads < MAX_READS; reads++) {
    known = present;
    // Whoever has written to it meanwhile may do so again, as to a log.
    before = readAtOnce(path);
    bytes = bytesFor(before);
    present = identityOf(fstatSync(file.fd));
  }
  if (path !== null && typeof text === 'function' && !isSameFile(known, present)) {
    throw new Error(`Cannot write ${path}: another program is changing it all the time.`);
  }
  return { before, bytes, size: present.size };
}

function readAtOnce(path: string): Buffer | null {
  try {
    return readFileSync(path);
  } catch {
    return null;
  }
}

/** Never follows a link at the end of the path, nor opens a file as a new one that has come to lie there meanwhile. */
function openPlace(path: string, exists: boolean, mode: number) {
  // In folders like /tmp, others' files can't be opened with O_CREAT even when they may be written.
  const creating = exists ? 0 : constants.O_CREAT | constants.O_EXCL;
  return open(path, constants.O_WRONLY | creating | (constants.O_NOFOLLOW ?? 0), mode);
}

/** Linux tells it of the open file itself, which no later change of a link can falsify. */
function placeOf(file: FileHandle, path: string): Promise<string> {
  return readlink(`/proc/self/fd/${file.fd}`).catch(() => realpath(path));
}

const isStillAt = ({ fd }: FileHandle, path: string) =>
  lstatSync(path, { throwIfNoEntry: false })?.ino === fstatSync(fd).ino;

/** Some disks know a file by other spellings of its name. */
const comparable = (path: string) => path.normalize('NFC').toLowerCase();

/** The one step that a full disk refuses, while nothing of the old text is gone yet. */
function makeRoom({ fd }: FileHandle, size: number, needed: number) {
  if (needed <= size) return;
  try {
    writeAt(fd, Buffer.alloc(needed - size, '\n'), size);
  } catch (error) {
    ftruncateSync(fd, size);
    throw error;
  }
}

function replaceContent({ fd }: FileHandle, bytes: Buffer, size: number) {
  const padding = Math.min(Math.max(0, size - bytes.length), MAX_PADDING);
  writeAt(fd, Buffer.concat([bytes, Buffer.alloc(padding, '\n')]), 0);
  // Another program may have written a shorter text meanwhile, which must not grow.
  if (fstatSync(fd).size > bytes.length) ftruncateSync(fd, bytes.length);
}

async function putBack(file: FileHandle, before: Buffer, path: string, failure: Error) {
  try {
    replaceContent(file, before, before.length);
    await file.sync();
  } catch (error) {
    throw new Error(
      `${failure.message}. ${path} is damaged: its old text could not be put back (${(error as Error).message}).`,
    );
  }
}

function writeAt(fd: number, bytes: Buffer, position: number) {
  for (let written = 0; written < bytes.length;) {
    written += writeSync(fd, bytes, written, bytes.length - written, position + written);
  }
}
