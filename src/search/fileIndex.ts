import { execFile, spawn } from 'node:child_process';
import { readdirSync, renameSync, rmSync, statfsSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn, setTimeout as delay } from 'node:timers/promises';
import { promisify } from 'node:util';
import { findProgram } from '../core/programs.ts';
import { createIgnoreMatcher, ignoringFolders } from '../core/tools/search/ignore.ts';
import type { GrepToolArgs } from '../core/tools/search/grepOutput.ts';
import { readTextIfPresent } from '../core/storage/files/readText.ts';
import { DoubtError } from './doubtError.ts';
import { FileStates } from './fileStates.ts';
import { FolderTree } from './folderTree.ts';
import { stateOfRules } from './ignoreRules.ts';
import { listFiles, type FileList } from './listFiles.ts';
import type { Needed } from './patternTrigrams.ts';
import { FRESH_MS, MAX_SEGMENT_FILES, Segment } from './segment.ts';
import { commandOfOurs } from './selfCommand.ts';
import { Storage } from './storage.ts';

/** So many files are searched besides the index; with more changes it has to be brought up to date first. */
const MAX_CHANGES_SEARCHED = 1000;
/** Long enough for the changed files to be settled when they are read. */
const UPDATE_DELAY_MS = FRESH_MS + 2000;
const MAX_UPDATE_DELAY_MS = 60_000;
/** To search so few besides the index costs next to nothing, while each update makes the disk write. */
const FEW_CHANGES = 100;
const UPDATE_DELAY_FOR_FEW_MS = 5 * 60_000;
/** With more small segments than this their files are put together in new ones. */
const MAX_SMALL_SEGMENTS = 20;
const SMALL_SEGMENT_FILES = MAX_SEGMENT_FILES / 4;
/** The user's own work needs the rest of the disk more than the index does. */
const MIN_FREE_BYTES = 1024 ** 3;
/** Each may name all files. */
const MAX_LISTS = 10;
const SEGMENT_NAME = /^(\d+)\.segment$/;

interface Place {
  segment: Segment;
  file: number;
}

/**
 * Knows which files of a folder ripgrep would search, and which of them may match a pattern. Its segments lie in
 * the process's working folder. They only ever say what a file held when it looked a certain way, and every search
 * looks at all files, so however old or incomplete they are, they never lead to a wrong answer.
 */
export class FileIndex {
  readonly root: string;
  readonly ripgrep: string;
  readonly isIgnored: (path: string) => boolean;

  readonly #storage: Storage;
  readonly #tree: FolderTree;
  readonly #states: FileStates;
  readonly #ownRules: string | null;
  readonly #onFailure: (error: unknown) => void;
  readonly #segments = new Set<Segment>();
  /** Of every file to be searched; null while no segment describes it. */
  readonly #files = new Map<string, Place | null>();
  /** What differs from the segments, files that are gone included. */
  readonly #changes = new Set<string>();
  #rules = '';
  #treeChanges = 0;
  #lists = new Map<string, FileList>();
  #allFiles: FileList | undefined;
  #segmentCount = 0;
  #isLoading = true;
  #refreshing: Promise<unknown> = Promise.resolve();
  #nextRefresh: Promise<void> | undefined;
  #updating: Promise<void> | undefined;
  #updateTimer: NodeJS.Timeout | undefined;
  /** When the next update begins, or when the one at work began. */
  #updateAt = Infinity;
  #updateDelay = UPDATE_DELAY_MS;
  readonly #indexers = new Set<ReturnType<typeof spawn>>();

  static async open(root: string, ripgrep: string, onFailure: (error: unknown) => void): Promise<FileIndex> {
    const storage = new Storage(root);
    const ownRules = await readTextIfPresent(join(root, '.gitignore'));
    const index = new FileIndex(root, ripgrep, storage, ownRules, await createIgnoreMatcher(root), onFailure);
    await index.#load();
    return index;
  }

  private constructor(
    root: string,
    ripgrep: string,
    storage: Storage,
    ownRules: string | null,
    ignore: Awaited<ReturnType<typeof createIgnoreMatcher>>,
    onFailure: (error: unknown) => void,
  ) {
    this.root = root;
    this.ripgrep = ripgrep;
    this.isIgnored = ignoringFolders(ignore);
    this.#storage = storage;
    this.#ownRules = ownRules;
    this.#onFailure = onFailure;
    this.#tree = new FolderTree(root, (path, isFolder) => ignore.isIgnored(path, isFolder));
    this.#states = new FileStates(root);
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
    return !this.#isLoading && this.#pathsToRead().size <= MAX_CHANGES_SEARCHED;
  }

  /** What differs from the segments. */
  get changedPaths(): Iterable<string> {
    return this.#changes;
  }

  has(path: string): boolean {
    return this.#files.has(path);
  }

  /** Whether it is a folder of the tree itself, not one that a link leads to. */
  isFolder(path: string): boolean {
    return this.#tree.has(path);
  }

  /** Takes in everything that happened before the call. */
  refresh(): Promise<void> {
    // Whoever comes before it begins takes part in it.
    if (this.#nextRefresh) return this.#nextRefresh;
    const refresh = this.#refreshing.then(() => {
      this.#nextRefresh = undefined;
      return this.#refresh();
    });
    this.#refreshing = refresh.catch(() => {});
    return (this.#nextRefresh = refresh);
  }

  /** Has the segments tell of all that the last refresh found, and answers whether they do so within the time. If
   *  not, it is finished for later. */
  async updateWithin(limitMs: number): Promise<boolean> {
    if (this.#changes.size === 0) return true;
    // It may have begun too early.
    if (this.#updating) return false;
    const updating = this.#updateOnce().then(() => true);
    updating.catch(this.#onFailure);
    return Promise.race([updating, delay(limitMs, false, { ref: false })]);
  }

  /** Brings the segments up to date after a while, if anything has changed. */
  updateSoon() {
    const count = this.#pathsToRead().size;
    if (count > 0) this.#updateAfter(count < FEW_CHANGES ? UPDATE_DELAY_FOR_FEW_MS : this.#updateDelay);
  }

  #updateAfter(delayMs: number) {
    const time = performance.now() + delayMs;
    if (time >= this.#updateAt) return;
    this.#updateAt = time;
    clearTimeout(this.#updateTimer);
    this.#updateTimer = setTimeout(() => {
      const start = performance.now();
      this.refresh()
        .then(() => this.#updateOnce())
        .then(() => {
          this.#updateAt = Infinity;
          if (delayMs === 0) return;
          // Programs that never stop writing must not keep us busy all the time.
          const rest = 10 * (performance.now() - start);
          this.#updateDelay = Math.min(Math.max(UPDATE_DELAY_MS, rest), MAX_UPDATE_DELAY_MS);
        })
        .catch(this.#onFailure);
    }, delayMs);
  }

  #updateOnce(): Promise<void> {
    return (this.#updating ??= this.#update().finally(() => (this.#updating = undefined)));
  }

  /** The files that may hold what is needed, as of the last refresh. */
  candidates(needed: Needed): Set<string> {
    const candidates = new Set<string>();
    for (const segment of this.#segments) for (const path of segment.candidates(needed)) candidates.add(path);
    for (const path of this.#changes) if (this.#files.has(path)) candidates.add(path);
    return candidates;
  }

  /** What ripgrep would search in some folders of the tree, with the globs or the type of the arguments. */
  async list(folders: string[], args: GrepToolArgs): Promise<FileList> {
    const key = JSON.stringify([folders, args.glob, args.type]);
    const lists = this.#lists;
    let list = lists.get(key);
    if (!list) {
      const touchCount = this.#tree.touchCount;
      const targets = folders.length ? folders.map(folder => join(this.root, folder)) : [this.root];
      list = await listFiles(this.ripgrep, this.root, targets, args);
      // Folders may lie within each other.
      if (folders.length > 1) list.paths = [...new Set(list.paths)];
      list.paths = list.paths.filter(path => this.#files.has(path) || !this.isIgnored(path));
      await this.#tree.check();
      // A file that was gone for this moment only would be missing in it for ever.
      if (this.#tree.touchCount !== touchCount) return list;
    }
    // Kept until something comes or goes, the last ones used at the end.
    lists.delete(key);
    lists.set(key, list);
    if (lists.size > MAX_LISTS) lists.delete(lists.keys().next().value!);
    return list;
  }

  async #load() {
    const names = readdirSync('.');
    // Left by processes that were killed.
    for (const name of names) if (name.endsWith('.new')) rmSync(name, { force: true });
    await this.refresh();
    const numbers = names.map(name => Number(SEGMENT_NAME.exec(name)?.[1])).filter(Boolean);
    // The newest last, so that it counts.
    for (const number of numbers.sort((a, b) => a - b)) {
      this.#segmentCount = number;
      const name = `${number}.segment`;
      try {
        this.#install(new Segment(name));
      } catch {
        // What it described is read again.
        rmSync(name, { force: true });
      }
      await nextTurn();
    }
    this.#removeEmptySegments();
    this.#isLoading = false;
    if (this.isReady) this.updateSoon();
    else this.#updateAfter(0);
  }

  async #refresh() {
    this.#storage.check();
    const checking = this.#states.check();
    // Should something else fail first, that is what counts.
    checking.catch(() => {});
    await this.#tree.check();
    if ((await readTextIfPresent(join(this.root, '.gitignore'))) !== this.#ownRules) {
      throw new DoubtError('The rules of what is ignored have changed.');
    }
    const rules = stateOfRules(this.root, this.#tree.foldersWithRules());
    if (this.#tree.changeCount !== this.#treeChanges || rules !== this.#rules) this.#lists = new Map();
    this.#treeChanges = this.#tree.changeCount;
    this.#rules = rules;
    const allFiles = await this.list([], {});
    for (const path of await checking) this.#compare(path);
    if (allFiles !== this.#allFiles) await this.#setFiles(allFiles.paths);
    this.#allFiles = allFiles;
  }

  /** Mostly few come or go, so the rest is left as it is. */
  async #setFiles(paths: string[]) {
    const newPaths = paths.filter(path => !this.#files.has(path));
    if (paths.length - newPaths.length < this.#files.size) {
      const all = new Set(paths);
      for (const [path, place] of this.#files) {
        if (all.has(path)) continue;
        place?.segment.setCurrent(place.file, false);
        this.#files.delete(path);
        this.#states.remove(path);
        this.#changes.add(path);
      }
    }
    for (const path of newPaths) this.#files.set(path, null);
    for (const path of await this.#states.add(newPaths)) this.#compare(path);
  }

  #compare(path: string) {
    const place = this.#files.get(path);
    if (place === undefined) return;
    if (place?.segment.isUnchanged(place.file, this.#states.of(path))) this.#changes.delete(path);
    else this.#changes.add(path);
  }

  #pathsToRead(): Set<string> {
    const paths = new Set([...this.#changes].filter(path => this.#files.has(path)));
    for (const segment of this.#segments) for (const path of segment.unsettledPaths()) paths.add(path);
    return paths;
  }

  async #update() {
    const paths = this.#pathsToRead();
    // One that is gone needs no more than to be forgotten.
    for (const path of this.#changes) if (!this.#files.has(path)) this.#changes.delete(path);
    if (paths.size === 0) return;
    const small = [...this.#segments].filter(({ currentCount }) => currentCount < SMALL_SEGMENT_FILES);
    if (small.length > MAX_SMALL_SEGMENTS) {
      for (const { paths: all, isCurrent } of small) {
        for (const [file, path] of all.entries()) if (isCurrent[file]) paths.add(path);
      }
    }
    const writtenBackAt = Date.now();
    await writeBack(this.root);
    const waiting = [...paths];
    const work = async () => {
      while (waiting.length > 0) {
        this.#install(await this.#describe(waiting.splice(0, MAX_SEGMENT_FILES), writtenBackAt));
      }
    };
    await Promise.all(Array.from({ length: Math.ceil(availableParallelism() / 2) }, work));
    this.#removeEmptySegments();
  }

  async #describe(paths: string[], writtenBackAt: number): Promise<Segment> {
    const { bavail, bsize } = statfsSync('.');
    if (bavail * bsize < MIN_FREE_BYTES) throw new Error('The disk is nearly full.');
    const number = ++this.#segmentCount;
    // One of an earlier process may still be at work.
    const unfinished = `${number}-${process.pid}.new`;
    const options = [join(process.cwd(), unfinished), String(writtenBackAt)];
    const [program, ...args] = commandOfOurs('index', '--root', this.root, ...options);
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
      rmSync(unfinished, { force: true });
      throw new Error(`Files could not be indexed: ${errors.trim() || code}`);
    }
    const name = `${number}.segment`;
    renameSync(unfinished, name);
    return new Segment(name);
  }

  #install(segment: Segment) {
    this.#segments.add(segment);
    for (const [file, path] of segment.paths.entries()) {
      const place = this.#files.get(path);
      if (place === undefined) continue;
      place?.segment.setCurrent(place.file, false);
      segment.setCurrent(file, true);
      this.#files.set(path, { segment, file });
      this.#compare(path);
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

/**
 * Has all that was written before brought to the disk. A program that writes to a file through mapped memory changes
 * its times only with its first write since then, so without this later ones would go unnoticed.
 */
async function writeBack(root: string) {
  const program = await findProgram('sync');
  if (!program) throw new Error('The program "sync" is missing.');
  await promisify(execFile)(program, ['-f', root]);
}
