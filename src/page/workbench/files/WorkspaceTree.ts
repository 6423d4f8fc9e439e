import type { WorkspaceEntry } from '../../../protocol/workspace/workspaceFiles.ts';
import type { OrvanteelDesktop } from '../../../protocol/bridge/desktopApi.ts';
import type { Off } from '../../../protocol/values/off.ts';
import { invokeErrorMessage } from '../../kit/requests/invokeErrorMessage.ts';
import type { TreePlace } from '../../kit/controls/Tree.tsx';
import { Store } from '../../state/store/store.ts';
import { movedPath } from '../../state/data/workspacePaths.ts';

export interface TreeRow extends TreePlace {
  entry: WorkspaceEntry;
}

interface TreeState {
  /** What can be seen, from top to bottom. */
  rows: readonly TreeRow[];
  /** Nothing is known yet. */
  isLoading: boolean;
  /** Why nothing is known. */
  error: string;
}

/** The folders and files of a workspace. Lists a folder only once it is opened, and keeps what it has listed. */
export class WorkspaceTree extends Store<TreeState> {
  readonly workspaceRoot: string;
  readonly #list: OrvanteelDesktop['listWorkspace'];
  readonly #entriesByFolder = new Map<string, WorkspaceEntry[]>();
  readonly #openFolders = new Set<string>();
  /** Folders that are being listed; true when they have to be listed once more. */
  readonly #listing = new Map<string, boolean>();
  #rowByPath: ReadonlyMap<string, TreeRow> = new Map();
  #tellRefusal: (error: unknown) => void = () => {};
  #hasRefused = false;

  constructor(workspaceRoot: string, list: OrvanteelDesktop['listWorkspace']) {
    super({ rows: [], isLoading: true, error: '' });
    this.workspaceRoot = workspaceRoot;
    this.#list = list;
  }

  /** Tells why a folder could not be opened, and null once the user tries again or goes on. */
  onRefusal(listener: (error: unknown) => void): Off {
    this.#tellRefusal = listener;
    return () => {
      this.#tellRefusal = () => {};
    };
  }

  /** Lists again whatever can be seen. */
  refresh() {
    const open = this.get().rows.filter(({ isOpen }) => isOpen);
    for (const path of ['', ...open.map(({ entry }) => entry.relativePath)]) void this.#listFolder(path);
  }

  toggle(folder: string) {
    if (this.#hasRefused) this.#tellRefusal(null);
    this.#hasRefused = false;
    if (!this.#openFolders.delete(folder)) this.#openFolders.add(folder);
    this.#draw();
  }

  /** Opens all folders on the way, and the last one if it is a folder. */
  reveal(path: string) {
    const names = path.split('/');
    for (const index of names.keys()) this.#openFolders.add(names.slice(0, index + 1).join('/'));
    this.#draw();
  }

  closeAll() {
    this.#openFolders.clear();
    this.#draw();
  }

  /** What was open in a renamed folder stays open. */
  noteRenamed(from: string, to: string) {
    for (const folder of [...this.#openFolders]) {
      const moved = movedPath(folder, from, to);
      if (moved !== folder) this.#openFolders.delete(folder);
      this.#openFolders.add(moved);
    }
    this.refresh();
  }

  async #listFolder(folder: string) {
    if (this.#listing.has(folder)) return void this.#listing.set(folder, true);
    do {
      this.#listing.set(folder, false);
      try {
        const entries = await this.#list({ workspaceRoot: this.workspaceRoot, relativePath: folder });
        this.#takeEntries(folder, entries);
      } catch (error) {
        // What was listed before stays. Only without it there is something to explain.
        if (this.get().isLoading) {
          const text = invokeErrorMessage(error, 'The files could not be listed.');
          this.set({ isLoading: false, error: text });
        } else if (folder && !this.#entriesByFolder.has(folder)) {
          // Open, it would look empty.
          this.#openFolders.delete(folder);
          this.#draw();
          this.#hasRefused = true;
          this.#tellRefusal(error);
        }
      }
    } while (this.#listing.get(folder));
    this.#listing.delete(folder);
  }

  #takeEntries(folder: string, entries: WorkspaceEntry[]) {
    const before = this.#entriesByFolder.get(folder);
    const known = new Map(before?.map(entry => [entry.name, entry]));
    const next = entries.map(entry => {
      const same = known.get(entry.name);
      return same?.type === entry.type ? same : entry;
    });
    const isSame = next.length === before?.length && next.every((entry, index) => entry === before[index]);
    if (isSame) return;
    this.#entriesByFolder.set(folder, next);
    this.together(() => {
      if (!folder) this.set({ isLoading: false, error: '' });
      this.#draw();
    });
  }

  #draw() {
    const before = this.#rowByPath;
    const rowByPath = new Map<string, TreeRow>();
    const opened: string[] = [];
    const add = (folder: string, depth: number) => {
      const entries = this.#entriesByFolder.get(folder) ?? [];
      for (const [index, entry] of entries.entries()) {
        const path = entry.relativePath;
        const isOpen = entry.type === 'directory' ? this.#openFolders.has(path) : undefined;
        const known = before.get(path);
        const isSame =
          known?.entry === entry &&
          known.isOpen === isOpen &&
          known.position === index + 1 &&
          known.siblingCount === entries.length;
        rowByPath.set(
          path,
          isSame ? known : { entry, depth, isOpen, position: index + 1, siblingCount: entries.length },
        );
        if (!isOpen) continue;
        if (!known?.isOpen) opened.push(path);
        add(path, depth + 1);
      }
    };
    add('', 0);
    this.#rowByPath = rowByPath;
    this.set({ rows: [...rowByPath.values()] });
    // Also those that were open when their parent was closed; much may have happened to them since.
    for (const folder of opened) void this.#listFolder(folder);
  }
}
