import { randomBytes } from 'node:crypto';
import { mkdir, open, readFile, rename, rm, rmdir, stat, writeFile, type FileHandle } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';

const LINES_PER_WRITE = 256;
/** Only the user may read and write it. */
const PRIVATE = 0o600;
/** The mode of a folder in a project: as the user's other programs make it. */
export const SHARED_FOLDER = 0o777;

/** Replaces a file as a whole: after a failure or a crash it is the old one or the new one. */
export async function writeFileAtomically(
  path: string,
  data: string | Uint8Array | Iterable<Uint8Array>,
  mode = PRIVATE,
  group?: number,
): Promise<void> {
  await replaceFile(path, async file => {
    await writeFile(file, data);
    // A new file has that of its writer or of its folder.
    if (group !== undefined && group !== (await file.stat()).gid) await file.chown(-1, group);
    if (mode !== PRIVATE) await file.chmod(mode);
  });
}

export async function writeJsonAtomically(path: string, value: unknown): Promise<void> {
  await writeFileAtomically(path, JSON.stringify(value));
}

/** For what can be made anew: nobody waits for the disk, so a power failure may cost the content. */
export async function writeRenewableJson(path: string, value: unknown): Promise<void> {
  const text = JSON.stringify(value, null, 2);
  await writeBesideAndRename(path, file => file.writeFile(text));
}

/** One line for each value; the values may be produced while they are written. */
export async function writeJsonLinesAtomically(path: string, values: Iterable<unknown>): Promise<void> {
  await createFolder(dirname(path));
  await replaceFile(path, async file => {
    let lines: string[] = [];
    const writeLines = async () => {
      if (lines.length > 0) await file.writeFile(`${lines.join('\n')}\n`);
      lines = [];
    };
    for (const value of values) {
      lines.push(JSON.stringify(value));
      if (lines.length === LINES_PER_WRITE) await writeLines();
    }
    await writeLines();
  });
}

/** Creates a folder, with its parents, that only the user may enter unless another mode is given. */
export async function createFolder(path: string, mode = 0o700): Promise<void> {
  const firstCreated = await mkdir(path, { recursive: true, mode });
  if (firstCreated === undefined) return;
  // Each new folder is an entry of the one above it.
  for (let created = path; created.length >= firstCreated.length; created = dirname(created)) {
    await syncFolder(dirname(created));
  }
}

/** Makes the names in a folder (new files, renames) survive a power failure. */
export async function syncFolder(path: string): Promise<void> {
  // Windows can't flush a folder; its file systems journal the names themselves.
  if (process.platform === 'win32') return;
  try {
    const folder = await open(path, 'r');
    try {
      await folder.sync();
    } finally {
      await folder.close();
    }
  } catch (error) {
    // Some file systems can't flush a folder, and one that may be entered but not listed can't be opened.
    const { code } = error as NodeJS.ErrnoException;
    if (!['EINVAL', 'ENOTSUP', 'ENOSYS', 'EACCES', 'EPERM'].includes(code ?? '')) throw error;
  }
}

/** Copies a damaged file to the same name with ".damaged" before it is replaced, and answers where the copy is. */
export async function keepDamagedFile(path: string): Promise<string> {
  const copy = `${path}.damaged`;
  const content = await readFile(path);
  const earlier = await readFile(copy).catch(() => null);
  if (earlier?.equals(content)) return copy;
  // An earlier copy may hold what this file no longer has.
  await rename(copy, `${copy}-${Date.now()}`).catch(error => {
    if (!isMissingFileError(error)) throw error;
  });
  await writeFileAtomically(copy, content);
  return copy;
}

export async function removeDirectoryIfEmpty(path: string): Promise<void> {
  await rmdir(path).catch(() => {});
}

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

export function isMissingFileError(error: unknown): boolean {
  return (error as NodeJS.ErrnoException | null)?.code === 'ENOENT';
}

/** The system doesn't let anybody see whether there is something of use. */
export function isUnreadableFileError(error: unknown): boolean {
  return typeof (error as NodeJS.ErrnoException | null)?.code === 'string' && !isMissingFileError(error);
}

/** The new content and its name are on the disk before anybody relies on them. */
async function replaceFile(path: string, write: (file: FileHandle) => Promise<void>) {
  await writeBesideAndRename(path, async file => {
    await write(file);
    await file.sync();
  });
  await syncFolder(dirname(path));
}

async function writeBesideAndRename(path: string, write: (file: FileHandle) => Promise<void>) {
  const temporaryPath = join(
    dirname(path),
    `.${basename(path)}.${process.pid}.${randomBytes(6).toString('hex')}.tmp`,
  );
  const file = await open(temporaryPath, 'wx', PRIVATE);
  try {
    try {
      await write(file);
    } finally {
      await file.close();
    }
    await renameOver(temporaryPath, path);
  } catch (error) {
    await rm(temporaryPath, { force: true }).catch(() => {});
    throw error;
  }
}

/** Renames over an existing file. */
export async function renameOver(from: string, to: string) {
  // On Windows a virus scanner or an indexer that holds the target open for a moment makes this fail.
  for (let attempt = 1; ; attempt++) {
    try {
      return await rename(from, to);
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException;
      const mayPass = process.platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes(code ?? '');
      if (!mayPass || attempt === 10) throw error;
      await delay(attempt * 20);
    }
  }
}
