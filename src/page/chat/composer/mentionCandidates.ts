const MAX_FOLDERS = 6;
const MAX_FILES = 10;
const MAX_ROWS = 12;

/** So many files are looked at in one step. */
const BLOCK_SIZE = 2000;

/**
 * The files of a workspace and their folders, whose paths end in "/". There can be a hundred thousand: they are made ready
 * step by step, while the user thinks of what to type, and a search needs no more steps than it takes to find enough.
 */
export class MentionPaths {
  readonly #fileList: readonly string[];
  /** How many of the files have been made ready. */
  #readyCount = 0;
  readonly #folders: Block[] = [];
  readonly #files: Block[] = [];
  readonly #knownFolders = new Set<string>();
  #lastFolder = '';

  constructor(fileList: readonly string[]) {
    this.#fileList = fileList;
    // Folders that the list itself names come before those of its files.
    const named = fileList.filter(path => path.endsWith('/') || path.endsWith('\\')).map(withSlashes);
    for (const folder of named) this.#knownFolders.add(folder);
    if (named.length > 0) this.#folders.push(makeBlock([...this.#knownFolders]));
  }

  /** What a query finds: the folders first. */
  find(query: string): string[] {
    const wanted = query.toLowerCase();
    const folders = new Search(this.#folders, wanted, MAX_FOLDERS);
    const files = new Search(this.#files, wanted, MAX_FILES);
    do {
      folders.goOn();
      files.goOn();
    } while (!(folders.isFull && files.isFull) && this.#takeStep());
    return [...folders.found, ...files.found].slice(0, MAX_ROWS);
  }

  /** False when all are ready. */
  prepare(hasTime: () => boolean): boolean {
    while (hasTime()) if (!this.#takeStep()) return false;
    return true;
  }

  #takeStep(): boolean {
    const start = this.#readyCount;
    if (start >= this.#fileList.length) return false;
    this.#readyCount += BLOCK_SIZE;
    const files: string[] = [];
    const folders: string[] = [];
    for (const file of this.#fileList.slice(start, this.#readyCount)) {
      const path = withSlashes(file);
      if (path.endsWith('/')) continue;
      files.push(path);
      folders.push(...this.#newFoldersOf(path));
    }
    this.#files.push(makeBlock(files));
    if (folders.length > 0) this.#folders.push(makeBlock(folders));
    return true;
  }

  #newFoldersOf(path: string): string[] {
    const nameStart = path.lastIndexOf('/') + 1;
    // Most files follow another one of their folder.
    if (nameStart === this.#lastFolder.length && path.startsWith(this.#lastFolder)) return [];
    this.#lastFolder = path.slice(0, nameStart);
    const missing: string[] = [];
    for (let end = nameStart; end > 0; end = path.lastIndexOf('/', end - 2) + 1) {
      const folder = path.slice(0, end);
      if (this.#knownFolders.has(folder)) continue;
      this.#knownFolders.add(folder);
      missing.push(folder);
    }
    return missing.reverse();
  }
}

const withSlashes = (path: string) => (path.includes('\\') ? path.replaceAll('\\', '/') : path);

/** Searched as one text: that takes a small part of the time that one by one takes. */
interface Block {
  items: string[];
  text: string;
  /** Where each item begins in it. */
  starts: number[];
}

function makeBlock(items: string[]): Block {
  const lowered = items.map(item => item.toLowerCase());
  let end = 0;
  const starts = lowered.map(item => {
    const itemStart = end;
    end += item.length + 1;
    return itemStart;
  });
  return { items, text: lowered.join('\0'), starts };
}

/** Looks through blocks, of which more may come. */
class Search {
  readonly found: string[] = [];
  readonly #blocks: Block[];
  readonly #wanted: string;
  readonly #limit: number;
  #searchedCount = 0;

  constructor(blocks: Block[], wanted: string, limit: number) {
    this.#blocks = blocks;
    this.#wanted = wanted;
    this.#limit = limit;
  }

  get isFull() {
    return this.found.length >= this.#limit;
  }

  goOn() {
    while (!this.isFull && this.#searchedCount < this.#blocks.length) {
      this.#search(this.#blocks[this.#searchedCount++]!);
    }
  }

  #search({ items, text, starts }: Block) {
    for (let at = text.indexOf(this.#wanted); at >= 0 && !this.isFull;) {
      const next = starts.findIndex(each => each > at);
      const item = items[(next < 0 ? starts.length : next) - 1];
      if (item !== undefined) this.found.push(item);
      at = next < 0 ? -1 : text.indexOf(this.#wanted, starts[next]);
    }
  }
}

/** Whether a word of the path begins as what was typed. */
export function isTypedPath(path: string, query: string): boolean {
  const [text, wanted] = [path.toLowerCase(), query.toLowerCase()];
  for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + 1)) {
    if (at === 0 || !/[\p{L}\p{M}\p{N}]/u.test(text[at - 1]!)) return true;
  }
  return false;
}
