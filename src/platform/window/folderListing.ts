/*
 * Answers the folder picker with either a result or a sentence to show, so failures of the disk do
 * not reject. What the user typed is first made an absolute path, then its entries are read, links
 * followed and the folders sorted. On Windows an empty path stands for the list of drives, one
 * level above their roots.
 */
import { access, mkdir, readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, isAbsolute, join, resolve } from 'node:path';
import { compareNames } from '../../protocol/values/nameOrder.ts';
import type { FolderAnswer, FolderListing } from '../line/drawn.ts';

const isWindows = process.platform === 'win32';

/** The folders in a folder, for the folder picker. `typed` is a path as a user writes it. */
export async function listFolders(typed: string): Promise<FolderAnswer> {
  const home = homedir();
  if (isWindows && typed === '')
    return { listing: { path: '', parent: null, home, folders: await drives() } };
  const path = resolvePath(typed, home);
  if (!path) return { error: 'Type a whole path, such as ' + home };
  try {
    const entries = await readdir(path, { withFileTypes: true });
    const folders: FolderListing['folders'] = [];
    await Promise.all(
      entries.map(async entry => {
        const full = join(path, entry.name);
        // A link counts as what it leads to.
        const isFolder = entry.isDirectory() || (entry.isSymbolicLink() && (await isFolderAt(full)));
        if (isFolder) folders.push({ name: entry.name, path: full, hidden: entry.name.startsWith('.') });
      }),
    );
    // The checks of links end in any order, and so do the additions to the list; only sorting
    // makes the order stable.
    folders.sort((one, other) => compareNames(one.name, other.name));
    const above = dirname(path);
    // The root is its own `dirname`. From `C:\` the way up is therefore the empty path, which
    // lists the drives; from `/` there is none.
    return { listing: { path, parent: above !== path ? above : isWindows ? '' : null, home, folders } };
  } catch (error) {
    return { error: explain(error, path) };
  }
}

export async function createFolder(
  parent: string,
  name: string,
): Promise<{ name: string } | { error: string }> {
  if (!name) return { error: 'Type a name for the new folder.' };
  // A slash would reach into another folder and a null character is refused by the system. Windows
  // also forbids several signs and a dot or space at the end: `notes.` is refused there but
  // allowed elsewhere.
  if (name === '.' || name === '..' || /[/\0]/.test(name) || (isWindows && /[\\:*?"<>|]|[. ]$/.test(name))) {
    return { error: `A folder cannot be called “${name}”.` };
  }
  const path = join(parent, name);
  try {
    // Not recursive, so a name already taken or a missing parent is reported instead of passed
    // over.
    await mkdir(path);
    return { name };
  } catch (error) {
    return { error: explain(error, path) };
  }
}

function resolvePath(typed: string, home: string): string | null {
  const path = typed.trim();
  if (path === '') return home;
  // `~/Music` lands in the home folder. `~music` does not match, and is refused below as no whole
  // path.
  if (/^~([/\\]|$)/.test(path)) return join(home, path.slice(1));
  // "C:" alone would mean the present folder of that drive.
  if (/^[a-z]:$/i.test(path)) return `${path}\\`;
  // Spaces at the ends may belong to the name.
  if (isAbsolute(typed)) return resolve(typed);
  // Reached by a path with spaces in front: ` /data` is absolute only once trimmed, while `/data `
  // was taken above with its space.
  return isAbsolute(path) ? resolve(path) : null;
}

async function isFolderAt(path: string) {
  try {
    return (await stat(path)).isDirectory();
  } catch {
    return false; // A link that leads nowhere.
  }
}

async function drives(): Promise<FolderListing['folders']> {
  // The letters A to Z, each tried at once. A failed try becomes false, so one absent drive does
  // not spoil the list.
  const roots = Array.from({ length: 26 }, (_, n) => `${String.fromCharCode(65 + n)}:\\`);
  const found = await Promise.all(
    roots.map(root =>
      access(root).then(
        () => true,
        () => false,
      ),
    ),
  );
  return roots.filter((_, n) => found[n]).map(path => ({ name: path.slice(0, 2), path, hidden: false }));
}

function explain(error: unknown, path: string): string {
  // Codes without a sentence of their own show the system's message.
  switch ((error as NodeJS.ErrnoException).code) {
    case 'EACCES':
    case 'EPERM':
      return `Permission denied: ${path}`;
    case 'ENOENT':
      return `There is no folder ${path}`;
    case 'ENOTDIR':
      return `This is no folder: ${path}`;
    case 'EEXIST':
      return `There is already something called ${path}`;
    case 'ENOSPC':
      return 'The disk is full.';
    case 'EROFS':
      return `Nothing can be written here: ${path}`;
    default:
      return (error as Error).message;
  }
}
