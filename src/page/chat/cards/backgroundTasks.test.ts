/*
 * Checks which status is shown for a command in the background, given its row's own status and
 * error and the task known for it, if any.
 */
import { expect, test } from 'vitest';
import type { BackgroundTaskSummary } from '../../../protocol/workspace/backgroundTasks.ts';
import { commandStatus } from './backgroundTasks.ts';

/**
 * The cast allows a task with only some of its fields. Leaving out the exit code stands for an end
 * whose result isn't known.
 */
const task = (status: 'running' | 'completed', exitCode?: number) =>
  ({ taskId: 'sh_1', status, exitCode }) as BackgroundTaskSummary;

// Among the failed rows the error decides: without one the row's own failure stands, with one the
// running task does.
test.each([
  ['runs', 'approved', '', task('running'), 'background'],
  ['is not known yet', 'approved', '', undefined, 'background'],
  ['has ended well', 'approved', '', task('completed', 0), 'approved'],
  ['has failed there', 'approved', '', task('completed', 2), 'failed'],
  ['was stopped', 'approved', '', task('completed', 130), 'stopped'],
  ['has ended unseen', 'approved', '', task('completed'), 'ended'],
  ['has failed and left something running', 'failed', '', task('running'), 'failed'],
  ['has failed before the rest was stopped', 'failed', '', task('completed', 130), 'failed'],
  ['runs on though its output is not watched any more', 'failed', 'Too slow', task('running'), 'background'],
] as const)('a command in the background that %s', (_, status, error, known, shown) => {
  const row = { status, error, backgroundTaskId: 'sh_1' };
  // An unknown task becomes an empty list, which must read the same as a running one.
  expect(commandStatus(row, known ? [known] : []).status).toBe(shown);
});
