import { chmod, mkdir, stat } from 'node:fs/promises';
import { dirname } from 'node:path';

const WRITABLE_BY_OTHERS = 0o022;

/** A folder in which only its user can put anything, whatever the process allows others for new files. One that was
 *  made more open before is closed. */
export async function makePrivateFolder(path: string): Promise<void> {
  await makeFolder(path);
  if (process.platform === 'win32') return;
  const { mode, uid } = await stat(path);
  if (mode & WRITABLE_BY_OTHERS && uid === process.getuid!()) await chmod(path, mode & ~WRITABLE_BY_OTHERS);
}

/** Node.js's own way to make the folders above, too, never ends where the system lets nobody make any, as below /proc. */
async function makeFolder(path: string) {
  const make = () =>
    mkdir(path, { mode: 0o700 }).catch(async error => {
      if (!(await stat(path).catch(() => null))?.isDirectory()) throw error;
    });
  await make().catch(async error => {
    if (error.code !== 'ENOENT' || dirname(path) === path) throw error;
    await makeFolder(dirname(path));
    await make();
  });
}
