import { useEffect, useLayoutEffect, useMemo, useReducer, useState, type RefObject } from 'react';
import { flushSync } from 'react-dom';
import type { Off } from '../../../protocol/off.ts';
import type { Entry, EntrySize, RowEntry } from './listEntries.ts';
import { rangeInView, ROW_GAP, viewportOf, type Viewport } from './rowHeights.ts';

/** A list that grows row by row is still shorter than this when it begins to leave rows out. */
const MOST_DRAWN_WHOLE = 100;
const ASKS_IN_SECTION = 25;

/** What to draw in this order: entries, the heights of spaces that stand for the others, and in between the user's
 *  messages that are only there to be found. */
type Drawn = (Entry | number | Outlined)[];

/** Some of the user's messages and what follows them. While one section changes, React and the browser pass over the
 *  others. */
export interface Section {
  /** An entry stays in the section with this number. */
  number: number;
  drawn: Drawn;
  /** Of one that has only outlined messages. */
  outlinedHeight: number | null;
}

/** One of the user's messages out of view. Who reads with a screen reader goes from one to the next by their headings,
 *  and what is not in the page doesn't exist for them. */
export interface Outlined {
  outlined: RowEntry;
  /** With the space that follows: the fewer elements there are, the sooner the browser has placed them. */
  height: number;
}

/** Keeps the size up to date with that of the element. */
export type Measure = (element: HTMLElement, size: EntrySize) => Off;

interface WindowOptions {
  /** The element that scrolls is its parent. */
  listRef: RefObject<HTMLElement | null>;
  /** Otherwise all are drawn, and nothing is measured. */
  isWindowed: boolean;
  editingMessageId: string | null | undefined;
}

/** Chooses the entries near the view. */
export function useWindowedEntries(
  entries: readonly Entry[],
  { listRef, isWindowed, editingMessageId }: WindowOptions,
): { sections: Section[]; measure: Measure | null } {
  // A conversation opens at its end.
  const [viewport, setViewport] = useState<Viewport>({ top: Infinity, height: 0 });
  // Rows leave the page only when their heights are known; otherwise the reader's place would move.
  const [isWhole, setIsWhole] = useState(!isWindowed);
  const [measurement, remeasured] = useReducer((count: number) => count + 1, 0);
  const [sizes] = useState(() => new MeasuredSizes(remeasured));
  // The conversation is shown first.
  const [hasOutline, setHasOutline] = useState(false);
  useEffect(() => {
    if (!isWindowed) return;
    const idle = requestIdleCallback(() => setHasOutline(true));
    return () => cancelIdleCallback(idle);
  }, [isWindowed]);

  const offsets = useMemo(
    () => offsetsOf(isWindowed ? entries : []),
    // eslint-disable-next-line react-hooks/exhaustive-deps -- a measurement changes the sizes
    [entries, isWindowed, measurement],
  );
  const total = offsets.at(-1)!;

  const updateViewport = () => {
    const now = viewportOf(listRef.current!.parentElement!);
    setViewport(before => (before.top === now.top && before.height === now.height ? before : now));
  };
  useLayoutEffect(() => {
    if (!isWindowed) return setIsWhole(true);
    const scroller = listRef.current!.parentElement!;
    // The reader's own scrolling must not show an empty place, so it is answered within the frame. An event that the
    // page itself sends comes while React is at work, and is answered by it.
    const onScroll = ({ isTrusted }: Event) => (isTrusted ? flushSync(updateViewport) : updateViewport());
    // It is told after the one that measures the rows, which was there first.
    const observer = new ResizeObserver(() => {
      updateViewport();
      setIsWhole(false);
    });
    scroller.addEventListener('scroll', onScroll, { passive: true });
    observer.observe(scroller);
    updateViewport();
    return () => {
      scroller.removeEventListener('scroll', onScroll);
      observer.disconnect();
    };
    // eslint-disable-next-line react-hooks/exhaustive-deps -- it reads nothing that changes
  }, [isWindowed, listRef]);
  useLayoutEffect(() => {
    // With fewer rows the browser may have moved the view up to the new end.
    if (isWindowed) updateViewport();
    // eslint-disable-next-line react-hooks/exhaustive-deps -- it reads nothing that changes
  }, [total]);
  useLayoutEffect(() => {
    // Rows are often lower than assumed. Before anything is painted, enough of them must be there to fill the view.
    if (!isWindowed || !sizes.measureNew()) return;
    const [start, end] = rangeInView(offsetsOf(entries), viewport, 0);
    if (entries.slice(start, end).some(({ size }) => !size.isMeasured)) remeasured();
  });

  const sections = useMemo(() => {
    if (!isWindowed || (isWhole && entries.length <= MOST_DRAWN_WHOLE)) return sectionsOf(entries);
    // What a reader has written in a row would be lost if the row left the page.
    const isKept = ({ row, isOpenQuestion }: Entry) =>
      isOpenQuestion || (row?.id !== undefined && row.id === editingMessageId);
    return sectionsOf(entriesInView(entries, offsets, viewport, { isKept, hasOutline }));
  }, [entries, offsets, viewport, isWindowed, isWhole, editingMessageId, hasOutline]);
  return { sections, measure: isWindowed ? sizes.measure : null };
}

/** Keeps the sizes of the entries that are drawn. */
class MeasuredSizes {
  readonly #onChange: () => void;
  readonly #sizeByElement = new Map<Element, EntrySize>();
  readonly #new = new Set<HTMLElement>();
  #observer: ResizeObserver | undefined;
  /** Heights have changed that nobody was told of yet. */
  #isChanged = false;

  constructor(onChange: () => void) {
    this.#onChange = onChange;
  }

  readonly measure: Measure = (element, size) => {
    this.#observer ??= new ResizeObserver(resized => this.#onResize(resized));
    this.#sizeByElement.set(element, size);
    this.#new.add(element);
    this.#observer.observe(element);
    return () => {
      this.#sizeByElement.delete(element);
      this.#new.delete(element);
      this.#observer!.unobserve(element);
    };
  };

  /** Measures those that have just been drawn, without waiting for the browser to tell; false when there are none. */
  measureNew(): boolean {
    if (this.#new.size === 0) return false;
    for (const element of this.#new) this.#keep(element, element.getBoundingClientRect().height);
    this.#new.clear();
    return true;
  }

  #onResize(resized: ResizeObserverEntry[]) {
    for (const { target, borderBoxSize } of resized) this.#keep(target, borderBoxSize[0]!.blockSize);
    if (!this.#isChanged) return;
    this.#isChanged = false;
    this.#onChange();
  }

  #keep(element: Element, ownHeight: number) {
    const size = this.#sizeByElement.get(element);
    const height = Math.max(Math.ceil(ownHeight) + ROW_GAP, 1);
    if (!size || (size.isMeasured && size.height === height)) return;
    this.#isChanged ||= size.height !== height;
    Object.assign(size, { height, isMeasured: true });
  }
}

/** The top of each entry, and the height of all. */
function offsetsOf(entries: readonly Entry[]): Float64Array {
  const offsets = new Float64Array(entries.length + 1);
  let offset = 0;
  for (let index = 0; index < entries.length; index++) {
    offset += entries[index]!.size.height;
    offsets[index + 1] = offset;
  }
  return offsets;
}

function entriesInView(
  entries: readonly Entry[],
  offsets: Float64Array,
  viewport: Viewport,
  { isKept, hasOutline }: { isKept: (entry: Entry) => boolean; hasOutline: boolean },
): Drawn {
  const [start, end] = rangeInView(offsets, viewport);
  const drawn: Drawn = [];
  let drawnTo = 0;
  const leaveSpaceUpTo = (index: number) => {
    const space = offsets[index]! - offsets[drawnTo]!;
    const last = drawn.at(-1);
    if (typeof last === 'object' && 'outlined' in last) last.height += space;
    else if (space > 0) drawn.push(space);
  };
  entries.forEach((entry, index) => {
    const isOut = (index < start || index >= end) && !isKept(entry);
    if (isOut && !(hasOutline && entry.row?.type === 'ask')) return;
    leaveSpaceUpTo(index);
    drawn.push(isOut ? { outlined: entry as RowEntry, height: entry.size.height } : entry);
    drawnTo = index + 1;
  });
  leaveSpaceUpTo(entries.length);
  return drawn;
}

function sectionsOf(drawn: Readonly<Drawn>): Section[] {
  const sections: Section[] = [];
  let section: Section | undefined;
  for (const part of drawn) {
    const entry = typeof part === 'number' ? null : 'outlined' in part ? part.outlined : part;
    // Spaces and the banner belong to what is before them.
    const askCount = entry?.row ? (entry as RowEntry).askCount : null;
    const number = askCount === null ? (section?.number ?? 0) : Math.floor(askCount / ASKS_IN_SECTION);
    if (section?.number !== number) sections.push((section = { number, drawn: [], outlinedHeight: 0 }));
    section.drawn.push(part);
    const isOutlined = typeof part === 'object' && 'outlined' in part;
    section.outlinedHeight =
      isOutlined && section.outlinedHeight !== null ? section.outlinedHeight + part.height : null;
  }
  return sections;
}
