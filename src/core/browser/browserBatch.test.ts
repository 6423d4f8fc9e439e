/*
 * Runs a batch of three steps against invented callbacks and checks the report that comes back
 * when a step fails and when only the last look at the page does.
 */
import { expect, test } from 'vitest';
import { runBrowserBatch } from './browserBatch.ts';

const steps = ['browser_click', 'browser_fill', 'browser_type'].map(tool => ({ tool }));

test('a batch stops at the first failure and tells of every step what became of it', async () => {
  const done: number[] = [];
  const report = await runBrowserBatch(
    steps,
    async (_step, index) => {
      done.push(index);
      // Index 1 is the second step, so one is completed, failedStep is 2 because it counts from 1,
      // and the third never gets to execute.
      if (index === 1) throw new Error('The input is read-only.');
      return { dispatched: true };
    },
    () => Promise.reject(new Error('Nobody asks any more.')),
  );
  expect(done).toEqual([0, 1]);
  expect(report).toMatchObject({
    completed: false,
    completedCount: 1,
    failedStep: 2,
    results: [
      { step: 1, status: 'completed', result: { dispatched: true } },
      { step: 2, status: 'failed', effectsMayHaveOccurred: true, error: 'The input is read-only.' },
      { step: 3, tool: 'browser_type', status: 'not_run' },
    ],
  });
});

test('a page that cannot be read afterwards leaves the steps done', async () => {
  const report = await runBrowserBatch(
    steps,
    async () => ({ dispatched: true }),
    () => Promise.reject(new Error('The page changed during the snapshot. Take a fresh snapshot.')),
  );
  expect(report).toMatchObject({
    completed: false,
    completedCount: 3,
    observationError: 'The page changed during the snapshot. Take a fresh snapshot.',
  });
  // All three steps ran, so no step may be blamed even though completed is false.
  expect(report).not.toHaveProperty('failedStep');
});
