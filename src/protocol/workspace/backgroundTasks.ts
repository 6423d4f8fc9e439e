/** What a command in the background is doing. */
export interface BackgroundTaskState {
  /** As the agent gave it. */
  command: string;
  /** ISO 8601. */
  startedAt: string;
  endedAt?: string;
  status: 'running' | 'completed';
  /** Missing as well when the application was not there at its end. */
  exitCode?: number;
  /** What has ended it, such as "SIGSEGV", when neither it did itself nor the user. */
  signal?: string;
}

export interface BackgroundTaskSummary extends BackgroundTaskState {
  taskId: string;
  sessionId: string;
  /** The agent's own words for what the command is for. */
  description?: string;
  outputFilePath: string;
  /** The last line of its output that shows something; empty when there is none. */
  lastLine: string;
}

/** 130 and 143 are what a command ends with when it is interrupted or asked to end. */
export function taskOutcome(exitCode: number | undefined): 'stopped' | 'failed' | 'done' | 'ended' {
  if (exitCode === undefined) return 'ended';
  if (exitCode === 130 || exitCode === 143) return 'stopped';
  return exitCode ? 'failed' : 'done';
}

/** Why it counts as failed. */
export function taskFailure({ exitCode, signal }: Pick<BackgroundTaskState, 'exitCode' | 'signal'>): string {
  return signal ? `exit ${exitCode} (${signal})` : `exit ${exitCode}`;
}

/** A part of a task's output. */
export interface BackgroundTaskOutput extends BackgroundTaskState {
  text: string;
  /** What the next read gives again, and more of it: a question that waits, or a bar that is being drawn. A running task
   *  has it, even if empty, once all that it has printed was read. */
  unfinishedLine?: string;
  /** Where the next read goes on. */
  nextOffset: number;
  /** The beginning of a long output was left out. */
  truncatedHead: boolean;
}
