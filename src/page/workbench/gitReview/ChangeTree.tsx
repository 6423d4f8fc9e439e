import { memo, useMemo, useState } from 'react';
import { ChevronDown, ChevronRight, Folder, FolderOpen } from 'lucide-react';
import { classNames } from '../../kit/classNames.ts';
import { FileTypeIcon } from '../../kit/FileTypeIcon.tsx';
import { Icon } from '../../kit/Icon.tsx';
import { RevealedName } from '../../kit/RevealedName.tsx';
import { WindowedRows } from '../../kit/WindowedRows.tsx';
import { buildChangeTree, changeTreeRows, type ChangeTreeRow } from './buildChangeTree.ts';
import { FileButtons, FileMarks, titleOf, type FileActions } from './ReviewFile.tsx';
import type { ReviewedFile } from './reviewedFiles.ts';
import './ChangeTree.css';

const ROW_HEIGHT = 28;

interface ChangeTreeProps {
  files: readonly ReviewedFile[];
  selectedPath: string | null;
  /** They stay closed while the tree is hidden. */
  closedFolders: ReadonlySet<string>;
  onCloseFolders(paths: ReadonlySet<string>): void;
  disabled: boolean;
  actions: FileActions;
}

/** The changed files in their folders. */
export const ChangeTree = memo(function ChangeTree(props: ChangeTreeProps) {
  const { files, selectedPath, closedFolders, onCloseFolders, disabled, actions } = props;
  const root = useMemo(() => buildChangeTree(files), [files]);
  const rows = useMemo(() => changeTreeRows(root, closedFolders), [root, closedFolders]);
  const toggle = (path: string) => {
    const closed = new Set(closedFolders);
    if (!closed.delete(path)) closed.add(path);
    onCloseFolders(closed);
  };
  return (
    <div className="change-tree">
      <WindowedRows rows={rows} keyOf={row => `${row.kind}:${row.path}`} heightOf={() => ROW_HEIGHT}>
        {row =>
          row.kind === 'folder' ? (
            <ChangeTreeFolder row={row} onToggle={toggle} />
          ) : (
            <ChangeTreeFile
              row={row}
              isSelected={row.path === selectedPath}
              disabled={disabled}
              actions={actions}
            />
          )
        }
      </WindowedRows>
    </div>
  );
});

type FolderRow = Extract<ChangeTreeRow, { kind: 'folder' }>;
type FileRow = Extract<ChangeTreeRow, { kind: 'file' }>;

function ChangeTreeFolder({ row, onToggle }: { row: FolderRow; onToggle(path: string): void }) {
  const { depth, name, path, isOpen } = row;
  return (
    <div className="change-tree-row" style={{ '--depth': depth }}>
      <button type="button" title={path} aria-expanded={isOpen} onClick={() => onToggle(path)}>
        <Icon of={isOpen ? ChevronDown : ChevronRight} size={14} />
        <Icon of={isOpen ? FolderOpen : Folder} />
        <span>
          <RevealedName name={name} />
        </span>
      </button>
    </div>
  );
}

interface ChangeTreeFileProps {
  row: FileRow;
  isSelected: boolean;
  disabled: boolean;
  actions: FileActions;
}

const ChangeTreeFile = memo(function ChangeTreeFile(props: ChangeTreeFileProps) {
  const { row, isSelected, disabled, actions } = props;
  const { depth, name, path, file } = row;
  // The buttons are seen only there, and drawing them for all rows takes as long as the rows.
  const [wasReached, setReached] = useState(false);
  const onReach = () => setReached(true);
  return (
    <div
      className={classNames('change-tree-row', isSelected && 'is-selected')}
      style={{ '--depth': depth + 1 }}
      onPointerEnter={onReach}
      onFocus={onReach}
    >
      <button
        type="button"
        title={titleOf(file)}
        aria-current={isSelected || undefined}
        onClick={() => actions.onSelect(path)}
        onDoubleClick={() => actions.onOpen(path)}
      >
        <FileTypeIcon name={name} />
        <span>
          <RevealedName name={name} />
        </span>
        <FileMarks file={file} compact />
      </button>
      <div className="change-tree-actions">
        {wasReached && <FileButtons file={file} disabled={disabled} actions={actions} />}
      </div>
    </div>
  );
});
