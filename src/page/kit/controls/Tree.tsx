import { useLayoutEffect, useRef, useState, type KeyboardEvent, type ReactNode } from 'react';
import { WindowedRows } from '../scrolling/WindowedRows.tsx';
import './Tree.css';

/** Of each row, in pixels. */
const ROW_HEIGHT = 28;

/** Where a row stands in its tree. */
export interface TreePlace {
  /** 0 at the top. */
  depth: number;
  /** Undefined for what can hold no others. */
  isOpen?: boolean;
  /** Among those in the same folder, from 1 on. */
  position: number;
  siblingCount: number;
}

interface TreeProps<Row extends TreePlace> {
  label: string;
  /** All that aren't inside closed ones. */
  rows: readonly Row[];
  keyOf(row: Row): string;
  /** Tab leads there as long as none of the rows has had the focus. */
  selectedKey: string;
  /** Of a row that has just got another key: as soon as it is there, it takes the focus over. Each object asks once. */
  renamed?: { key: string } | null;
  onToggle(row: Row): void;
  /** Draws an element with `treeItem` and the class "tree-row". */
  children(row: Row, isTabStop: boolean): ReactNode;
}

/** Rows in several levels, at the top of something that scrolls. Tab leads to one of them; from there the arrow keys go
 *  on. */
export function Tree<Row extends TreePlace>(props: TreeProps<Row>) {
  const { label, rows, keyOf, selectedKey, renamed, onToggle, children } = props;
  const treeRef = useRef<HTMLDivElement>(null);
  const [focusedKey, setFocusedKey] = useState<string>();
  const mustFocus = useRef(false);
  const answered = useRef(renamed);
  const indexOf = (key: string | undefined) =>
    key === undefined ? -1 : rows.findIndex(row => keyOf(row) === key);
  const focusedIndex = indexOf(focusedKey);
  const isRenamedThere = indexOf(renamed?.key) !== -1;
  const tabStop = rows[focusedIndex] ?? rows[indexOf(selectedKey)] ?? rows[0];

  useLayoutEffect(() => {
    if (!renamed || renamed === answered.current || !isRenamedThere) return;
    answered.current = renamed;
    // The row under its old key has taken the focus with it. Whoever is elsewhere stays there.
    const { activeElement } = document;
    if (activeElement !== document.body && !treeRef.current!.contains(activeElement)) return;
    mustFocus.current = true;
    setFocusedKey(renamed.key);
  }, [renamed, isRenamedThere]);
  useLayoutEffect(() => {
    if (!mustFocus.current || focusedIndex === -1) return;
    mustFocus.current = false;
    const tree = treeRef.current!;
    scrollToRow(tree.parentElement!, focusedIndex);
    const row = tree.querySelector<HTMLElement>(`[data-key="${CSS.escape(focusedKey!)}"]`);
    row?.focus({ preventScroll: true });
    // In a low window what holds the tree scrolls too.
    row?.scrollIntoView({ block: 'nearest' });
  }, [focusedKey, focusedIndex]);

  const onKeyDown = (event: KeyboardEvent) => {
    const row = rows[focusedIndex];
    if (!row) return;
    const next = rowToGoTo(event.key, focusedIndex, rows, onToggle);
    if (!next) return;
    event.preventDefault();
    if (next === row) return;
    mustFocus.current = true;
    setFocusedKey(keyOf(next));
  };
  return (
    <div
      ref={treeRef}
      role="tree"
      aria-label={label}
      onKeyDown={onKeyDown}
      onFocus={({ target }) => setFocusedKey(target.closest<HTMLElement>('[data-key]')?.dataset.key)}
    >
      {/* The row that has the focus stays in the page however far the user scrolls. */}
      <WindowedRows rows={rows} keyOf={keyOf} heightOf={() => ROW_HEIGHT} kept={tabStop}>
        {row => children(row, row === tabStop)}
      </WindowedRows>
    </div>
  );
}

/** What the element of a row needs, its `key` being what `keyOf` says. */
export const treeItem = (
  { depth, isOpen, position, siblingCount }: TreePlace,
  key: string,
  isTabStop: boolean,
) => ({
  role: 'treeitem',
  'data-key': key,
  tabIndex: isTabStop ? 0 : -1,
  // Only the rows near the view are in the page, where they could be counted.
  'aria-level': depth + 1,
  'aria-posinset': position,
  'aria-setsize': siblingCount,
  'aria-expanded': isOpen,
});

/** The shortest way; a row that is out of view may not be in the page. */
export function scrollToRow(scroller: Element, index: number) {
  const top = index * ROW_HEIGHT;
  const { scrollTop, clientHeight } = scroller;
  if (top < scrollTop) scroller.scrollTop = top;
  else if (top + ROW_HEIGHT > scrollTop + clientHeight) scroller.scrollTop = top + ROW_HEIGHT - clientHeight;
}

/** Undefined for keys that mean nothing here. */
function rowToGoTo<Row extends TreePlace>(
  key: string,
  index: number,
  rows: readonly Row[],
  toggle: (row: Row) => void,
): Row | undefined {
  const row = rows[index]!;
  const next = rows[index + 1] ?? row;
  switch (key) {
    case 'ArrowDown':
      return next;
    case 'ArrowUp':
      return rows[index - 1] ?? row;
    case 'Home':
      return rows[0];
    case 'End':
      return rows.at(-1);
    case 'ArrowRight':
      if (row.isOpen === false) toggle(row);
      else if (next.depth > row.depth) return next;
      return row;
    case 'ArrowLeft':
      if (!row.isOpen) return rows.slice(0, index).findLast(({ depth }) => depth < row.depth) ?? row;
      toggle(row);
      return row;
    default:
      return undefined;
  }
}
