import { join } from 'node:path';
import { resolveWorkspaceIdentity } from '../core/storage/identity.ts';

/** Where the index of a folder lies, and the folder's real path. */
export async function findIndexFolder(root: string): Promise<{ indexFolder: string; realRoot: string }> {
  const { storageRoot, projectId, workspaceRoot } = await resolveWorkspaceIdentity(root);
  // The same name can be spelled in two ways, and the other spelling may name another folder with the same id.
  if (workspaceRoot !== workspaceRoot.normalize('NFC'))
    throw new Error('The name of the folder is spelled unusually.');
  // Projects with similar paths share a storage folder.
  return { indexFolder: join(storageRoot, 'search-index', projectId), realRoot: workspaceRoot };
}
