/*
 * Turns a glob pattern from a model into a list of workspace files, newest first. The folder and
 * the pattern are made comparable, `globFiles` does the matching, and ignored or outside paths are
 * dropped before anything is counted or cut. Modification times are read only for what remains.
 * Input it can't use yields an empty list, not an error.
 */
import { stat } from 'node:fs/promises';
import { posix, resolve } from 'node:path';
import { trimmedText } from '../../protocol/values.ts';
import { globFiles } from './globFiles.ts';
import { createIgnoreMatcher, ignoringFolders } from './ignore.ts';
import {
  findToolPath,
  isOutsideWorkspace,
  sortPaths,
  toPosix,
  toWorkspaceRelativePath,
} from './toolPaths.ts';

const MAX_GLOB_RESULTS = 200;

/** The tool "glob_file_search": the newest files first, relative to the workspace. */
export async function globFileSearchHandler(
  args: any,
  workspaceRoot: string,
): Promise<{ files: string[]; truncated?: boolean; note?: string }> {
  const { glob_pattern, target_directory } = Object(args);
  if (!trimmedText(glob_pattern)) {
    return { files: [], note: 'Nothing was searched: glob_pattern is missing.' };
  }
  const folder = resolve(await findToolPath(workspaceRoot, trimmedText(target_directory)));
  const pattern = relativePattern(trimmedText(glob_pattern), toPosix(folder));
  const ignore = await createIgnoreMatcher(workspaceRoot);
  const isIgnored = ignoringFolders(ignore);
  if (isOutsideWorkspace(workspaceRoot, folder)) return { files: [], truncated: false };

  const found = await globFiles(pattern.startsWith('**/') ? pattern : `**/${pattern}`, folder);
  // Files of the same age would come in any order.
  const files = sortPaths(found).flatMap(path => {
    const file = toWorkspaceRelativePath(workspaceRoot, path);
    return file === null || isIgnored(file) ? [] : { path, file };
  });
  const folderNames = pattern.split('/').slice(0, -1);
  const leavesOut = found.length > 0 || folderNames.some(name => ignore.isIgnored(name, true));
  const changed = await Promise.all(files.map(({ path }) => modificationTime(path)));
  // The sort is stable, so equal times keep the order of `sortPaths`.
  const newestFirst = files
    .map(({ file }, index) => ({ file, time: changed[index] }))
    .sort((a, b) => b.time - a.time);
  return {
    files: newestFirst.slice(0, MAX_GLOB_RESULTS).map(({ file }) => file),
    truncated: files.length > MAX_GLOB_RESULTS,
    ...(files.length === 0 &&
      leavesOut && { note: 'Ignored files are left out. Find them with run_terminal_cmd.' }),
  };
}

/** The model may write a whole path, or one with a "/" or "./" before it. */
function relativePattern(pattern: string, folder: string): string {
  const path = posix.normalize(pattern);
  return (path.startsWith(`${folder}/`) ? path.slice(folder.length) : path).replace(/^\/+/, '');
}

async function modificationTime(path: string): Promise<number> {
  try {
    return (await stat(path)).mtimeMs;
  } catch {
    // A file that vanished since the search sorts last instead of failing the whole call.
    return 0;
  }
}
