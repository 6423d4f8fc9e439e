import { readdir } from 'node:fs/promises';
import { join, relative } from 'node:path';
import type { IgnoreMatcher } from './ignore.ts';
import { isMissingFileError } from '../storage/atomicWrites.ts';
import { createIgnoreMatcher } from './ignore.ts';
import { unreadableNote } from './unreadableNote.ts';
import { isOutsideWorkspace, resolveToolPath, toPosix } from './toolPaths.ts';

interface ListDirResult {
  files: string[];
  error?: string;
  /** Names the folders that had to be left out. */
  note?: string;
}

/** The tool "list_dir". Outside the workspace nothing is left out. */
export async function listDirHandler(args: any, workspaceRoot: string): Promise<ListDirResult> {
  const { path, recursive } = Object(args);
  const folder = resolveToolPath(workspaceRoot, path || '.');
  const options = isOutsideWorkspace(workspaceRoot, folder)
    ? {}
    : { root: workspaceRoot, ignore: await createIgnoreMatcher(workspaceRoot) };
  try {
    const unreadable: string[] = [];
    const files = await listDir(folder, Boolean(recursive), {
      ...options,
      onUnreadable: name => unreadable.push(name),
    });
    return { files, ...(unreadable.length > 0 && { note: unreadableNote(unreadable) }) };
  } catch (error) {
    if (isMissingFileError(error)) return { files: [], error: 'Directory not found.' };
    return { files: [], error: (error as Error).message || 'Failed to list directory.' };
  }
}

/**
 * The names in a folder, in the order of the file system, those of folders with "/" at their end. Paths given
 * to `ignore` are relative to `root`. Fails when the folder itself can't be read; one within it is told to `onUnreadable`.
 */
export async function listDir(
  folder: string,
  recursive: boolean,
  {
    root = folder,
    ignore,
    onUnreadable,
  }: { root?: string; ignore?: IgnoreMatcher; onUnreadable?: (name: string) => void } = {},
): Promise<string[]> {
  const names: string[] = [];
  const list = async (current: string, prefix: string) => {
    for (const entry of await readdir(current, { withFileTypes: true })) {
      const path = join(current, entry.name);
      const isFolder = entry.isDirectory();
      if (ignore?.isIgnored(toPosix(relative(root, path)), isFolder)) continue;
      const name = isFolder ? `${entry.name}/` : entry.name;
      const nested = prefix ? join(prefix, name) : name;
      names.push(nested);
      if (!recursive || !isFolder) continue;
      try {
        await list(path, nested);
      } catch {
        onUnreadable?.(nested);
      }
    }
  };
  await list(folder, '');
  return names;
}
