/*
 * Shows the review panel for one repository and writes the last thing the panel reported into an
 * output. When the window gains focus, a counter goes up and reaches the panel as a new refresh
 * token.
 */
import { useEffect, useReducer, useState } from 'react';
import { TooltipLayer } from '../../src/page/kit/overlays/TooltipLayer.tsx';
import { GitReviewPanel } from '../../src/page/workbench/gitReview/GitReviewPanel.tsx';
import './Review.css';

/** The review of the repository whose folder, URI-encoded, follows "review/" in the address. */
export function Review() {
  // Split first and decoded afterwards, so that encoded strokes stay part of the folder. A third
  // part of "running" poses as a working agent, and "unsaved" as an editor with changes in a.ts.
  const [, root = '', state] = location.hash.split('/').map(decodeURIComponent);
  const [refreshToken, refresh] = useReducer((count: number) => count + 1, 0);
  const [lastEvent, setLastEvent] = useState('');
  useEffect(() => {
    // React keeps the dispatch function the same between renders, so the cleanup removes the very
    // listener that was added. The event it receives as an action is ignored by the reducer.
    addEventListener('focus', refresh);
    return () => removeEventListener('focus', refresh);
  }, []);
  return (
    <div className="gallery-review">
      <GitReviewPanel
        workspaceRoot={root}
        workspaceName={root.slice(root.lastIndexOf('/') + 1)}
        refreshToken={refreshToken}
        agentRunning={state === 'running'}
        hasUnsavedEditorChanges={state === 'unsaved'}
        unsavedPaths={state === 'unsaved' ? ['a.ts'] : []}
        onOpenFile={path => setLastEvent(`Open ${path}`)}
        onFilesDiscarded={paths => setLastEvent(`Discarded ${paths.join(', ')}`)}
        onWorkingTreeChanged={() => setLastEvent('Working tree changed')}
        onRepositoryInitialized={() => setLastEvent('Repository initialized')}
      />
      <output>{lastEvent}</output>
      <TooltipLayer />
    </div>
  );
}
