const normalize = (path: string) => withoutDetours(path.replaceAll('\\', '/'));
const normalizeRoot = (root: string) => normalize(root).replace(/\/+$/, '');

/** The shortest way there: every file has one path, and so one tab. */
export function withoutDetours(path: string): string {
  // Two slashes at the beginning name another computer.
  const [start = ''] = /^(\/\/?|[a-z]:\/)?/i.exec(path)!;
  const names: string[] = [];
  for (const name of path.slice(start.length).split('/')) {
    if (name === '' || name === '.') continue;
    const last = names.at(-1);
    // What is around the workspace or the home folder, nobody knows here.
    const leadsOut = last === undefined ? !start : last === '..' || last === '~';
    if (name !== '..' || leadsOut) names.push(name);
    else names.pop();
  }
  return start + names.join('/');
}

/** Where a link in a document leads, from the folder that the document's path begins in. */
export function pathFromDocument(documentPath: string, link: string): string {
  // As websites of projects understand it.
  const isFromTop = link.startsWith('/') && !externalLinkPath(documentPath, '');
  return withoutDetours(isFromTop ? link.slice(1) : documentPath.replace(/[^/\\]*$/, link));
}

/** The path as the workspace has it. One that lies elsewhere stays as it is. */
export function workspaceRelativeLinkPath(path: string, workspaceRoot: string): string {
  const normalized = normalize(path);
  const root = normalizeRoot(workspaceRoot);
  return root !== '' && isInside(normalized, root) ? normalized.slice(root.length + 1) : normalized;
}

/** Where a file outside the workspace lies; empty for one inside. Takes the answer of the function above. */
export function externalLinkPath(path: string, workspaceRoot: string): string {
  if (/^(\/|~$|~\/|[a-z]:[\\/])/i.test(path)) return path;
  const root = normalizeRoot(workspaceRoot);
  return root && /^\.\.(\/|$)/.test(path) ? `${root}/${path}` : '';
}

export const isInside = (path: string, folder: string) => path === folder || path.startsWith(`${folder}/`);

/** Where something lies once an entry has another name. */
export const movedPath = (path: string, from: string, to: string) =>
  isInside(path, from) ? to + path.slice(from.length) : path;
