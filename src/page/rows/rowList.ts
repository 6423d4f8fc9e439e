import type { TranscriptRow } from './types.ts';

// Lists and rows are never changed in place, and what stays as it was keeps its identity: a row is drawn again
// only when it is another object.

/** The list with every row changed; null removes the row. */
export function changeRows(
  rows: TranscriptRow[],
  change: (row: TranscriptRow, index: number) => TranscriptRow | null,
): TranscriptRow[] {
  let changed: TranscriptRow[] | undefined;
  for (let index = 0; index < rows.length; index++) {
    const row = rows[index]!;
    const next = change(row, index);
    if (next !== row) changed ??= rows.slice(0, index);
    if (next) changed?.push(next);
  }
  return changed ?? rows;
}

export function removeRows(rows: TranscriptRow[], isRemoved: (row: TranscriptRow) => boolean) {
  return changeRows(rows, row => (isRemoved(row) ? null : row));
}

/** A copy with these fields, or the object itself when it has them already. */
export function withFields<Part extends object>(part: Part, fields: Partial<Part>): Part {
  for (const name in fields) {
    if (part[name] !== fields[name]) return { ...part, ...fields };
  }
  return part;
}
