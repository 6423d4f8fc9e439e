/*
 * Draws changed files as a tree of folders in which a file can be selected, opened or acted on.
 * The files are first built into a tree, which is then flattened into the visible rows according
 * to the closed folders. Both the selection and the closed folders belong to the caller: a row
 * only reports what was pressed, and the tree changes once new props arrive. Mouse and keyboard
 * take the same path, since a key pressed on a row is turned into a click on it.
 */
import { memo, useId, useMemo, useState, type KeyboardEvent, type SyntheticEvent } from 'react';
import { ChevronDown, ChevronRight, Folder, FolderOpen } from 'lucide-react';
import { FileTypeIcon } from '../../kit/controls/FileTypeIcon.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { RevealedName } from '../../kit/text/RevealedName.tsx';
import { Tree, treeItem } from '../../kit/controls/Tree.tsx';
import { buildChangeTree, changeTreeRows, levelsOf, type ChangeTreeRow } from './buildChangeTree.ts';
import { FileButtons, FileMarks, titleOf, type FileActions } from './ReviewFile.tsx';
import type { ReviewedFile } from './reviewedFiles.ts';
import './ChangeTree.css';

/** A repository that has taken a folder's place is listed beside what is gone of it. */
const keyOf = (row: ChangeTreeRow) => (row.kind === 'file' ? keyOfFile(row.file.key) : `folder:${row.path}`);
/**
 * Also used for the selected key, which must be spelled just as the key of its row or the tree
 * would not find it.
 */
const keyOfFile = (key: string) => `file:${key}`;

interface ChangeTreeProps {
  files: readonly ReviewedFile[];
  selectedKey: string | null;
  /** They stay closed while the tree is hidden. */
  closedFolders: ReadonlySet<string>;
  /**
   * Gets the whole new set, not just the folder that changed.
   */
  onCloseFolders(paths: ReadonlySet<string>): void;
  disabled: boolean;
  actions: FileActions;
}

/** The changed files in their folders. */
export const ChangeTree = memo(function ChangeTree(props: ChangeTreeProps) {
  const { files, selectedKey, closedFolders, onCloseFolders, disabled, actions } = props;
  const root = useMemo(() => buildChangeTree(files), [files]);
  // Separate from the tree above, so that closing a folder only makes the rows anew and doesn't
  // build the tree again.
  const rows = useMemo(() => changeTreeRows(root, closedFolders), [root, closedFolders]);
  const toggle = (path: string) => {
    // The set belongs to the caller and may not be changed in place. A new one is also what makes
    // the memoized rows follow.
    const closed = new Set(closedFolders);
    if (!closed.delete(path)) closed.add(path);
    onCloseFolders(closed);
  };
  return (
    <div className="change-tree" style={{ '--levels': levelsOf(root) }}>
      <Tree
        label="Changed files"
        rows={rows}
        keyOf={row => keyOf(row)}
        selectedKey={keyOfFile(selectedKey ?? '')}
        onToggle={({ path }) => toggle(path)}
      >
        {(row, isTabStop) =>
          row.kind === 'folder' ? (
            <ChangeTreeFolder row={row} isTabStop={isTabStop} onToggle={toggle} />
          ) : (
            <ChangeTreeFile
              row={row}
              isSelected={row.file.key === selectedKey}
              isTabStop={isTabStop}
              disabled={disabled}
              actions={actions}
            />
          )
        }
      </Tree>
    </div>
  );
});

type FolderRow = Extract<ChangeTreeRow, { kind: 'folder' }>;
type FileRow = Extract<ChangeTreeRow, { kind: 'file' }>;

interface ChangeTreeFolderProps {
  row: FolderRow;
  isTabStop: boolean;
  onToggle(path: string): void;
}

function ChangeTreeFolder({ row, isTabStop, onToggle }: ChangeTreeFolderProps) {
  const { depth, name, path, isOpen } = row;
  return (
    <div
      {...treeItem(row, keyOf(row), isTabStop)}
      className="tree-row change-tree-row"
      style={{ '--depth': depth }}
      title={path}
      onClick={() => onToggle(path)}
      onKeyDown={clickByKey}
    >
      <div className="change-tree-name">
        <Icon of={isOpen ? ChevronDown : ChevronRight} size={14} />
        <Icon of={isOpen ? FolderOpen : Folder} />
        <span>
          <RevealedName name={name} />
        </span>
      </div>
    </div>
  );
}

interface ChangeTreeFileProps {
  row: FileRow;
  isSelected: boolean;
  isTabStop: boolean;
  disabled: boolean;
  actions: FileActions;
}

/**
 * Gets `isSelected` rather than the selected key, so that with the other props unchanged a new
 * selection draws only the row that loses it and the one that gains it.
 */
const ChangeTreeFile = memo(function ChangeTreeFile(props: ChangeTreeFileProps) {
  const { row, isSelected, isTabStop, disabled, actions } = props;
  const { depth, name, path, file } = row;
  // The buttons are seen only there, and drawing them for all rows takes as long as the rows.
  const [wasReached, setReached] = useState(false);
  // Reached by pointer or by focus, so the buttons are there for keyboard users too. It is never
  // set back, and a row keeps its buttons for as long as it is mounted.
  const onReach = () => setReached(true);
  const nameId = useId();
  return (
    <div
      {...treeItem(row, keyOf(row), isTabStop)}
      className="tree-row change-tree-row change-tree-file"
      style={{ '--depth': depth }}
      title={titleOf(file)}
      // Not by the names of its buttons.
      aria-labelledby={nameId}
      aria-selected={isSelected}
      // React tells of no entering from an icon that is gone, as that of the row above is once it was pressed.
      onPointerOver={onReach}
      onFocus={onReach}
      onClick={() => actions.onSelect(file.key)}
      onDoubleClick={() => actions.onOpen(path)}
      onKeyDown={clickByKey}
    >
      <div className="change-tree-name" id={nameId}>
        <FileTypeIcon name={name} />
        <span>
          <RevealedName name={name} />
        </span>
        <FileMarks file={file} compact />
      </div>
      <div className="change-tree-actions" onClick={stop} onDoubleClick={stop}>
        {wasReached && <FileButtons file={file} disabled={disabled} actions={actions} />}
      </div>
    </div>
  );
});

/**
 * The buttons lie inside the row, whose own handlers would otherwise select the file on a click on
 * them and open it on a double click.
 */
const stop = (event: SyntheticEvent) => event.stopPropagation();

/** A row that holds buttons can't be one itself. */
function clickByKey(event: KeyboardEvent<HTMLElement>) {
  // Keys pressed on a button inside the row bubble up to here. They are left to that button, or
  // Enter on it would also click the row.
  if (event.target !== event.currentTarget || !['Enter', ' '].includes(event.key)) return;
  // Space would otherwise scroll as well.
  event.preventDefault();
  // Goes through the row's `onClick`, so a folder is toggled and a file selected. Opening a file
  // takes a double click, which this doesn't cause.
  event.currentTarget.click();
}
