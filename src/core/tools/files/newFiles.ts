import { join } from 'node:path';
import { createFile } from '../../storage/files/createFile.ts';
import { findRealPath } from '../../storage/files/realPath.ts';
import { refuseProtectedFile } from '../consent/protectedFiles.ts';
import { makeFolderOfFile } from './folderOfFile.ts';

/** Writes a file under a name that nobody has yet: "-2", "-3"... goes before the extension when it's taken. */
export async function writeNewFile(
  workspaceRoot: string,
  folder: string,
  name: string,
  extension: string,
  data: string | Uint8Array,
): Promise<string> {
  // The project may hold a link in its place, and some folders have all that lies in them run.
  const place = await findRealPath(folder);
  await refuseProtectedFile(join(place, `${name}.${extension}`), workspaceRoot);
  await makeFolderOfFile(place, workspaceRoot);
  for (let number = 1; ; number++) {
    const fileName = `${name}${number === 1 ? '' : `-${number}`}.${extension}`;
    if (await createFile(join(place, fileName), data)) return join(folder, fileName);
  }
}
