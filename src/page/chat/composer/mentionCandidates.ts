const MAX_FOLDERS = 6;
const MAX_FILES = 10;
const MAX_ROWS = 12;

/** The files of a workspace, as received, followed by their folders, whose paths end in "/". */
export function listMentionPaths(files: readonly string[]): string[] {
  const paths = new Set<string>();
  const folders = new Set<string>();
  for (const file of files) {
    const path = file.replaceAll('\\', '/');
    paths.add(path);
    if (path.endsWith('/')) continue;
    const missing: string[] = [];
    for (let end = path.lastIndexOf('/'); end > 0; end = path.lastIndexOf('/', end - 1)) {
      const folder = path.slice(0, end + 1);
      // With it, those above it are there already.
      if (folders.has(folder)) break;
      missing.push(folder);
    }
    for (const folder of missing.reverse()) folders.add(folder);
  }
  return [...new Set([...paths, ...folders])];
}

/** What a query finds: the folders first. */
export function findMentionCandidates(paths: readonly string[], query: string): string[] {
  const wanted = query.toLowerCase();
  const folders: string[] = [];
  const files: string[] = [];
  for (const path of paths) {
    const [found, limit] = path.endsWith('/') ? [folders, MAX_FOLDERS] : [files, MAX_FILES];
    if (found.length < limit && path.toLowerCase().includes(wanted)) found.push(path);
    if (folders.length === MAX_FOLDERS && files.length === MAX_FILES) break;
  }
  return [...folders, ...files].slice(0, MAX_ROWS);
}

/** Whether a word of the path begins as what was typed. */
export function isTypedPath(path: string, query: string): boolean {
  const [text, wanted] = [path.toLowerCase(), query.toLowerCase()];
  for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + 1)) {
    if (at === 0 || !/[\p{L}\p{M}\p{N}]/u.test(text[at - 1]!)) return true;
  }
  return false;
}
