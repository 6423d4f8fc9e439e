import { lstatSync, readdir, watch, type Dirent, type FSWatcher } from 'node:fs';
import { basename, join } from 'node:path';
import { promisify } from 'node:util';

/** New folders are looked for this long after something has come or gone, since that seldom comes alone. */
const LOOK_DELAY_MS = 50;
const FOLDERS_AT_ONCE = 4;
/** What there is only so much of, for all folders together. */
const USED_UP = ['ENOSPC', 'EMFILE', 'ENFILE', 'ENOMEM'];
/** Takes a third of the time that the function of `node:fs/promises` takes; a project has thousands of folders. */
const readFolder = promisify(readdir);

interface FolderTreeOptions {
  /** Names in the top folder whose content isn't watched. */
  ignored: readonly string[];
  /** In milliseconds since 1970. What has come or gone since then is told as well, though nobody was watching yet. */
  since: number;
  /** Gets absolute paths, each once. */
  onChanged(paths: string[]): void;
  onError(error: Error): void;
}

/** Tells what changes in a folder and all folders below it, links not followed. Answers how to stop. */
export async function watchFolderTree(root: string, options: FolderTreeOptions): Promise<() => void> {
  const changes = new Changes(options.onChanged);
  if (process.platform === 'darwin' || process.platform === 'win32') {
    const watcher = watch(root, { recursive: true, persistent: false }, (_type, name) =>
      changes.add(name ? join(root, name) : root),
    );
    watcher.on('error', options.onError);
    return () => watcher.close();
  }
  const { ignored, since, onError } = options;
  const tree = { changes, ignored: new Set(ignored), since, onError };
  const folder = new WatchedFolder(root, tree);
  try {
    await lookBelow(folder);
  } catch (error) {
    folder.close();
    throw error;
  }
  return () => folder.close();
}

/** A program that writes line by line makes a flood of notices for one path. */
class Changes {
  readonly #onChanged: (paths: string[]) => void;
  #paths = new Set<string>();

  constructor(onChanged: (paths: string[]) => void) {
    this.#onChanged = onChanged;
  }

  add(path: string) {
    if (this.#paths.size === 0) setImmediate(() => this.#tell());
    this.#paths.add(path);
  }

  #tell() {
    const paths = [...this.#paths];
    this.#paths.clear();
    this.#onChanged(paths);
  }
}

interface Tree {
  changes: Changes;
  ignored: Set<string>;
  since: number;
  onError(error: Error): void;
}

/** Linux watches one folder at a time, so each folder watches those in it. */
class WatchedFolder {
  readonly #path: string;
  readonly #tree: Tree;
  readonly #parent: WatchedFolder | undefined;
  readonly #folderByName = new Map<string, WatchedFolder>();
  /** It came while the others were watched, and so did all that it holds. */
  #isNew: boolean;
  #watcher: FSWatcher | undefined;
  #lookTimer: NodeJS.Timeout | undefined;
  #isClosed = false;

  constructor(path: string, tree: Tree, parent?: WatchedFolder, isNew = false) {
    this.#path = path;
    this.#tree = tree;
    this.#parent = parent;
    this.#isNew = isNew;
  }

  close() {
    this.#isClosed = true;
    clearTimeout(this.#lookTimer);
    this.#watcher?.close();
    for (const folder of this.#folderByName.values()) folder.close();
  }

  /** Begins to watch it. Answers the folders in it that nobody has looked into yet. */
  async look(): Promise<WatchedFolder[]> {
    if (this.#isClosed) return [];
    const isFirstLook = this.#watcher === undefined;
    const areNew = this.#isNew || !isFirstLook;
    let entries: Dirent[];
    try {
      // First, so that nothing comes in between unseen.
      this.#watcher ??= this.#watch();
      entries = await readFolder(this.#path, { withFileTypes: true });
    } catch (error) {
      // Others may delete a folder at any moment, keep it for themselves, or lose the drive that lies there.
      if (this.#parent && !USED_UP.includes(codeOf(error))) return [];
      throw error;
    }
    if (this.#isClosed) return [];
    if (this.#isNew || (isFirstLook && this.#hasChangedBefore())) this.#tellOfAll(entries);
    this.#isNew = false;
    const found: WatchedFolder[] = [];
    for (const entry of entries) {
      const { name } = entry;
      if (!entry.isDirectory() || this.#isIgnored(name) || this.#folderByName.has(name)) continue;
      const folder = new WatchedFolder(join(this.#path, name), this.#tree, this, areNew);
      this.#folderByName.set(name, folder);
      found.push(folder);
    }
    return found;
  }

  /** Whether something in it has come or gone while the watch was being set up. */
  #hasChangedBefore(): boolean {
    const status = lstatSync(this.#path, { throwIfNoEntry: false });
    return status !== undefined && status.mtimeMs >= this.#tree.since;
  }

  #tellOfAll(entries: Dirent[]) {
    // Of what has gone, only the folder can tell.
    this.#tree.changes.add(this.#path);
    for (const { name } of entries) {
      if (!this.#isIgnored(name)) this.#tree.changes.add(join(this.#path, name));
    }
  }

  #watch(): FSWatcher {
    const watcher = watch(this.#path, { persistent: false }, (type, name) => this.#onNotice(type, name));
    return watcher.on('error', this.#tree.onError);
  }

  #onNotice(type: string, name: string | null) {
    if (this.#isClosed) return;
    if (name === null || this.#isAboutItself(type, name)) {
      if (!this.#parent) this.#tree.changes.add(this.#path);
      return;
    }
    if (this.#isIgnored(name)) return;
    this.#tree.changes.add(join(this.#path, name));
    if (type !== 'rename') return;
    // Something has come or gone. A folder that stays is found again; one that was moved keeps telling of itself.
    this.#folderByName.get(name)?.close();
    this.#folderByName.delete(name);
    this.#lookTimer ??= setTimeout(() => {
      this.#lookTimer = undefined;
      lookBelow(this).catch(error => this.#tree.onError(error));
    }, LOOK_DELAY_MS).unref();
  }

  /** A folder's own changes come under its name, as if something in it were called the same. */
  #isAboutItself(type: string, name: string): boolean {
    if (name !== basename(this.#path) || exists(join(this.#path, name))) return false;
    return type === 'change' || !exists(this.#path);
  }

  #isIgnored(name: string): boolean {
    return !this.#parent && this.#tree.ignored.has(name);
  }
}

/** Some at a time: a project can have many thousands, and everything else must go on meanwhile. */
async function lookBelow(top: WatchedFolder): Promise<void> {
  for (let folders = [top]; folders.length > 0;) {
    const found: WatchedFolder[] = [];
    const waiting = folders.values();
    const lookIntoNext = async () => {
      for (const folder of waiting) for (const inner of await folder.look()) found.push(inner);
    };
    await Promise.all(Array.from({ length: FOLDERS_AT_ONCE }, lookIntoNext));
    folders = found;
  }
}

function codeOf(error: unknown): string {
  return (error as NodeJS.ErrnoException).code ?? '';
}

function exists(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
}
