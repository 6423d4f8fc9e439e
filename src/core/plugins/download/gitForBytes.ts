import { spawn, type ChildProcess } from 'node:child_process';
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import { killProcessTree } from '../../processTree.ts';
import { programEnd } from '../../programEnd.ts';
import { findProgram } from '../../programs.ts';
import { CommunityPluginError } from './communityPluginError.ts';

const TIMEOUT_MS = 90_000;
/** When we have crashed before a server answered, nobody else would ever end git. */
const GIVE_UP_BY_ITSELF = ['http.lowSpeedLimit=1000', 'http.lowSpeedTime=100'];
const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;
const MAX_DOWNLOAD_BYTES = 64 * 1024 * 1024;
const MEASURE_INTERVAL_MS = 250;

export interface GitOptions {
  /** For its standard input. */
  input?: string;
  /** The most bytes that it may answer. */
  cap?: number;
  /** Only such a command may use the network, and what it downloads is limited. */
  online?: boolean;
}

/** They must not outlive us. */
const running = new Set<ChildProcess>();

interface GitEnd {
  /** What it wrote, unless it failed. */
  output?: Buffer;
  code: number | null;
  stderr: string;
  killedFor?: 'time' | 'output' | 'size';
}

/** Ends git, and all that it has started, when it takes too long or gives too much. */
export async function runGitForBytes(
  folder: string,
  args: string[],
  env: NodeJS.ProcessEnv,
  { input = '', cap = MAX_OUTPUT_BYTES, online = false }: GitOptions,
): Promise<GitEnd> {
  const program = await findProgram('git');
  if (!program) throw missingGit();
  // Careful users have git refuse repositories without files that it is not pointed to, and those are all that we have.
  const settings = ['safe.bareRepository=all', ...GIVE_UP_BY_ITSELF].flatMap(setting => ['-c', setting]);
  const child = spawn(program, ['-C', folder, ...settings, ...args], {
    env,
    windowsHide: true,
    // Its helpers have to end with it, or they would go on downloading.
    detached: process.platform !== 'win32',
  });
  // Before the folders are deleted in which they write.
  if (running.size === 0) process.prependOnceListener('exit', endRunning);
  running.add(child);
  const ended = programEnd(child);

  let killedFor: GitEnd['killedFor'];
  const kill = (reason: typeof killedFor) => {
    killedFor ??= reason;
    killProcessTree(child.pid ?? 0, child);
  };
  const timer = setTimeout(() => kill('time'), TIMEOUT_MS);
  const measuring = new AbortController();
  if (online) void watchSize(folder, measuring.signal, () => kill('size'));
  const output = collect(child.stdout, cap, () => kill('output'));
  const complaints = collect(child.stderr, MAX_OUTPUT_BYTES, () => kill('output'));
  // It may end without reading all of its input.
  child.stdin.on('error', () => {});
  child.stdin.end(input);
  let code: number | null;
  try {
    code = await ended;
  } finally {
    running.delete(child);
    if (running.size === 0) process.off('exit', endRunning);
    clearTimeout(timer);
    measuring.abort();
  }
  const stderr = Buffer.concat(complaints).toString();
  // Without its developer tools, macOS has a program in place of git that only asks for them.
  if (code !== 0 && killedFor !== 'size' && /no developer tools were found|xcode-select/i.test(stderr))
    throw missingGit();
  const isDone = code === 0 && !killedFor;
  return { ...(isDone && { output: Buffer.concat(output) }), code, stderr, killedFor };
}

function endRunning() {
  for (const child of running) killProcessTree(child.pid ?? 0, child);
}

/** A local command has ended with this code. */
export class GitCommandError extends Error {
  override name = 'GitCommandError';
  readonly code: number | null;
  readonly stderr: string;

  constructor(args: string[], code: number | null, stderr: string) {
    super(`git ${args[0]} failed (${code ?? 'killed'}): ${stderr.trim()}`);
    this.code = code;
    this.stderr = stderr;
  }
}

/**
 * What `cat-file --batch` answers for these ids: for each a line that ends with the size, the content, and a line break.
 */
export function splitBatch(output: Buffer, ids: string[]): Map<string, Buffer> {
  let position = 0;
  return new Map(
    ids.map(id => {
      const start = output.indexOf('\n', position) + 1;
      const size = Number(output.toString('latin1', position, start - 1).split(' ')[2]);
      position = start + size + 1;
      return [id, output.subarray(start, start + size)];
    }),
  );
}

function missingGit() {
  return new CommunityPluginError(
    'Git is needed to read plugins from GitHub. Install Git, then try again.',
    true,
  );
}

function collect(stream: Readable, cap: number, stop: () => void): Buffer[] {
  const chunks: Buffer[] = [];
  let bytes = 0;
  stream.on('data', (chunk: Buffer) => {
    bytes += chunk.length;
    if (bytes > cap) stop();
    else chunks.push(chunk);
  });
  return chunks;
}

async function watchSize(folder: string, signal: AbortSignal, stop: () => void) {
  while (!signal.aborted) {
    const size = await sizeOf(folder);
    // Another process may have its number by now.
    if (size > MAX_DOWNLOAD_BYTES && !signal.aborted) return stop();
    await delay(MEASURE_INTERVAL_MS, undefined, { signal }).catch(() => {});
  }
}

/** Files come and go while git works, and count nothing then. */
async function sizeOf(folder: string): Promise<number> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const sizes = await Promise.all(
    entries.map(entry => {
      const path = join(folder, entry.name);
      if (entry.isDirectory()) return sizeOf(path);
      return lstat(path).then(
        ({ size }) => size,
        () => 0,
      );
    }),
  );
  return sizes.reduce((total, size) => total + size, 0);
}
