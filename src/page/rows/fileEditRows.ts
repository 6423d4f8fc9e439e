/*
 * Keeps a file edit as one row of the transcript while news of it arrives, then swaps that row for
 * a diff or a failure. upsertFileEditProgress looks for the row that the news belongs to and
 * merges into it, or adds a new one; finishFileEdit replaces the row in place, and from then on
 * its callKey holds off late news. The settling functions deal with rows that no result has
 * reached. Rows are matched by kind, callKey and normalized path, so these must be worked out the
 * same way at each step.
 */
import type { FileEditLine, FileEditPreview } from '../../protocol/conversation/toolCalls.ts';
import type {
  CallMarks,
  DiffLine,
  DiffRow,
  FileEditKind,
  FileEditProgressRow,
  TranscriptRow,
} from './types.ts';
import { nextFileEditRowId } from './rowIds.ts';
import { changeRows, withFields } from './rowList.ts';
import { failedActivityRow, type RowMarks } from './toolLabels.ts';

// The service announces an edit, and often sends much of it, before it says which tool call it belongs to. Until
// then its row is provisional.

export interface FileEditProgressUpdate extends CallMarks {
  tool?: string;
  /**
   * Counts when tool is empty; with neither, the edit is taken for 'write_file'.
   */
  kind?: FileEditKind;
  /** The provisional row that the tool call belongs to. */
  provisionalId?: string;
  filePath?: string;
  fileName?: string;
  label?: string;
  receivedChars?: number;
  lines?: FileEditLine[];
  preview?: FileEditPreview;
  status?: FileEditProgressRow['status'];
  /**
   * Lets a new row appear although a diff of the same kind is already shown. The row remembers it
   * in receptionStarted.
   */
  beginsReception?: boolean;
  /** The path is known for certain, and not only as far as it has been received. */
  preferFilePath?: boolean;
}

export function upsertFileEditProgress(
  rows: TranscriptRow[],
  update: FileEditProgressUpdate,
): TranscriptRow[] {
  const kind = fileEditKind(update.tool || update.kind);
  const { callKey } = update;
  // The edit is over, and this comes late.
  if (callKey && rows.some(row => row.type !== 'file_edit_progress' && row.callKey === callKey)) return rows;

  const filePath = normalizeEditPath(update.filePath || update.fileName);
  const target = findProgressRow(rows, { kind, callKey, filePath, provisionalId: update.provisionalId });
  if (target) {
    const merged = mergeFileEditProgress(target, update, filePath);
    return changeRows(rows, row => (row === target ? merged : row));
  }
  // Without a call id it can only be news of an edit that is already shown under its own.
  const isNewsOfKnownEdit =
    !callKey &&
    rows.some(
      row =>
        (row.type === 'file_edit_progress' && row.kind === kind && row.callKey) ||
        (row.type === 'diff' && row.kind === kind && !update.beginsReception),
    );
  // A progress row with a callKey holds back even a new announcement of its kind, a diff just news
  // that begins no reception. Without this, a late scrap of text would open a second row for the
  // same edit.
  if (isNewsOfKnownEdit) return rows;
  return [...rows, newFileEditProgressRow(update, kind, filePath)];
}

interface EditIdentity {
  kind: FileEditKind;
  callKey?: string;
  /** May be empty. */
  filePath: string;
  provisionalId?: string;
}

function findProgressRow(
  rows: TranscriptRow[],
  { kind, callKey, filePath, provisionalId }: EditIdentity,
): FileEditProgressRow | undefined {
  const candidates = rows.filter(
    row => row.type === 'file_edit_progress' && row.kind === kind,
  ) as FileEditProgressRow[];
  // The surest match goes first: the row of this very call, then the provisional row that the
  // caller names, unless another call has claimed it.
  if (callKey) {
    const own =
      candidates.find(row => row.callKey === callKey) ??
      (provisionalId && candidates.find(row => row.id === provisionalId && row.provisional && !row.callKey));
    if (own) return own;
  }
  const isUnfinished = (row: FileEditProgressRow) => row.status !== 'completed';
  // With a callKey, a provisional row may be taken even when completed, but a row bound to another
  // call may not, so two calls on one path stay apart. Without a callKey, an unfinished bound row
  // will do.
  const samePath =
    filePath &&
    candidates.findLast(
      row =>
        (isUnfinished(row) || (callKey && row.provisional)) &&
        (!callKey || row.provisional || !row.callKey) &&
        normalizeEditPath(row.filePath) === filePath,
    );
  if (samePath) return samePath;
  // Next comes a provisional row that no path speaks against, because the row or the news does not
  // know one yet.
  const withoutOtherPath = candidates.findLast(
    row => (callKey || isUnfinished(row)) && row.provisional && (!filePath || !row.filePath),
  );
  // A call that finds nothing by now gets a row of its own; the guess below is just for news
  // without a call id.
  if (withoutOtherPath || callKey) return withoutOtherPath;
  // Here both paths are known and differ, as when 'src/a' has grown to 'src/a.ts'. A single
  // announced row must be the one meant; with two, it could be either, so none is taken.
  const announced = candidates.filter(row => row.provisional && row.receptionStarted && isUnfinished(row));
  return announced.length === 1 ? announced[0] : undefined;
}

function newFileEditProgressRow(
  update: FileEditProgressUpdate,
  kind: FileEditKind,
  filePath: string,
): FileEditProgressRow {
  const id = nextFileEditRowId();
  return {
    id,
    key: id,
    type: 'file_edit_progress',
    status: update.status === 'completed' ? 'completed' : 'in_progress',
    kind,
    ...marksOf(update),
    provisional: !update.callKey,
    receptionStarted: update.beginsReception === true,
    filePath,
    label: update.label?.trim() ?? '',
    ...(typeof update.receivedChars === 'number' && { receivedChars: update.receivedChars }),
    lines: update.lines ?? [],
    ...(update.preview && { preview: update.preview }),
  };
}

function mergeFileEditProgress(
  row: FileEditProgressRow,
  update: FileEditProgressUpdate,
  filePath: string,
): FileEditProgressRow {
  // A bound row that is completed stays so. A completed provisional row goes back to 'in_progress'
  // when more news comes, unless that news completes it again.
  const isCompleted = (row.status === 'completed' && !row.provisional) || update.status === 'completed';
  const { receivedChars, lines, preview } = update;
  // Fields are merged so that sparse news takes nothing away: an empty label or list of lines
  // keeps the old one, while a receivedChars of 0 does count. Once a callKey has come, the row is
  // not provisional again.
  return withFields(row, {
    status: isCompleted ? 'completed' : 'in_progress',
    ...marksOf(update),
    provisional: !update.callKey && row.provisional,
    receptionStarted: row.receptionStarted || update.beginsReception === true,
    filePath:
      update.preferFilePath && filePath
        ? filePath
        : preferLongerPath(normalizeEditPath(row.filePath), filePath),
    label: update.label?.trim() || row.label,
    receivedChars: typeof receivedChars === 'number' ? receivedChars : row.receivedChars,
    lines: lines?.length ? lines : row.lines,
    preview: preview ?? row.preview,
  });
}

/**
 * The marks go together or not at all: spreading the empty object leaves the marks that a row
 * already has.
 */
const marksOf = ({ callKey, toolId, toolCallId }: CallMarks): CallMarks =>
  callKey ? { callKey, toolId, toolCallId } : {};

interface FileEditResult {
  tool?: string;
  kind?: FileEditKind;
  callKey?: string;
  filePath?: string;
  error?: string;
}

/** Turns the progress of an edit into its diff, or into its failure. */
export function finishFileEdit(rows: TranscriptRow[], result: FileEditResult): TranscriptRow[] {
  const kind = fileEditKind(result.tool || result.kind);
  const { callKey } = result;
  const filePath = normalizeEditPath(result.filePath);
  const isOfKind = (row: TranscriptRow): row is FileEditProgressRow =>
    row.type === 'file_edit_progress' && row.kind === kind;
  // A result with a callKey must find its own row and never falls back to a path. Without one, the
  // latest unfinished row of the kind is taken, and of the path if that is known.
  const index = callKey
    ? rows.findIndex(row => isOfKind(row) && row.callKey === callKey)
    : rows.findLastIndex(
        row =>
          isOfKind(row) &&
          row.status !== 'completed' &&
          (!filePath || normalizeEditPath(row.filePath) === filePath),
      );
  if (index === -1) return rows;

  const target = rows[index] as FileEditProgressRow;
  const tool = result.tool || kind;
  const finished: TranscriptRow = result.error
    ? {
        ...failedActivityRow(target, tool, { file_path: target.filePath }, result.error, 'workspace'),
        fileEditFailure: true,
      }
    : fileEditDiffRow(target, tool, target.preview, target.filePath);

  // Announcements that never became an edit of their own belonged to this one.
  const previous = rows.findLastIndex((row, at) => at < index && isBoundFileEditRow(row));
  // Rows bound to other calls fence off the clearing. With bound A, empty P, bound B and empty Q
  // of one kind, finishing A removes P and leaves Q, as B lies between; finishing B removes both.
  const next = rows.findIndex((row, at) => at > index && isBoundFileEditRow(row));
  return changeRows(rows, (row, at) => {
    if (at === index) return finished;
    const isNear = at > previous && (next === -1 || at < next);
    return isNear && isOfKind(row) && isEmptyProvisionalEditRow(row) ? null : row;
  });
}

export function markFileEditRowsCompleted(rows: TranscriptRow[]): TranscriptRow[] {
  return changeRows(rows, row =>
    row.type === 'file_edit_progress' ? withFields(row, { status: 'completed' }) : row,
  );
}

/** Edits whose result never came keep what was received of them, or a notice. */
export function settleFileEditRows(rows: TranscriptRow[]): TranscriptRow[] {
  return changeRows(markFileEditRowsCompleted(rows), row => {
    if (row.type !== 'file_edit_progress' || hasText(row)) return row;
    const { id, callKey, toolId, toolCallId, filePath } = row;
    // With neither a call nor a preview there is nothing to report, so a provisional row goes.
    // This comes after the check for text, which keeps a row that has received some.
    if (!callKey && !row.preview) return row.provisional ? null : row;
    const text = `Edit result unavailable${filePath && `: ${filePath}`}`;
    // The notice keeps the id and the marks of the row, so upsertFileEditProgress still sees that
    // this call is over.
    return { id, callKey, toolId, toolCallId, type: 'notice', text };
  });
}

/** Announced edits that nothing came of, behind the last edit that is known. */
export function dropOrphanProvisionalEdits(rows: TranscriptRow[]): TranscriptRow[] {
  // Without a bound row this is -1, and empty announcements anywhere in the list go.
  const lastBound = rows.findLastIndex(isBoundFileEditRow);
  return changeRows(rows, (row, index) =>
    index > lastBound && row.type === 'file_edit_progress' && isEmptyProvisionalEditRow(row) ? null : row,
  );
}

const hasText = (row: FileEditProgressRow) => row.lines.some(({ text }) => text?.trim());

/**
 * A path, a label or a count of characters does not save a row from being dropped; a call, a
 * preview or text that is not blank does.
 */
const isEmptyProvisionalEditRow = (row: FileEditProgressRow) =>
  row.provisional && !row.callKey && !row.preview && !hasText(row);

const isBoundFileEditRow = (row: TranscriptRow) =>
  Boolean(row.callKey) &&
  (row.type === 'file_edit_progress' ||
    row.type === 'diff' ||
    (row.type === 'tool_activity' && row.fileEditFailure === true));

const diffTypeByKind: Record<string, DiffLine['type']> = { add: 'add', remove: 'del', context: 'context' };

export function fileEditDiffRow(
  { id, callKey, toolId, toolCallId }: RowMarks,
  tool: string,
  preview?: FileEditPreview,
  filePath?: string,
): DiffRow {
  const path = normalizeEditPath(preview?.filePath || filePath);
  // Must come before the lines are built: an unusable preview yields no lines and null counts, not
  // a count of 0, and is also reported as truncated.
  const diffUnavailable = !preview || preview.diffUnavailable === true || hasOnlyFileNames(preview, path);
  // Rows without text are left out. One leading sign or space is cut, so '+new' becomes 'new'; a
  // hunk header turns into a gap.
  const diffLines = diffUnavailable
    ? []
    : preview.rows
        .filter(({ text }) => text)
        .map(({ kind, text, line }) => ({
          type: diffTypeByKind[kind] ?? 'gap',
          content: kind === 'hunk' ? '… code omitted …' : text.replace(/^[ +-]/, ''),
          lineNumber: line,
        }));
  const truncated = diffUnavailable || preview.truncated === true;
  return {
    id,
    callKey,
    toolId,
    toolCallId,
    type: 'diff',
    status: 'completed',
    kind: fileEditKind(tool),
    filePath: path,
    language: path,
    code: '',
    applyDisabled: true,
    diffContent: {
      filename: path,
      isNewFile: preview?.action === 'created',
      diffLines,
      added: diffUnavailable ? null : preview.added,
      removed: diffUnavailable ? null : preview.removed,
      truncated,
      omittedRows: preview?.omittedRows,
      shortenedRows: preview?.shortenedRows,
      diffUnavailable,
      noChanges: preview?.action === 'edited' && !truncated && diffLines.length === 0,
    },
  };
}

/** A diff that starts with the names of the files was never split into numbered lines. */
function hasOnlyFileNames({ rows }: FileEditPreview, path: string) {
  // A changed line may look like a header too: removing '-- a.ts' gives '--- a.ts'. Its line
  // number tells it apart.
  const hasHeader = (start: string) =>
    rows.some(({ line, text }) => line === undefined && text?.startsWith(start) && text.includes(path));
  // The check for an empty path is needed because any text includes the empty string.
  return path !== '' && hasHeader('--- ') && hasHeader('+++ ');
}

export function fileEditKind(tool: string | undefined): FileEditKind {
  return /search_replace|str_replace/i.test(tool ?? '') ? 'search_replace' : 'write_file';
}

/** Empty for the words that stand for a path not yet known. */
function normalizeEditPath(path: string | undefined): string {
  // For example, '.\src\a.ts' becomes 'src/a.ts'. Paths are compared as plain strings, so both
  // sides have to pass through here.
  const normalized = (path ?? '').trim().replaceAll('\\', '/').replace(/^\.\//, '');
  return /^(unknown )?file$/i.test(normalized) ? '' : normalized;
}

/** A path arrives bit by bit; on a tie the new one counts. */
function preferLongerPath(known: string, received: string) {
  // Depth decides before length. 'src/a' against 'src/a.ts' ties at two parts, and 5 - 8 is
  // negative, so the received path wins. An empty received path loses to a known one.
  const byDepth = known.split('/').length - received.split('/').length;
  return (byDepth || known.length - received.length) > 0 ? known : received;
}
