/** The answer of the work, or that of `tooLate` when the work takes longer; it then goes on unobserved. */
export async function withTimeout<Answer>(
  work: Promise<Answer>,
  milliseconds: number,
  tooLate: () => Answer | Promise<Answer>,
): Promise<Answer> {
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<Answer>(resolve => {
    timer = setTimeout(() => resolve(tooLate()), milliseconds);
  });
  try {
    return await Promise.race([work, timeout]);
  } finally {
    clearTimeout(timer);
  }
}
