interface Row {
  type: string;
  id?: unknown;
}

/** Whether the row tells that a summary stands in the history for what came before. */
export function isSummaryNotice({ type, id }: Row): boolean {
  return type === 'notice' && typeof id === 'string' && (id === 'summary' || id.startsWith('summary:'));
}

/**
 * The rows before `end`. A notice that would go with the others moves before the first question that the history still
 * has: only those behind it can be changed.
 */
export function cutTranscript<AnyRow extends Row>(
  rows: AnyRow[],
  end: number,
  isInHistory: (row: AnyRow) => boolean,
): AnyRow[] {
  const kept = rows.slice(0, end);
  const notice = rows.slice(end).findLast(isSummaryNotice);
  if (!notice) return kept;
  const first = kept.findIndex(row => row.type === 'ask' && isInHistory(row));
  return kept.toSpliced(first === -1 ? end : first, 0, notice);
}
