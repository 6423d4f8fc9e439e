import { access, constants, realpath, stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import type { MentionHits, QuickOpenHit } from '../../../protocol/workspace/workspaceFiles.ts';
import { inspectRipgrepBinary, listWithRipgrep } from '../../ripgrep.ts';
import { untilAborted } from '../../service/requests.ts';
import { signalWithTimeout } from '../../signalWithTimeout.ts';
import { FileCatalog, type CatalogRequest } from './fileCatalog.ts';
import type { WorkerAnswer, WorkerMessage } from './fileSearchWorker.ts';
import { findSearchRules } from '../files/generatedFolders.ts';
import { findLinkedFiles } from './linkedFiles.ts';
import { findTrackedFiles } from './trackedFiles.ts';
import { listWorkspaceEntries } from '../files/workspaceFiles.ts';

const MAX_CATALOG_BYTES = 64 * 1024 * 1024;
const UNWATCHED_LISTING_MS = 2000;
/** Whoever writes a message goes on with what was listed before. */
const MENTIONS_PATIENCE_MS = 100;
/** For what ripgrep leaves out, besides three times what the listing itself takes, which is long on a busy computer. */
const OTHERS_PATIENCE_MS = 1000;
/** For what they lead to, which may be a drive that doesn't answer. */
const LINKED_FILES_PATIENCE_MS = 10_000;
const MAX_CACHED_WORKSPACES = 4;
const MAX_ERROR_CHARS = 2000;
const MAX_QUERY_CHARS = 512;
const MAX_RECENT_PATHS = 50;
const MAX_HITS = 200;
const DEFAULT_HITS = 30;

/** As the page sends it. */
interface FileSearchInput {
  workspaceRoot: string;
  query?: unknown;
  /** Relative paths, the most recent first. */
  recentPaths?: unknown;
  limit?: unknown;
}

interface PathCatalog {
  /** As ripgrep printed it. The thread shares this memory, so nothing is copied. */
  listing: Uint8Array;
  /** By `performance.now()`. */
  listedAt: number;
  /** Has to be listed again before its next use. */
  dirty: boolean;
  /** Counts the invalidations. */
  revision: number;
  loading?: Promise<void>;
  /** For when the thread can't answer. */
  local?: FileCatalog;
}

/** Finds files by name. Each workspace is listed once, until something in it changes. */
export class WorkspaceFileSearch {
  readonly #workerScript: string;
  /** By real root, the one used last at the end. */
  readonly #catalogs = new Map<string, PathCatalog>();
  /** The real root by each root that was asked for, so that an invalidation needs no disk. */
  readonly #rootAliases = new Map<string, string>();
  /** The real roots whose present listing the thread has. */
  readonly #workerCatalogs = new Set<string>();
  readonly #pending = new Map<number, { resolve(paths: string[]): void; reject(error: Error): void }>();
  #worker: Worker | undefined;
  #nextRequestId = 1;

  /** Takes the path of the built `fileSearchWorker`. */
  constructor(workerScript: string) {
    this.#workerScript = workerScript;
  }

  async search({ workspaceRoot, query, recentPaths, limit }: FileSearchInput): Promise<QuickOpenHit[]> {
    const recent = Array.isArray(recentPaths) ? recentPaths.filter(path => typeof path === 'string') : [];
    const paths = await this.#ask(workspaceRoot, {
      type: 'search',
      query: typeof query === 'string' ? query.slice(0, MAX_QUERY_CHARS) : '',
      recentPaths: recent.slice(0, MAX_RECENT_PATHS),
      limit: Number.isInteger(limit) ? Math.min(MAX_HITS, Math.max(1, limit as number)) : DEFAULT_HITS,
    });
    return paths.map(relativePath => {
      const slash = relativePath.lastIndexOf('/');
      return {
        relativePath,
        name: relativePath.slice(slash + 1),
        directory: relativePath.slice(0, Math.max(0, slash)),
      };
    });
  }

  /** The files and folders that have the query in their path. */
  async findMentions(input: {
    workspaceRoot: string;
    query: string;
    isPatient: boolean;
  }): Promise<MentionHits> {
    const root = await this.#resolveRoot(input.workspaceRoot);
    const listing = this.#loadCatalog(root).then(
      () => true,
      () => true,
    );
    const isNew = await (input.isPatient
      ? listing
      : Promise.race([listing, sleep(MENTIONS_PATIENCE_MS, false)]));
    const catalog = this.#catalogs.get(root);
    const request: CatalogRequest = { type: 'mentions', query: input.query.slice(0, MAX_QUERY_CHARS) };
    const paths = catalog?.listing.length
      ? await this.#answer(root, catalog, request)
      : // There may be folders without files, and files that can't be listed.
        new FileCatalog(await listTopLevel(root)).answer(request);
    return { paths, isOld: !isNew };
  }

  /** All files, in their order. */
  listPaths(workspaceRoot: string): Promise<string[]> {
    return this.#ask(workspaceRoot, { type: 'list' });
  }

  /** To be told when files of a workspace may have come or gone. */
  invalidate(workspaceRoot: string): void {
    const catalog = this.#knownCatalog(workspaceRoot);
    if (!catalog) return;
    catalog.dirty = true;
    catalog.revision++;
  }

  /** To be called before a search where nobody tells of new files. Doesn't list them for every letter that is typed. */
  invalidateOld(workspaceRoot: string): void {
    const catalog = this.#knownCatalog(workspaceRoot);
    if (catalog && !catalog.loading && performance.now() - catalog.listedAt > UNWATCHED_LISTING_MS) {
      catalog.dirty = true;
    }
  }

  #knownCatalog(workspaceRoot: string): PathCatalog | undefined {
    const root = resolve(workspaceRoot);
    return this.#catalogs.get(this.#rootAliases.get(root) ?? root);
  }

  /** Searches that still wait are answered by this thread. */
  dispose(): void {
    const worker = this.#worker;
    this.#dropWorker(new Error('File search stopped.'));
    void worker?.terminate();
    this.#catalogs.clear();
    this.#rootAliases.clear();
  }

  async #ask(workspaceRoot: string, request: CatalogRequest): Promise<string[]> {
    const root = await this.#resolveRoot(workspaceRoot);
    return this.#answer(root, await this.#loadCatalog(root), request);
  }

  async #answer(root: string, catalog: PathCatalog, request: CatalogRequest): Promise<string[]> {
    try {
      return await this.#askWorker(root, catalog.listing, request);
    } catch {
      // It could not start, failed or was stopped. The answer here is the same, though everything else has to wait.
      catalog.local ??= new FileCatalog(catalog.listing);
      return [...catalog.local.answer(request)];
    }
  }

  async #resolveRoot(workspaceRoot: string): Promise<string> {
    const resolved = resolve(workspaceRoot);
    const root = await realpath(resolved);
    if (!(await stat(root)).isDirectory()) throw new Error('Workspace root is not a directory.');
    this.#rootAliases.set(resolved, root).set(root, root);
    return root;
  }

  async #loadCatalog(root: string): Promise<PathCatalog> {
    let catalog = this.#catalogs.get(root);
    if (!catalog) {
      catalog = { listing: new Uint8Array(), listedAt: 0, dirty: true, revision: 0 };
      this.#catalogs.set(root, catalog);
    }
    if (catalog.dirty || catalog.loading) await (catalog.loading ??= this.#list(root, catalog));
    this.#markUsed(root, catalog);
    return catalog;
  }

  async #list(root: string, catalog: PathCatalog) {
    const { revision } = catalog;
    try {
      // The system says it as it does elsewhere.
      await access(root, constants.R_OK | constants.X_OK);
      catalog.listing = await discoverFiles(root);
      catalog.listedAt = performance.now();
      // A change during the listing may have come too late for it.
      catalog.dirty = catalog.revision !== revision;
      catalog.local = undefined;
      this.#workerCatalogs.delete(root);
    } finally {
      catalog.loading = undefined;
    }
  }

  #markUsed(root: string, catalog: PathCatalog) {
    // Everything may have been disposed of during the listing.
    if (this.#catalogs.get(root) !== catalog) return;
    this.#catalogs.delete(root);
    this.#catalogs.set(root, catalog);
    for (const [oldRoot, { loading }] of this.#catalogs) {
      if (this.#catalogs.size <= MAX_CACHED_WORKSPACES) return;
      if (!loading) this.#dropCatalog(oldRoot);
    }
  }

  #dropCatalog(root: string) {
    this.#catalogs.delete(root);
    for (const [alias, realRoot] of this.#rootAliases) if (realRoot === root) this.#rootAliases.delete(alias);
    this.#workerCatalogs.delete(root);
    this.#post({ type: 'drop', workspaceRoot: root });
  }

  #askWorker(workspaceRoot: string, listing: Uint8Array, request: CatalogRequest): Promise<string[]> {
    return new Promise((resolve, reject) => {
      this.#worker ??= this.#startWorker();
      if (!this.#workerCatalogs.has(workspaceRoot)) {
        this.#post({ type: 'catalog', workspaceRoot, listing });
        this.#workerCatalogs.add(workspaceRoot);
      }
      const id = this.#nextRequestId++;
      this.#pending.set(id, { resolve, reject });
      this.#post({ type: 'request', id, workspaceRoot, request });
    });
  }

  #post(message: WorkerMessage) {
    this.#worker?.postMessage(message);
  }

  #startWorker(): Worker {
    const worker = new Worker(this.#workerScript, { execArgv: [] });
    worker.on('message', ({ id, paths }: WorkerAnswer) => {
      this.#pending.get(id)?.resolve(paths ? paths.split('\0') : []);
      this.#pending.delete(id);
    });
    const drop = (error: Error) => {
      if (this.#worker === worker) this.#dropWorker(error);
    };
    worker.on('error', error => drop(error as Error));
    worker.on('exit', code => drop(new Error(`File search worker exited (${code}).`)));
    // Only now, since listening for messages would keep the process alive again.
    worker.unref();
    return worker;
  }

  #dropWorker(reason: Error) {
    this.#worker = undefined;
    this.#workerCatalogs.clear();
    for (const { reject } of this.#pending.values()) reject(reason);
    this.#pending.clear();
  }
}

async function listTopLevel(root: string): Promise<Uint8Array> {
  const entries = await listWorkspaceEntries(root);
  const paths = entries.map(({ relativePath, type }) => relativePath + (type === 'directory' ? '/\0' : '\0'));
  return Buffer.from(paths.join(''));
}

/** The relative paths of a workspace's files, with a zero byte after each. */
async function discoverFiles(root: string): Promise<Uint8Array> {
  const fail = (reason: string) => new Error(`Could not list workspace files: ${reason}`);
  const ripgrep = await inspectRipgrepBinary();
  if (!ripgrep) throw fail('ripgrep is missing');
  const rules = await findSearchRules(root);
  const args = ['--hidden', '--null', ...rules.options];
  const leftOut = [...rules.leftOut, '.git', '.orvanteel'];
  for (const folder of leftOut) args.push('--glob', `!**/${folder}/**`);
  const begin = performance.now();
  const isLate = new AbortController();
  const finding = Promise.all([
    findLinkedFiles(root, leftOut, isLate.signal),
    findTrackedFiles(root, leftOut, isLate.signal),
  ]);
  const listing = new Promise<Buffer[]>((resolve, reject) => {
    const child = listWithRipgrep(ripgrep.path, args, root);
    const chunks: Buffer[] = [];
    let size = 0;
    let errors = '';
    child.stdout.on('data', (chunk: Buffer) => {
      size += chunk.length;
      if (size <= MAX_CATALOG_BYTES) return void chunks.push(chunk);
      child.kill();
      reject(fail('there are too many files'));
    });
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      if (errors.length < MAX_ERROR_CHARS) errors += text;
    });
    child.once('error', error => reject(fail(error.message)));
    child.once('close', (code, signal) => {
      // 2 means that some folders could not be read, and 1 that there are no files.
      if (code === 0 || code === 1 || (code === 2 && size > 0)) resolve(chunks);
      else
        reject(fail(errors.trim() || `ripgrep ${signal ? `was ended by ${signal}` : `exited with ${code}`}`));
    });
  });
  const patience = () => OTHERS_PATIENCE_MS + 3 * (performance.now() - begin);
  const giveUp = () => setTimeout(() => isLate.abort(), patience());
  const timer = await listing.then(giveUp, giveUp);
  const others = await untilAborted(finding, signalWithTimeout(undefined, LINKED_FILES_PATIENCE_MS)).catch(
    () => [],
  );
  clearTimeout(timer);
  return inSharedMemory([...(await listing), ...others.flat().map(path => Buffer.from(`${path}\0`))]);
}

function inSharedMemory(chunks: Buffer[]): Uint8Array {
  const size = chunks.reduce((sum, chunk) => sum + chunk.length, 0);
  const bytes = new Uint8Array(new SharedArrayBuffer(size));
  let end = 0;
  for (const chunk of chunks) {
    bytes.set(chunk, end);
    end += chunk.length;
  }
  return bytes;
}
