import type { ReactNode } from 'react';
import { PopupMenu } from '../../kit/overlays/PopupMenu.tsx';
import { orderedBranches } from '../../workbench/gitReview/branches.ts';
import { BranchMenu } from './BranchMenu.tsx';
import { branchHolders, worktreeLabels } from './gitTexts.ts';
import type { WorkspaceMenuState } from './useWorkspaceMenu.ts';
import type { WorkspaceState } from './useWorkspaceStatus.ts';

interface WorkspaceMenuProps {
  menu: WorkspaceMenuState;
  label: string;
  children: ReactNode;
}

/** Stays open while a change is under way. Nothing while no menu is open. */
export function WorkspaceMenu({ menu, label, children }: WorkspaceMenuProps) {
  return (
    menu.state && (
      <PopupMenu
        {...menu.state}
        role="dialog"
        label={label}
        width={300}
        onDismiss={() => {
          if (!menu.pending) menu.close();
        }}
      >
        {children}
      </PopupMenu>
    )
  );
}

export interface SwitchBranchProps {
  /** What the user has to wait for, because a switch would disturb it; empty when there is nothing. */
  busy: string;
  /** An editor holds unsaved changes. */
  dirty: boolean;
  onBranchChanged(): void;
}

interface SwitchBranchMenuProps extends SwitchBranchProps {
  menu: WorkspaceMenuState;
  status: WorkspaceState;
}

/** What is in the menu from which the workspace goes to another branch. */
export function SwitchBranch({ menu, status, busy, dirty, onBranchChanged }: SwitchBranchMenuProps) {
  const { snapshot, worktrees } = status;
  const { branches = [], currentBranch, defaultBranch, entries = [] } = snapshot ?? {};
  const blockedReason =
    busy ||
    (dirty && 'Save or close unsaved editors first.') ||
    (entries.length > 0 && 'Commit or stash changes to switch branches.') ||
    '';
  const blocked = menu.pending || blockedReason !== '';
  const selectBranch = (branch: string) => {
    if (blocked) return;
    if (branch === currentBranch) return menu.close();
    void menu.change(async () => {
      await status.switchBranch(branch);
      onBranchChanged();
    }, `Failed to switch to ${branch}.`);
  };
  return (
    <BranchMenu
      title="Switch branch"
      branches={orderedBranches({ branches, currentBranch, defaultBranch })}
      currentBranch={currentBranch}
      defaultBranch={defaultBranch}
      pending={menu.pending}
      blocked={blocked}
      blockedReason={blockedReason}
      error={menu.error}
      selectedLabel="Current branch"
      heldBy={branchHolders(worktrees, worktreeLabels(worktrees))}
      onSelect={selectBranch}
    />
  );
}
