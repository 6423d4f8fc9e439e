import { mkdir } from 'node:fs/promises';
import { dirname, relative } from 'node:path';
import { isFolder, missingFolderError } from '../../storage/files/folders.ts';
import { findRealPath } from '../../storage/files/realPath.ts';

/**
 * Makes the folder, a real path, for a file of the agent's, with all that it lies in but for the project's own: somebody has
 * renamed or deleted that. The agent would go on in a new one, which has nothing of the project, and nobody would notice.
 */
export async function makeFolderOfFile(folder: string, workspaceRoot: string): Promise<void> {
  const project = await findRealPath(workspaceRoot);
  const make = async (path: string) => {
    if (await isFolder(path)) return;
    if (relative(project, path) === '') throw missingFolderError(workspaceRoot);
    // A drive may be missing, too.
    if (dirname(path) !== path) await make(dirname(path));
    await mkdir(path).catch(error => {
      // Another call may have made it just now. Of a file that lies there, writing tells.
      if (error.code !== 'EEXIST') throw error;
    });
  };
  await make(folder);
}
