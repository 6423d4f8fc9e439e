import { mkdir, open, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { findRealPath } from '../storage/fileOrder.ts';
import { isOwnData } from './protectedFiles.ts';

/** Writes a file under a name that nobody has yet: "-2", "-3"... goes before the extension when it's taken. */
export async function writeNewFile(
  folder: string,
  name: string,
  extension: string,
  data: string | Uint8Array,
): Promise<string> {
  // The project may hold a link in its place.
  if (await isOwnData(await findRealPath(folder))) {
    throw new Error(`Refusing to write into ${folder}: it leads to settings or data of Orvanteel.`);
  }
  await mkdir(folder, { recursive: true });
  for (let number = 1; ; number++) {
    const path = join(folder, `${name}${number === 1 ? '' : `-${number}`}.${extension}`);
    const file = await open(path, 'wx').catch(error => {
      if (error.code === 'EEXIST') return null;
      throw error;
    });
    if (!file) continue;
    try {
      await file.writeFile(data);
    } catch (error) {
      await rm(path, { force: true }).catch(() => {});
      throw error;
    } finally {
      await file.close();
    }
    return path;
  }
}
