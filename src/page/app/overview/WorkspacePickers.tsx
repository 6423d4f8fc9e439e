import type { MouseEvent } from 'react';
import { Folder, FolderGit2, GitBranch } from 'lucide-react';
import { Icon } from '../../kit/controls/Icon.tsx';
import { PickerButton } from '../../kit/controls/PickerButton.tsx';
import { RevealedName } from '../../kit/text/RevealedName.tsx';

interface WorkspacePickersProps {
  /** The repository has been read. */
  ready: boolean;
  whereLabel: string;
  isLocal: boolean;
  branchLabel: string;
  branchesDisabled: boolean;
  openKind?: 'where' | 'branch';
  onOpen(event: MouseEvent<HTMLElement>, kind: 'where' | 'branch'): void;
}

/** Where a new conversation will work. */
export function WorkspacePickers(props: WorkspacePickersProps) {
  const { ready, whereLabel, isLocal, branchLabel, branchesDisabled, openKind, onOpen } = props;
  return (
    <>
      <PickerButton
        aria-label={`Work in: ${whereLabel}`}
        aria-haspopup="dialog"
        aria-expanded={openKind === 'where'}
        onClick={event => onOpen(event, 'where')}
      >
        <Icon of={isLocal ? Folder : FolderGit2} size={14} />
        <span className="picker-label">{ready && whereLabel}</span>
      </PickerButton>
      <PickerButton
        aria-label={`Branch: ${branchLabel}`}
        aria-haspopup="dialog"
        aria-expanded={openKind === 'branch'}
        disabled={!ready || branchesDisabled}
        onClick={event => onOpen(event, 'branch')}
      >
        <Icon of={GitBranch} size={14} />
        <span className="picker-label">{ready && <RevealedName name={branchLabel} />}</span>
      </PickerButton>
    </>
  );
}
