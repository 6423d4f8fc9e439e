import { setTimeout as delay } from 'node:timers/promises';
import { cutText, cutTextStart, trimmedText } from '../../../protocol/values/values.ts';
import type { ShellNotificationSession } from './shellNotifications.ts';
import { withTimeout } from '../../withTimeout.ts';
import { buildTerminalToolResult, type FilePart } from '../../storage/conversations/toolOutputs.ts';
import { PatternWorker } from '../search/patternWorker.ts';
import { validateShellNotify } from './shellNotifications.ts';
import type { ProgramStart } from '../consent/lookingProgram.ts';
import { OutputReader, readOutputTail } from './shellOutput.ts';
import { cutOf, inMegabytes } from './shortenedOutput.ts';
import {
  findEarlierTask,
  findEarlierTasks,
  ShellTask,
  type KnownShellTask,
  type NewShellTask,
} from './shellTask.ts';

const DEFAULT_TERMINAL_TIMEOUT_MS = 120_000;
/** Node.js takes a longer delay for none at all. */
const MAX_TIMER_MS = 2_147_483_647;
const DEFAULT_WAIT_MS = 30_000;
/** The chat engine gives up on a tool after 105 seconds; an answer that nobody reads must not count as read. */
const MAX_WAIT_MS = 100_000;
const POLL_INTERVAL_MS = 100;
/** So long the output is searched even when the wait is over. */
const MIN_SEARCH_MS = 500;
const OUTPUT_TAIL_CHARS = 4096;
/** No UTF-16 unit takes more than three bytes of UTF-8. */
const OUTPUT_TAIL_BYTES = OUTPUT_TAIL_CHARS * 3;
const MAX_DESCRIPTION_CHARS = 200;
const CUT_OFF_NOTE =
  'The time was too short to search the whole output for output_pattern. Allow a longer wait_ms, or search output_file_path with run_terminal_cmd.';
const EMPTIED_NOTE =
  'The command has emptied its own output by opening /dev/stdout or /dev/stderr: whatever it had printed before is lost. Use >&1 or >&2 in their place, or run it as "(the command) 2>&1 | cat".';
/** A pattern sees at least this much of the output at once. */
const SEARCHED_CHARS = 1_048_576;

/** A background command as the user sees it. */
export interface ListedShellTask {
  taskId: string;
  command: string;
  cwd: string;
  sessionId?: string;
  description?: string;
  startedAt: string;
  endedAt?: string;
  status: 'running' | 'completed';
  exitCode?: number;
  /** What ended it, when neither it did itself nor the application. */
  signal?: string;
  outputFilePath: string;
}

interface TerminalCommandOptions {
  sessionId?: string;
  /** Left out when nobody could be told of the command's end. */
  notifications?: ShellNotificationSession;
  toolId?: string;
  program?: ProgramStart;
  /** Nobody waits for the command any more: it goes on in the background. */
  stopSignal?: AbortSignal;
}

interface StartOptions extends Omit<NewShellTask, 'command' | 'cwd'> {
  /** How long to wait for the command's end before it goes on in the background. */
  blockUntilMs: number;
  notify?: unknown;
  notifications?: ShellNotificationSession;
  stopSignal?: AbortSignal;
}

interface BackgroundedCommand {
  success: true;
  background: true;
  task_id: string;
  pid: number;
  output_file_path: string;
  /** The command itself has ended, but not all that it has started. */
  own?: EndedCommand;
}

interface EndedCommand {
  exitCode: number;
  output: FilePart;
}

/** A command that ended while it was waited for. Its output is there until it is discarded. */
interface FinishedCommand extends EndedCommand {
  background: false;
  /** What has ended it, when it did not do so itself. */
  failure?: string;
  discard(): Promise<void>;
}

interface ShellTaskResult {
  status: 'running' | 'completed';
  output_file_path: string;
  /** In bytes. */
  output_length: number;
  output_tail: string;
  exit_code?: number;
  signal?: string;
  /** Empty when nothing matched. */
  pattern_matched?: string;
  note?: string;
}

/** All commands since the application started that have not ended in the foreground, and those of its earlier runs that
 *  somebody has asked for. */
const tasks = new Map<string, KnownShellTask>();
/** By conversation: its commands of earlier runs are read once. */
const earlierTasks = new Map<string, Promise<void>>();
const changeListeners = new Set<() => void>();

// ------------------------------------------------------------ tools

/** The tool `run_terminal_cmd`. */
export async function runTerminalCommand(
  args: any,
  workspaceRoot: string,
  { sessionId, notifications, toolId, program, stopSignal }: TerminalCommandOptions,
): Promise<unknown> {
  const {
    command,
    is_background,
    timeout_ms = DEFAULT_TERMINAL_TIMEOUT_MS,
    notify,
    explanation,
  } = Object(args);
  if (typeof command !== 'string' || !command.trim()) return { success: false, error: 'command is required' };
  const inBackground = is_background === true;
  if (!inBackground && !(Number.isInteger(timeout_ms) && timeout_ms > 0)) {
    return { success: false, error: 'timeout_ms must be a positive integer' };
  }
  const started = await startBackgroundShellTask(command, workspaceRoot, {
    blockUntilMs: inBackground ? 0 : timeout_ms,
    notify,
    notifications,
    stopSignal,
    sessionId,
    program,
    description: cutText(trimmedText(explanation), MAX_DESCRIPTION_CHARS),
  });
  const terminal = { command, workspaceRoot, sessionId, toolId };
  if (started.background) {
    const { own, ...background } = started;
    if (!own && (inBackground || stopSignal?.aborted)) return background;
    if (!own) {
      const { path, start, end } = await tasks.get(started.task_id)!.findOutput();
      const written = cutOf(path).toWhole(end) - start;
      const size = written > 1_000_000 ? inMegabytes(written) : `${written} bytes`;
      const note = `The command has not ended within ${timeout_ms / 1000} s. It still runs in the background, and has written ${size} so far.`;
      return { ...background, note: joined(note, lossNote({ path, start, end })) };
    }
    const { exitCode, output } = own;
    const result = await buildTerminalToolResult({ ...terminal, exitCode, stdout: output, stderr: '' });
    const note = `The command has ended, but something that it has started still runs in the background. ${howToEnd(started.pid)}`;
    return { ...background, ...result, note: joined(result.note, lossNote(output), note) };
  }
  const { exitCode, failure, output, discard } = started;
  try {
    const result = await buildTerminalToolResult({ ...terminal, exitCode, stdout: output, stderr: '' });
    const note = lossNote(output);
    if (note) result.note = joined(result.note, note);
    // Of a long output the result holds only the beginning, and the reason stands at the end.
    return failure ? { ...result, error: failure } : result;
  } finally {
    await discard();
  }
}

/** The tool `await_shell_task`. */
export async function awaitShellTask(
  args: any,
  notifications?: ShellNotificationSession,
): Promise<ShellTaskResult> {
  const { task_id, wait_ms = DEFAULT_WAIT_MS, output_pattern } = Object(args);
  const taskId = String(task_id ?? '').trim();
  if (!taskId) throw new Error('task_id is required');
  if (typeof wait_ms !== 'number' || !Number.isFinite(wait_ms) || wait_ms < 0) {
    throw new Error('wait_ms must be a non-negative number');
  }
  const pattern = typeof output_pattern === 'string' && output_pattern ? output_pattern : undefined;
  if (pattern) checkPattern(pattern);
  const deadline = Date.now() + Math.min(Math.trunc(wait_ms), MAX_WAIT_MS);
  const task = tasks.get(taskId) ?? addEarlier(await findEarlierTask(taskId));
  if (!task) throw new Error(`No background shell task found with id: ${taskId}`);

  const search = pattern ? new OutputSearch(pattern) : undefined;
  try {
    for (;;) {
      // Asked before the output is read, so that the output of a command that has ended is complete.
      const { status } = task;
      const output = await task.findOutput();
      const searchMs = Math.max(deadline - Date.now(), MIN_SEARCH_MS);
      const matched = await search?.searchOn(output, searchMs);
      const timeLeft = deadline - Date.now();
      if (status === 'running' && !matched && timeLeft > 0) {
        await delay(Math.min(POLL_INTERVAL_MS, timeLeft));
        continue;
      }
      notifications?.acknowledge(taskId, { status, pattern, matched });
      const tail = await readOutputTail(output.path, output, OUTPUT_TAIL_BYTES).catch(() => '');
      const { exit_code, signal, pid } = task.record;
      const notes = [
        search?.isCutOff && CUT_OFF_NOTE,
        status === 'running' &&
          task.ownExitCode !== undefined &&
          `The command itself has ended with exit code ${task.ownExitCode}, but something that it has started still runs. ${howToEnd(pid)}`,
        lossNote(output),
      ].filter(Boolean);
      return {
        status,
        output_file_path: output.path,
        output_length: output.end - output.start,
        output_tail: cutTextStart(tail, OUTPUT_TAIL_CHARS),
        ...(status === 'completed' && { exit_code, signal }),
        ...(search && { pattern_matched: matched ?? '' }),
        ...(notes.length > 0 && { note: notes.join(' ') }),
      };
    }
  } finally {
    search?.dispose();
  }
}

// ------------------------------------------------------------ tasks

/** Nothing is started when the wish to be notified can't be granted. */
async function startBackgroundShellTask(
  command: string,
  cwd: string,
  { blockUntilMs, notify: requested, notifications, stopSignal, ...owner }: StartOptions,
): Promise<BackgroundedCommand | FinishedCommand> {
  const notify = validateShellNotify(requested);
  if (notify && !notifications) {
    throw new Error(
      'Shell notifications are unavailable in this host. Omit notify and use await_shell_task instead.',
    );
  }
  const watch = notify && notifications!.prepare();
  stopSignal?.throwIfAborted();
  const task = await ShellTask.start({ command, cwd, ...owner });
  const { task_id, pid, output_file_path } = task.record;
  tasks.set(task_id, task);
  if (blockUntilMs > 0) {
    await withTimeout(task.answered, Math.min(blockUntilMs, MAX_TIMER_MS), () => {}, stopSignal);
    if (task.status === 'completed') return finishedCommand(task);
  }
  task.moveToBackground(watch && (watched => watch(notify, watched)));
  reportChange();
  void task.ended.then(reportChange);
  const { ownExitCode: exitCode } = task;
  return {
    success: true,
    background: true,
    task_id,
    pid,
    output_file_path,
    ...(exitCode !== undefined && { own: { exitCode, output: await task.findOutput() } }),
  };
}

/** Tells what the output lacks, if anything. Before it stands a header, which only the command itself can have removed. */
const lossNote = ({ path, start, end }: FilePart) =>
  start === 0 && end > 0 ? EMPTIED_NOTE : cutOf(path).note;

const joined = (...notes: unknown[]) => notes.filter(Boolean).join(' ');

/** The agent would end the shell only, with the number that it is told. */
const howToEnd = (pid: number) => `To end all of it: kill -- -${pid}`;

async function finishedCommand(task: ShellTask): Promise<FinishedCommand> {
  await task.ended;
  const { exit_code, signal } = task.record;
  return {
    background: false,
    exitCode: exit_code!,
    failure: task.failure?.message ?? (signal && `The command was ended by ${signal}.`),
    output: await task.findOutput(),
    async discard() {
      tasks.delete(task.record.task_id);
      await task.deleteFiles();
    },
  };
}

/** Finds those of earlier runs of the application, so that they are listed and can be stopped. */
export function findEarlierShellTasks(sessionId: string): Promise<void> {
  let found = earlierTasks.get(sessionId);
  if (!found) {
    found = findEarlierTasks(sessionId).then(earlier => earlier.forEach(addEarlier));
    earlierTasks.set(sessionId, found);
  }
  return found;
}

function addEarlier<Task extends KnownShellTask | undefined>(task: Task): KnownShellTask | Task {
  if (!task) return task;
  const known = tasks.get(task.record.task_id);
  if (known) return known;
  tasks.set(task.record.task_id, task);
  if (task.status === 'running') void task.ended.then(reportChange);
  return task;
}

/** In the order of their start. */
export function listBackgroundShellTasks(): ListedShellTask[] {
  const listed: ListedShellTask[] = [];
  for (const { record, status } of tasks.values()) {
    if (!record.backgrounded) continue;
    listed.push({
      taskId: record.task_id,
      command: record.command,
      cwd: record.cwd,
      ...(record.session_id && { sessionId: record.session_id }),
      ...(record.description && { description: record.description }),
      startedAt: record.started_at,
      ...(record.ended_at && { endedAt: record.ended_at }),
      status,
      ...(record.exit_code !== undefined && { exitCode: record.exit_code }),
      ...(record.signal && { signal: record.signal }),
      outputFilePath: record.output_file_path,
    });
  }
  return listed.sort((left, right) => Date.parse(left.startedAt) - Date.parse(right.startedAt));
}

/** With those that the agents of these conversations have left running when the application ended before. */
export async function foldersOfRunningCommands(sessionIds: string[] = []): Promise<string[]> {
  for (const sessionId of sessionIds) await findEarlierShellTasks(sessionId);
  return [...tasks.values()].filter(({ status }) => status === 'running').map(({ record }) => record.cwd);
}

/** False unless it runs in the background. */
export function stopBackgroundShellTask(taskId: string): boolean {
  const task = tasks.get(taskId);
  if (!task?.record.backgrounded || task.status !== 'running') return false;
  task.kill();
  return true;
}

/** Where the command's output lies by now; undefined for one that isn't listed. */
export async function findTaskOutput(taskId: string): Promise<FilePart | undefined> {
  return tasks.get(taskId)?.findOutput();
}

/** Called when a command moves to the background and when it ends there. Answers how to stop that. */
export function onBackgroundShellTasksChanged(listener: () => void): () => void {
  changeListeners.add(listener);
  return () => changeListeners.delete(listener);
}

function reportChange() {
  for (const listener of changeListeners) {
    try {
      listener();
    } catch (error) {
      console.error('[Desktop] Failed to report a change of the background commands:', error);
    }
  }
}

// ------------------------------------------------------------ searching the output

function checkPattern(pattern: string) {
  try {
    new RegExp(pattern, 'm');
  } catch (error) {
    const reason = (error as Error).message || 'could not compile regex';
    throw new Error(`Invalid output_pattern regex: ${reason}`);
  }
}

/** Looks for a pattern in a growing output of any size, and goes on where it stopped. */
class OutputSearch {
  /** The time was over before all of the output was searched. */
  isCutOff = false;
  readonly #matcher: PatternWorker;
  #reader: OutputReader | undefined;

  constructor(pattern: string) {
    this.#matcher = new PatternWorker('output_pattern', pattern, 'm');
  }

  /** The text that matched, which can be empty. */
  searchOn(output: FilePart, milliseconds: number): Promise<string | undefined> {
    return withTimeout(this.#firstMatch(output), milliseconds, () => {
      this.isCutOff = true;
      return undefined;
    });
  }

  async #firstMatch({ path, start, end }: FilePart): Promise<string | undefined> {
    const steps = { stepBytes: SEARCHED_CHARS, keptChars: SEARCHED_CHARS };
    const reader = (this.#reader ??= new OutputReader(path, start, steps));
    while (await reader.readOn(end).catch(() => false)) {
      const matched = await this.#matcher.firstMatch(reader.text, reader.searchFrom);
      if (matched !== null) return matched;
    }
    return undefined;
  }

  dispose(): void {
    this.#matcher.dispose();
  }
}
