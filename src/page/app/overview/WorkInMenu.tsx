import { Folder, FolderPlus, GitBranch } from 'lucide-react';
import type { GitWorktree } from '../../../protocol/workspace/git.ts';
import { MenuGroupLabel, MenuSeparator } from '../../kit/overlays/PopupMenu.tsx';
import { MenuError, OptionList, WorkspaceOption } from '../../kit/controls/WorkspaceOption.tsx';
import { BlockedReason } from './BranchMenu.tsx';
import { worktreeDetail } from './gitTexts.ts';

interface WorkInMenuProps {
  /** The main one comes first. */
  worktrees: GitWorktree[];
  /** By path. */
  labels: ReadonlyMap<string, string>;
  /** A new worktree has been chosen. */
  isChoosingStart: boolean;
  pending: boolean;
  newWorktreeDisabled: boolean;
  /** Shown to the user. */
  blockedReason: string;
  error: string;
  onClose(): void;
  onOpenWorktree(path: string): void;
  onSelectNewWorktree(): void;
}

/** The folders that a conversation can work in: the project's own, its worktrees, or a new one. */
export function WorkInMenu(props: WorkInMenuProps) {
  const { worktrees, labels, isChoosingStart, pending, newWorktreeDisabled, error } = props;
  const [main, ...linked] = worktrees;
  const option = (worktree: GitWorktree, icon: typeof Folder) => {
    const selected = worktree.current && !isChoosingStart;
    return (
      <WorkspaceOption
        key={worktree.path}
        icon={icon}
        name={labels.get(worktree.path)!}
        detail={worktreeDetail(worktree)}
        title={worktree.path}
        selected={selected}
        disabled={pending}
        onClick={() => (selected ? props.onClose() : props.onOpenWorktree(worktree.path))}
      />
    );
  };
  if (!main) {
    return (
      <>
        <MenuError text={error} />
        <p className="branch-menu-notice">No Git worktrees found</p>
      </>
    );
  }
  return (
    <>
      <MenuError text={error} />
      <MenuGroupLabel>Work in</MenuGroupLabel>
      <OptionList label="Work in">{option(main, Folder)}</OptionList>
      <MenuSeparator />
      <MenuGroupLabel>Worktrees</MenuGroupLabel>
      {linked.length > 0 && (
        <OptionList label="Existing worktrees">
          {linked.map(worktree => option(worktree, GitBranch))}
        </OptionList>
      )}
      <OptionList label="New worktree">
        <WorkspaceOption
          icon={FolderPlus}
          name="New worktree"
          selected={isChoosingStart}
          disabled={newWorktreeDisabled}
          onClick={props.onSelectNewWorktree}
        />
      </OptionList>
      <BlockedReason text={props.blockedReason} />
    </>
  );
}
