import { spawn, type ChildProcess } from 'node:child_process';
import type { Readable } from 'node:stream';
import { lookingGit, type LookingGit } from '../tools/consent/lookingGit.ts';
import { programEnd } from '../programEnd.ts';
import { findProgram, isExecutableFile, usersEnvironment } from '../programs.ts';

const MAX_GIT_OUTPUT = 8 * 1024 * 1024;
const NETWORK_TIMEOUT_MS = 30_000;
/** Windows allows 32,767 characters for a whole command line. */
const MAX_PATH_CHARS = 20_000;

/** Nobody sees a terminal here, so whoever would ask for a password there has to fail at once. */
const NEVER_ASK = {
  GIT_TERMINAL_PROMPT: '0',
  GIT_ASKPASS: 'echo',
  SSH_ASKPASS: 'echo',
  GIT_SSH_COMMAND: 'ssh -o BatchMode=yes',
};

/**
 * "look" for all that happens by itself: nothing that the repository names is run. "change" for what the user asked
 * for, with the hooks and filters that belong to it; "sync" when it also talks to another computer and must end in time.
 */
export type GitPurpose = 'look' | 'change' | 'sync';

export interface GitRunResult {
  stdout: string;
  stderr: string;
  /** 0 on success; 1 also when git didn't start or was stopped. */
  code: number;
  /** There is no git on this computer. */
  missing: boolean;
  /** Filters of the repository were left out, so files may seem to have changed that haven't. */
  isUnfiltered?: boolean;
}

interface GitStreams {
  /** What it reads from its standard input. */
  input?: Buffer;
  /** "latin1" keeps every byte of names that aren't UTF-8. */
  encoding?: BufferEncoding;
  /** Bytes of each output stream that are kept; a command that writes more is stopped. */
  maxOutput?: number;
}

/** Never fails. */
export async function runGit(
  folder: string,
  args: string[],
  purpose: GitPurpose = 'look',
  streams: GitStreams = {},
): Promise<GitRunResult> {
  const program = await findGit();
  if (!program) return { stdout: '', stderr: '', code: 1, missing: true };
  try {
    return await run(program, folder, args, purpose, streams);
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException;
    const missing = !(await isExecutableFile(program));
    if (missing) found = undefined;
    // A missing folder is reported in the same way as a missing program.
    const reason = code === 'ENOENT' ? `There is no folder ${folder}.` : message;
    return { stdout: '', stderr: missing ? '' : reason, code: 1, missing };
  }
}

/** Takes the paths as they are written: "[id].tsx" is that file, and not "i.tsx" and "d.tsx". */
export function runGitOnPaths(
  folder: string,
  args: string[],
  paths: string[],
  purpose?: GitPurpose,
): Promise<GitRunResult> {
  return runGit(folder, ['--literal-pathspecs', ...args, '--', ...paths], purpose);
}

/** For a list of any length. Stops at the first failure, unless it `goesOn` and tells of that at the end. */
export async function runGitOnManyPaths(
  folder: string,
  args: string[],
  paths: string[],
  purpose?: GitPurpose,
  { goesOn = false } = {},
): Promise<GitRunResult> {
  let result: GitRunResult = { stdout: '', stderr: '', code: 0, missing: false };
  for (let start = 0; start < paths.length && (goesOn || result.code === 0);) {
    let end = start + 1;
    for (let chars = paths[start]!.length; end < paths.length; end++) {
      chars += paths[end]!.length + 1;
      if (chars > MAX_PATH_CHARS) break;
    }
    const next = await runGitOnPaths(folder, args, paths.slice(start, end), purpose);
    result = { ...(result.code === 0 ? next : result), stdout: result.stdout + next.stdout };
    start = end;
  }
  return result;
}

export function throwIfFailed({ code, stderr }: GitRunResult, otherwise: string) {
  if (code !== 0) throw new Error(stderr.trim() || otherwise);
}

let found: { searched: string | undefined; program: string } | undefined;

async function findGit(): Promise<string | null> {
  const searched = process.env.PATH;
  if (found?.searched === searched) return found!.program;
  const program = await findProgram('git');
  // It may be installed any moment, so its absence isn't remembered.
  found = program ? { searched, program } : undefined;
  return program;
}

async function run(
  program: string,
  folder: string,
  args: string[],
  purpose: GitPurpose,
  { input, encoding, maxOutput = MAX_GIT_OUTPUT }: GitStreams,
): Promise<GitRunResult> {
  const network = purpose === 'sync';
  const command: LookingGit =
    purpose === 'look'
      ? await lookingGit(program, folder, args)
      : {
          args,
          isUnfiltered: false,
          env: { ...usersEnvironment(), GIT_OPTIONAL_LOCKS: '0', ...(network && NEVER_ASK) },
        };
  // Its helpers, such as ssh, have to end with it. And a hook must not ask its questions in the terminal that the application
  // may have been started from, where nobody answers.
  const ownGroup = purpose !== 'look' && process.platform !== 'win32';
  const child = spawn(program, command.args, {
    cwd: folder,
    env: command.env,
    stdio: [input ? 'pipe' : 'ignore', 'pipe', 'pipe'],
    windowsHide: true,
    detached: ownGroup,
  });
  // It may end before it has read everything, and says why on the other streams.
  child.stdin?.on('error', () => {}).end(input);
  let hasEnded = false;
  let stopped = false;
  const stop = () => {
    if (stopped) return;
    stopped = true;
    // What its hooks have left in the background goes on.
    if (!hasEnded) stopProcess(child, ownGroup);
  };
  const timer = network ? setTimeout(stop, NETWORK_TIMEOUT_MS) : undefined;
  child.once('exit', () => {
    hasEnded = true;
    clearTimeout(timer);
  });
  const outputs = [child.stdout!, child.stderr!].map(stream => collect(stream, stop, maxOutput));
  try {
    const code = await programEnd(child);
    // Whatever still writes without end, ends by this.
    if (stopped) [child.stdout, child.stderr].forEach(stream => stream!.destroy());
    const [stdout, stderr] = outputs.map(chunks => Buffer.concat(chunks).toString(encoding));
    return {
      stdout: stdout!,
      stderr: stderr!,
      code: stopped ? 1 : (code ?? 1),
      missing: false,
      ...(command.isUnfiltered && { isUnfiltered: true }),
    };
  } finally {
    clearTimeout(timer);
  }
}

function collect(stream: Readable, stop: () => void, room: number): Buffer[] {
  const chunks: Buffer[] = [];
  stream.on('data', (chunk: Buffer) => {
    if (chunk.length > room) stop();
    if (room > 0) chunks.push(chunk.subarray(0, room));
    room = Math.max(0, room - chunk.length);
  });
  return chunks;
}

function stopProcess(child: ChildProcess, ownGroup: boolean) {
  if (!ownGroup) return void child.kill();
  try {
    process.kill(-child.pid!, 'SIGTERM');
  } catch {
    // It has ended by itself.
  }
}
