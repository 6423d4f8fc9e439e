import { spawn, type ChildProcess } from 'node:child_process';
import type { Readable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { stripVTControlCharacters } from 'node:util';
import { lookingGit, type LookingGit } from '../tools/consent/lookingGit.ts';
import { programEnd } from '../programEnd.ts';
import { usersEnvironment } from '../environment.ts';
import { endWithApplication, findProgram, isExecutableFile } from '../programs.ts';
import { neverAsking, SyncSteps } from './syncingGit.ts';

/** Longer than any list of files of a repository, and as much as fits into a text. */
const MAX_GIT_OUTPUT = 500 * 1024 * 1024;
/** Of what is only there to be read by the user. */
const MAX_TOLD_BYTES = 64 * 1024;
const MAX_TOLD_CHARS = 3000;
const FIRST_ANSWER_MS = 30_000;
/** For what hooks still do after they were stopped. */
const LAST_HOOKS_MS = 10_000;
/** Windows allows 32,767 characters for a whole command line. */
const MAX_PATH_CHARS = 20_000;

/**
 * "look" for all that happens by itself: nothing that the repository names is run. "change" for what the user asked
 * for, with the hooks and filters that belong to it; "sync" when it also talks to another computer, which must answer in
 * time. Nothing but the user ends these two once they are at work.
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
  /**
   * Bytes of each output stream that are kept; a command that writes more is stopped. Without it, a command that changes
   * something goes on, and only the beginning and the end of its words are kept.
   */
  maxOutput?: number;
  /** By which the user stops it. */
  signal?: AbortSignal;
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
    const { code = '', message } = error as NodeJS.ErrnoException;
    const missing = !(await isExecutableFile(program));
    if (missing) found = undefined;
    // What is wrong with the folder is reported in the same way as if it were the program.
    const isGone = ['ENOENT', 'ENOTDIR'].includes(code);
    const isClosed = ['EACCES', 'EPERM'].includes(code);
    const reason = isGone
      ? `There is no folder ${folder}.`
      : isClosed
        ? `You have no permission for the folder ${folder}.`
        : message;
    return { stdout: '', stderr: missing ? '' : reason, code: 1, missing };
  }
}

/** Takes the paths as they are written: "[id].tsx" is that file, and not "i.tsx" and "d.tsx". */
export function runGitOnPaths(
  folder: string,
  args: string[],
  paths: string[],
  purpose?: GitPurpose,
  streams?: GitStreams,
): Promise<GitRunResult> {
  return runGit(folder, ['--literal-pathspecs', ...args, '--', ...paths], purpose, streams);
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
  if (code !== 0) throw new Error(readable(stderr) || otherwise);
}

/** Git gives the reason on either output: "nothing to commit" is no error to it. */
export function wordsOf({ stderr, stdout }: GitRunResult): string {
  return readable(stderr) || readable(stdout);
}

/** Hooks write colours, progress over itself, and some of them thousands of lines. What matters stands at the beginning or at the
 *  end. */
function readable(output: string): string {
  const lines = stripVTControlCharacters(output)
    .trim()
    .replace(/(?<!\r)\r+\n/g, '\n');
  const text = lines.replace(/^.*\r/gm, '');
  if (text.length <= MAX_TOLD_CHARS) return text;
  const [start, end] = [text.slice(0, MAX_TOLD_CHARS / 2), text.slice(-MAX_TOLD_CHARS / 2)];
  return `${start.replace(/\n.*$/, '')}\n…\n${end.replace(/^.*\n/, '')}`;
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
  { input, encoding, maxOutput, signal }: GitStreams,
): Promise<GitRunResult> {
  const isSync = purpose === 'sync';
  // Without room for it, a sync has no limit.
  const steps = isSync ? await SyncSteps.open().catch(() => undefined) : undefined;
  try {
    const command: LookingGit =
      purpose === 'look'
        ? await lookingGit(program, folder, args)
        : {
            args,
            isUnfiltered: false,
            env: {
              ...changingEnvironment(),
              ...(isSync && (await neverAsking(program, folder))),
              ...steps?.env,
            },
          };
    signal?.throwIfAborted();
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
    if (purpose === 'look') endWithApplication(child);
    // It may end before it has read everything, and says why on the other streams.
    child.stdin?.on('error', () => {}).end(input);
    let hasEnded = false;
    let stopped = false;
    let reason = '';
    const stop = () => {
      if (stopped) return;
      stopped = true;
      // What its hooks have left in the background goes on.
      if (!hasEnded) stopProcess(child, ownGroup);
    };
    // As Ctrl+C does in a terminal: hooks then put back the files that they had set aside.
    const interrupt = () => {
      if (!hasEnded) stopProcess(child, ownGroup, 'SIGINT');
    };
    const stopIfSilent = async () => {
      if (!(await steps!.isWaitingForFirstAnswer()) || hasEnded) return;
      reason = 'The remote repository doesn’t answer.';
      stop();
    };
    const timer = steps && setTimeout(() => void stopIfSilent(), FIRST_ANSWER_MS);
    child.once('exit', () => {
      hasEnded = true;
      clearTimeout(timer);
    });
    signal?.addEventListener('abort', interrupt);
    const keepsEnds = purpose !== 'look' && maxOutput === undefined;
    const outputs = [child.stdout!, child.stderr!].map(stream =>
      keepsEnds ? collectEnds(stream) : collect(stream, stop, maxOutput ?? MAX_GIT_OUTPUT),
    );
    try {
      const code = await programEnd(child);
      if (signal?.aborted && ownGroup) await endOfGroup(child.pid!);
      // Whatever still writes without end, ends by this.
      if (stopped) [child.stdout, child.stderr].forEach(stream => stream!.destroy());
      const [stdout, stderr] = outputs.map(chunks => Buffer.concat(chunks).toString(encoding));
      return {
        stdout: stdout!,
        stderr: reason || stderr!,
        code: stopped ? 1 : (code ?? 1),
        missing: false,
        ...(command.isUnfiltered && { isUnfiltered: true }),
      };
    } finally {
      clearTimeout(timer);
      signal?.removeEventListener('abort', interrupt);
    }
  } finally {
    await steps?.close();
  }
}

/** Without the terminal that the application was started from: a passphrase would be asked for there, unseen. */
function changingEnvironment(): NodeJS.ProcessEnv {
  const { GPG_TTY: _, ...env } = usersEnvironment();
  return { ...env, GIT_OPTIONAL_LOCKS: '0' };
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

function collectEnds(stream: Readable): Buffer[] {
  const chunks: Buffer[] = [];
  let [startCount, startSize, endSize] = [0, 0, 0];
  stream.on('data', (chunk: Buffer) => {
    chunks.push(chunk);
    if (startSize < MAX_TOLD_BYTES) {
      startCount++;
      startSize += chunk.length;
      return;
    }
    endSize += chunk.length;
    while (endSize - chunks[startCount]!.length > MAX_TOLD_BYTES) {
      endSize -= chunks.splice(startCount, 1)[0]!.length;
    }
  });
  return chunks;
}

function stopProcess(child: ChildProcess, ownGroup: boolean, signal: NodeJS.Signals = 'SIGTERM') {
  if (!ownGroup) return void child.kill(signal);
  try {
    process.kill(-child.pid!, signal);
  } catch {
    // It has ended by itself.
  }
}

/** Git ends at once, and its hooks may still be putting files back. */
async function endOfGroup(id: number) {
  for (const end = Date.now() + LAST_HOOKS_MS; Date.now() < end; await sleep(50)) {
    try {
      process.kill(-id, 0);
    } catch {
      return;
    }
  }
}
