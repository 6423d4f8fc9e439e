import { isObject } from '../../protocol/values/values.ts';

export interface BatchStep {
  /** One of the browser's tools; the other members are its arguments. */
  tool: string;
  [argument: string]: unknown;
}

type BatchStepResult = { step: number; tool: string } & (
  | { status: 'not_run' }
  | { status: 'completed'; result: object }
  | { status: 'failed'; effectsMayHaveOccurred: true; error: string }
);

interface BatchReport {
  /** Every step was carried out, and the page read afterwards if that was wanted. */
  completed: boolean;
  completedCount: number;
  /** Counted from 1. */
  failedStep?: number;
  results: BatchStepResult[];
  /** What the page looked like after all of them. */
  snapshot?: unknown;
  observationError?: string;
  notice?: string;
}

const STOPPED =
  'Stopped on the first failure. The failed step may have partially executed. No rollback or retries were performed. Inspect the page before deciding what to do next; never replay the whole batch blindly.';
const NOT_OBSERVED =
  'All actions completed, but final observation failed. Do not replay the actions. Inspect the page separately when browser control is available.';
const NOT_VERIFIED =
  'Actions dispatched; their effects are not independently verified. Take a fresh snapshot before further actions.';

/** Carries out one step after the other until one fails. Never fails itself: the agent has to learn what was done. */
export async function runBrowserBatch<Step extends BatchStep>(
  steps: readonly Step[],
  execute: (step: Step, index: number) => Promise<object>,
  observe?: () => Promise<unknown>,
): Promise<BatchReport> {
  const results: BatchStepResult[] = steps.map(({ tool }, index) => ({
    step: index + 1,
    tool,
    status: 'not_run',
  }));
  for (const [index, step] of steps.entries()) {
    const name = { step: index + 1, tool: step.tool };
    try {
      results[index] = { ...name, status: 'completed', result: await execute(step, index) };
    } catch (failure) {
      const error = messageOf(failure) || 'Browser action failed.';
      results[index] = { ...name, status: 'failed', effectsMayHaveOccurred: true, error };
      return { completed: false, completedCount: index, failedStep: index + 1, results, notice: STOPPED };
    }
  }
  const completedCount = steps.length;
  if (!observe) return { completed: true, completedCount, results, notice: NOT_VERIFIED };
  try {
    return { completed: true, completedCount, results, snapshot: await observe() };
  } catch (failure) {
    const observationError = messageOf(failure) || 'Final snapshot failed.';
    return { completed: false, completedCount, results, observationError, notice: NOT_OBSERVED };
  }
}

function messageOf(failure: unknown): string {
  return isObject(failure) && typeof failure.message === 'string' ? failure.message : '';
}
