import { orderedBranches } from '../../workbench/gitReview/branches.ts';
import { BranchMenu } from './BranchMenu.tsx';
import { branchLabel, linkedWorktreeName, worktreeLabels } from './gitTexts.ts';
import { useWorkspaceMenu } from './useWorkspaceMenu.ts';
import { useWorkspaceStatus } from './useWorkspaceStatus.ts';
import { WorkInMenu } from './WorkInMenu.tsx';
import { SwitchBranch, WorkspaceMenu, type SwitchBranchProps } from './WorkspaceMenu.tsx';
import { WorkspacePickers } from './WorkspacePickers.tsx';

interface WorkspaceChoiceProps extends SwitchBranchProps {
  workspaceRoot: string;
  projectRoot?: string;
  /** The next conversation begins in a new worktree, which starts from this branch. */
  newWorktreeBaseBranch?: string;
  onOpenWorktree(path: string, label: string): Promise<unknown>;
  onSelectNewWorktree(branch: string): void;
  onNewWorktreeBaseBranchChange(branch: string): void;
}

/** Where the next conversation will work, and on which branch. */
export function WorkspaceChoice(props: WorkspaceChoiceProps) {
  // Nothing of one folder may be shown for another.
  return <Choice key={props.workspaceRoot} {...props} />;
}

function Choice(props: WorkspaceChoiceProps) {
  const { workspaceRoot, projectRoot, busy, dirty, newWorktreeBaseBranch, onBranchChanged } = props;
  const status = useWorkspaceStatus(workspaceRoot, { projectRoot, watched: false, waits: false });
  const menu = useWorkspaceMenu<'where' | 'branch'>(status);
  const { snapshot, worktrees, readError } = status;
  if (snapshot ? !snapshot.isRepository : readError) return null;

  const { branches = [], defaultBranch, currentBranch } = snapshot ?? {};
  const startBranch = newWorktreeBaseBranch || undefined;
  const labels = worktreeLabels(worktrees);
  const openKind = menu.state?.target;
  const whereLabel = startBranch ? 'New worktree' : (linkedWorktreeName(worktrees) ?? 'Local');
  const branchMenuTitle = startBranch ? 'Start from' : 'Switch branch';

  const openWorktree = (path: string) =>
    void menu.change(() => props.onOpenWorktree(path, labels.get(path)!), 'Failed to open the worktree.');
  const selectNewWorktree = () => {
    if (!startBranch && currentBranch) props.onSelectNewWorktree(currentBranch);
    menu.close();
  };
  const selectStart = (branch: string) => {
    if (menu.pending || busy) return;
    if (branch !== startBranch) props.onNewWorktreeBaseBranchChange(branch);
    menu.close();
  };
  return (
    <>
      <WorkspacePickers
        ready={snapshot !== null}
        whereLabel={whereLabel}
        isLocal={whereLabel === 'Local'}
        branchLabel={startBranch ?? branchLabel(snapshot)}
        branchesDisabled={branches.length === 0}
        openKind={openKind}
        onOpen={menu.open}
      />
      <WorkspaceMenu menu={menu} label={openKind === 'where' ? 'Work in' : branchMenuTitle}>
        {openKind === 'where' ? (
          <WorkInMenu
            worktrees={worktrees}
            labels={labels}
            isChoosingStart={startBranch !== undefined}
            pending={menu.pending}
            newWorktreeDisabled={busy !== '' || menu.pending || branches.length === 0}
            blockedReason={busy}
            error={menu.error}
            onClose={menu.close}
            onOpenWorktree={openWorktree}
            onSelectNewWorktree={selectNewWorktree}
          />
        ) : startBranch ? (
          <BranchMenu
            title={branchMenuTitle}
            branches={orderedBranches({ branches, currentBranch: startBranch, defaultBranch })}
            currentBranch={startBranch}
            defaultBranch={defaultBranch}
            pending={menu.pending}
            blocked={menu.pending || busy !== ''}
            blockedReason={busy}
            error={menu.error}
            selectedLabel="Starting point"
            onSelect={selectStart}
          />
        ) : (
          <SwitchBranch {...{ menu, status, busy, dirty, onBranchChanged }} />
        )}
      </WorkspaceMenu>
    </>
  );
}
