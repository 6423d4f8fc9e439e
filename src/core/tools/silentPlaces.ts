import { readdir, realpath } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { findSilentDrives, locate } from '../storage/drives.ts';
import { contains } from '../storage/realPath.ts';
import { someAtOnce } from '../storage/someAtOnce.ts';

/** Ripgrep has no business there, and they hold more folders than all the rest. */
const NOT_SEARCHED = ['.git', 'node_modules'];

/**
 * Options that keep ripgrep from what lies on a drive that doesn't answer. It looks at each link that it passes, also at those
 * that it won't follow, and would never end. To stand behind those that choose files, as the last one counts.
 */
export async function withoutSilentPlaces(folder: string): Promise<string[]> {
  const drives = await findSilentDrives();
  if (drives.length === 0) return [];
  const root = await realpath(folder);
  const silent = drives.filter(drive => contains(root, drive));
  for (let folders = [root]; folders.length > 0;) {
    const contents = await someAtOnce(folders, path =>
      readdir(path, { withFileTypes: true }).catch(() => []),
    );
    const inner: string[] = [];
    for (const [index, entries] of contents.entries()) {
      for (const entry of entries) {
        const path = join(folders[index]!, entry.name);
        if (entry.isSymbolicLink() && drives.includes(locate(path).drive ?? '')) silent.push(path);
        else if (entry.isDirectory() && !NOT_SEARCHED.includes(entry.name) && !drives.includes(path))
          inner.push(path);
      }
    }
    folders = inner;
  }
  return silent.flatMap(path => ['--glob', `!/${relative(root, path).replace(/[*?[\]{}\\!]/g, '\\$&')}`]);
}
