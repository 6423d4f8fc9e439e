import fs, { type Stats } from 'node:fs';
import { readlink } from 'node:fs/promises';
import { promisify } from 'node:util';
import { Worker } from 'node:worker_threads';
import type { GitLineStats } from '../../../protocol/workspace/git.ts';
import { resolveWorkspacePath } from '../files/workspaceFiles.ts';

const BLOCK_BYTES = 64 * 1024;
const LINE_FEED = 10;
const FILES_COUNTED_AT_ONCE = 8;
/** Whose counts are kept. */
const MOST_WORKSPACES = 8;
/** From so many on, a thread is started to look at them. */
const MANY_FILES = 1000;
/** They take half of the time that those of `node:fs/promises` take; a project can have many thousands of files. */
const [lstat, open, read, close] = [
  promisify(fs.lstat),
  promisify(fs.open),
  promisify(fs.read),
  promisify(fs.close),
];

/** What tells a file from one that was written since. */
type Status = Pick<Stats, 'ino' | 'size' | 'mtimeMs' | 'ctimeMs'>;

interface CountedFile {
  /** Another one once the file is written again. */
  stamp: string;
  /** Whoever asks while it is counted waits for the same answer. */
  stats: Promise<GitLineStats>;
}

/** By path in each workspace. The workspace that was read last comes last. */
const countedByWorkspace = new Map<string, Map<string, CountedFile>>();

/**
 * The lines of all files of a workspace that git doesn't track yet, as git will count them; none for what can't be read.
 * One that hasn't changed isn't read again: there are tables and recordings of many gigabytes.
 */
export async function countNewLines(workspaceRoot: string, relativePaths: string[]): Promise<GitLineStats[]> {
  const counted = countedFilesOf(workspaceRoot);
  const unchanged = await findUnchanged(workspaceRoot, relativePaths, counted);
  const statsByIndex: GitLineStats[] = [];
  const waiting = relativePaths.entries();
  const countNext = async () => {
    // All workers take from the same iterator.
    for (const [index, relativePath] of waiting) {
      const counting = unchanged.get(relativePath) ?? countFile(workspaceRoot, relativePath, counted);
      statsByIndex[index] = await counting.catch(() => ({ additions: 0, deletions: 0 }));
    }
  };
  await Promise.all(Array.from({ length: FILES_COUNTED_AT_ONCE }, countNext));
  if (counted.size > relativePaths.length) {
    const present = new Set(relativePaths);
    for (const path of counted.keys()) if (!present.has(path)) counted.delete(path);
  }
  return statsByIndex;
}

function countedFilesOf(workspaceRoot: string) {
  const counted = countedByWorkspace.get(workspaceRoot) ?? new Map<string, CountedFile>();
  countedByWorkspace.delete(workspaceRoot);
  countedByWorkspace.set(workspaceRoot, counted);
  const [oldest] = countedByWorkspace.keys();
  if (countedByWorkspace.size > MOST_WORKSPACES) countedByWorkspace.delete(oldest!);
  return counted;
}

/** The counts that still hold, if there are many. Nothing is looked for among a few. */
async function findUnchanged(root: string, relativePaths: string[], counted: Map<string, CountedFile>) {
  const known = relativePaths.flatMap(path => {
    const file = counted.get(path);
    return file ? { path, ...file } : [];
  });
  if (known.length < MANY_FILES) return new Map<string, Promise<GitLineStats>>();
  const folder = resolveWorkspacePath(root, '.');
  // If the system allows no further thread, all are looked at below.
  const statuses = await statusOfMany(known.map(({ path }) => `${folder}/${path}`)).catch(() => []);
  const unchanged = known.filter(
    ({ stamp }, index) => stamp === (statuses[index] && stampOf(statuses[index])),
  );
  return new Map(unchanged.map(({ path, stats }) => [path, stats]));
}

/** In a thread of its own, which may wait for each file, that takes a third of the time. */
function statusOfMany(paths: string[]): Promise<(Status | undefined)[]> {
  return new Promise((resolve, reject) => {
    new Worker(`(${lookAtFiles})()`, { eval: true, workerData: paths, execArgv: [] })
      .once('message', resolve)
      .once('error', reject);
  });
}

/** Runs in the thread, which gets nothing but its text. */
function lookAtFiles() {
  const { lstatSync } = process.getBuiltinModule('node:fs');
  const { parentPort, workerData } = process.getBuiltinModule('node:worker_threads');
  const look = (path: string): Status | undefined => {
    try {
      const { ino, size, mtimeMs, ctimeMs } = lstatSync(path);
      return { ino, size, mtimeMs, ctimeMs };
    } catch {
      return undefined;
    }
  };
  parentPort!.postMessage(workerData.map(look));
}

async function countFile(workspaceRoot: string, relativePath: string, counted: Map<string, CountedFile>) {
  const path = resolveWorkspacePath(workspaceRoot, relativePath);
  const status = await lstat(path);
  const isLasting = hasLastingStamp(status);
  const stamp = stampOf(status);
  const known = counted.get(relativePath);
  if (known?.stamp === stamp) return known.stats;
  const stats = countLines(path, status);
  if (isLasting) {
    counted.set(relativePath, { stamp, stats });
    // The next one may be able to read it.
    stats.catch(() => counted.delete(relativePath));
  }
  return stats;
}

const stampOf = ({ ino, size, mtimeMs, ctimeMs }: Status) => [ino, size, mtimeMs, ctimeMs].join(' ');

/** Written again within the same step of the disk's clock, a file keeps its stamp. Some disks know only each other second. */
const hasLastingStamp = ({ ctimeMs }: Stats) => Date.now() - ctimeMs > (ctimeMs % 1000 === 0 ? 2000 : 50);

async function countLines(path: string, status: Stats): Promise<GitLineStats> {
  if (status.isSymbolicLink()) return { additions: (await readlink(path)) ? 1 : 0, deletions: 0 };
  if (!status.isFile() || status.size === 0) return { additions: 0, deletions: 0 };
  return countLinesOfFile(path, status.size);
}

async function countLinesOfFile(path: string, size: number): Promise<GitLineStats> {
  const file = await open(path, 'r');
  try {
    const block = Buffer.allocUnsafe(Math.min(size, BLOCK_BYTES));
    let additions = 0;
    let lastByte = LINE_FEED;
    for (let position = 0; position < size;) {
      const { bytesRead } = await read(file, block, 0, Math.min(block.length, size - position), position);
      if (bytesRead === 0) break;
      const bytes = block.subarray(0, bytesRead);
      if (bytes.includes(0)) return { additions: 0, deletions: 0, binary: true };
      for (const byte of bytes) if (byte === LINE_FEED) additions++;
      lastByte = bytes[bytesRead - 1]!;
      position += bytesRead;
    }
    // The last line may have no end.
    return { additions: additions + (lastByte === LINE_FEED ? 0 : 1), deletions: 0 };
  } finally {
    await close(file);
  }
}
