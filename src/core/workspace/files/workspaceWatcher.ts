import { randomUUID } from 'node:crypto';
import { realpath, stat } from 'node:fs/promises';
import { basename, join, relative, resolve, sep } from 'node:path';
import { setImmediate as noticesRead } from 'node:timers/promises';
import type { WorkspaceChangeEvent } from '../../../protocol/workspace/workspaceFiles.ts';
import { withoutLineEnd } from '../../tools/consent/lookingGit.ts';
import { isOutsideWorkspace, toPosix } from '../../tools/toolPaths.ts';
import { watchFolderTree } from './folderTreeWatch.ts';
import { GeneratedPaths } from './generatedFolders.ts';
import { runGit } from '../runGit.ts';
import { resolveWorkspacePath } from './workspaceFiles.ts';

/** Things are quiet when nothing has changed for so long. */
const QUIET_MS = 1000;
/** Some programs never leave it quiet. What has waited this long is told at their next pause… */
const LONG_WAIT_MS = 3000;
const PAUSE_MS = 100;
/** …or without any. */
const LONGEST_WAIT_MS = 30_000;
/** Meanwhile whoever reads all changes of the repository each time rests the longer the more there are, up to a minute. */
const REST_PER_CHANGE_MS = 2;
const LONGEST_REST_MS = 60_000;
/** Whoever asks for a watch has read the folder a moment before, and the times of files can be a little behind. */
const READ_BEFORE_MS = 500;
/** Changes below folders of these names, at any depth, never concern a search for files. */
const NEVER_SEARCHED = ['.git', '.orvanteel'];

/** When changes are told: things are quiet, they pause after a long time, or have not done that for too long. */
type Moment = 'quiet' | 'pause' | 'late';

type ChangeState = Pick<WorkspaceChangeEvent, 'isUnderWay' | 'isForFilesOnly' | 'isOver'>;

/** What is watched for all subscribers of one folder. */
interface WatchRecord {
  /** Real path. */
  rootPath: string;
  /** The identity of each folder that is watched, by its path. A watch goes with the folder and not with its place. */
  folders: Map<string, string>;
  stops: (() => void)[];
  generated: GeneratedPaths;
  /** Watch ids. */
  subscribers: Set<string>;
  /** Since things were quiet last. */
  changedPaths: Set<string>;
  /** Those of them that nobody has been told of. */
  untoldPaths: Set<string>;
  /** When the first of those came, by `performance.now()`. */
  untoldSince: number;
  /** When whoever reads all changes was told last, or else when the first one came, by `performance.now()`. */
  allToldAt: number;
  /** They weren't told of the latest ones. */
  isSomeoneBehind: boolean;
  timers: Partial<Record<Moment, NodeJS.Timeout>>;
  error?: Error;
}

/** Reports changes on disk to each subscriber, once things have been quiet for a second; and now and then while they aren't. */
export class WorkspaceWatcher {
  readonly #emit: (event: WorkspaceChangeEvent) => void;
  readonly #observeChange: (workspaceRoot: string, changedPath: string) => void;
  readonly #recordsByRoot = new Map<string, WatchRecord>();
  readonly #pendingRecords = new Map<string, Promise<WatchRecord>>();
  readonly #subscriptions = new Map<string, { workspaceRoot: string; record: WatchRecord }>();
  /** Ends what is being opened when everything is closed. */
  #opening = new AbortController();

  /** `observeChange` is told at once of each change that a search may have to know of, for each subscriber. */
  constructor(
    emit: (event: WorkspaceChangeEvent) => void,
    observeChange: (workspaceRoot: string, changedPath: string) => void = () => {},
  ) {
    this.#emit = emit;
    this.#observeChange = observeChange;
  }

  async watch(workspaceRoot: string): Promise<{ watchId: string }> {
    const { signal } = this.#opening;
    const rootPath = await realpath(resolveWorkspacePath(workspaceRoot, '.'));
    const known = this.#recordsByRoot.get(rootPath);
    if (known && !(await areInPlace(known.folders))) this.#end(known);
    signal.throwIfAborted();
    const present = this.#recordsByRoot.get(rootPath);
    const record = present ?? (await this.#createRecord(rootPath));
    const watchId = randomUUID();
    record.subscribers.add(watchId);
    // What the others have been told is news to whoever comes now.
    record.untoldPaths = new Set(record.changedPaths);
    this.#subscriptions.set(watchId, { workspaceRoot, record });
    // Nobody has seen what changed until now, so a search has to look at everything again.
    if (!present) this.#observeChange(workspaceRoot, resolve(workspaceRoot));
    return { watchId };
  }

  unwatch(watchId: string): void {
    const record = this.#subscriptions.get(watchId)?.record;
    if (!record) return;
    this.#subscriptions.delete(watchId);
    record.subscribers.delete(watchId);
    if (record.subscribers.size === 0) this.#close(record);
  }

  /** Whether changes in this folder are noticed at present. */
  isWatched(workspaceRoot: string): boolean {
    const root = resolve(workspaceRoot);
    return [...this.#subscriptions.values()].some(
      subscription => resolve(subscription.workspaceRoot) === root,
    );
  }

  closeAll(): void {
    this.#opening.abort(new Error('Watching the workspace was stopped.'));
    this.#opening = new AbortController();
    this.#pendingRecords.clear();
    for (const record of [...this.#recordsByRoot.values()]) this.#close(record);
  }

  /** Simultaneous subscribers of a folder wait for the same record. */
  #createRecord(rootPath: string): Promise<WatchRecord> {
    const pending = this.#pendingRecords.get(rootPath);
    if (pending) return pending;
    const creation = this.#openRecord(rootPath, this.#opening.signal).finally(() => {
      if (this.#pendingRecords.get(rootPath) === creation) this.#pendingRecords.delete(rootPath);
    });
    this.#pendingRecords.set(rootPath, creation);
    return creation;
  }

  async #openRecord(rootPath: string, signal: AbortSignal): Promise<WatchRecord> {
    const since = Date.now() - READ_BEFORE_MS;
    const record: WatchRecord = {
      rootPath,
      folders: new Map(),
      stops: [],
      generated: await GeneratedPaths.of(rootPath),
      subscribers: new Set(),
      changedPaths: new Set(),
      untoldPaths: new Set(),
      untoldSince: 0,
      allToldAt: 0,
      isSomeoneBehind: false,
      timers: {},
    };
    try {
      for (const target of await collectWatchTargets(rootPath)) {
        record.folders.set(target, await identityOf(target));
        const stop = await watchFolderTree(target, {
          // They can hold more files than all the rest.
          ignored: target === rootPath ? record.generated.names : [],
          since,
          onChanged: paths => paths.forEach(path => this.#onChanged(record, path)),
          onError: error => this.#fail(record, error),
        });
        record.stops.push(stop);
      }
      if (record.error) throw record.error;
      signal.throwIfAborted();
    } catch (error) {
      stopWatching(record);
      throw error;
    }
    this.#recordsByRoot.set(rootPath, record);
    if (record.changedPaths.size > 0) this.#reportSoon(record);
    return record;
  }

  #isOpen(record: WatchRecord) {
    return this.#recordsByRoot.get(record.rootPath) === record;
  }

  #onChanged(record: WatchRecord, path: string) {
    // The rest lies in a git folder elsewhere, whose changes matter to the review of changes only.
    if (!isOutsideWorkspace(record.rootPath, path)) {
      const relativePath = relative(record.rootPath, path);
      const names = relativePath.split(sep);
      if (!names.some(name => NEVER_SEARCHED.includes(name))) {
        const isGenerated = record.generated.has(toPosix(relativePath));
        if (isGenerated === false) this.#observe(record, relativePath);
        else if (isGenerated !== true) {
          void isGenerated.then(is => {
            if (!is) this.#observe(record, relativePath);
          });
        }
      }
      if (record.generated.names.includes(names[0]!)) return;
    }
    if (record.changedPaths.size === 0) record.allToldAt = performance.now();
    record.changedPaths.add(path);
    record.untoldPaths.add(path);
    // Until everything is watched, nobody has subscribed.
    if (this.#isOpen(record)) this.#reportSoon(record);
  }

  #observe(record: WatchRecord, relativePath: string) {
    for (const watchId of record.subscribers) {
      const { workspaceRoot } = this.#subscriptions.get(watchId)!;
      // A subscriber who came by a link knows no path but that.
      this.#observeChange(workspaceRoot, join(resolve(workspaceRoot), relativePath));
    }
  }

  #reportSoon(record: WatchRecord) {
    const { timers } = record;
    const now = performance.now();
    if (!timers.late) record.untoldSince = now;
    const reportIn = (delay: number, moment: Moment) => {
      clearTimeout(timers[moment]);
      timers[moment] = setTimeout(() => void this.#report(record, moment), delay).unref();
    };
    reportIn(QUIET_MS, 'quiet');
    reportIn(Math.max(PAUSE_MS, record.untoldSince + LONG_WAIT_MS - now), 'pause');
    if (!timers.late) reportIn(LONGEST_WAIT_MS, 'late');
  }

  async #report(record: WatchRecord, moment: Moment) {
    const { quiet } = record.timers;
    const isInPlace = (await areInPlace(record.folders)) && (await areWatchedAsIgnored(record));
    // While this process was busy it has noticed nothing, though others may have gone on writing.
    await noticesRead();
    if (!this.#isOpen(record)) return;
    if (!isInPlace) return this.#end(record);
    const hasMore = quiet !== record.timers.quiet;
    if (hasMore && moment !== 'late') return;
    const { untoldPaths } = record;
    if (moment === 'quiet') {
      const isKnown = untoldPaths.size === 0 && !record.isSomeoneBehind;
      this.#tellAll(record, isKnown ? { isForFilesOnly: true } : {});
      // Another moment may have come during that look.
    } else if (untoldPaths.size > 0) this.#tellMeanwhile(record);
  }

  #tellAll(record: WatchRecord, state: ChangeState) {
    this.#tell(record, record.changedPaths, state);
    record.changedPaths.clear();
    record.isSomeoneBehind = false;
  }

  #tellMeanwhile(record: WatchRecord) {
    const now = performance.now();
    const rest = Math.min(record.changedPaths.size * REST_PER_CHANGE_MS, LONGEST_REST_MS);
    record.isSomeoneBehind = now - record.allToldAt < rest;
    if (!record.isSomeoneBehind) record.allToldAt = now;
    this.#tell(record, record.untoldPaths, {
      isUnderWay: true,
      ...(record.isSomeoneBehind && { isForFilesOnly: true }),
    });
  }

  #tell(record: WatchRecord, paths: Set<string>, state: ChangeState) {
    const changedPaths = [...paths].sort();
    record.untoldPaths.clear();
    clearTimeout(record.timers.pause);
    clearTimeout(record.timers.late);
    record.timers.late = undefined;
    for (const watchId of record.subscribers) {
      const { workspaceRoot } = this.#subscriptions.get(watchId)!;
      this.#emit({ watchId, workspaceRoot, changedPaths, ...state });
    }
  }

  #fail(record: WatchRecord, error: Error) {
    record.error ??= error;
    this.#end(record);
  }

  /** Its subscribers can begin a new one. */
  #end(record: WatchRecord) {
    if (!this.#isOpen(record)) return;
    this.#tellAll(record, { isOver: true });
    this.#close(record);
  }

  #close(record: WatchRecord) {
    this.#recordsByRoot.delete(record.rootPath);
    for (const timer of Object.values(record.timers)) clearTimeout(timer);
    for (const watchId of record.subscribers) this.#subscriptions.delete(watchId);
    record.subscribers.clear();
    stopWatching(record);
  }
}

/** The workspace, and the repository's own folders where they lie elsewhere. None lies inside another. */
async function collectWatchTargets(rootPath: string): Promise<string[]> {
  const gitFolders = await Promise.all(
    ['--absolute-git-dir', '--git-common-dir'].map(async option => {
      const { code, stdout } = await runGit(rootPath, ['rev-parse', option]);
      // Relative ones start from the workspace.
      const folder = code === 0 && withoutLineEnd(stdout);
      return folder ? realpath(resolve(rootPath, folder)).catch(() => undefined) : undefined;
    }),
  );
  let targets = [rootPath];
  for (const folder of gitFolders) {
    if (!folder || targets.some(target => !isOutsideWorkspace(target, folder))) continue;
    targets = [...targets.filter(target => isOutsideWorkspace(folder, target)), folder];
  }
  return targets;
}

async function areInPlace(folders: Map<string, string>): Promise<boolean> {
  const present = await Promise.all([...folders.keys()].map(path => identityOf(path).catch(() => '')));
  return [...folders.values()].every((identity, index) => identity === present[index]);
}

/** Whether git still ignores what isn't watched, and nothing else. */
async function areWatchedAsIgnored(record: WatchRecord): Promise<boolean> {
  if (![...record.changedPaths].some(path => basename(path) === '.gitignore')) return true;
  const { names } = record.generated;
  record.generated = await GeneratedPaths.of(record.rootPath);
  return record.generated.names.join() === names.join();
}

/** Tells a folder from a later one of the same path, which often gets the number that has just become free. */
async function identityOf(folder: string): Promise<string> {
  const { dev, ino, birthtimeNs } = await stat(folder, { bigint: true });
  return [dev, ino, birthtimeNs].join(' ');
}

function stopWatching(record: WatchRecord) {
  for (const stop of record.stops.splice(0)) stop();
}
