import { spawn } from 'node:child_process';
import { readdirSync, renameSync, rmSync, type Dirent } from 'node:fs';
import { availableParallelism } from 'node:os';
import { basename, join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { createIgnoreMatcher, ignoringFolders } from '../core/tools/ignore.ts';
import type { GrepToolArgs } from '../core/tools/grepOutput.ts';
import { readTextIfPresent } from '../core/storage/atomicWrites.ts';
import { DoubtError, NoIndexError } from './doubt.ts';
import { statusOf } from './fileStatus.ts';
import { decidesAboutOthers, stateOfOutsideRules } from './ignoreRules.ts';
import { listFiles, type FileList } from './listFiles.ts';
import type { Needed } from './patternTrigrams.ts';
import { fingerprintOf, MAX_SEGMENT_FILES, Segment } from './segment.ts';
import { commandOfOurs } from './selfCommand.ts';
import { Storage } from './storage.ts';
import { TreeWatch } from './treeWatch.ts';

/** So many files are searched besides the index; with more changes it has to be brought up to date first. */
const MAX_CHANGES_SEARCHED = 1000;
/** Long enough for the changed files to be "settled" when they are read. */
const UPDATE_DELAY_MS = 3000;
/** With more small segments than this their files are put together in new ones. */
const MAX_SMALL_SEGMENTS = 20;
const SMALL_SEGMENT_FILES = MAX_SEGMENT_FILES / 4;
const FILES_PER_TURN = 500;
const MAX_LINKED_FILES = 20_000;
/** Each may name all files. */
const MAX_LISTS = 10;
const RULES_CHANGED = 'The rules of what is ignored have changed.';
const SEGMENT_NAME = /^(\d+)\.segment$/;

interface Place {
  segment: Segment;
  file: number;
}

/**
 * Knows which files of a folder ripgrep would search, and which of them may match a pattern. Its segments lie in
 * the process's working folder. They only ever say what a file held when it looked a certain way, so however old or
 * incomplete they are, they never lead to a wrong answer.
 */
export class FileIndex {
  readonly root: string;
  readonly ripgrep: string;
  readonly isIgnored: (path: string) => boolean;

  readonly #isFolderIgnored: (path: string) => boolean;
  readonly #storage: Storage;
  readonly #watch: TreeWatch;
  readonly #onFailure: (error: unknown) => void;
  readonly #segments = new Set<Segment>();
  /** Of every file to be searched; null while no segment describes it. */
  #files = new Map<string, Place | null>();
  /** What differs from the segments, files that are gone included, with the number of the change. */
  readonly #changes = new Map<string, number>();
  #changeCount = 0;
  /** Files with several names, which can be written to by one that lies elsewhere. */
  readonly #linkedFiles = new Set<string>();
  #hasNewLinks = false;
  readonly #foldersWithOutsideRules = new Set(['']);
  #outsideRules: string | undefined;
  #isListCurrent = false;
  #lists = new Map<string, FileList>();
  #segmentCount = 0;
  #isLoading = true;
  #refreshing: Promise<unknown> = Promise.resolve();
  #updating: Promise<void> | undefined;
  #updateTimer: NodeJS.Timeout | undefined;
  #updateDelay = UPDATE_DELAY_MS;
  readonly #indexers = new Set<ReturnType<typeof spawn>>();

  static async open(root: string, ripgrep: string, onFailure: (error: unknown) => void): Promise<FileIndex> {
    const storage = new Storage(root);
    const readRules = () => readTextIfPresent(join(root, '.gitignore'));
    const rules = await readRules();
    const index = new FileIndex(root, ripgrep, storage, await createIgnoreMatcher(root), onFailure);
    await index.#addFolder('');
    // From now on its changes are reported.
    if ((await readRules()) !== rules) throw new DoubtError(RULES_CHANGED);
    await index.#load();
    return index;
  }

  private constructor(
    root: string,
    ripgrep: string,
    storage: Storage,
    ignore: Awaited<ReturnType<typeof createIgnoreMatcher>>,
    onFailure: (error: unknown) => void,
  ) {
    this.root = root;
    this.ripgrep = ripgrep;
    this.isIgnored = ignoringFolders(ignore);
    this.#isFolderIgnored = path => ignore.isIgnored(path, true);
    this.#storage = storage;
    this.#onFailure = onFailure;
    this.#watch = new TreeWatch(root, process.cwd(), () => this.#updateSoon());
  }

  dispose() {
    clearTimeout(this.#updateTimer);
    for (const indexer of this.#indexers) indexer.kill();
  }

  get isUpdating(): boolean {
    return this.#updating !== undefined;
  }

  /** Whether few enough changes have to be searched besides the index. */
  get isReady(): boolean {
    if (this.#isLoading) return false;
    let count = 0;
    for (const path of this.#changes.keys()) {
      if (this.#files.has(path) && ++count > MAX_CHANGES_SEARCHED) return false;
    }
    return true;
  }

  /** What differs from the segments. */
  get changedPaths(): Iterable<string> {
    return this.#changes.keys();
  }

  has(path: string): boolean {
    return this.#files.has(path);
  }

  /** Whether it is a folder of the tree itself, not one that a link leads to. */
  isFolder(path: string): boolean {
    if (!this.#watch.folders.has(path)) return false;
    for (let folder = path; folder; folder = folderOf(folder)) {
      if (!statusOf(join(this.root, folder))?.isDirectory()) return false;
    }
    return true;
  }

  /** Takes in everything that happened before the call. The given paths are looked at in any case. */
  refresh(paths: string[] = []): Promise<void> {
    const refreshing = this.#refreshing.then(async () => {
      await this.#refresh();
      for (const path of [...paths, ...this.#linkedFiles]) this.#checkFile(path);
      // One of them may have held rules.
      if (!this.#isListCurrent) await this.#readList();
    });
    this.#refreshing = refreshing.catch(() => {});
    return refreshing;
  }

  /** Brings the segments up to date. */
  async update(): Promise<void> {
    // One that runs already may have begun too early.
    await this.#updating;
    await (this.#updating ??= this.#update().finally(() => (this.#updating = undefined)));
  }

  /** The files that may hold what is needed, as of the last refresh. */
  candidates(needed: Needed): Set<string> {
    const candidates = new Set<string>();
    for (const segment of this.#segments) for (const path of segment.candidates(needed)) candidates.add(path);
    for (const path of this.#changes.keys()) if (this.#files.has(path)) candidates.add(path);
    return candidates;
  }

  /** What ripgrep would search in some folders of the tree, with the globs or the type of the arguments. */
  async list(folders: string[], args: GrepToolArgs): Promise<FileList> {
    const key = JSON.stringify([folders, args.glob, args.type]);
    const lists = this.#lists;
    let list = lists.get(key);
    if (!list) {
      const targets = folders.length ? folders.map(folder => join(this.root, folder)) : [this.root];
      list = await listFiles(this.ripgrep, this.root, targets, args);
      list.paths = [...new Set(list.paths)].filter(path => this.#files.has(path) || !this.isIgnored(path));
    }
    // Kept until something comes or goes, the last ones used at the end.
    lists.delete(key);
    lists.set(key, list);
    if (lists.size > MAX_LISTS) lists.delete(lists.keys().next().value!);
    return list;
  }

  /** Looks at every file, for the few changes that are never reported: writes to mapped memory, and by another name
   *  of the same file that lies elsewhere. */
  checkAllFiles(): Promise<void> {
    return this.#checkFiles(() => true);
  }

  async #load() {
    const names = readdirSync('.');
    // Left by processes that were killed, or whose work nobody waited for.
    for (const name of names) if (/\.(new|proof)$/.test(name)) rmSync(name, { force: true });
    await this.#refresh();
    const numbers = names.map(name => Number(SEGMENT_NAME.exec(name)?.[1])).filter(Boolean);
    // The newest last, so that it counts.
    for (const number of numbers.sort((a, b) => a - b)) {
      this.#segmentCount = number;
      const name = `${number}.segment`;
      try {
        this.#install(new Segment(name), Infinity);
      } catch {
        // What it described is read again.
        rmSync(name, { force: true });
      }
      await nextTurn();
    }
    this.#removeEmptySegments();
    await this.checkAllFiles();
    this.#isLoading = false;
    this.#updateSoon(0);
  }

  async #refresh() {
    this.#storage.check();
    await this.#watch.prove();
    const outsideRules = stateOfOutsideRules(this.root, this.#foldersWithOutsideRules);
    if (outsideRules !== (this.#outsideRules ??= outsideRules)) throw new DoubtError(RULES_CHANGED);

    const newFolders = new Set<string>();
    for (const [path, isEntry] of this.#watch.takeTouched()) {
      if (this.#isNewFolder(path, isEntry) && !isWithin(newFolders, path)) newFolders.add(path);
    }
    const replacedFolders = new Set([...newFolders].filter(folder => this.#watch.folders.has(folder)));
    for (const folder of newFolders) await this.#addFolder(folder);
    if (!this.#isListCurrent) await this.#readList();
    if (replacedFolders.size > 0) {
      // They may hold other files of the same names.
      await this.#checkFiles(path => isWithin(replacedFolders, path));
    }
    if (this.#hasNewLinks) await this.checkAllFiles();
    this.#hasNewLinks = false;
  }

  /** Takes in what happened to a path, unless it is a folder that has to be watched from now on. */
  #isNewFolder(path: string, isEntry: boolean): boolean {
    const status = statusOf(join(this.root, path));
    if (decidesAboutOthers(basename(path))) {
      // These say also what is worth watching, or lead out of the folder.
      if (path === '.gitignore' || basename(path) === '.git' || status?.isSymbolicLink()) {
        throw new DoubtError(RULES_CHANGED);
      }
      this.#forgetLists();
    }
    if (status?.isDirectory()) {
      if (!this.#watch.folders.has(folderOf(path)) || this.#isFolderIgnored(path)) return false;
      this.#forgetLists();
      return isEntry || !this.#watch.folders.has(path);
    }
    // Another file got a second name by it, and nobody tells which.
    if (isEntry && status?.isFile() && status.nlink > 1) this.#hasNewLinks = true;
    if (this.#files.has(path)) this.#checkFile(path);
    // With it went all its files.
    else if (this.#watch.folders.has(path)) this.#forgetLists();
    // A name that isn't valid text can't be looked up.
    else if (path.includes('\ufffd')) this.#forgetLists();
    // Only ripgrep can tell whether a new file is one to be searched.
    else if ((status === undefined || status?.isFile()) && !this.isIgnored(path)) this.#forgetLists();
    return false;
  }

  async #addFolder(top: string) {
    await this.#watch.addFolder(top, (path: string, entry: Dirent) => {
      if (entry.name === '.git' || (entry.isSymbolicLink() && decidesAboutOthers(entry.name))) {
        this.#foldersWithOutsideRules.add(folderOf(path));
      }
      return entry.isDirectory() && !this.#isFolderIgnored(path);
    });
  }

  #forgetLists() {
    this.#isListCurrent = false;
    this.#lists = new Map();
  }

  async #readList() {
    // Set first, since it may be outdated again before it is read.
    this.#isListCurrent = true;
    const { paths } = await this.list([], {});
    const filesBefore = this.#files;
    this.#files = new Map(paths.map(path => [path, filesBefore.get(path) ?? null]));
    for (const [path, place] of filesBefore) if (!this.#files.has(path)) this.#onGone(path, place);
    if (!this.#isLoading) await this.#checkFiles(path => !filesBefore.has(path));
  }

  async #checkFiles(shallCheck: (path: string) => boolean) {
    let count = 0;
    for (const path of this.#files.keys()) {
      if (!shallCheck(path)) continue;
      if (++count % FILES_PER_TURN === 0) await nextTurn();
      this.#checkFile(path);
    }
  }

  #checkFile(path: string) {
    const place = this.#files.get(path);
    if (place === undefined) return;
    const status = statusOf(join(this.root, path));
    if (status === null || status?.isFile() === false) {
      this.#files.delete(path);
      this.#onGone(path, place);
      // Whatever stands there now may come and go with other rules.
      if (status) this.#forgetLists();
      return;
    }
    if (status && status.nlink > 1) this.#linkedFiles.add(path);
    else this.#linkedFiles.delete(path);
    if (this.#linkedFiles.size > MAX_LINKED_FILES)
      throw new NoIndexError('Too many files have several names.');
    const isUnchanged = status && place?.segment.isUnchanged(place.file, fingerprintOf(status));
    if (isUnchanged) this.#changes.delete(path);
    else {
      this.#noteChange(path);
      if (decidesAboutOthers(basename(path))) this.#forgetLists();
    }
  }

  #onGone(path: string, place: Place | null) {
    place?.segment.setCurrent(place.file, false);
    this.#linkedFiles.delete(path);
    this.#noteChange(path);
  }

  #noteChange(path: string) {
    this.#changes.set(path, ++this.#changeCount);
    this.#updateSoon();
  }

  #updateSoon(delay = this.#updateDelay) {
    if (this.#isLoading) return;
    this.#updateTimer ??= setTimeout(() => {
      const start = performance.now();
      this.refresh()
        .then(() => this.update())
        .then(() => {
          this.#updateTimer = undefined;
          // Programs that never stop writing must not keep us busy all the time.
          this.#updateDelay = Math.max(UPDATE_DELAY_MS, 20 * (performance.now() - start));
          if (this.#changes.size > 0) this.#updateSoon();
        })
        .catch(this.#onFailure);
    }, delay);
  }

  async #update() {
    const changeCount = this.#changeCount;
    const paths = new Set<string>();
    for (const path of this.#changes.keys()) {
      // One that is gone needs no more than to be forgotten.
      if (this.#files.has(path)) paths.add(path);
      else this.#changes.delete(path);
    }
    if (paths.size === 0) return;
    const small = [...this.#segments].filter(({ currentCount }) => currentCount < SMALL_SEGMENT_FILES);
    if (small.length > MAX_SMALL_SEGMENTS) {
      for (const { paths: all, isCurrent } of small) {
        for (const [file, path] of all.entries()) if (isCurrent[file]) paths.add(path);
      }
    }
    const waiting = [...paths];
    const work = async () => {
      while (waiting.length > 0) {
        const segment = await this.#describe(waiting.splice(0, MAX_SEGMENT_FILES));
        this.#install(segment, changeCount);
      }
    };
    await Promise.all(Array.from({ length: Math.ceil(availableParallelism() / 2) }, work));
    this.#removeEmptySegments();
  }

  async #describe(paths: string[]): Promise<Segment> {
    const number = ++this.#segmentCount;
    // One of an earlier process may still be at work.
    const unfinished = `${number}-${process.pid}.new`;
    const [program, ...args] = commandOfOurs('index', '--root', this.root, join(process.cwd(), unfinished));
    const indexer = spawn(program, args, { stdio: ['pipe', 'ignore', 'pipe'], windowsHide: true });
    this.#indexers.add(indexer);
    let errors = '';
    indexer.stderr.setEncoding('utf8').on('data', (text: string) => (errors += text));
    // When it ends early, its code tells.
    indexer.stdin.on('error', () => {}).end(paths.join('\0'));
    const code = await new Promise<number | null>((resolve, reject) => {
      indexer.once('error', reject).once('close', resolve);
    });
    this.#indexers.delete(indexer);
    if (code !== 0) {
      // The disk may be full.
      rmSync(unfinished, { force: true });
      throw new Error(`Files could not be indexed: ${errors.trim() || code}`);
    }
    const name = `${number}.segment`;
    renameSync(unfinished, name);
    return new Segment(name);
  }

  /** Changes with a higher number came too late for the segment. */
  #install(segment: Segment, changeCount: number) {
    this.#segments.add(segment);
    for (const [file, path] of segment.paths.entries()) {
      const place = this.#files.get(path);
      if (place === undefined) continue;
      place?.segment.setCurrent(place.file, false);
      segment.setCurrent(file, true);
      this.#files.set(path, { segment, file });
      if ((this.#changes.get(path) ?? Infinity) <= changeCount) this.#changes.delete(path);
    }
  }

  #removeEmptySegments() {
    for (const segment of this.#segments) {
      if (segment.currentCount > 0) continue;
      this.#segments.delete(segment);
      segment.close();
      rmSync(segment.name, { force: true });
    }
  }
}

function folderOf(path: string): string {
  return path.slice(0, Math.max(path.lastIndexOf('/'), 0));
}

function isWithin(folders: Set<string>, path: string): boolean {
  for (let folder = folderOf(path); folder; folder = folderOf(folder)) if (folders.has(folder)) return true;
  return false;
}
