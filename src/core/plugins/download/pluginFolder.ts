import { posix } from 'node:path';
import type { CommunityCommit, TreeFile } from './communityCommit.ts';
import { jsonObjectIn } from '../listingTexts.ts';
import { packageFiles } from './packageFiles.ts';

/** A plugin's files as its review sees them; only what is loaded gets downloaded. */
export class PluginFolder {
  readonly #commit: CommunityCommit;
  readonly #idByPath: Map<string, string>;
  /** Symbolic links, and other repositories in this one. */
  readonly #links: Map<string, TreeFile>;
  readonly #textByPath = new Map<string, string>();
  /** By the folders above them, at any height; "" is the plugin's own. */
  readonly #markdownFilesBelow = new Map<string, string[]>();
  /** Those that hold skills of their own, by the folder that they are in. */
  readonly #skillFilesIn = new Map<string, string[]>();

  /** Fails when the files could not be installed. */
  constructor(commit: CommunityCommit, files: TreeFile[]) {
    this.#commit = commit;
    const paths = packageFiles(files).map(({ path, sha }) => [path, sha] as const);
    this.#idByPath = new Map(paths);
    const links = files.filter(({ mode }) => !mode.startsWith('100'));
    this.#links = new Map(links.map(link => [link.path, link]));
    for (const [path] of paths) {
      if (isMarkdown(path)) {
        for (const folder of foldersAbove(path)) addTo(this.#markdownFilesBelow, folder, path);
      }
      const [folder, folderAbove] = foldersAbove(path);
      if (folder && posix.basename(path) === 'SKILL.md') addTo(this.#skillFilesIn, folderAbove!, path);
    }
  }

  has(path: string): boolean {
    return this.#idByPath.has(path);
  }

  hasBelow(folder: string, ending = ''): boolean {
    return [...this.#idByPath.keys()].some(path => path.startsWith(`${folder}/`) && path.endsWith(ending));
  }

  hasLinkIn(folder: string): boolean {
    return [...this.#links.keys()].some(path => path === folder || path.startsWith(`${folder}/`));
  }

  /** The file may be somewhere else than it seems. */
  isLinked(path: string): boolean {
    return this.#linkTo(path) !== undefined;
  }

  /** Whether a link at the path, or at a folder above it, leads to this file of the plugin. */
  async isLinkTo(path: string, target: string): Promise<boolean> {
    const link = this.#linkTo(path);
    // Another repository has no target.
    if (!link?.mode.startsWith('120') || !this.has(target)) return false;
    const written = (await this.#commit.read([link.sha])).get(link.sha)!.toString();
    return posix.join(posix.dirname(link.path), written, path.slice(link.path.length)) === target;
  }

  /** Either the folder is a skill itself, or those in it are. */
  skillFiles(folder: string): string[] {
    const own = folder ? `${folder}/SKILL.md` : 'SKILL.md';
    return this.has(own) ? [own] : (this.#skillFilesIn.get(folder) ?? []);
  }

  /** The path itself, or all those below it. */
  markdownFiles(path: string): string[] {
    if (this.has(path)) return isMarkdown(path) ? [path] : [];
    return this.#markdownFilesBelow.get(path) ?? [];
  }

  /** Paths without a file are passed over. */
  async load(paths: string[]): Promise<void> {
    const missing = [...new Set(paths)].filter(path => this.has(path) && !this.#textByPath.has(path));
    const contents = await this.#commit.read(missing.map(path => this.#idByPath.get(path)!));
    for (const path of missing) {
      this.#textByPath.set(path, contents.get(this.#idByPath.get(path)!)!.toString());
    }
  }

  /** Undefined unless it is a file that has been loaded. */
  text(path: string): string | undefined {
    return this.#textByPath.get(path);
  }

  json(path: string): Record<string, any> | undefined {
    return jsonObjectIn(this.text(path));
  }

  /** Not kept as texts: those may be pictures. */
  async readBytes(paths: string[]): Promise<(Buffer | undefined)[]> {
    const ids = paths.map(path => this.#idByPath.get(path));
    const contents = await this.#commit.read(ids.filter(id => id !== undefined));
    return ids.map(id => contents.get(id ?? ''));
  }

  #linkTo(path: string): TreeFile | undefined {
    const link = [path, ...foldersAbove(path)].find(each => this.#links.has(each));
    return link === undefined ? undefined : this.#links.get(link);
  }
}

/** From the one that the file is in up to the plugin's own. */
function foldersAbove(path: string): string[] {
  const folders: string[] = [];
  for (let end = path.lastIndexOf('/'); end > 0; end = path.lastIndexOf('/', end - 1)) {
    folders.push(path.slice(0, end));
  }
  return [...folders, ''];
}

function isMarkdown(path: string) {
  return /\.md$/i.test(path);
}

function addTo(lists: Map<string, string[]>, key: string, value: string) {
  const list = lists.get(key);
  if (list) list.push(value);
  else lists.set(key, [value]);
}
