import { plainErrorText } from '../kit/plainErrorText.ts';

/** What the main process said, when it is a short line for people; otherwise nothing, and the caller says it itself. */
export function ipcErrorText(error: unknown): string {
  const message = error instanceof Error ? error.message : String(error);
  return plainErrorText(/Error: (.{1,200})$/.exec(message)?.[1] ?? '');
}
