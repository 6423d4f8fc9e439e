// The file requests of folders that exist, answered by the application's own code.
import { join } from 'node:path';
import { searchWorkspaceText } from '../../src/core/workspace/search/workspaceTextSearch.ts';
import { WorkspaceFileSearch } from '../../src/core/workspace/search/workspaceFileSearch.ts';
import {
  listWorkspaceEntries,
  readWorkspaceFile,
  writeWorkspaceFile,
} from '../../src/core/workspace/files/workspaceFiles.ts';
import { FileOperations } from '../../src/main/fileOperations.ts';
import type { Platform } from '../../src/platform/platform.ts';

/**
 * Connects each file channel to a workspace function, passing the fields of the request on as
 * separate arguments and the result back as the answer. It takes the whole platform, since the
 * search needs the application's folder and the file operations are given the system's trash.
 */
export function answerForFiles({ app, channels, system }: Platform) {
  // The worker is a built script looked up under the application's folder, so the build has to
  // have put it there.
  const fileSearch = new WorkspaceFileSearch(join(app.appDir, 'dist/main/fileSearchWorker.js'));
  // Create, rename and delete share this object, and its second callback lets it tell the file
  // search that a folder's entries are out of date.
  const entries = new FileOperations(
    path => system.trash(path),
    workspaceRoot => fileSearch.invalidate(workspaceRoot),
  );
  channels.handle('desktop:list-workspace', (_from, { workspaceRoot, relativePath }) =>
    listWorkspaceEntries(workspaceRoot, relativePath),
  );
  channels.handle('desktop:read-workspace-file', (_from, { workspaceRoot, relativePath }) =>
    readWorkspaceFile(workspaceRoot, relativePath),
  );
  channels.handle('desktop:write-workspace-file', (_from, { workspaceRoot, relativePath, content }) =>
    writeWorkspaceFile(workspaceRoot, relativePath, content),
  );
  channels.handle('desktop:create-workspace-entry', (_from, { workspaceRoot, relativePath, kind }) =>
    entries.create(workspaceRoot, relativePath, kind),
  );
  channels.handle('desktop:rename-workspace-entry', (_from, { workspaceRoot, relativePath, nextName }) =>
    entries.rename(workspaceRoot, relativePath, nextName),
  );
  channels.handle('desktop:delete-workspace-entry', (_from, { workspaceRoot, relativePath }) =>
    entries.delete(workspaceRoot, relativePath),
  );
  // Has to be the instance that entries invalidates, otherwise a search could go on with names
  // from before a rename.
  channels.handle('desktop:search-workspace-files', (_from, input) => fileSearch.search(input));
  channels.handle('desktop:search-workspace-text', (_from, { workspaceRoot, query }) =>
    searchWorkspaceText(workspaceRoot, query),
  );
}
