import { useState } from 'react';
import { useAppStore } from '../../state/app/useApp.ts';

/** What can be done to the workspace, from the overview and from the welcome screen. */
export function useWorkspaceActions() {
  const app = useAppStore();
  const [actions] = useState(() => ({
    onBranchChanged: () => void app.files.reload(),
    onOpenChanges: app.workbench.openChanges,
    onOpenWorktree: app.actions.openWorktreeConversation,
    onSelectNewWorktree: app.selection.selectNewWorktree,
    onNewWorktreeBaseBranchChange: app.selection.changeNewWorktreeBaseBranch,
  }));
  return actions;
}
