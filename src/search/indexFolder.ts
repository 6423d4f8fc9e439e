import { join } from 'node:path';
import { resolveWorkspaceIdentity } from '../core/storage/identity.ts';

/** Where the index of a folder lies, and the folder's real path. */
export async function findIndexFolder(root: string): Promise<{ indexFolder: string; realRoot: string }> {
  const { storageRoot, projectId, workspaceRoot } = await resolveWorkspaceIdentity(root);
  // Projects with similar paths share a storage folder.
  return { indexFolder: join(storageRoot, 'search-index', projectId), realRoot: workspaceRoot };
}
