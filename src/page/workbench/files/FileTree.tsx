import { memo, useEffect, useRef, useSyncExternalStore, type SyntheticEvent } from 'react';
import { ChevronRight } from 'lucide-react';
import type { WorkspaceEntry } from '../../../protocol/workspace/workspaceFiles.ts';
import { begunMessage } from '../../keyboard/typeToComposer.ts';
import { classNames } from '../../kit/react/classNames.ts';
import { FileTypeIcon } from '../../kit/controls/FileTypeIcon.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { RevealedName } from '../../kit/text/RevealedName.tsx';
import { scrollToRow, Tree, treeItem } from '../../kit/controls/Tree.tsx';
import type { TreeRow, WorkspaceTree } from './WorkspaceTree.ts';
import './FileTree.css';

interface FileTreeProps {
  tree: WorkspaceTree;
  /** The file in view; empty when it is none of the workspace's. */
  selectedPath: string;
  /** New files go there; empty for the workspace itself. */
  activeDirectory: string;
  /** Each object asks once to bring the path into view. */
  reveal: { path: string } | null;
  /** What was renamed last, by its new path. */
  renamed: { key: string } | null;
  actions: FileTreeActions;
}

export interface FileTreeActions {
  /** Whoever opens a file by key or with a double click goes on in its text; a click may be no more than a look. */
  onSelectFile(entry: WorkspaceEntry, options: { takesFocus: boolean }): void;
  onSelectDirectory(relativePath: string): void;
  /** Without an entry it is about the workspace. */
  onContextMenu(event: SyntheticEvent<HTMLElement>, entry?: WorkspaceEntry): void;
}

export function FileTree({ tree, selectedPath, activeDirectory, reveal, renamed, actions }: FileTreeProps) {
  const { rows, isLoading, error } = useSyncExternalStore(tree.subscribe, tree.get);
  const scroller = useRef<HTMLDivElement>(null);
  const wanted = useRef<string>(null);
  useEffect(() => {
    wanted.current = reveal?.path ?? null;
    if (reveal) tree.reveal(reveal.path);
  }, [tree, reveal]);
  useEffect(() => {
    const index = rows.findIndex(({ entry }) => entry.relativePath === wanted.current);
    // The folders on the way may still have to be listed.
    if (index === -1) return;
    // Once the tree has been laid out: the rows may be made anew until then, and what a search finds hides them.
    const observer = new ResizeObserver(() => {
      if (wanted.current !== null && scroller.current!.clientHeight > 0) {
        wanted.current = null;
        scrollToRow(scroller.current!, index);
      }
    });
    observer.observe(scroller.current!);
    return () => observer.disconnect();
  }, [rows, reveal]);

  const onPressEmptyArea = (event: SyntheticEvent) => {
    if (!(event.target as Element).closest('.file-tree-row')) actions.onSelectDirectory('');
  };
  return (
    <div
      ref={scroller}
      className="file-tree"
      onClick={onPressEmptyArea}
      onContextMenu={event => actions.onContextMenu(event)}
      // The user has gone on to look elsewhere.
      onWheel={() => {
        wanted.current = null;
      }}
    >
      {isLoading && <p>Loading…</p>}
      {error && <p role="alert">{error}</p>}
      <Tree
        label="Files"
        rows={rows}
        keyOf={({ entry }) => entry.relativePath}
        selectedKey={selectedPath}
        renamed={renamed}
        onToggle={({ entry }) => tree.toggle(entry.relativePath)}
      >
        {(row, isTabStop) => (
          <FileTreeRow
            row={row}
            isSelected={row.entry.relativePath === selectedPath}
            isActiveDirectory={row.entry.relativePath === activeDirectory}
            isTabStop={isTabStop}
            tree={tree}
            actions={actions}
          />
        )}
      </Tree>
    </div>
  );
}

interface FileTreeRowProps {
  row: TreeRow;
  isSelected: boolean;
  isActiveDirectory: boolean;
  isTabStop: boolean;
  tree: WorkspaceTree;
  actions: FileTreeActions;
}

const FileTreeRow = memo(function FileTreeRow(props: FileTreeRowProps) {
  const { row, isSelected, isActiveDirectory, isTabStop, tree, actions } = props;
  const { entry, depth } = row;
  const isFolder = entry.type === 'directory';
  return (
    <button
      type="button"
      {...treeItem(row, entry.relativePath, isTabStop)}
      className={classNames('tree-row file-tree-row', isActiveDirectory && 'is-active-directory')}
      style={{ paddingLeft: depth * 14 + 6 }}
      title={entry.name}
      aria-selected={isSelected}
      onClick={event => {
        if (!isFolder) return actions.onSelectFile(entry, { takesFocus: event.detail === 0 });
        tree.toggle(entry.relativePath);
        actions.onSelectDirectory(entry.relativePath);
      }}
      onDoubleClick={() => {
        // The next words belong to a message that was begun.
        if (!isFolder && !begunMessage()) actions.onSelectFile(entry, { takesFocus: true });
      }}
      onContextMenu={event => actions.onContextMenu(event, entry)}
    >
      {isFolder ? <Icon of={ChevronRight} /> : <FileTypeIcon name={entry.name} />}
      <span>
        <RevealedName name={entry.name} />
      </span>
    </button>
  );
});
