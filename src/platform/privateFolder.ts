import { chmod, mkdir, stat } from 'node:fs/promises';

const WRITABLE_BY_OTHERS = 0o022;

/** A folder in which only its user can put anything, whatever the process allows others for new files. One that was
 *  made more open before is closed. */
export async function makePrivateFolder(path: string): Promise<void> {
  await mkdir(path, { recursive: true, mode: 0o700 });
  if (process.platform === 'win32') return;
  const { mode, uid } = await stat(path);
  if (mode & WRITABLE_BY_OTHERS && uid === process.getuid!()) await chmod(path, mode & ~WRITABLE_BY_OTHERS);
}
