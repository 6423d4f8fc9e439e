import { open, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { syncFolder } from './folders.ts';

interface CreateOptions {
  mode?: number;
  /** For what users have typed: its kept copy goes as soon as it is saved, and no power failure may cost them both. */
  flush?: boolean;
}

/** Writes a new file. Answers false, and changes nothing, when the name is taken. */
export async function createFile(
  path: string,
  data: string | Uint8Array,
  { mode, flush = false }: CreateOptions = {},
): Promise<boolean> {
  const file = await open(path, 'wx', mode).catch(error => {
    if (error.code === 'EEXIST') return null;
    throw error;
  });
  if (!file) return false;
  try {
    await file.writeFile(data);
    if (flush) {
      await file.sync();
      await syncFolder(dirname(path));
    }
  } catch (error) {
    await rm(path, { force: true }).catch(() => {});
    throw error;
  } finally {
    await file.close();
  }
  return true;
}
