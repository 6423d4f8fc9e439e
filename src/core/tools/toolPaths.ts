import { lstat, readdir } from 'node:fs/promises';
import { basename, dirname, isAbsolute, relative, sep } from 'node:path';
import { expandHome } from '../storage/identity.ts';
import { resolvePath } from '../storage/files/realPath.ts';

/**
 * Where a path named by the model lies, without any "..". Where the system refuses to go, as through a missing folder, it
 * fails as reading a missing file does.
 */
export async function findToolPath(workspaceRoot: string, path: string): Promise<string> {
  const expanded = expandHome(path);
  // Paths in tool calls lose the blanks at their ends. Here they belong to the project's name.
  if (expanded === workspaceRoot.trim()) return workspaceRoot;
  const target = isAbsolute(expanded) ? expanded : workspaceRoot + sep + expanded;
  return resolvePath('/', /[^\0-\x7f]/.test(target) ? await withNamesAsStored(target) : target);
}

/** An "é" can be stored as one character or as two. Models write one, and would never find a file with the other. */
async function withNamesAsStored(path: string): Promise<string> {
  const folder = dirname(path);
  if (folder === path || (await lstat(path).catch(() => null))) return path;
  const storedFolder = await withNamesAsStored(folder);
  const name = basename(path);
  const names = await readdir(storedFolder).catch(() => []);
  return storedFolder + sep + (names.find(each => each.normalize() === name.normalize()) ?? name);
}

export function isOutsideWorkspace(workspaceRoot: string, path: string): boolean {
  const inside = relative(workspaceRoot, path);
  // A name may begin with two dots; another drive has no relative path.
  return inside === '..' || inside.startsWith(`..${sep}`) || isAbsolute(inside);
}

/** With "/" between the names; null for the workspace itself and for what lies outside. */
export function toWorkspaceRelativePath(workspaceRoot: string, path: string): string | null {
  if (isOutsideWorkspace(workspaceRoot, path)) return null;
  return toPosix(relative(workspaceRoot, path)) || null;
}

export function toPosix(path: string): string {
  return path.split(sep).join('/');
}

/**
 * A pattern, and what else is meant by it. In web projects folders are called "[id]", which as a pattern would be one of
 * two letters; and letters such as "é" can be stored in two ways.
 */
export function globSpellings(glob: string): string[] {
  // Whoever escapes signs says which of the two is meant.
  const isOpen = glob.includes('[') && !glob.includes('\\');
  const spellings = isOpen ? [glob, glob.replace(/[[\]]/g, '[$&]')] : [glob];
  return [...new Set(spellings.flatMap(each => [each, each.normalize('NFC'), each.normalize('NFD')]))];
}

/** Name by name, as ripgrep sorts them: a folder stands before "folder.txt", with all that it holds. */
export function sortPaths(paths: Iterable<string>): string[] {
  // Bytes sort differently from JavaScript's characters.
  const keyOf = (path: string) => Buffer.from(toPosix(path)).toString('latin1').replaceAll('/', '\0');
  return [...paths]
    .map(path => ({ path, key: keyOf(path) }))
    .sort((a, b) => (a.key < b.key ? -1 : a.key > b.key ? 1 : 0))
    .map(({ path }) => path);
}
