import type { BackgroundTaskSummary } from '../../../protocol/workspace/backgroundTasks.ts';

export const FINISHED_TASKS_SHOWN = 5;

export function taskLabel({ description, command }: BackgroundTaskSummary): string {
  return description || command;
}

/** The latest come first. */
export function runningTasks(tasks: BackgroundTaskSummary[]): BackgroundTaskSummary[] {
  return latestFirst(
    tasks.filter(({ status }) => status === 'running'),
    ({ startedAt }) => startedAt,
  );
}

export function finishedTasks(tasks: BackgroundTaskSummary[]): BackgroundTaskSummary[] {
  return latestFirst(
    tasks.filter(({ status }) => status !== 'running'),
    ({ startedAt, endedAt }) => endedAt ?? startedAt,
  );
}

function latestFirst(tasks: BackgroundTaskSummary[], timeOf: (task: BackgroundTaskSummary) => string) {
  return tasks.toSorted((left, right) => Date.parse(timeOf(right)) - Date.parse(timeOf(left)));
}
