import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isMissingFileError } from '../files/fileErrors.ts';
import { getWorkspacesStorageRoot } from '../identity.ts';
import { STATE_FILE_NAME } from './stateFiles.ts';
import { someAtOnce } from '../files/someAtOnce.ts';

/** The folders of all projects and worktrees that something is stored for. */
export async function storageRootsOnDisk(): Promise<string[]> {
  const folder = getWorkspacesStorageRoot();
  const entries = await readdir(folder, { withFileTypes: true }).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return [];
    throw error;
  });
  return entries.filter(entry => entry.isDirectory()).map(entry => join(folder, entry.name));
}

/**
 * Deletes the long outputs and the logs of commands that some runs have left. They lie with the folder in which they were
 * made, that of a worktree or one that a command has gone to, and those of side chats beside their conversation's. Never
 * fails, since the conversation itself is gone.
 */
export async function deleteRunFolders(isTheirs: (runId: string) => boolean): Promise<void> {
  const roots = await storageRootsOnDisk().catch(() => []);
  const folders = await someAtOnce(roots, async root => {
    const sessions = join(root, 'sessions');
    const names = await readdir(sessions).catch(() => []);
    return names.filter(isTheirs).map(name => join(sessions, name));
  });
  await someAtOnce(folders.flat(), async folder => {
    try {
      // With a state file it would be another conversation, which somebody has copied.
      const names = await readdir(folder);
      if (!names.includes(STATE_FILE_NAME)) await rm(folder, { recursive: true, force: true, maxRetries: 5 });
    } catch (error) {
      if (!isMissingFileError(error)) console.warn(`[SessionStorage] Could not remove ${folder}:`, error);
    }
  });
}
