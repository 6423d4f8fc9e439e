import type { GitFileDiff } from '../../../protocol/workspace/git.ts';

/** A line as it is shown. */
export type GitDiffRow =
  | { kind: 'context'; text: string; oldLine: number; newLine: number }
  | { kind: 'added'; text: string; newLine: number }
  | { kind: 'removed'; text: string; oldLine: number }
  /** Stands for unchanged lines that the diff leaves out. */
  | { kind: 'collapsed'; text: string }
  /** A note, such as the function that the lines below belong to. */
  | { kind: 'meta'; text: string };

const HUNK_HEADER = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@(.*)/;

export function parseUnifiedDiff(file: GitFileDiff | null): GitDiffRow[] {
  if (!file) return [];
  if (file.kind === 'untracked') {
    if (!file.diff) return [{ kind: 'meta', text: 'Empty file' }];
    return linesOf(file.diff).map((text, index) => ({ kind: 'added', text, newLine: index + 1 }));
  }
  const rows = readHunks(file.diff);
  if (rows.length > 0) return rows;
  return [{ kind: 'meta', text: file.diff || 'No textual diff is available for this file.' }];
}

function readHunks(diff: string): GitDiffRow[] {
  const rows: GitDiffRow[] = [];
  /** The next lines of both sides, and how many of them the hunk still has. */
  let [oldLine, newLine, oldLeft, newLeft] = [1, 1, 0, 0];
  for (const line of linesOf(diff)) {
    // "\ No newline at end of file" is about the line before it.
    if (line.startsWith('\\')) continue;
    if (oldLeft <= 0 && newLeft <= 0) {
      // Only here a line can belong to a header: inside a hunk, "--- x" is the removed line "-- x".
      if (line.startsWith('diff ')) [oldLine, newLine] = [1, 1];
      const [, oldStart, oldCount = '1', newStart, newCount = '1', context = ''] =
        HUNK_HEADER.exec(line) ?? [];
      if (!oldStart) continue;
      [oldLeft, newLeft] = [Number(oldCount), Number(newCount)];
      // A side without lines names the line before the hunk.
      const nextOld = Number(oldStart) + (oldLeft ? 0 : 1);
      const nextNew = Number(newStart) + (newLeft ? 0 : 1);
      const hidden = Math.min(nextOld - oldLine, nextNew - newLine);
      if (hidden > 0) {
        rows.push({ kind: 'collapsed', text: `${hidden} unmodified ${hidden === 1 ? 'line' : 'lines'}` });
      }
      if (context.trim()) rows.push({ kind: 'meta', text: context.trim() });
      [oldLine, newLine] = [nextOld, nextNew];
    } else if (line.startsWith('+')) {
      rows.push({ kind: 'added', text: line.slice(1), newLine: newLine++ });
      newLeft--;
    } else if (line.startsWith('-')) {
      rows.push({ kind: 'removed', text: line.slice(1), oldLine: oldLine++ });
      oldLeft--;
    } else {
      // Git can be told to leave out the blank before an empty line.
      const text = line.startsWith(' ') ? line.slice(1) : line;
      rows.push({ kind: 'context', text, oldLine: oldLine++, newLine: newLine++ });
      oldLeft--;
      newLeft--;
    }
  }
  return rows;
}

function linesOf(text: string): string[] {
  const lines = text.split(/\r?\n/);
  if (lines.at(-1) === '') lines.pop();
  return lines;
}
