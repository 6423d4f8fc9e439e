import { useState } from 'react';
import { Check, ChevronRight, CircleStop, Minus, Square, X } from 'lucide-react';
import {
  taskFailure,
  taskOutcome,
  type BackgroundTaskSummary,
} from '../../../protocol/workspace/backgroundTasks.ts';
import { IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { StatusDot } from '../../kit/controls/StatusDot.tsx';
import { useNow } from '../../kit/react/useNow.ts';
import { formatTaskElapsed } from '../../kit/text/taskElapsed.ts';
import { FINISHED_TASKS_SHOWN, finishedTasks, runningTasks, taskLabel } from './taskLists.ts';

interface BackgroundTasksProps {
  tasks: BackgroundTaskSummary[];
  onOpenTask(task: BackgroundTaskSummary): void;
  onStopTask(taskId: string): void;
}

/** The running commands, and the finished ones folded up. */
export function BackgroundTasks({ tasks, onOpenTask, onStopTask }: BackgroundTasksProps) {
  const [finishedOpen, setFinishedOpen] = useState(false);
  const running = runningTasks(tasks);
  const finished = finishedTasks(tasks);
  return (
    <>
      {running.length > 0 && (
        <ul aria-label="Running background tasks">
          {running.map(task => (
            <li key={task.taskId} className="overview-item">
              <button
                type="button"
                className="overview-row running-task"
                title={task.command}
                aria-label={`Show output of ${taskLabel(task)}`}
                onClick={() => onOpenTask(task)}
              >
                <span className="task-sign">
                  <StatusDot status="running" />
                </span>
                <span className="running-task-text">
                  <span>
                    <TaskTitle task={task} />
                    <ElapsedSince startedAt={task.startedAt} />
                  </span>
                  <small>{task.lastLine || 'No output yet'}</small>
                </span>
              </button>
              <IconButton
                name={`Stop ${taskLabel(task)}`}
                tooltip="Stop command"
                onClick={() => onStopTask(task.taskId)}
              >
                <Icon of={CircleStop} />
              </IconButton>
            </li>
          ))}
        </ul>
      )}
      {finished.length > 0 && (
        <button
          type="button"
          className="overview-row"
          aria-expanded={finishedOpen}
          onClick={() => setFinishedOpen(!finishedOpen)}
        >
          <span className="turning-chevron">
            <Icon of={ChevronRight} />
          </span>
          {`${finished.length} finished`}
        </button>
      )}
      {finishedOpen && finished.length > 0 && (
        <ul aria-label="Finished background tasks">
          {finished.slice(0, FINISHED_TASKS_SHOWN).map(task => (
            <li key={task.taskId}>
              <button
                type="button"
                className="overview-row"
                title={task.command}
                aria-label={`Show output of ${taskLabel(task)}`}
                // The name says nothing of what is in the row.
                aria-description={outcomeText(task)}
                onClick={() => onOpenTask(task)}
              >
                <OutcomeSign task={task} />
                <TaskTitle task={task} />
                <small>{finishedText(task)}</small>
              </button>
            </li>
          ))}
        </ul>
      )}
    </>
  );
}

function TaskTitle({ task: { description, command } }: { task: BackgroundTaskSummary }) {
  return description ? (
    <span className="overview-text">{description}</span>
  ) : (
    <code className="overview-text">{command}</code>
  );
}

function ElapsedSince({ startedAt }: { startedAt: string }) {
  const now = useNow(1000);
  return <time>{formatTaskElapsed(now - Date.parse(startedAt))}</time>;
}

const OUTCOMES = {
  failed: { icon: X, label: 'Failed' },
  stopped: { icon: Square, label: 'Stopped' },
  done: { icon: Check, label: 'Done' },
  ended: { icon: Minus, label: 'Ended' },
};

function OutcomeSign({ task }: { task: BackgroundTaskSummary }) {
  const outcome = taskOutcome(task.exitCode);
  const { icon, label } = OUTCOMES[outcome];
  return (
    <span className="task-sign" role="img" aria-label={label} data-outcome={outcome}>
      <Icon of={icon} size={outcome === 'stopped' ? 11 : 14} filled={outcome === 'stopped'} />
    </span>
  );
}

function outcomeText(task: BackgroundTaskSummary): string {
  const { label } = OUTCOMES[taskOutcome(task.exitCode)];
  return [...new Set([label, finishedText(task)])].filter(Boolean).join(', ');
}

function finishedText(task: BackgroundTaskSummary): string {
  const { exitCode, startedAt, endedAt } = task;
  const outcome = taskOutcome(exitCode);
  if (outcome === 'failed') return taskFailure(task);
  if (outcome === 'stopped') return 'Stopped';
  return endedAt ? formatTaskElapsed(Date.parse(endedAt) - Date.parse(startedAt)) : '';
}
