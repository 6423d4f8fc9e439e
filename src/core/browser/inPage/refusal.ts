import type { PageAnswer, PageResult } from './pageAnswer.ts';

/** What the agent is told instead of a result. */
export class Refusal extends Error {}

export function answer(work: () => Omit<PageAnswer, 'ok'> | void): PageResult {
  try {
    return { ok: true, ...work() };
  } catch (error) {
    if (error instanceof Refusal) return { ok: false, error: error.message };
    throw error;
  }
}
