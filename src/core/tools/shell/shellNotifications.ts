import { stat } from 'node:fs/promises';
import type { CanonicalMessage } from '../../../protocol/conversation/messages.ts';
import { cutTextStart, isObject } from '../../../protocol/values/values.ts';
import { PatternWorker } from '../search/patternWorker.ts';
import { OutputReader, readOutputTail } from './shellOutput.ts';

const MAX_PENDING = 16;
const MAX_PATTERN_CHARS = 1024;
const POLL_INTERVAL_MS = 250;
const POLL_BYTES = 65_536;
const KEPT_CHARS = 8192;
const EXIT_TAIL_BYTES = 4096;
const OUTPUT_TAIL_CHARS = 4096;

export interface ShellNotificationEvent {
  task_id: string;
  reason: 'output_matched' | 'process_exited' | 'monitor_error';
  status: 'running' | 'completed';
  output_tail: string;
  output_file_path: string;
  /** Missing while the command runs. */
  exit_code?: number;
  /** The text that matched. */
  pattern_matched?: string;
  /** Why its output can't be watched any longer. */
  error?: string;
}

/** What the agent wants to hear of its background commands, for one conversation. */
export interface ShellNotificationSession {
  /**
   * Before the command starts; fails when too many are pending already. The answer begins to watch the command
   * once it runs in the background, or does nothing when the notifications have been cancelled meanwhile.
   */
  prepare(): (notify: ShellNotify, task: WatchedShellTask) => ShellTaskWatch | undefined;
  /** The agent has read this itself; it needn't hear it again. */
  acknowledge(taskId: string, reading: ShellTaskReading): void;
  cancel(): void;
  hold(taskIds: Iterable<string>): void;
  release(taskIds: Iterable<string>, rolledBack: boolean): void;
  flush(): void;
}

type ShellNotify = { on: 'exit' } | { on: 'output'; pattern: string };

export interface WatchedShellTask {
  taskId: string;
  outputFilePath: string;
  /** The position in the file where the command's output starts. */
  outputStart: number;
}

export interface ShellTaskWatch {
  /** The command has ended, and its output at this position in the file. */
  finish(exitCode: number, outputEnd: number): void;
  cancel(): void;
}

interface ShellTaskReading {
  status: 'running' | 'completed';
  /** What the agent looked for, and the text that matched. */
  pattern?: string;
  matched?: string;
}

/** The `notify` argument of a command. */
export function validateShellNotify(value: unknown): ShellNotify | undefined {
  if (value === undefined) return undefined;
  if (!isObject(value)) throw new Error('notify must be an object');
  const { on, pattern, ...others } = value;
  if (Object.keys(others).length > 0) throw new Error('notify only accepts on and pattern');
  if (on === 'exit') return { on };
  if (on !== 'output' || typeof pattern !== 'string' || !pattern || pattern.length > MAX_PATTERN_CHARS) {
    throw new Error(
      'notify requires on: "exit", or on: "output" with a nonempty pattern of at most 1024 characters',
    );
  }
  try {
    new RegExp(pattern, 'm');
  } catch {
    throw new Error('notify.pattern must be a valid JavaScript regular expression');
  }
  return { on, pattern };
}

/** What one conversation's agent wants to hear of its background commands, kept until it is idle. */
export class ShellNotifications implements ShellNotificationSession {
  readonly #mayDeliver: () => boolean;
  readonly #deliver: (events: ShellNotificationEvent[], isCurrent: () => boolean) => Promise<void>;
  readonly #onError: (error: unknown) => void;
  readonly #subscriptions = new Set<ShellNotificationSubscription>();
  readonly #heldTasks = new Set<string>();
  /** Goes up with every cancel, so that what began before it is known to be stale. */
  #generation = 0;
  #delivering = false;
  #flushScheduled = false;

  constructor(
    mayDeliver: () => boolean,
    deliver: (events: ShellNotificationEvent[], isCurrent: () => boolean) => Promise<void>,
    onError: (error: unknown) => void,
  ) {
    this.#mayDeliver = mayDeliver;
    this.#deliver = deliver;
    this.#onError = onError;
  }

  prepare(): (notify: ShellNotify, task: WatchedShellTask) => ShellTaskWatch | undefined {
    if (this.#subscriptions.size >= MAX_PENDING) {
      throw new Error(`At most ${MAX_PENDING} shell notifications may be pending per conversation`);
    }
    const generation = this.#generation;
    return (notify, task) => {
      if (generation !== this.#generation) return undefined;
      const subscription = new ShellNotificationSubscription(notify, task, {
        ready: () => this.flush(),
        remove: () => this.#subscriptions.delete(subscription),
      });
      this.#subscriptions.add(subscription);
      subscription.start();
      return subscription;
    };
  }

  acknowledge(taskId: string, reading: ShellTaskReading): void {
    for (const subscription of this.#subscriptions) {
      if (subscription.taskId === taskId) subscription.acknowledge(reading);
    }
  }

  cancel(): void {
    this.#generation++;
    for (const subscription of this.#subscriptions) subscription.cancel();
  }

  hold(taskIds: Iterable<string>): void {
    for (const taskId of taskIds) this.#heldTasks.add(taskId);
  }

  release(taskIds: Iterable<string>, rolledBack: boolean): void {
    const released = new Set(taskIds);
    for (const taskId of released) this.#heldTasks.delete(taskId);
    if (!rolledBack) {
      for (const subscription of this.#subscriptions) {
        if (released.has(subscription.taskId)) subscription.cancel();
      }
    }
    this.flush();
  }

  /** Delivers what is ready, on the next turn of the event loop. */
  flush(): void {
    if (this.#flushScheduled) return;
    this.#flushScheduled = true;
    setImmediate(() => {
      this.#flushScheduled = false;
      void this.#deliverReady();
    });
  }

  async #deliverReady() {
    if (this.#delivering || !this.#mayDeliver()) return;
    const events: ShellNotificationEvent[] = [];
    for (const subscription of this.#subscriptions) {
      if (!subscription.event || this.#heldTasks.has(subscription.taskId)) continue;
      events.push(subscription.event);
      subscription.cancel();
    }
    if (events.length === 0) return;
    const generation = this.#generation;
    this.#delivering = true;
    try {
      await this.#deliver(events, () => generation === this.#generation);
    } catch (error) {
      this.#onError(error);
    }
    this.#delivering = false;
    this.flush();
  }
}

/** Watches one command until there is something to tell of it. */
class ShellNotificationSubscription implements ShellTaskWatch {
  readonly taskId: string;
  /** Waits to be delivered; made once. */
  event: ShellNotificationEvent | undefined;
  readonly #notify: ShellNotify;
  readonly #path: string;
  readonly #outputStart: number;
  readonly #session: { ready(): void; remove(): void };
  readonly #reader: OutputReader;
  #matcher: PatternWorker | undefined;
  #end: { exitCode: number; position: number } | undefined;
  #cancelled = false;
  #polling = false;
  /** The command had printed more than one step reads. */
  #isBehind = false;
  #timer: NodeJS.Timeout | undefined;

  constructor(
    notify: ShellNotify,
    { taskId, outputFilePath, outputStart }: WatchedShellTask,
    session: { ready(): void; remove(): void },
  ) {
    this.taskId = taskId;
    this.#notify = notify;
    this.#path = outputFilePath;
    this.#outputStart = outputStart;
    this.#session = session;
    const steps = { stepBytes: POLL_BYTES, keptChars: KEPT_CHARS };
    this.#reader = new OutputReader(outputFilePath, outputStart, steps);
  }

  start(): void {
    if (this.#notify.on === 'output') this.#pollIn(0);
  }

  finish(exitCode: number, outputEnd: number): void {
    this.#end = { exitCode, position: outputEnd };
    this.#pollIn(0);
  }

  acknowledge({ status, pattern, matched }: ShellTaskReading): void {
    const sawMatch = this.#notify.on === 'output' && pattern === this.#notify.pattern && matched;
    if (status === 'completed' || sawMatch) this.cancel();
  }

  cancel(): void {
    this.#cancelled = true;
    this.event = undefined;
    this.#stopWatching();
    this.#session.remove();
  }

  get #isWatching() {
    return !this.#cancelled && !this.event;
  }

  #pollIn(milliseconds: number) {
    if (!this.#isWatching || this.#polling) return;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void this.#poll(), milliseconds).unref();
  }

  async #poll() {
    this.#polling = true;
    try {
      await (this.#notify.on === 'exit' ? this.#reportExit() : this.#searchOn(this.#notify.pattern));
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error);
      this.#fire('monitor_error', this.#reader.text, { error: message });
    }
    this.#polling = false;
    this.#pollIn(this.#end || this.#isBehind ? 0 : POLL_INTERVAL_MS);
  }

  async #reportExit() {
    const range = { start: this.#outputStart, end: this.#end!.position };
    this.#fire('process_exited', await readOutputTail(this.#path, range, EXIT_TAIL_BYTES));
  }

  async #searchOn(pattern: string) {
    const reader = this.#reader;
    const { size } = await stat(this.#path);
    // Asked after the size: once the file has a footer, the end of the output is known.
    const hasMore = await reader.readOn(this.#end?.position ?? size);
    this.#isBehind = hasMore && reader.position < size;
    if (hasMore && this.#isWatching) {
      this.#matcher ??= new PatternWorker('notify.pattern', pattern, 'm');
      const matched = await this.#matcher.firstMatch(reader.text, reader.searchFrom);
      if (matched !== null) this.#fire('output_matched', reader.text, { pattern_matched: matched });
    }
    if (this.#end && (!hasMore || reader.position >= this.#end.position)) {
      reader.finish();
      this.#fire('process_exited', reader.text);
    }
  }

  #fire(
    reason: ShellNotificationEvent['reason'],
    output: string,
    details: Pick<ShellNotificationEvent, 'pattern_matched' | 'error'> = {},
  ) {
    if (!this.#isWatching) return;
    this.event = {
      task_id: this.taskId,
      reason,
      status: this.#end ? 'completed' : 'running',
      output_tail: cutTextStart(output, OUTPUT_TAIL_CHARS),
      output_file_path: this.#path,
      ...(this.#end && { exit_code: this.#end.exitCode }),
      ...details,
    };
    this.#stopWatching();
    this.#session.ready();
  }

  #stopWatching() {
    clearTimeout(this.#timer);
    this.#matcher?.dispose();
  }
}

/** The conversation with the events added as if the agent had waited for these commands. */
export function appendShellNotifications(
  messages: CanonicalMessage[],
  events: ShellNotificationEvent[],
): CanonicalMessage[] {
  if (events.length === 0) return messages;
  const time = Date.now().toString(36);
  const calls = events.map(({ task_id }, index) => ({
    id: `call_shell_notify_${time}${index}${Math.random().toString(36).slice(2, 10)}`,
    type: 'function' as const,
    function: { name: 'await_shell_task', arguments: JSON.stringify({ task_id }) },
  }));
  const results = events.map((event, index): CanonicalMessage => ({
    role: 'tool',
    toolCallId: calls[index].id,
    toolName: 'await_shell_task',
    text: notificationText(event),
  }));
  return [...messages, { role: 'assistant', text: '', toolCalls: calls }, ...results];
}

/** Ids of the commands that went on in the background, as their results in these messages tell. */
export function shellTaskIds(messages: CanonicalMessage[]): Set<string> {
  const taskIds = new Set<string>();
  for (const { role, toolName, text } of messages) {
    if (role !== 'tool' || toolName !== 'run_terminal_cmd' || !text?.includes('"task_id"')) continue;
    try {
      const result: unknown = JSON.parse(text);
      if (isObject(result) && result.task_id) taskIds.add(String(result.task_id));
    } catch {
      // The output of a command that only looks like a result.
    }
  }
  return taskIds;
}

function notificationText(event: ShellNotificationEvent): string {
  const { task_id, status, output_file_path, output_tail, exit_code, pattern_matched, error, reason } = event;
  const label = {
    output_matched: 'Background output matched',
    monitor_error: 'Background notification monitor failed',
    process_exited: `Background process exited (${exit_code ?? 'unknown'})`,
  }[reason];
  const message = `${label}. Delivered by the notification you asked for when the task started; this was not a wait.`;
  return JSON.stringify({
    task_id,
    status,
    output_file_path,
    output_tail,
    exit_code,
    pattern_matched,
    monitor_error: error || undefined,
    background_notification: { reason, message },
  });
}
