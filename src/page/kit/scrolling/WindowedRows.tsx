import { useLayoutEffect, useReducer, useRef, useState, type ReactNode } from 'react';
import { flushSync } from 'react-dom';

interface WindowedRowsProps<Row> {
  rows: readonly Row[];
  keyOf(row: Row): string | number;
  /** Of a row that was never drawn; those that were are measured. */
  heightOf(row: Row): number;
  /** Stays in the page wherever the user scrolls to. */
  kept?: Row;
  children(row: Row): ReactNode;
}

/** So much is drawn above and below what can be seen. */
const OVERSCAN = 400;
/** No less is kept there: until then, scrolling draws nothing new. */
const LEAST_OVERSCAN = 150;

/** A long list inside something that scrolls: only the rows near the view are in the page. Lists can stand in each
 *  other's rows. */
export function WindowedRows<Row>(props: WindowedRowsProps<Row>) {
  const { rows, keyOf, heightOf, kept, children } = props;
  const listRef = useRef<HTMLDivElement>(null);
  /** By key, since a row that is told anew mostly keeps its height; not so one that is no longer kept. */
  const [measured] = useState(() => new Map<string | number, { height: number; isKept: boolean }>());
  const [, remeasured] = useReducer((count: number) => count + 1, 0);
  /** From the top of the list on. */
  const [view, setView] = useState({ top: 0, bottom: 0 });
  /** What is seen comes first, and what lies around it once the page has time, or the user scrolls. */
  const overscan = useRef(0);

  const drawn: ReactNode[] = [];
  const drawnRows: Row[] = [];
  let [top, space] = [0, 0];
  const leaveSpace = () => {
    if (space > 0) drawn.push(<div key={`space before ${drawnRows.length}`} style={{ height: space }} />);
    space = 0;
  };
  const heightIn = (row: Row) => {
    const known = measured.get(keyOf(row));
    return known && known.isKept === (row === kept) ? known.height : heightOf(row);
  };
  for (const row of rows) {
    const height = heightIn(row);
    if ((top + height > view.top && top < view.bottom) || row === kept) {
      leaveSpace();
      drawn.push(
        <div key={keyOf(row)} data-row>
          {children(row)}
        </div>,
      );
      drawnRows.push(row);
    } else {
      space += height;
    }
    top += height;
  }
  leaveSpace();

  const look = () => {
    const list = listRef.current!;
    // In a hidden panel everything is flat.
    if (list.offsetWidth === 0) return;
    let isOther = false;
    let index = 0;
    for (const element of list.children) {
      if (!element.hasAttribute('data-row')) continue;
      const row = drawnRows[index++]!;
      const { height } = element.getBoundingClientRect();
      isOther ||= Math.abs(height - heightIn(row)) > 0.1;
      measured.set(keyOf(row), { height, isKept: row === kept });
    }
    if (isOther) remeasured();
    const scroller = scrollerOf(list).getBoundingClientRect();
    const seenTop = scroller.top - list.getBoundingClientRect().top;
    const seenBottom = seenTop + scroller.height;
    const least = Math.min(overscan.current, LEAST_OVERSCAN);
    const isDrawn =
      view.top <= Math.max(seenTop - least, 0) && view.bottom >= Math.min(seenBottom + least, top);
    if (!isDrawn) setView({ top: seenTop - overscan.current, bottom: seenBottom + overscan.current });
  };
  const latestLook = useRef(look);
  useLayoutEffect(() => {
    latestLook.current = look;
    look();
  });
  useLayoutEffect(() => {
    const list = listRef.current!;
    const scroller = scrollerOf(list);
    // An empty place must not be seen, so both are answered within the frame.
    const onResize = () => flushSync(() => latestLook.current());
    const onScroll = () => {
      overscan.current = OVERSCAN;
      onResize();
    };
    const idle = requestIdleCallback(onScroll, { timeout: 1000 });
    const observer = new ResizeObserver(onResize);
    // What stands above the list moves it as well.
    for (const element of [list, scroller, ...scroller.children]) observer.observe(element);
    scroller.addEventListener('scroll', onScroll, { passive: true });
    return () => {
      cancelIdleCallback(idle);
      observer.disconnect();
      scroller.removeEventListener('scroll', onScroll);
    };
  }, []);

  return <div ref={listRef}>{drawn}</div>;
}

function scrollerOf(element: Element): Element {
  for (let parent = element.parentElement; parent; parent = parent.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(parent).overflowY)) return parent;
  }
  return document.documentElement;
}
