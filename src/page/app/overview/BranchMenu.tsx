import { useState } from 'react';
import { GitBranch, Info, Search } from 'lucide-react';
import type { GitBranchInfo } from '../../../protocol/git.ts';
import { Icon } from '../../kit/Icon.tsx';
import { Spinner } from '../../kit/Spinner.tsx';
import { TextField } from '../../kit/TextField.tsx';
import { MenuError, OptionList, WorkspaceOption } from './WorkspaceOption.tsx';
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
  const [filter, setFilter] = useState('');
  const wanted = filter.trim().toLowerCase();
  const found = branches.filter(({ name }) => name.toLowerCase().includes(wanted));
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
      {blockedReason && (
        <p role="status" className="branch-menu-notice">
          <Icon of={Info} size={14} />
          {blockedReason}
        </p>
      )}
      <TextField
        icon={<Icon of={Search} size={14} />}
        placeholder="Search branches"
        aria-label="Search branches"
        autoFocus
        value={filter}
        onChange={event => setFilter(event.target.value)}
        onKeyDown={event => {
          // The arrows belong to the text here.
          if (event.key !== 'Escape') event.stopPropagation();
        }}
      />
      <OptionList label="Local branches">
        {found.map(({ name }) => (
          <WorkspaceOption
            key={name}
            icon={GitBranch}
            name={name}
            detail={detailOf(name)}
            title={name}
            selected={name === currentBranch}
            disabled={blocked || (name !== currentBranch && heldBy?.has(name))}
            onClick={() => onSelect(name)}
          />
        ))}
      </OptionList>
      {found.length === 0 && <p className="branch-menu-notice">No matching branches</p>}
    </div>
  );
}
