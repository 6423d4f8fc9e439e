import { mkdir, open, rmdir, stat } from 'node:fs/promises';
import { dirname } from 'node:path';

/** The mode of a folder in a project: as the user's other programs make it. */
export const SHARED_FOLDER = 0o777;

/** Creates a folder, with its parents, that only the user may enter unless another mode is given. */
export async function createFolder(path: string, mode = 0o700): Promise<void> {
  const firstCreated = await mkdir(path, { recursive: true, mode });
  if (firstCreated === undefined) return;
  // Each new folder is an entry of the one above it.
  for (let created = path; created.length >= firstCreated.length; created = dirname(created)) {
    await syncFolder(dirname(created));
  }
}

/** For all who work on the project. Its own folder isn't begun anew under a name that it no longer has. */
export async function createFolderInProject(path: string, workspaceRoot: string): Promise<void> {
  if (!(await isFolder(workspaceRoot))) throw missingFolderError(workspaceRoot);
  await createFolder(path, SHARED_FOLDER);
}

export const missingFolderError = (folder: string) => new Error(`The folder ${folder} does not exist.`);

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

export async function removeDirectoryIfEmpty(path: string): Promise<void> {
  await rmdir(path).catch(() => {});
}

/** Also true for a link to one. */
export function isFolder(path: string): Promise<boolean> {
  return stat(path).then(
    found => found.isDirectory(),
    () => false,
  );
}
