import { Info } from 'lucide-react';
import type { GitBranchInfo } from '../../../protocol/workspace/git.ts';
import { BranchSearch } from '../../kit/controls/BranchSearch.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { Spinner } from '../../kit/controls/Spinner.tsx';
import { MenuError } from '../../kit/controls/WorkspaceOption.tsx';
import './BranchMenu.css';

interface BranchMenuProps {
  title: string;
  branches: GitBranchInfo[];
  currentBranch?: string;
  defaultBranch?: string;
  /** A switch is under way. */
  pending: boolean;
  blocked: boolean;
  /** Shown to the user. */
  blockedReason: string;
  error: string;
  /** What the current branch is here. */
  selectedLabel: string;
  /** By branch, the worktree that has it checked out. */
  heldBy?: ReadonlyMap<string, string>;
  onSelect(branch: string): void;
}

/** The local branches, with a search. */
export function BranchMenu(props: BranchMenuProps) {
  const { title, branches, currentBranch, defaultBranch, pending, blocked, blockedReason, error } = props;
  const { selectedLabel, heldBy, onSelect } = props;
  const detailOf = (name: string) => {
    if (name === currentBranch) return selectedLabel;
    const holder = heldBy?.get(name);
    if (holder) return `In use by ${holder}`;
    return name === defaultBranch ? 'Default branch' : undefined;
  };
  return (
    <div className="branch-menu">
      <div className="branch-menu-header">
        <strong>{title}</strong>
        {pending && <Spinner label="Switching" />}
      </div>
      <MenuError text={error} />
      <BlockedReason text={blockedReason} />
      <BranchSearch
        branches={branches}
        currentBranch={currentBranch}
        detailOf={({ name }) => detailOf(name)}
        isDisabled={({ name }) => blocked || (name !== currentBranch && heldBy?.has(name) === true)}
        onSelect={onSelect}
      />
    </div>
  );
}

/** Why nothing, or not all, can be chosen now. */
export function BlockedReason({ text }: { text: string }) {
  return (
    text && (
      <p role="status" className="branch-menu-notice">
        <Icon of={Info} size={14} />
        {text}
      </p>
    )
  );
}
