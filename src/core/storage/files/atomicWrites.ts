import { randomBytes } from 'node:crypto';
import { open, readFile, rename, rm, writeFile, type FileHandle } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { isMissingFileError } from './fileErrors.ts';
import { createFolder, syncFolder } from './folders.ts';

const LINES_PER_WRITE = 256;
/** Only the user may read and write it. */
const PRIVATE = 0o600;

/** Replaces a file as a whole: after a failure or a crash it is the old one or the new one. */
export async function writeFileAtomically(
  path: string,
  data: string | Uint8Array | Iterable<Uint8Array>,
  mode = PRIVATE,
  group?: number,
): Promise<void> {
  await writeSynced(path, async file => {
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
  await writeSynced(path, async file => {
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

/** The new content and its name are on the disk before anybody relies on them. */
async function writeSynced(path: string, write: (file: FileHandle) => Promise<void>) {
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
