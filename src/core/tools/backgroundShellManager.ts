import { setTimeout as delay } from 'node:timers/promises';
import { cutText, cutTextStart, trimmedText } from '../../protocol/values.ts';
import type { ShellNotificationSession } from './shellNotifications.ts';
import { withTimeout } from '../withTimeout.ts';
import { buildTerminalToolResult, type FilePart } from '../storage/toolOutputs.ts';
import { PatternWorker } from './patternWorker.ts';
import { validateShellNotify } from './shellNotifications.ts';
import type { ProgramStart } from './shell.ts';
import { OutputReader, readOutputTail } from './shellOutput.ts';
import { findEarlierTask, ShellTask, type NewShellTask } from './shellTask.ts';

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
}

/** A command that ended while it was waited for. Its output is there until it is discarded. */
interface FinishedCommand {
  background: false;
  exitCode: number;
  /** Why the application has ended it. */
  failure?: string;
  output: FilePart;
  discard(): Promise<void>;
}

interface ShellTaskResult {
  status: 'running' | 'completed';
  output_file_path: string;
  /** In bytes. */
  output_length: number;
  output_tail: string;
  exit_code?: number;
  /** Empty when nothing matched. */
  pattern_matched?: string;
  note?: string;
}

/** All commands since the application started that have not ended in the foreground, in the order of their start. */
const tasks = new Map<string, ShellTask>();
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
  if (started.background) return started;
  const { exitCode, failure, output, discard } = started;
  try {
    const terminal = { command, exitCode, workspaceRoot, sessionId, toolId };
    const result = await buildTerminalToolResult({ ...terminal, stdout: output, stderr: '' });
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
  const task = tasks.get(taskId) ?? (await findEarlierTask(taskId));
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
      const exitCode = status === 'running' ? undefined : task.record.exit_code;
      return {
        status,
        output_file_path: output.path,
        output_length: output.end - output.start,
        output_tail: cutTextStart(tail, OUTPUT_TAIL_CHARS),
        ...(exitCode !== undefined && { exit_code: exitCode }),
        ...(search && { pattern_matched: matched ?? '' }),
        ...(search?.isCutOff && { note: CUT_OFF_NOTE }),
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
    await withTimeout(task.ended, Math.min(blockUntilMs, MAX_TIMER_MS), () => {}, stopSignal);
    if (task.status === 'completed') return finishedCommand(task);
  }
  task.moveToBackground(watch && (watched => watch(notify, watched)));
  reportChange();
  void task.ended.then(reportChange);
  return { success: true, background: true, task_id, pid, output_file_path };
}

async function finishedCommand(task: ShellTask): Promise<FinishedCommand> {
  await task.ended;
  return {
    background: false,
    exitCode: task.record.exit_code!,
    failure: task.failure?.message,
    output: await task.findOutput(),
    async discard() {
      tasks.delete(task.record.task_id);
      await task.deleteFiles();
    },
  };
}

export function listBackgroundShellTasks(): ListedShellTask[] {
  const listed: ListedShellTask[] = [];
  for (const { record } of tasks.values()) {
    if (!record.backgrounded) continue;
    listed.push({
      taskId: record.task_id,
      command: record.command,
      cwd: record.cwd,
      ...(record.session_id && { sessionId: record.session_id }),
      ...(record.description && { description: record.description }),
      startedAt: record.started_at,
      ...(record.ended_at && { endedAt: record.ended_at }),
      status: record.status,
      ...(record.exit_code !== undefined && { exitCode: record.exit_code }),
      outputFilePath: record.output_file_path,
    });
  }
  return listed;
}

export function foldersOfRunningCommands(): string[] {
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
