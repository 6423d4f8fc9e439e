import { plainErrorText } from '../text/plainErrorText.ts';

/** What the main process said, without the channel that it came through; the fallback when that is nothing. */
export function invokeErrorMessage(error: unknown, fallback = 'Request failed.'): string {
  if (!(error instanceof Error)) return fallback;
  const said = error.message.replace(/^Error invoking remote method '[^']*': /, '').trim();
  const plain = plainErrorText(said);
  return (plain === said ? said.replace(/^\w*Error: ?/, '') : plain).trim() || fallback;
}
