import { readdirSync, readFileSync, rmSync, watch, writeFileSync, type Dirent } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { DoubtError, NoIndexError } from './doubt.ts';

const PROOF_LIMIT_MS = 2000;
/** Between them what happened meanwhile can be taken in. */
const FOLDERS_PER_TURN = 100;

/**
 * Notices every change in a folder tree, and can prove that it has: the system reports all changes in their order,
 * so once a file of ours, written just now, is reported, everything before it was too.
 */
export class TreeWatch {
  /** With the folder itself as ''. */
  readonly folders = new Set<string>();

  readonly #root: string;
  readonly #proofFolder: string;
  readonly #onChange: () => void;
  readonly #maxFolders: number;
  readonly #maxEventsInTurn: number;
  /** By path; true when an entry came, went or was replaced, not just written to. */
  #touched = new Map<string, boolean>();
  readonly #proofs = new Map<string, () => void>();
  #watchCount = 0;
  #eventsInTurn = 0;
  #proofCount = 0;
  #doubt: Error | undefined;

  /** The proof folder must lie outside the tree or in a part of it that isn't watched. */
  constructor(root: string, proofFolder: string, onChange: () => void) {
    this.#root = root;
    this.#proofFolder = proofFolder;
    this.#onChange = onChange;
    // The user's editor needs watches too.
    this.#maxFolders = inotifyLimit('max_user_watches') / 2;
    // The system drops what its queue can't hold, and we are not told. But then a full queue arrives at once.
    this.#maxEventsInTurn = inotifyLimit('max_queued_events') / 2;
    this.#watch(proofFolder, (_, name) => this.#proofs.get(name)?.());
  }

  /** Watches a folder with all that are in it. Only what is read of them afterwards is sure to be up to date.
   *  Folders that can't be read are left out, as ripgrep leaves them out. */
  async addFolder(top: string, shallEnter: (path: string, entry: Dirent) => boolean): Promise<void> {
    const added = [top];
    for (let index = 0; index < added.length; index++) {
      if (index % FOLDERS_PER_TURN === 0) await nextTurn();
      const folder = added[index];
      const prefix = folder && `${folder}/`;
      try {
        this.#watch(join(this.#root, folder), (isEntry, name) => this.#touch(prefix + name, isEntry));
        this.folders.add(folder);
        for (const entry of readdirSync(join(this.#root, folder), { withFileTypes: true })) {
          if (shallEnter(prefix + entry.name, entry)) added.push(prefix + entry.name);
        }
      } catch (error) {
        if (error instanceof DoubtError || error instanceof NoIndexError) throw error;
        const { code = '' } = error as NodeJS.ErrnoException;
        if (!['ENOENT', 'ENOTDIR', 'EACCES', 'EPERM'].includes(code)) {
          throw new NoIndexError(`The folders can't be watched: ${(error as Error).message}`);
        }
      }
    }
  }

  /** Resolves once all changes before the call are known. */
  async prove(): Promise<void> {
    // Another process may be about to end here, and its files must prove nothing to us.
    const name = `${process.pid}-${++this.#proofCount}.proof`;
    const path = join(this.#proofFolder, name);
    let timer: NodeJS.Timeout | undefined;
    try {
      await new Promise<void>((resolve, reject) => {
        this.#proofs.set(name, resolve);
        timer = setTimeout(() => reject(new DoubtError('Changes are reported too late.')), PROOF_LIMIT_MS);
        writeFileSync(path, '');
      });
    } finally {
      clearTimeout(timer);
      this.#proofs.delete(name);
      rmSync(path, { force: true });
    }
    if (this.#doubt) throw this.#doubt;
  }

  takeTouched(): Map<string, boolean> {
    const touched = this.#touched;
    this.#touched = new Map();
    return touched;
  }

  #touch(path: string, isEntry: boolean) {
    this.#touched.set(path, isEntry || this.#touched.get(path) === true);
    this.#onChange();
  }

  /** Never closed one by one: reports that were still on their way would be lost without being counted. */
  #watch(folder: string, onEvent: (isEntry: boolean, name: string) => void) {
    if (++this.#watchCount > this.#maxFolders) {
      // Many may be those of folders that are gone.
      const areGone = this.folders.size < this.#maxFolders / 2;
      throw new (areGone ? DoubtError : NoIndexError)('There are too many folders to watch.');
    }
    watch(folder, (type, name) => {
      this.#countEvent();
      if (name === null) this.#doubt ??= new DoubtError('A change was reported without a name.');
      else onEvent(type === 'rename', name);
    }).on('error', error => (this.#doubt ??= new DoubtError(error.message)));
  }

  #countEvent() {
    if (this.#eventsInTurn++ === 0) setImmediate(() => (this.#eventsInTurn = 0));
    if (this.#eventsInTurn > this.#maxEventsInTurn) {
      this.#doubt ??= new DoubtError('Too much changed at once.');
    }
  }
}

function inotifyLimit(name: string): number {
  return Number(readFileSync(`/proc/sys/fs/inotify/${name}`, 'utf8'));
}
