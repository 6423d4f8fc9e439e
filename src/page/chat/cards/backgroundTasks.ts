import { createContext, useContext, useEffect, useState } from 'react';
import { taskOutcome, type BackgroundTaskSummary } from '../../../protocol/workspace/backgroundTasks.ts';
import type { TerminalCommandRow } from '../../rows/types.ts';

const SHOWN_CHARS = 4000;

/** The shown conversation's commands in the background, since the application started. */
export const BackgroundTasksContext = createContext<readonly BackgroundTaskSummary[]>([]);

export type CommandStatus = TerminalCommandRow['status'] | 'background' | 'stopped' | 'ended';

interface CommandState {
  status: CommandStatus;
  /** It has ended in the background. */
  endedTask?: BackgroundTaskSummary;
}

/** Of a command that went on in the background, what has become of it as far as anybody knows. */
export function useCommandStatus(row: TerminalCommandRow): CommandState {
  const tasks = useContext(BackgroundTasksContext);
  return commandStatus(row, tasks);
}

export function commandStatus(
  { status, error, backgroundTaskId }: Pick<TerminalCommandRow, 'status' | 'error' | 'backgroundTaskId'>,
  tasks: readonly BackgroundTaskSummary[],
): CommandState {
  if (!backgroundTaskId) return { status };
  const endedTask = tasks.find(task => task.taskId === backgroundTaskId && task.status === 'completed');
  // It has failed itself, and only something that it has started runs on. An error tells of the watch over its output.
  if (status === 'failed' && !error) return { status, endedTask };
  if (!endedTask) return { status: 'background' };
  const outcome = taskOutcome(endedTask.exitCode);
  return { status: outcome === 'done' ? 'approved' : outcome, endedTask };
}

/** The last lines that the command has printed. */
export function useEndOfOutput({ sessionId, taskId }: BackgroundTaskSummary): string {
  const [text, setText] = useState('');
  useEffect(() => {
    let isWanted = true;
    void readEndOfOutput({ sessionId, taskId }).then(end => isWanted && setText(end));
    return () => void (isWanted = false);
  }, [sessionId, taskId]);
  return text;
}

export async function readEndOfOutput({
  sessionId,
  taskId,
}: Pick<BackgroundTaskSummary, 'sessionId' | 'taskId'>): Promise<string> {
  try {
    const output = await orvanteelDesktop.readBackgroundTaskOutput({ sessionId, taskId, offset: 0 });
    const text = output?.text.trim().slice(-SHOWN_CHARS) ?? '';
    return text.length < SHOWN_CHARS ? text : text.slice(text.indexOf('\n') + 1);
  } catch (error) {
    console.warn('The output could not be read:', error);
    return '';
  }
}
