import { plainErrorText, systemErrorText } from '../kit/text/plainErrorText.ts';

/** What the main process said, when it is a short line for people; otherwise nothing, and the caller says it itself. */
export function ipcErrorText(error: unknown): string {
  return plainErrorText(shortMessageOf(error));
}

/** The same for failures of the system alone, such as a full disk. */
export function ipcSystemErrorText(error: unknown): string {
  return systemErrorText(shortMessageOf(error));
}

function shortMessageOf(error: unknown) {
  const message = error instanceof Error ? error.message : String(error);
  return /Error: (.{1,200})$/.exec(message)?.[1] ?? '';
}
