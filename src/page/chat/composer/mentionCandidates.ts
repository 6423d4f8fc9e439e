const MAX_FOLDERS = 6;
const MAX_FILES = 10;
const MAX_ROWS = 12;

/** The files of a workspace and their folders, whose paths end in "/". There can be a hundred thousand. */
export class MentionPaths {
  readonly #folders: SearchableList;
  readonly #files: SearchableList;

  constructor(fileList: readonly string[]) {
    const files: string[] = [];
    const folders: string[] = [];
    const foldersOfFiles = new Set<string>();
    let lastFolder = '';
    for (const file of fileList) {
      const path = file.includes('\\') ? file.replaceAll('\\', '/') : file;
      if (path.endsWith('/')) {
        folders.push(path);
        continue;
      }
      files.push(path);
      const nameStart = path.lastIndexOf('/') + 1;
      // Most files follow another one of their folder.
      if (nameStart === lastFolder.length && path.startsWith(lastFolder)) continue;
      lastFolder = path.slice(0, nameStart);
      const missing: string[] = [];
      for (let end = nameStart; end > 0; end = path.lastIndexOf('/', end - 2) + 1) {
        const folder = path.slice(0, end);
        // With it, those above it are there already.
        if (foldersOfFiles.has(folder)) break;
        missing.push(folder);
      }
      for (const folder of missing.reverse()) foldersOfFiles.add(folder);
    }
    this.#folders = new SearchableList([...new Set([...folders, ...foldersOfFiles])]);
    this.#files = new SearchableList(files);
  }

  /** What a query finds: the folders first. */
  find(query: string): string[] {
    return [...this.#folders.find(query, MAX_FOLDERS), ...this.#files.find(query, MAX_FILES)].slice(
      0,
      MAX_ROWS,
    );
  }
}

const BLOCK_SIZE = 2000;

/** Searches them block by block, each as one text: that takes a small part of the time that one by one takes. */
class SearchableList {
  readonly #items: string[];
  readonly #blocks: Block[] = [];

  constructor(items: string[]) {
    this.#items = items;
  }

  find(query: string, limit: number): string[] {
    if (!query) return this.#items.slice(0, limit);
    const wanted = query.toLowerCase();
    const found: string[] = [];
    for (let start = 0; start < this.#items.length && found.length < limit; start += BLOCK_SIZE) {
      // Most searches find enough in the first ones.
      const block = (this.#blocks[start / BLOCK_SIZE] ??= makeBlock(this.#items, start));
      for (let at = block.text.indexOf(wanted); at >= 0 && found.length < limit;) {
        const next = block.starts.findIndex(each => each > at);
        found.push(this.#items[start + (next < 0 ? block.starts.length : next) - 1]!);
        at = next < 0 ? -1 : block.text.indexOf(wanted, block.starts[next]);
      }
    }
    return found;
  }
}

interface Block {
  text: string;
  /** Where each item begins in it. */
  starts: number[];
}

function makeBlock(items: string[], start: number): Block {
  const lowered = items.slice(start, start + BLOCK_SIZE).map(item => item.toLowerCase());
  let end = 0;
  const starts = lowered.map(item => {
    const itemStart = end;
    end += item.length + 1;
    return itemStart;
  });
  return { text: lowered.join('\0'), starts };
}

/** Whether a word of the path begins as what was typed. */
export function isTypedPath(path: string, query: string): boolean {
  const [text, wanted] = [path.toLowerCase(), query.toLowerCase()];
  for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + 1)) {
    if (at === 0 || !/[\p{L}\p{M}\p{N}]/u.test(text[at - 1]!)) return true;
  }
  return false;
}
