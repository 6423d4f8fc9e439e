/** What a command in the background is doing. */
export interface BackgroundTaskState {
  /** As the agent gave it. */
  command: string;
  /** ISO 8601. */
  startedAt: string;
  endedAt?: string;
  status: 'running' | 'completed';
  exitCode?: number;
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

/** 130 and 137 are what a command ends with when it is interrupted or killed. */
export function taskOutcome(exitCode: number | undefined): 'stopped' | 'failed' | 'done' {
  if (exitCode === 130 || exitCode === 137) return 'stopped';
  return exitCode ? 'failed' : 'done';
}

/** A part of a task's output. */
export interface BackgroundTaskOutput extends BackgroundTaskState {
  text: string;
  /** Where the next read goes on. */
  nextOffset: number;
  /** The beginning of a long output was left out. */
  truncatedHead: boolean;
}
