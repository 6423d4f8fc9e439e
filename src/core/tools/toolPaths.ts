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
