import type { QuickOpenHit } from '../../../protocol/workspace/workspaceFiles.ts';
import { isWebAddress } from '../../kit/requests/openExternal.ts';

/** What the typed text can mean. */
export type FoundRow =
  { kind: 'url'; url: string } | { kind: 'file'; file: QuickOpenHit } | { kind: 'search' };

const LOCAL = /^(localhost|127\.0\.0\.1)(:\d+)?(\/\S*)?$/i;
const HOST = /^([a-z\d-]+\.)+[a-z]{2,}(:\d+)?(\/\S*)?$/i;

/** The web address that the text stands for; null when it is none. */
export function launcherUrlFromQuery(text: string): string | null {
  if (!text || /\s/.test(text)) return null;
  if (isWebAddress(text)) return URL.canParse(text) ? text : null;
  if (LOCAL.test(text)) return `http://${text}`;
  return HOST.test(text) ? `https://${text}` : null;
}

/** Nobody types this to find a file. */
const isClearlyUrl = (text: string) => isWebAddress(text) || /^(localhost|127\.0\.0\.1)([:/]|$)/i.test(text);

/** The rows for a text, and the selected one; -1 while the search may still bring a better one. `files` is undefined as
 *  long as it hasn't answered. */
export function launcherRows(
  text: string,
  { hasWorkspace, files }: { hasWorkspace: boolean; files: QuickOpenHit[] | undefined },
  wantedIndex: number,
): { rows: FoundRow[]; selectedIndex: number } {
  const url = launcherUrlFromQuery(text);
  const isUrl = isClearlyUrl(text);
  const urlRows: FoundRow[] = url ? [{ kind: 'url', url }] : [];
  const fileRows = (files ?? []).map((file): FoundRow => ({ kind: 'file', file }));
  const rows: FoundRow[] = [];
  if (isUrl && url) rows.push(...urlRows, ...fileRows);
  else if (fileRows.length > 0) rows.push(...fileRows);
  else if (files || !hasWorkspace) rows.push(...urlRows);
  if (hasWorkspace && !isUrl) rows.push({ kind: 'search' });
  const isWaiting = !isUrl && hasWorkspace && !files;
  return { rows, selectedIndex: isWaiting ? -1 : Math.min(wantedIndex, rows.length - 1) };
}
