import type { ChildProcess } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { appendFileSync, existsSync, statSync } from 'node:fs';
import { appendFile, mkdir, open, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { constants } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { isRunOf } from '../../../protocol/conversation/sideChats.ts';
import { isObject } from '../../../protocol/values/values.ts';
import type { ShellTaskWatch, WatchedShellTask } from './shellNotifications.ts';
import { missingFolderError } from '../../storage/files/folders.ts';
import {
  getWorkspaceSessionRoot,
  getWorkspacesStorageRoot,
  resolveWorkspaceIdentity,
  sanitizeStorageSegment,
} from '../../storage/identity.ts';
import type { FilePart } from '../../storage/conversations/toolOutputs.ts';
import { limitOutput } from './outputLimit.ts';
import { isProcessTreeAlive, killProcessTree, readLinuxStart } from '../../processTree.ts';
import type { ProgramStart } from '../consent/lookingProgram.ts';
import { inUsersShell, spawnCommand } from './shell.ts';
import { findOutput, outputFooter, outputHeader, readBytes } from './shellOutput.ts';
import { forgetCut, shortenOutput } from './shortenedOutput.ts';

/** Of what the user or the application has ended. */
const STOPPED_EXIT_CODE = 130;
const FAILED_EXIT_CODE = 1;
const LEFTOVERS_POLL_MS = 20;
const RUNNING_POLL_MS = 250;
/** What a command has started often ends a moment after it. */
const LEFTOVERS_GRACE_MS = 200;

/** A command as its metadata file describes it. */
interface BackgroundShellTask {
  task_id: string;
  command: string;
  cwd: string;
  /** 0 when it did not start. */
  pid: number;
  /** Tells its process from a later one with the same number, where the system says when it began. */
  pid_started?: string;
  output_file_path: string;
  metadata_file_path: string;
  started_at: string;
  status: 'running' | 'completed';
  session_id?: string;
  description?: string;
  backgrounded?: boolean;
  exit_code?: number;
  /** What ended it, when neither it did itself nor the application. */
  signal?: NodeJS.Signals;
  ended_at?: string;
}

export interface NewShellTask {
  command: string;
  cwd: string;
  sessionId?: string;
  description?: string;
  /** What to start for the command, if not the user's shell. */
  program?: ProgramStart;
}

/** What can be asked of any command, also of one from an earlier run of the application. */
export interface KnownShellTask {
  readonly record: Readonly<BackgroundShellTask>;
  /** It runs as long as anything that it has started. */
  readonly status: 'running' | 'completed';
  /** Settles at its end. */
  readonly ended: Promise<void>;
  /** The command's own end, when something that it has started still runs. */
  readonly ownExitCode?: number;
  /** Empty when the file can't be read. A command that has ended gets no more output. */
  findOutput(): Promise<FilePart>;
  /** Ends it with everything that it has started. Its end is recorded as usual. */
  kill(): void;
}

/** The ids of all that this run of the application has started. */
const startedHere = new Set<string>();

/** A command that this run of the application has started. */
export class ShellTask implements KnownShellTask {
  readonly record: BackgroundShellTask;
  /** Settles once its end is recorded in its files. */
  readonly ended: Promise<void>;
  /** Settles as soon as nobody has to wait for it: it has ended, or only something that it leaves behind runs on. */
  readonly answered: Promise<void>;
  ownExitCode: number | undefined;
  /** Why the application has ended it. */
  failure: Error | undefined;
  readonly #header: Buffer;
  readonly #child: ChildProcess | undefined;
  #recordEnd!: () => void;
  #answer!: () => void;
  #isStopped = false;
  #outputEnd: number | undefined;
  #watch: ShellTaskWatch | undefined;
  #recordWrites = Promise.resolve();

  /** Fails only when its files can't be made; a command that doesn't start is one that has failed. */
  static async start({ command, cwd, sessionId, description, program }: NewShellTask): Promise<ShellTask> {
    const taskId = `sh_${randomBytes(8).toString('hex')}`;
    startedHere.add(taskId);
    const identity = await resolveWorkspaceIdentity(cwd);
    const owner = sessionId ? getWorkspaceSessionRoot(identity, sessionId) : identity.storageRoot;
    const folder = join(owner, 'terminals');
    const startedAt = new Date().toISOString();
    const header = outputHeader(cwd, command, startedAt);
    const record: BackgroundShellTask = {
      task_id: taskId,
      command,
      cwd,
      pid: 0,
      output_file_path: join(folder, `${taskId}.txt`),
      metadata_file_path: join(folder, `${taskId}.json`),
      started_at: startedAt,
      status: 'running',
      ...(sessionId && { session_id: sessionId }),
      ...(description && { description }),
    };
    const started = program ?? (await inUsersShell(command));
    await mkdir(folder, { recursive: true });
    const outputFile = await open(record.output_file_path, 'a');
    let task: ShellTask;
    try {
      await outputFile.appendFile(header);
      // The command has a handle of its own.
      task = new ShellTask(record, Buffer.from(header), started, outputFile.fd);
    } catch (error) {
      await outputFile.close();
      throw error;
    }
    void limitOutput(outputFile, record, () => {
      task.failure = new Error('output limit reached');
      task.#end();
    });
    await task.#recordWrites;
    return task;
  }

  private constructor(
    record: BackgroundShellTask,
    header: Buffer,
    program: ProgramStart,
    outputFile: number,
  ) {
    this.record = record;
    this.#header = header;
    this.ended = new Promise(resolve => (this.#recordEnd = resolve));
    this.answered = new Promise(resolve => (this.#answer = resolve));
    try {
      const child = spawnCommand(program, record.cwd, outputFile);
      this.#child = child;
      record.pid = child.pid ?? 0;
      record.pid_started = readLinuxStart(record.pid);
      child.on('exit', (code, signal) => void this.#onExit(code, signal));
      child.on('error', error => {
        // Also told when a running one could not be killed.
        if (child.pid !== undefined) return;
        // The system's message would blame the shell.
        this.#finish(FAILED_EXIT_CODE, existsSync(record.cwd) ? error : missingFolderError(record.cwd));
      });
      void this.#writeRecord();
    } catch (error) {
      // Such as a command that is longer than the system takes.
      this.#finish(FAILED_EXIT_CODE, error as Error);
    }
  }

  get status(): 'running' | 'completed' {
    return this.record.status;
  }

  async findOutput(): Promise<FilePart> {
    const path = this.record.output_file_path;
    const { length } = this.#header;
    const [size, beginning] = await Promise.all([
      stat(path).then(file => file.size),
      readBytes(path, 0, length),
    ]).catch(() => [length, this.#header] as const);
    // Gone with all that was printed before, when the command has emptied the file.
    const start = beginning.equals(this.#header) ? length : 0;
    // Asked after the size: once the file has a footer, the end of the output is known.
    return { path, start, end: this.#outputEnd ?? size };
  }

  /** `watch` begins to watch the output, when somebody wants to be told. */
  moveToBackground(watch?: (task: WatchedShellTask) => ShellTaskWatch | undefined): void {
    const { task_id: taskId, output_file_path: outputFilePath, exit_code } = this.record;
    this.record.backgrounded = true;
    this.#watch = watch?.({ taskId, outputFilePath, outputStart: this.#header.length });
    if (this.#outputEnd !== undefined) this.#watch?.finish(exit_code!, this.#outputEnd);
  }

  kill(): void {
    this.#watch?.cancel();
    this.#end();
  }

  #end() {
    this.#isStopped = true;
    killProcessTree(this.record.pid, this.#child);
  }

  async #onExit(code: number | null, signal: NodeJS.Signals | null) {
    // As shells say it.
    const exitCode = code ?? (signal ? 128 + constants.signals[signal] : FAILED_EXIT_CODE);
    for (const start = Date.now(); process.platform !== 'win32' && isProcessTreeAlive(this.record.pid);) {
      this.ownExitCode = exitCode;
      const isBrief = Date.now() - start < LEFTOVERS_GRACE_MS;
      if (!isBrief) this.#answer();
      await delay(isBrief ? LEFTOVERS_POLL_MS : RUNNING_POLL_MS, undefined, { ref: false });
    }
    if (signal && !this.#isStopped) this.record.signal = signal;
    this.#finish(this.#isStopped ? STOPPED_EXIT_CODE : exitCode, this.failure);
  }

  async deleteFiles(): Promise<void> {
    for (const path of [this.record.output_file_path, this.record.metadata_file_path]) {
      // Windows keeps a file that something the command has left behind still writes to.
      await rm(path, { force: true }).catch(() => {});
    }
    forgetCut(this.record.output_file_path);
  }

  /** In one step up to the footer, so that nobody takes the footer for output. */
  #finish(exitCode: number, failure?: Error) {
    const { record } = this;
    if (record.status === 'completed') return;
    const endedAt = new Date();
    try {
      shortenOutput(record.output_file_path);
    } catch {
      // It stays as long as it is.
    }
    try {
      if (failure) appendFileSync(record.output_file_path, `\n[process error: ${failure.message}]\n`);
      this.#outputEnd = statSync(record.output_file_path).size;
    } catch {
      // The file went with its conversation.
      this.#outputEnd = this.#header.length;
    }
    record.status = 'completed';
    record.exit_code = exitCode;
    record.ended_at = endedAt.toISOString();
    this.#watch?.finish(exitCode, this.#outputEnd);
    const elapsedMs = Math.max(0, endedAt.getTime() - Date.parse(record.started_at));
    const footer = outputFooter(exitCode, elapsedMs, record.ended_at);
    void appendFile(record.output_file_path, footer)
      .catch(() => {})
      .then(() => this.#writeRecord())
      .then(this.#recordEnd)
      .then(this.#answer);
  }

  /** One write after another: a command can end before its start is written. */
  #writeRecord(): Promise<void> {
    const text = JSON.stringify(this.record, null, 2);
    this.#recordWrites = this.#recordWrites
      .then(() => writeFile(this.record.metadata_file_path, text))
      .catch(() => {});
    return this.#recordWrites;
  }
}

/** Looks for a command of an earlier run of the application in all its folders. */
export async function findEarlierTask(taskId: string): Promise<KnownShellTask | undefined> {
  if (!/^sh_[0-9a-f]{16}$/.test(taskId)) return undefined;
  for (const folder of await getKnownTerminalOutputDirs()) {
    const record = await readRecord(join(folder, `${taskId}.json`));
    if (record) return new EarlierShellTask(record);
  }
  return undefined;
}

/** What earlier runs of the application have started for a conversation, its side chats included. */
export async function findEarlierTasks(sessionId: string): Promise<KnownShellTask[]> {
  const folderName = sanitizeStorageSegment(sessionId);
  const records = await earlierRecordsIn(await getKnownTerminalOutputDirs(name => isRunOf(folderName, name)));
  return records.map(record => new EarlierShellTask({ session_id: sessionId, ...record }));
}

/**
 * Keeps what earlier runs of the application have left running from filling the disk. One that crashed has left nobody behind
 * who does it.
 */
export async function limitEarlierOutputs(): Promise<void> {
  const records = await earlierRecordsIn(await getKnownTerminalOutputDirs());
  for (const record of records.filter(({ status }) => status === 'running')) {
    void new EarlierShellTask(record).limitOutput();
  }
}

async function earlierRecordsIn(folders: string[]): Promise<BackgroundShellTask[]> {
  const records: BackgroundShellTask[] = [];
  for (const folder of folders) {
    for (const name of (await namesIn(folder)).filter(name => /^sh_[0-9a-f]{16}\.json$/.test(name))) {
      const record = await readRecord(join(folder, name));
      if (record && !startedHere.has(record.task_id)) records.push(record);
    }
  }
  return records;
}

async function getKnownTerminalOutputDirs(isWanted?: (session: string) => boolean): Promise<string[]> {
  const folders: string[] = [];
  for (const workspace of await namesIn(getWorkspacesStorageRoot())) {
    const storageRoot = join(getWorkspacesStorageRoot(), workspace);
    const sessions = await namesIn(join(storageRoot, 'sessions'));
    if (!isWanted) folders.push(join(storageRoot, 'terminals'));
    for (const session of isWanted ? sessions.filter(isWanted) : sessions) {
      folders.push(join(storageRoot, 'sessions', session, 'terminals'));
    }
  }
  return folders;
}

class EarlierShellTask implements KnownShellTask {
  readonly record: BackgroundShellTask;
  /** Settles at its end, which nobody but us sees. */
  readonly ended: Promise<void>;

  constructor(record: BackgroundShellTask) {
    // Whoever waited for it has gone.
    this.record = { ...record, backgrounded: true };
    this.ended = this.#waitForEnd();
  }

  /** Nobody has recorded the end of a command that outlived the application. */
  get status(): 'running' | 'completed' {
    const { record } = this;
    if (record.status === 'running' && !this.#isRunning()) record.status = 'completed';
    return record.status;
  }

  kill(): void {
    if (this.status === 'completed') return;
    this.record.exit_code = STOPPED_EXIT_CODE;
    killProcessTree(this.record.pid);
  }

  async limitOutput(): Promise<void> {
    const path = this.record.output_file_path;
    const file = this.status === 'running' && (await open(path, 'r').catch(() => null));
    if (!file) return;
    await limitOutput(file, this.record, () => {
      this.kill();
      appendFileSync(path, '\n[process error: output limit reached]\n');
    });
  }

  #isRunning() {
    const { pid, pid_started } = this.record;
    // Where nothing tells it from a later process with its number, "Stop" could end somebody else's.
    if (!pid_started || pid <= 0 || !isProcessTreeAlive(pid)) return false;
    // The number isn't given away while a process of its group lives, but it may have been after that.
    const start = readLinuxStart(pid);
    const boot = readLinuxStart(process.pid)?.split(' ')[0];
    return start ? start === pid_started : pid_started.startsWith(`${boot} `);
  }

  async #waitForEnd() {
    while (this.status === 'running') await delay(4 * RUNNING_POLL_MS, undefined, { ref: false });
    const { record } = this;
    if (record.exit_code !== STOPPED_EXIT_CODE || record.ended_at) return;
    record.ended_at = new Date().toISOString();
    // The next run shall know it, too.
    await writeFile(record.metadata_file_path, JSON.stringify(record, null, 2)).catch(() => {});
  }

  async findOutput(): Promise<FilePart> {
    const path = this.record.output_file_path;
    const hasEnded = this.status === 'completed';
    return { path, ...(await findOutput(path, hasEnded).catch(() => ({ start: 0, end: 0 }))) };
  }
}

async function readRecord(path: string): Promise<BackgroundShellTask | undefined> {
  let stored: unknown;
  try {
    stored = JSON.parse(await readFile(path, 'utf8'));
  } catch {
    return undefined;
  }
  if (!isObject(stored)) return undefined;
  const { task_id, output_file_path, metadata_file_path, exit_code, ended_at, pid_started } = stored;
  const { session_id, description, signal } = stored;
  if (!task_id || !output_file_path || !metadata_file_path) return undefined;
  return {
    task_id,
    command: stored.command,
    cwd: stored.cwd,
    pid: Number.isInteger(stored.pid) ? stored.pid : 0,
    ...(typeof pid_started === 'string' && { pid_started }),
    output_file_path,
    metadata_file_path,
    started_at: stored.started_at,
    status: stored.status === 'completed' ? 'completed' : 'running',
    ...(typeof session_id === 'string' && { session_id }),
    ...(typeof description === 'string' && { description }),
    ...(typeof exit_code === 'number' && { exit_code }),
    ...(typeof signal === 'string' && { signal: signal as NodeJS.Signals }),
    ...(typeof ended_at === 'string' && { ended_at }),
  };
}

async function namesIn(folder: string) {
  return readdir(folder).catch(() => []);
}
