import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { createFile } from '../storage/createFile.ts';
import { findRealPath } from '../storage/fileOrder.ts';
import { isOwnData } from './consent/protectedFiles.ts';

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
    if (await createFile(path, data)) return path;
  }
}
