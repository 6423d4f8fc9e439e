import {
  memo,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
  type KeyboardEvent,
  type RefObject,
  type SyntheticEvent,
} from 'react';
import { ChevronRight } from 'lucide-react';
import type { WorkspaceEntry } from '../../../protocol/workspaceFiles.ts';
import { classNames } from '../../kit/classNames.ts';
import { FileTypeIcon } from '../../kit/FileTypeIcon.tsx';
import { Icon } from '../../kit/Icon.tsx';
import { RevealedName } from '../../kit/RevealedName.tsx';
import { WindowedRows } from '../../kit/WindowedRows.tsx';
import type { TreeRow, WorkspaceTree } from './WorkspaceTree.ts';
import './FileTree.css';

const ROW_HEIGHT = 26;

interface FileTreeProps {
  tree: WorkspaceTree;
  /** The file in view; empty when it is none of the workspace's. */
  selectedPath: string;
  /** New files go there; empty for the workspace itself. */
  activeDirectory: string;
  /** Each object asks once to bring the path into view. */
  reveal: { path: string } | null;
  actions: FileTreeActions;
}

export interface FileTreeActions {
  /** Whoever opens a file by key goes on in its text; a click may be no more than a look. */
  onSelectFile(entry: WorkspaceEntry, options: { takesFocus: boolean }): void;
  onSelectDirectory(relativePath: string): void;
  /** Without an entry it is about the workspace. */
  onContextMenu(event: SyntheticEvent<HTMLElement>, entry?: WorkspaceEntry): void;
}

export function FileTree({ tree, selectedPath, activeDirectory, reveal, actions }: FileTreeProps) {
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

  const { focusedRow, noteFocus, focusRow } = useFocusedRow(rows, scroller);
  // Tab leads to one row of the tree; from there the arrow keys go on.
  const tabStop = focusedRow ?? rows.find(({ entry }) => entry.relativePath === selectedPath) ?? rows[0];
  const onKeyDown = (event: KeyboardEvent) => {
    const row = focusedRow && moveInTree(event.key, focusedRow, rows, tree);
    if (!row) return;
    event.preventDefault();
    focusRow(row);
  };

  const onPressEmptyArea = (event: SyntheticEvent) => {
    if (!(event.target as Element).closest('.file-tree-row')) actions.onSelectDirectory('');
  };
  return (
    <div
      ref={scroller}
      className="file-tree"
      onClick={onPressEmptyArea}
      onContextMenu={event => actions.onContextMenu(event)}
      onKeyDown={onKeyDown}
      onFocus={({ target }) => {
        if (target.dataset.path !== undefined) noteFocus(target.dataset.path);
      }}
      // The user has gone on to look elsewhere.
      onWheel={() => {
        wanted.current = null;
      }}
    >
      {isLoading && <p>Loading…</p>}
      {error && <p role="alert">{error}</p>}
      <WindowedRows
        rows={rows}
        keyOf={({ entry }) => entry.relativePath}
        heightOf={() => ROW_HEIGHT}
        kept={tabStop}
      >
        {row => (
          <FileTreeRow
            row={row}
            isSelected={row.entry.relativePath === selectedPath}
            isActiveDirectory={row.entry.relativePath === activeDirectory}
            isTabStop={row === tabStop}
            tree={tree}
            actions={actions}
          />
        )}
      </WindowedRows>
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
  const { entry, depth, isOpen } = row;
  const isFolder = entry.type === 'directory';
  return (
    <button
      type="button"
      className={classNames(
        'file-tree-row',
        isSelected && 'is-selected',
        isActiveDirectory && 'is-active-directory',
      )}
      style={{ paddingLeft: depth * 14 + 6 }}
      title={entry.name}
      data-path={entry.relativePath}
      tabIndex={isTabStop ? 0 : -1}
      aria-expanded={isFolder ? isOpen : undefined}
      aria-current={isSelected || undefined}
      onClick={event => {
        if (!isFolder) return actions.onSelectFile(entry, { takesFocus: event.detail === 0 });
        tree.toggle(entry.relativePath);
        actions.onSelectDirectory(entry.relativePath);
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

/** The row that has the focus stays in the page however far the user scrolls, and others get it by the arrow keys. */
function useFocusedRow(rows: readonly TreeRow[], scroller: RefObject<HTMLDivElement | null>) {
  const [path, setPath] = useState<string>();
  const mustFocus = useRef(false);
  const index = path === undefined ? -1 : rows.findIndex(({ entry }) => entry.relativePath === path);
  useLayoutEffect(() => {
    if (!mustFocus.current || index === -1) return;
    mustFocus.current = false;
    scrollToRow(scroller.current!, index);
    scroller
      .current!.querySelector<HTMLElement>(`[data-path="${CSS.escape(path!)}"]`)
      ?.focus({ preventScroll: true });
  }, [path, index, scroller]);
  const focusRow = ({ entry }: TreeRow) => {
    if (entry.relativePath === path) return;
    mustFocus.current = true;
    setPath(entry.relativePath);
  };
  return { focusedRow: rows[index], noteFocus: setPath, focusRow };
}

/** The row to go to; null for keys that mean nothing here. */
function moveInTree(
  key: string,
  row: TreeRow,
  rows: readonly TreeRow[],
  tree: WorkspaceTree,
): TreeRow | null {
  const index = rows.indexOf(row);
  const { entry, depth, isOpen } = row;
  const toggle = () => {
    tree.toggle(entry.relativePath);
    return row;
  };
  switch (key) {
    case 'ArrowDown':
      return rows[index + 1] ?? row;
    case 'ArrowUp':
      return rows[index - 1] ?? row;
    case 'Home':
      return rows[0]!;
    case 'End':
      return rows.at(-1)!;
    case 'ArrowRight':
      if (entry.type === 'directory' && !isOpen) return toggle();
      return (rows[index + 1]?.depth ?? 0) > depth ? rows[index + 1]! : row;
    case 'ArrowLeft':
      if (isOpen) return toggle();
      return rows.slice(0, index).findLast(each => each.depth < depth) ?? row;
    default:
      return null;
  }
}

/** The shortest way; a row that is out of view may not be in the page. */
function scrollToRow(scroller: HTMLElement, index: number) {
  const top = index * ROW_HEIGHT;
  const { scrollTop, clientHeight } = scroller;
  if (top < scrollTop) scroller.scrollTop = top;
  else if (top + ROW_HEIGHT > scrollTop + clientHeight) scroller.scrollTop = top + ROW_HEIGHT - clientHeight;
}
