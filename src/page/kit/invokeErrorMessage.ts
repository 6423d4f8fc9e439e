/** What the main process said, without the channel that it came through; the fallback when that is nothing. */
export function invokeErrorMessage(error: unknown, fallback: string): string {
  if (!(error instanceof Error)) return fallback;
  return (
    error.message.replace(/^Error invoking remote method '[^']*': (?:\w*Error: )?/, '').trim() || fallback
  );
}
