/*
 * Turns a status text into a change of the transcript's rows. The readings are tried in a fixed
 * order: lasting notice, thinking, announced file edit, known step, and at last a plain status
 * row. The first that fits decides. The helpers below only read the text, while the rows are
 * changed through the imported functions for activities, edits and settling.
 */
import type { ActivityGroup, ActivityItem, TranscriptRow } from './types.ts';
import { addActivity, completeActivityRows } from './activityRows.ts';
import { upsertFileEditProgress, type FileEditProgressUpdate } from './fileEditRows.ts';
import { removeRows } from './rowList.ts';
import { checkpointRows, settleForEditProgress } from './settling.ts';
import {
  editFileName,
  editLabel,
  labelWithBaseName,
  labelWithText,
  listedLabel,
  splitEditText,
} from './toolLabels.ts';

// The service tells in words what it is about to do, before it asks for the tool. Some of these texts become the
// row that the tool's call then takes over; the others are shown as they are.

interface StatusTextOptions {
  /**
   * Names notices and status rows; a text that becomes an edit or an activity ignores it.
   */
  id?: string;
  /** Keeps the text in the transcript as a notice. */
  persist?: boolean;
  /** False: nothing is going on. */
  loading?: boolean;
}

export function applyStatusText(
  rows: TranscriptRow[],
  message: string,
  workspaceName: string,
  { id, persist, loading = true }: StatusTextOptions = {},
): TranscriptRow[] {
  const text = message.trim();
  // Texts without an id share `working`, so a new one takes the place of the last instead of
  // piling up.
  const rowId = id || 'working';
  if (persist) {
    // The old notice goes even when the text is blank, so a blank persisted text clears it.
    const others = removeRows(
      completeActivityRows(rows),
      row =>
        (row.type === 'status' && (row.loading === true || row.id === rowId)) ||
        (row.type === 'notice' && row.id === rowId),
    );
    return text ? [...others, { id: rowId, type: 'notice', text }] : others;
  }
  if (!text) return rows;
  if (/^thinking/i.test(text)) {
    const thinking = withoutTrailingDots(text);
    // A checkpoint keeps exploration open, so thinking between two reads doesn't close their
    // group.
    return [...checkpointRows(rows), { id: id || 'thinking', type: 'status', text: thinking, loading: true }];
  }

  const edit = fileEditProgressFromStatus(text);
  // `settleBeforeTool` would mark the announced edits as completed before this update could reach
  // them.
  if (edit) return upsertFileEditProgress(settleForEditProgress(rows), edit);
  const item = activityItemFromStatus(text, workspaceName);
  if (item) return addActivity(rows, item);

  // When nothing is going on any longer, running activities are completed too.
  const settled = loading ? rows : completeActivityRows(rows);
  const others = removeRows(settled, row => row.id === rowId);
  return [...others, { id: rowId, type: 'status', text: withoutTrailingDots(text), loading }];
}

const withoutTrailingDots = (text: string) => text.replace(/\.+$/, '');

function fileEditProgressFromStatus(text: string): FileEditProgressUpdate | undefined {
  // Both openings give one label: `Preparing file write` becomes `Receiving file write`. No file
  // is known yet at this point.
  const [, announced] = /^(?:Receiving|Preparing) (edit|file write)$/.exec(text) ?? [];
  if (announced) {
    const tool = announced === 'edit' ? 'search_replace' : 'write_file';
    return { tool, label: `Receiving ${announced}`, beginsReception: true };
  }
  // The `s` flag lets the rest contain line breaks. `Editing` alone doesn't match and ends as a
  // plain status.
  const [, verb, rest] = /^(Editing|Writing) (.+)$/s.exec(text) ?? [];
  if (!verb || !rest) return undefined;
  return {
    tool: verb === 'Editing' ? 'search_replace' : 'write_file',
    label: editLabel(verb, rest),
    fileName: editFileName(rest),
    filePath: splitEditText(rest).path,
  };
}

/** By their beginnings, in the order in which they are tried. */
const stepByBeginning: [
  beginning: string,
  kind: string,
  group: ActivityGroup,
  label: (rest: string, workspaceName: string) => string,
][] = [
  ['Reading', 'read_file', 'explore', path => labelWithBaseName('Read', path)],
  ['Listing', 'list_dir', 'explore', listedLabel],
  ['Searching files', 'glob_file_search', 'explore', query => labelWithText('Search files', query)],
  [
    'Fetching',
    'web_fetch',
    'explore',
    address => (address && address !== 'web page' ? `Fetched ${address}` : 'Fetched web page'),
  ],
  ['Finding', 'glob_file_search', 'explore', path => labelWithBaseName('Found', path)],
  ['Grep', 'grep', 'explore', query => labelWithText('Grep', query)],
  ['Searching', 'grep', 'explore', path => labelWithBaseName('Searched', path)],
  ['Calling MCP', 'mcp_tool', null, name => `Called MCP ${name}`],
];

/** These say nothing without what follows them. */
const incompleteSteps = ['Reading', 'Finding', 'Searching', 'Calling MCP'];

function activityItemFromStatus(text: string, workspaceName: string): ActivityItem | undefined {
  // Order matters where beginnings overlap: `Searching files foo` must meet `Searching files`
  // first, or it would become a grep with the rest `files foo`.
  for (const [beginning, kind, group, label] of stepByBeginning) {
    const isWhole = text === beginning && !incompleteSteps.includes(beginning);
    // The space keeps longer words out, so `Readings` is no `Reading`. `Listing` alone counts as a
    // step, while `Reading` alone falls through to a status row.
    if (!isWhole && !text.startsWith(`${beginning} `)) continue;
    const rest = text.slice(beginning.length).trim();
    return { kind, group, label: label(rest, workspaceName), streaming: false };
  }
  return undefined;
}
