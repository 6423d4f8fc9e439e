import { posix, resolve } from 'node:path';
import { trimmedText } from '../../../protocol/values/values.ts';
import { globFiles } from './globFiles.ts';
import { findIgnoredByGit } from './gitRules.ts';
import { createIgnoreMatcher, ignoringFolders, isAlwaysIgnored } from './ignore.ts';
import {
  findToolPath,
  isOutsideWorkspace,
  sortPaths,
  toPosix,
  toWorkspaceRelativePath,
} from '../toolPaths.ts';

const MAX_GLOB_RESULTS = 200;

/** The tool "glob_file_search": the newest files first, relative to the workspace. */
export async function globFileSearchHandler(
  args: any,
  workspaceRoot: string,
  signal?: AbortSignal,
): Promise<{ files: string[]; truncated?: boolean; note?: string }> {
  const { glob_pattern, target_directory } = Object(args);
  if (!trimmedText(glob_pattern)) {
    return { files: [], note: 'Nothing was searched: glob_pattern is missing.' };
  }
  const target = await findToolPath(workspaceRoot, trimmedText(target_directory)).catch(() => null);
  // Folders that are missing or can't be entered hold nothing to be found.
  if (target === null) return { files: [], truncated: false };
  const folder = resolve(target);
  const pattern = relativePattern(trimmedText(glob_pattern), toPosix(folder));
  const ignore = await createIgnoreMatcher(workspaceRoot);
  if (isOutsideWorkspace(workspaceRoot, folder)) return { files: [], truncated: false };

  const found = await globFiles(pattern.startsWith('**/') ? pattern : `**/${pattern}`, folder);
  const isAlwaysLeftOut = ignoringFolders({ isIgnored: isAlwaysIgnored });
  // Files of the same age would come in any order.
  const newestFirst = sortPaths(found.keys())
    .flatMap(path => {
      const file = toWorkspaceRelativePath(workspaceRoot, path);
      return file === null || isAlwaysLeftOut(file) ? [] : { path, file };
    })
    .sort((a, b) => found.get(b.path)! - found.get(a.path)!);
  const isIgnored = ignoringFolders(ignore);
  const files: string[] = [];
  // There may be hundreds of thousands, and mostly the first ones are enough.
  for (let start = 0, end = 1000; start < newestFirst.length; [start, end] = [end, end * 4]) {
    const next = newestFirst.slice(start, end);
    const isIgnoredByGit = await findIgnoredByGit(
      folder,
      next.map(({ path }) => path),
      workspaceRoot,
      signal,
    );
    for (const { path, file } of next) if (!(isIgnoredByGit(path) ?? isIgnored(file))) files.push(file);
    if (files.length > MAX_GLOB_RESULTS) break;
  }
  const folderNames = pattern.split('/').slice(0, -1);
  const leavesOut = found.size > 0 || folderNames.some(name => ignore.isIgnored(name, true));
  return {
    files: files.slice(0, MAX_GLOB_RESULTS),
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
