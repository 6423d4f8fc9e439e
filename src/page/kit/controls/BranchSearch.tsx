import { useState, type MouseEvent } from 'react';
import { flushSync } from 'react-dom';
import { GitBranch, Search } from 'lucide-react';
import type { GitBranchInfo } from '../../../protocol/workspace/git.ts';
import { Icon } from './Icon.tsx';
import { TextField } from './TextField.tsx';
import { OptionList, WorkspaceOption } from './WorkspaceOption.tsx';
import './BranchSearch.css';

interface BranchSearchProps {
  branches: GitBranchInfo[];
  currentBranch?: string;
  /** So many are shown, and so many more whenever the user wants it; otherwise all. */
  pageSize?: number;
  /** In small type beside the name. */
  detailOf(branch: GitBranchInfo): string | undefined;
  isDisabled?(branch: GitBranchInfo): boolean;
  onSelect(branch: string): void;
}

/** Branches to choose from, below a field that looks for them by name. Stands in a "branch-menu". */
export function BranchSearch(props: BranchSearchProps) {
  const { branches, currentBranch, pageSize = Infinity, detailOf, isDisabled, onSelect } = props;
  const [filter, setFilter] = useState('');
  const [shownCount, setShownCount] = useState(pageSize);
  const wanted = filter.trim().toLowerCase();
  const found = branches.filter(({ name }) => name.toLowerCase().includes(wanted));
  const hiddenCount = Math.min(Math.max(found.length - shownCount, 0), pageSize);
  const showMore = ({ currentTarget }: MouseEvent) => {
    const list = currentTarget.previousElementSibling!;
    flushSync(() => setShownCount(shownCount + pageSize));
    // Whoever works by keyboard goes on with the first that has come.
    list.querySelectorAll('button')[shownCount]?.focus();
  };
  return (
    <>
      <TextField
        icon={<Icon of={Search} size={14} />}
        placeholder="Search branches"
        aria-label="Search branches"
        autoFocus
        value={filter}
        onChange={event => {
          setFilter(event.target.value);
          setShownCount(pageSize);
        }}
        onKeyDown={event => {
          // In the menu around it, these would lead into the list.
          if (['Home', 'End'].includes(event.key)) event.stopPropagation();
          if (event.key !== 'Enter' || !wanted) return;
          event.preventDefault();
          const first = found.find(branch => !isDisabled?.(branch));
          if (first) onSelect(first.name);
        }}
      />
      <OptionList label="Local branches">
        {found.slice(0, shownCount).map(branch => (
          <WorkspaceOption
            key={branch.name}
            icon={GitBranch}
            name={branch.name}
            detail={detailOf(branch)}
            title={branch.name}
            selected={branch.name === currentBranch}
            disabled={isDisabled?.(branch)}
            onClick={() => onSelect(branch.name)}
          />
        ))}
      </OptionList>
      {hiddenCount > 0 && (
        <button type="button" className="menu-item" onClick={showMore}>
          Load {hiddenCount} more branches
        </button>
      )}
      {found.length === 0 && <p className="branch-menu-notice">No matching branches</p>}
    </>
  );
}
