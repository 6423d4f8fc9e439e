import { structuredPatch, type StructuredPatchHunk } from 'diff';
import type { FileEditPreview, FileEditRecord } from '../../../protocol/conversation/toolCalls.ts';
import { cutText } from '../../../protocol/values/values.ts';

const FILE_EDIT_DIFF_MAX_INPUT_CHARS = 2_000_000;
const FILE_EDIT_DIFF_TIMEOUT_MS = 150;
const FILE_EDIT_DIFF_MAX_EDIT_LENGTH = 2000;
const CONTEXT_LINES_PER_SIDE = 2;
const FILE_EDIT_MAX_PERSISTED_ROWS = 400;
const FILE_EDIT_MAX_ROW_CHARS = 500;

type Row = FileEditPreview['rows'][number];

/** An edit as rows to be shown. It is stored with the conversation, so its size has limits. */
export function buildFileEditPreview(record: FileEditRecord): FileEditPreview {
  const { filePath, appliedAt } = record;
  const beforeText = record.beforeText ?? '';
  const afterText = record.afterText ?? '';
  const action = record.afterText === null ? 'deleted' : record.beforeText === null ? 'created' : 'edited';
  const title = { deleted: 'Deleted file', created: 'Created file', edited: 'Edited file' }[action];
  const hunks =
    beforeText.length + afterText.length <= FILE_EDIT_DIFF_MAX_INPUT_CHARS &&
    findHunks(beforeText, afterText);
  if (!hunks) {
    const unknown = { added: null, removed: null, rows: [], truncated: true, diffUnavailable: true };
    return { filePath, action, title, ...unknown, appliedAt };
  }

  const allRows = patchRows(hunks, filePath);
  const rows = allRows.slice(0, FILE_EDIT_MAX_PERSISTED_ROWS);
  const omittedRows = allRows.length - rows.length;
  const shortenedRows = rows.filter(isTooLong).length;
  const count = (kind: string) => allRows.filter(row => row.kind === kind && row.line !== undefined).length;
  return {
    filePath,
    action,
    title,
    added: count('add'),
    removed: count('remove'),
    ...(omittedRows > 0 && { omittedRows }),
    rows: rows.map(row =>
      isTooLong(row) ? { ...row, text: `${cutText(row.text, FILE_EDIT_MAX_ROW_CHARS - 1)}…` } : row,
    ),
    truncated: omittedRows > 0 || shortenedRows > 0,
    ...(shortenedRows > 0 && { shortenedRows }),
    appliedAt,
  };
}

/** Undefined when it would take too long. */
function findHunks(beforeText: string, afterText: string): StructuredPatchHunk[] | undefined {
  // With nothing to compare there is no limit to the lines.
  if (!beforeText !== !afterText) {
    const lines = (beforeText || afterText).replace(/\n$/, '').split('\n');
    const sign = beforeText ? '-' : '+';
    const [oldLines, newLines] = beforeText ? [lines.length, 0] : [0, lines.length];
    return [{ oldStart: 1, oldLines, newStart: 1, newLines, lines: lines.map(line => sign + line) }];
  }
  return structuredPatch('', '', beforeText, afterText, undefined, undefined, {
    context: CONTEXT_LINES_PER_SIDE,
    timeout: FILE_EDIT_DIFF_TIMEOUT_MS,
    maxEditLength: FILE_EDIT_DIFF_MAX_EDIT_LENGTH,
  })?.hunks;
}

function patchRows(hunks: StructuredPatchHunk[], filePath: string): Row[] {
  if (hunks.length === 0) {
    // Nothing to compare, as in an empty file: what is left of a diff are the names above it.
    return [
      { kind: 'remove', text: `--- ${filePath}` },
      { kind: 'add', text: `+++ ${filePath}` },
    ];
  }
  return hunks.flatMap((hunk, index) => {
    const { oldStart, oldLines, newStart, newLines } = hunk;
    const text = `@@ -${oldStart},${oldLines} +${newStart},${newLines} @@`;
    return index === 0 ? hunkRows(hunk) : [{ kind: 'hunk', text }, ...hunkRows(hunk)];
  });
}

/** Parts of the file that are apart make hunks of their own, so no long run of unchanged lines comes up here. */
function hunkRows({ lines, oldStart, newStart }: StructuredPatchHunk): Row[] {
  let oldLine = oldStart;
  let newLine = newStart;
  return lines.flatMap(text => {
    // Only says that the file's last line has no line break.
    if (text.startsWith('\\')) return [];
    if (text.startsWith('+')) return [{ kind: 'add', text, line: newLine++ }];
    if (text.startsWith('-')) return [{ kind: 'remove', text, line: oldLine++ }];
    oldLine++;
    return [{ kind: 'context', text, line: newLine++ }];
  });
}

const isTooLong = ({ text }: Row) => text.length > FILE_EDIT_MAX_ROW_CHARS;
