import { isAbsolute, join, relative, sep } from 'node:path';

/** Where a path named by the model lies. */
export function resolveToolPath(workspaceRoot: string, path: string): string {
  return isAbsolute(path) ? path : join(workspaceRoot, path);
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

/** In web projects folders are called "[id]", which as a pattern would be one of two letters. Both are meant. */
export function withLiteralBrackets(glob: string): string[] {
  // Whoever escapes signs says which of the two is meant.
  return glob.includes('[') && !glob.includes('\\') ? [glob, glob.replace(/[[\]]/g, '[$&]')] : [glob];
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
