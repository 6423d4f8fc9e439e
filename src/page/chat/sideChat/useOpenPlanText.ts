import { useEffect, useMemo, useState } from 'react';
import { applyPlanText } from '../../rows/liveTranscript.ts';
import type { PlanRow, TranscriptRow } from '../../rows/types.ts';

/** The same rows, where the plan that waits for the user's decision says what its file says by now. */
export function useOpenPlanText(
  rows: TranscriptRow[],
  workspaceRoot: string,
  workspaceVersion: number,
): TranscriptRow[] {
  const plan = rows.findLast((row): row is PlanRow => row.type === 'plan_created');
  const isOpen = plan?.approvalStatus === 'pending';
  const { id = '', artifact } = plan ?? {};
  const relativePath = artifact?.path ?? '';
  const [saved, setSaved] = useState({ id: '', text: '' });
  useEffect(() => {
    if (!isOpen || !relativePath) return;
    let isOver = false;
    orvanteelDesktop.readWorkspaceFile({ workspaceRoot, relativePath }).then(
      ({ content, truncated }) => {
        if (isOver || truncated) return;
        setSaved(known => (known.id === id && known.text === content ? known : { id, text: content }));
      },
      // It may have been deleted; the card still has its text.
      () => {},
    );
    return () => void (isOver = true);
  }, [isOpen, id, relativePath, workspaceRoot, workspaceVersion]);
  return useMemo(() => (saved.id ? applyPlanText(rows, saved.id, saved.text) : rows), [rows, saved]);
}
