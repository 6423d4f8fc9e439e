import { readdir } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { isOn } from '../../../protocol/values/values.ts';
import type { IgnoreMatcher } from '../search/ignore.ts';
import { isMissingFileError } from '../../storage/files/fileErrors.ts';
import { GitRules } from '../search/gitRules.ts';
import { createIgnoreMatcher, isAlwaysIgnored } from '../search/ignore.ts';
import { unreadableNote } from '../search/unreadableNote.ts';
import { findToolPath, isOutsideWorkspace, toPosix } from '../toolPaths.ts';

/** A longer list would leave the conversation no room for anything else. */
export const MAX_LIST_CHARS = 200_000;

interface ListDirResult {
  files: string[];
  error?: string;
  /** Tells what had to be left out. */
  note?: string;
}

/** The tool "list_dir". Outside the workspace nothing is left out. */
export async function listDirHandler(args: any, workspaceRoot: string): Promise<ListDirResult> {
  const { path, recursive } = Object(args);
  if (path && typeof path !== 'string') return { files: [], error: 'path must be a string' };
  let folder;
  try {
    folder = await findToolPath(workspaceRoot, path || '.');
  } catch (error) {
    return failedListing(error);
  }
  const options = isOutsideWorkspace(workspaceRoot, folder)
    ? {}
    : { root: workspaceRoot, ignore: await createIgnoreMatcher(workspaceRoot) };
  try {
    const unreadable: string[] = [];
    const files = await listDir(folder, isOn(recursive), {
      ...options,
      onUnreadable: name => unreadable.push(name),
      maxChars: MAX_LIST_CHARS,
    });
    const notes = [unreadable.length > 0 && unreadableNote(unreadable), cutListNote(files)].filter(Boolean);
    return { files, ...(notes.length > 0 && { note: notes.join('\n') }) };
  } catch (error) {
    return failedListing(error);
  }
}

/** Tells that there are more names than may be listed. */
export const cutListNote = (names: string[]) =>
  names.join('').length > MAX_LIST_CHARS
    ? `Only the first ${names.length} names are listed. List folders by themselves, or use glob_file_search.`
    : '';

function failedListing(error: unknown): ListDirResult {
  if (isMissingFileError(error)) return { files: [], error: 'Directory not found.' };
  return { files: [], error: (error as Error).message || 'Failed to list directory.' };
}

/**
 * The names in a folder, in the order of the file system, those of folders with "/" at their end. With `ignore`, which
 * takes paths relative to `root`, those that are ignored are left out; git decides about that where it can. Fails when the
 * folder itself can't be read; one within it is told to `onUnreadable`.
 */
export async function listDir(
  folder: string,
  recursive: boolean,
  {
    root = folder,
    ignore,
    onUnreadable,
    maxChars = Infinity,
  }: { root?: string; ignore?: IgnoreMatcher; onUnreadable?: (name: string) => void; maxChars?: number } = {},
): Promise<string[]> {
  const names: string[] = [];
  let charCount = 0;
  const list = async (current: string, prefix: string, outerRules: GitRules | null) => {
    const found = await readdir(current, { withFileTypes: true });
    const entries = found.map(entry => ({
      name: entry.name,
      path: join(current, entry.name),
      isFolder: entry.isDirectory(),
    }));
    // A nested repository has rules of its own.
    const isRepository = ignore && (!prefix || found.some(({ name }) => name === '.git'));
    const rules = isRepository ? await GitRules.open(current, root) : outerRules;
    try {
      for (const { name, path, isFolder } of ignore
        ? await withoutIgnored(entries, root, ignore, rules)
        : entries) {
        if (charCount > maxChars) return;
        const nested = join(prefix, isFolder ? `${name}/` : name);
        names.push(nested);
        charCount += nested.length;
        if (!recursive || !isFolder) continue;
        try {
          await list(path, nested, rules);
        } catch {
          onUnreadable?.(nested);
        }
      }
    } finally {
      if (rules !== outerRules) rules?.dispose();
    }
  };
  await list(folder, '', null);
  return names;
}

/** Git decides where it can. */
async function withoutIgnored<Entry extends { path: string; isFolder: boolean }>(
  entries: Entry[],
  root: string,
  ignore: IgnoreMatcher,
  rules: GitRules | null,
): Promise<Entry[]> {
  const isIgnored = ({ path, isFolder }: Entry, judge: IgnoreMatcher['isIgnored']) =>
    judge(toPosix(relative(root, path)), isFolder);
  const perhaps = entries.filter(entry => !isIgnored(entry, isAlwaysIgnored));
  const ignoredByGit = await rules?.ignoredOf(perhaps.map(({ path }) => path));
  return perhaps.filter(entry => !(ignoredByGit?.has(entry.path) ?? isIgnored(entry, ignore.isIgnored)));
}
