import { useState, type MouseEvent } from 'react';
import { PopupMenu } from '../../kit/overlays/PopupMenu.tsx';
import { totalStats } from '../../kit/controls/totalStats.ts';
import { useContextMenu } from '../../kit/overlays/useContextMenu.ts';
import { orderedBranches } from '../../workbench/gitReview/branches.ts';
import { BranchMenu } from './BranchMenu.tsx';
import { branchHolders, workspaceErrorText, worktreeLabels } from './gitTexts.ts';
import { OverviewPane, type OverviewPaneProps } from './OverviewPane.tsx';
import { useWorkspaceStatus } from './useWorkspaceStatus.ts';
import { WorkInMenu } from './WorkInMenu.tsx';
import { WorkspacePickers } from './WorkspacePickers.tsx';

interface WorkspaceStatusProps extends Pick<
  OverviewPaneProps,
  | 'remoteSessionId'
  | 'codexAccounts'
  | 'sideChats'
  | 'tasks'
  | 'onOpenChanges'
  | 'onOpenSideChat'
  | 'onDeleteSideChat'
  | 'onOpenTask'
  | 'onStopTask'
> {
  workspaceRoot: string;
  /** Something is going on in the workspace that a switch would disturb. */
  busy: boolean;
  /** An editor holds unsaved changes. */
  dirty: boolean;
  /** The conversation in it is still on its way. */
  opening?: boolean;
  /** Shows where the next conversation will work, instead of the overview. */
  welcome?: boolean;
  /** The next conversation begins in a new worktree, which starts from this branch. */
  newWorktreeBaseBranch?: string;
  onOpenWorktree?(path: string, label: string): Promise<unknown>;
  onSelectNewWorktree?(branch: string): void;
  onNewWorktreeBaseBranchChange?(branch: string): void;
  onBranchChanged(): void;
}

/** Git's view of the workspace, as the overview or as the pickers of the welcome screen. */
export function WorkspaceStatus(props: WorkspaceStatusProps) {
  // Nothing of one folder may be shown for another.
  return <Status key={`${props.welcome} ${props.workspaceRoot}`} {...props} />;
}

function Status(props: WorkspaceStatusProps) {
  const { workspaceRoot, busy, dirty, opening = false, welcome = false, newWorktreeBaseBranch } = props;
  const status = useWorkspaceStatus(workspaceRoot, { watched: !welcome, waits: opening });
  const { snapshot, worktrees, readError } = status;
  const [changeError, setChangeError] = useState('');
  const error = changeError || readError;
  const [pending, setPending] = useState(false);
  const menu = useContextMenu<'where' | 'branch'>();

  const labels = worktreeLabels(worktrees);
  const current = worktrees.find(worktree => worktree.current);
  const worktreeName = current && current !== worktrees[0] ? labels.get(current.path) : undefined;
  const isChoosingStart = welcome && Boolean(newWorktreeBaseBranch);
  const selectedBranch = (isChoosingStart && newWorktreeBaseBranch) || snapshot?.currentBranch;
  const branchLabel = selectedBranch ?? (snapshot?.isRepository ? 'No branch' : 'Workspace');
  const whereLabel = isChoosingStart ? 'New worktree' : (worktreeName ?? 'Local');
  const branches = snapshot?.branches ?? [];
  const entries = snapshot?.entries ?? [];
  const blockedReason = isChoosingStart
    ? ''
    : (busy && 'Wait for current operations to finish.') ||
      (dirty && 'Save or close unsaved editors first.') ||
      (entries.length > 0 && 'Commit or stash changes to switch branches.') ||
      '';
  const blocked = pending || busy || blockedReason !== '';

  const openMenu = (event: MouseEvent<HTMLElement>, kind: 'where' | 'branch') => {
    if (pending) return;
    setChangeError('');
    void status.refresh();
    menu.open(event, kind, 'element');
  };
  /** Closes the menu when it has worked, and otherwise shows there what went wrong. */
  const change = async (action: () => Promise<unknown>, failure: string) => {
    setPending(true);
    setChangeError('');
    try {
      await action();
      menu.close();
    } catch (reason) {
      setChangeError(workspaceErrorText(reason, failure));
    }
    setPending(false);
  };
  const selectBranch = (branch: string) => {
    if (blocked) return;
    if (branch === selectedBranch) return menu.close();
    if (isChoosingStart) {
      props.onNewWorktreeBaseBranchChange?.(branch);
      return menu.close();
    }
    void change(async () => {
      await status.switchBranch(branch);
      props.onBranchChanged();
    }, `Failed to switch to ${branch}.`);
  };
  const openWorktree = (path: string) =>
    void change(async () => props.onOpenWorktree?.(path, labels.get(path)!), 'Failed to open the worktree.');
  const selectNewWorktree = () => {
    if (!isChoosingStart && selectedBranch) props.onSelectNewWorktree?.(selectedBranch);
    menu.close();
  };

  const openKind = menu.state?.target;
  const branchMenuTitle = isChoosingStart ? 'Start from' : 'Switch branch';
  return (
    <>
      {!welcome ? (
        <OverviewPane
          {...props}
          worktreeName={worktreeName}
          branchLabel={branchLabel}
          branchesDisabled={pending || !snapshot?.isRepository || branches.length === 0}
          branchMenuOpen={openKind === 'branch'}
          changeCount={snapshot && entries.length}
          totals={totalStats(
            entries.flatMap(({ stagedStats, unstagedStats }) => [stagedStats, unstagedStats]),
          )}
          error={openKind ? '' : error}
          onOpenBranches={event => openMenu(event, 'branch')}
        />
      ) : (
        (snapshot ? snapshot.isRepository : !readError) && (
          <WorkspacePickers
            ready={snapshot !== null}
            whereLabel={whereLabel}
            isLocal={whereLabel === 'Local'}
            branchLabel={branchLabel}
            branchesDisabled={branches.length === 0}
            openKind={openKind}
            onOpen={openMenu}
          />
        )
      )}
      {menu.state && (
        <PopupMenu
          {...menu.state}
          role="dialog"
          label={openKind === 'branch' ? branchMenuTitle : 'Work in'}
          width={300}
          estimatedHeight={openKind === 'branch' ? 420 : 400}
          onDismiss={() => {
            if (!pending) menu.close();
          }}
        >
          {openKind === 'branch' ? (
            <BranchMenu
              title={branchMenuTitle}
              branches={orderedBranches({
                branches,
                currentBranch: selectedBranch,
                defaultBranch: snapshot?.defaultBranch,
              })}
              currentBranch={selectedBranch}
              defaultBranch={snapshot?.defaultBranch}
              pending={pending}
              blocked={blocked}
              blockedReason={blockedReason}
              error={error}
              selectedLabel={isChoosingStart ? 'Starting point' : 'Current branch'}
              heldBy={isChoosingStart ? undefined : branchHolders(worktrees, labels)}
              onSelect={selectBranch}
            />
          ) : (
            <WorkInMenu
              worktrees={worktrees}
              labels={labels}
              isChoosingStart={isChoosingStart}
              pending={pending}
              newWorktreeDisabled={busy || pending || branches.length === 0}
              error={error}
              onClose={menu.close}
              onOpenWorktree={openWorktree}
              onSelectNewWorktree={selectNewWorktree}
            />
          )}
        </PopupMenu>
      )}
    </>
  );
}
