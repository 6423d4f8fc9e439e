const normalize = (path: string) => path.replaceAll('\\', '/').trim();
const normalizeRoot = (root: string) => normalize(root).replace(/\/+$/, '');

/** The path as the workspace has it. One that lies elsewhere stays as it is. */
export function workspaceRelativeLinkPath(path: string, workspaceRoot: string): string {
  const normalized = normalize(path);
  const root = normalizeRoot(workspaceRoot);
  const isInside = root !== '' && (normalized === root || normalized.startsWith(`${root}/`));
  const relative = isInside ? normalized.slice(root.length).replace(/^\//, '') : normalized;
  return relative.replace(/^\.\//, '');
}

/** Where a file outside the workspace lies; empty for one inside. Takes the answer of the function above. */
export function externalLinkPath(path: string, workspaceRoot: string): string {
  const trimmed = path.trim();
  if (/^(\/|~$|~\/|[a-z]:[\\/])/i.test(trimmed)) return trimmed;
  const root = normalizeRoot(workspaceRoot);
  return root && /^\.\.(\/|$)/.test(trimmed) ? `${root}/${trimmed}` : '';
}
