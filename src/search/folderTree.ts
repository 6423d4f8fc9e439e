import { readdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { statusOf } from './fileStatus.ts';
import { decidesAboutOthers } from './ignoreRules.ts';
import { FRESH_MS } from './segment.ts';

const FOLDERS_PER_TURN = 500;

interface Folder {
  inode: number;
  ctimeMs: number;
  /** False when the last change was so fresh that the next one could look the same. */
  isSettled: boolean;
  /** A letter for its kind and its name, each. */
  entries: string[];
  subfolders: string[];
  /** Whether something in it tells what else is to be skipped. */
  hasRules: boolean;
}

/** Knows what lies in the folders of a tree, and finds out where something came, went or changed its kind. */
export class FolderTree {
  /** Grows with each change that may matter to what is searched. */
  changeCount = 0;
  /** Grows whenever anything at all happened in a folder. */
  touchCount = 0;

  readonly #root: string;
  readonly #isIgnored: (path: string, isFolder: boolean) => boolean;
  #folders = new Map<string, Folder>();
  #checking: Promise<void> = Promise.resolve();

  constructor(root: string, isIgnored: (path: string, isFolder: boolean) => boolean) {
    this.#root = root;
    this.#isIgnored = isIgnored;
  }

  /** Folders that a link leads to are none of the tree. */
  has(path: string): boolean {
    return this.#folders.has(path);
  }

  foldersWithRules(): string[] {
    return [...this.#folders].filter(([, { hasRules }]) => hasRules).map(([path]) => path);
  }

  /** Takes in everything that happened before the call. */
  check(): Promise<void> {
    return (this.#checking = this.#checking.then(() => this.#check()));
  }

  async #check() {
    const folders = new Map<string, Folder>();
    // From the top, so that what lies behind a link is never reached.
    const waiting = [''];
    for (let index = 0; index < waiting.length; index++) {
      if (index % FOLDERS_PER_TURN === FOLDERS_PER_TURN - 1) await nextTurn();
      const path = waiting[index];
      const folder = this.#look(path, this.#folders.get(path));
      folders.set(path, folder);
      waiting.push(...folder.subfolders);
    }
    this.#folders = folders;
  }

  #look(path: string, before: Folder | undefined): Folder {
    // Taken first: what happens afterwards shows next time.
    const readAt = Date.now();
    const status = statusOf(join(this.#root, path));
    const isSame = before && before.inode === status?.ino && before.ctimeMs === status.ctimeMs;
    if (isSame && before.isSettled) return before;
    const prefix = path && `${path}/`;
    const subfolders: string[] = [];
    const entries: string[] = [];
    for (const entry of status?.isDirectory() ? entriesOf(join(this.#root, path)) : []) {
      const kind = entry.isDirectory() ? 'd' : entry.isFile() ? 'f' : 'o';
      entries.push(kind + entry.name);
      if (kind === 'd' && !this.#isIgnored(prefix + entry.name, true)) subfolders.push(prefix + entry.name);
    }
    const known = new Set(before?.entries);
    const changed = [...entries.filter(entry => !known.delete(entry)), ...known];
    if (!isSame || changed.length > 0) this.touchCount++;
    if (changed.some(entry => this.#matters(prefix + entry.slice(1), entry[0] === 'd'))) this.changeCount++;
    return {
      inode: status?.ino ?? 0,
      ctimeMs: status?.ctimeMs ?? 0,
      isSettled: (status?.ctimeMs ?? 0) <= readAt - FRESH_MS,
      entries,
      subfolders,
      hasRules: entries.some(entry => decidesAboutOthers(entry.slice(1))),
    };
  }

  #matters(path: string, isFolder: boolean): boolean {
    return decidesAboutOthers(basename(path)) || !this.#isIgnored(path, isFolder);
  }
}

/** None where they can't be read, as ripgrep has it. */
function entriesOf(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}
