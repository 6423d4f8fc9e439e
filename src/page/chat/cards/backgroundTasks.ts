import { createContext, useContext, useEffect, useState } from 'react';
import { taskOutcome, type BackgroundTaskSummary } from '../../../protocol/backgroundTasks.ts';
import type { TerminalCommandRow } from '../../rows/types.ts';

const SHOWN_CHARS = 4000;

/** The shown conversation's commands in the background, since the application started. */
export const BackgroundTasksContext = createContext<readonly BackgroundTaskSummary[]>([]);

export type CommandStatus = TerminalCommandRow['status'] | 'background' | 'stopped' | 'ended';

/** Of a command that went on in the background, what has become of it as far as anybody knows. */
export function useCommandStatus({ status, backgroundTaskId }: TerminalCommandRow): {
  status: CommandStatus;
  /** It has ended there. */
  endedTask?: BackgroundTaskSummary;
} {
  const task = useContext(BackgroundTasksContext).find(({ taskId }) => taskId === backgroundTaskId);
  if (!backgroundTaskId) return { status };
  if (task?.status !== 'completed') return { status: 'background' };
  const outcome = taskOutcome(task.exitCode);
  return { status: outcome === 'done' ? 'approved' : outcome, endedTask: task };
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
