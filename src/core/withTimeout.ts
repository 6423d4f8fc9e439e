/**
 * The answer of the work, or that of `tooLate` when the work takes longer or the signal fires; it then goes on
 * unobserved.
 */
export async function withTimeout<Answer>(
  work: Promise<Answer>,
  milliseconds: number,
  tooLate: () => Answer | Promise<Answer>,
  stopSignal?: AbortSignal,
): Promise<Answer> {
  let giveUp = () => {};
  const givenUp = new Promise<Answer>(resolve => (giveUp = () => resolve(tooLate())));
  const timer = setTimeout(giveUp, milliseconds);
  stopSignal?.addEventListener('abort', giveUp);
  if (stopSignal?.aborted) giveUp();
  try {
    return await Promise.race([work, givenUp]);
  } finally {
    clearTimeout(timer);
    stopSignal?.removeEventListener('abort', giveUp);
  }
}
