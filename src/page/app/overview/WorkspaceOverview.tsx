import { totalStats } from '../../kit/controls/totalStats.ts';
import { branchLabel, linkedWorktreeName } from './gitTexts.ts';
import { OverviewPane, type OverviewPaneProps } from './OverviewPane.tsx';
import { useWorkspaceMenu } from './useWorkspaceMenu.ts';
import { useWorkspaceStatus } from './useWorkspaceStatus.ts';
import { SwitchBranch, WorkspaceMenu, type SwitchBranchProps } from './WorkspaceMenu.tsx';

interface WorkspaceOverviewProps
  extends
    SwitchBranchProps,
    Pick<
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
  projectRoot?: string;
  /** The conversation in it is still on its way. */
  opening?: boolean;
}

/** The open conversation's workspace as Git sees it, with what else is going on there. */
export function WorkspaceOverview(props: WorkspaceOverviewProps) {
  // Nothing of one folder may be shown for another.
  return <Overview key={props.workspaceRoot} {...props} />;
}

function Overview(props: WorkspaceOverviewProps) {
  const { workspaceRoot, projectRoot, busy, dirty, opening = false, onBranchChanged } = props;
  const status = useWorkspaceStatus(workspaceRoot, { projectRoot, watched: true, waits: opening });
  const menu = useWorkspaceMenu(status);
  const { snapshot, worktrees } = status;
  const { isRepository = false, branches = [], entries = [] } = snapshot ?? {};
  return (
    <>
      <OverviewPane
        {...props}
        worktreeName={linkedWorktreeName(worktrees)}
        branchLabel={branchLabel(snapshot)}
        branchesDisabled={menu.pending || !isRepository || branches.length === 0}
        branchMenuOpen={menu.state !== null}
        changeCount={snapshot && entries.length}
        totals={totalStats(entries.flatMap(({ stagedStats, unstagedStats }) => [stagedStats, unstagedStats]))}
        error={menu.state ? '' : menu.error}
        onOpenBranches={event => menu.open(event, undefined)}
      />
      <WorkspaceMenu menu={menu} label="Switch branch">
        <SwitchBranch {...{ menu, status, busy, dirty, onBranchChanged }} />
      </WorkspaceMenu>
    </>
  );
}
