import { spawn } from 'node:child_process';
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import { killProcessTree } from '../processTree.ts';
import { findProgram } from '../programs.ts';
import { normalizeBaseUrl } from '../service/baseUrl.ts';
import { COULD_NOT_REACH, CommunityPluginError, NO_LONGER_THERE } from './communityPluginError.ts';

const TIMEOUT_MS = 90_000;
const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;
const MAX_DOWNLOAD_BYTES = 64 * 1024 * 1024;
const MEASURE_INTERVAL_MS = 250;

/** Where public repositories are read from. The environment can name a stand-in. */
export function gitHubOrigin(): string {
  return normalizeBaseUrl(process.env.ORVANTEEL_GITHUB_ORIGIN?.trim() || 'https://github.com');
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

interface GitOptions {
  /** For its standard input. */
  input?: string;
  /** The most bytes that it may answer. */
  cap?: number;
  /** Only such a command may use the network, and what it downloads is limited. */
  online?: boolean;
}

/**
 * Runs git in a folder of our own, on repositories that nobody has checked yet: without the user's settings, sign-ins
 * and hooks, and without ever asking. Answers what it wrote.
 */
export async function git(folder: string, args: string[], options: GitOptions = {}): Promise<Buffer> {
  const { input = '', cap = MAX_OUTPUT_BYTES, online = false } = options;
  const program = await findProgram('git');
  if (!program) throw missingGit();
  const origin = gitHubOrigin();
  const fixed = [
    'credential.helper=',
    'http.extraHeader=',
    `http.${origin}/.extraHeader=`,
    'core.hooksPath=/dev/null',
  ];
  const child = spawn(program, ['-C', folder, ...fixed.flatMap(setting => ['-c', setting]), ...args], {
    env: environment(folder, online ? allowedProtocols(origin) : 'none'),
    windowsHide: true,
    // Its helpers have to end with it, or they would go on downloading.
    detached: process.platform !== 'win32',
  });
  const ended = new Promise<number | null>((resolve, reject) => {
    child.once('error', reject);
    child.once('close', resolve);
  });

  let killedFor: 'time' | 'output' | 'size' | undefined;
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
    clearTimeout(timer);
    measuring.abort();
  }
  if (code === 0 && !killedFor) return Buffer.concat(output);
  const stderr = Buffer.concat(complaints).toString();
  if (killedFor === 'size') throw new CommunityPluginError('This repository is too large.');
  // Without its developer tools, macOS has a program in place of git that only asks for them.
  if (/no developer tools were found|xcode-select/i.test(stderr)) throw missingGit();
  throw online ? explainFailure(stderr, killedFor === 'time') : new GitCommandError(args, code, stderr);
}

function environment(folder: string, protocols: string): NodeJS.ProcessEnv {
  const inherited = Object.entries(process.env).filter(([name]) => !/^GIT_/i.test(name));
  return {
    ...Object.fromEntries(inherited),
    HOME: folder,
    // On Windows, the certificates are named there.
    ...(process.platform !== 'win32' && { GIT_CONFIG_NOSYSTEM: '1' }),
    // The reasons for a failure are told apart by their English words.
    LC_ALL: 'C',
    GIT_TERMINAL_PROMPT: '0',
    GIT_ASKPASS: '',
    GIT_CONFIG_GLOBAL: '/dev/null',
    GIT_ALLOW_PROTOCOL: protocols,
  };
}

/** Only a stand-in on this computer may do without encryption. */
function allowedProtocols(origin: string): string {
  const { protocol, hostname } = new URL(origin);
  const isLocal = ['127.0.0.1', '[::1]', 'localhost'].includes(hostname);
  return protocol === 'http:' && isLocal ? 'https:http' : 'https';
}

function explainFailure(stderr: string, isTimeout: boolean): CommunityPluginError {
  if (
    /could not read username|authentication failed|repository not found|does not appear to be a git repository/i.test(
      stderr,
    )
  ) {
    return new CommunityPluginError('No public GitHub repository with this name was found.');
  }
  if (/couldn't find remote ref|not our ref|invalid refspec/i.test(stderr)) {
    return new CommunityPluginError(NO_LONGER_THERE);
  }
  if (/unknown option|unrecognized argument/i.test(stderr)) {
    return new CommunityPluginError('This version of Git is too old. Update Git, then try again.', true);
  }
  if (isTimeout) return new CommunityPluginError('GitHub took too long to answer. Try again.', true);
  return new CommunityPluginError(COULD_NOT_REACH, true);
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
