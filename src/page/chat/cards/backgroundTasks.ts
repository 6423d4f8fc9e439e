import { createContext, useContext } from 'react';
import { taskOutcome, type BackgroundTaskSummary } from '../../../protocol/backgroundTasks.ts';
import type { TerminalCommandRow } from '../../rows/types.ts';

/** The shown conversation's commands in the background, since the application started. */
export const BackgroundTasksContext = createContext<readonly BackgroundTaskSummary[]>([]);

export type CommandStatus = TerminalCommandRow['status'] | 'background' | 'stopped' | 'ended';

/** Of a command that went on in the background, what has become of it as far as anybody knows. */
export function useCommandStatus({ status, backgroundTaskId }: TerminalCommandRow): CommandStatus {
  const task = useContext(BackgroundTasksContext).find(({ taskId }) => taskId === backgroundTaskId);
  if (!backgroundTaskId) return status;
  if (task?.status !== 'completed') return 'background';
  const outcome = taskOutcome(task.exitCode);
  return outcome === 'done' ? 'approved' : outcome;
}
