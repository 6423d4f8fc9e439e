import { useEffect, useLayoutEffect, useMemo, useReducer, useState, type RefObject } from 'react';
import { flushSync } from 'react-dom';
import type { Off } from '../../../protocol/values/off.ts';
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

  // eslint-disable-next-line react-hooks/exhaustive-deps -- a message that is edited is drawn wherever it is
  const known = useMemo<KnownSections>(() => new Map(), [editingMessageId]);
  const sections = useMemo(() => {
    if (!isWindowed || (isWhole && entries.length <= MOST_DRAWN_WHOLE))
      return sectionsOf(entries).map(({ number, from, to }) => ({
        number,
        drawn: entries.slice(from, to),
        outlinedHeight: null,
      }));
    // What a reader has written in a row would be lost if the row left the page.
    const isKept = ({ row, isOpenQuestion }: Entry) =>
      isOpenQuestion || (row?.id !== undefined && row.id === editingMessageId);
    return sectionsInView(entries, offsets, viewport, { isKept, hasOutline, known });
  }, [entries, offsets, viewport, isWindowed, isWhole, editingMessageId, hasOutline, known]);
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

/** Sections out of view that have only outlines, by their numbers: those of before are used again. */
type KnownSections = Map<number, { section: Section; last: Entry; length: number; height: number }>;

interface InViewOptions {
  isKept: (entry: Entry) => boolean;
  hasOutline: boolean;
  known: KnownSections;
}

function sectionsInView(
  entries: readonly Entry[],
  offsets: Float64Array,
  viewport: Viewport,
  { isKept, hasOutline, known }: InViewOptions,
): Section[] {
  const [start, end] = rangeInView(offsets, viewport);
  return sectionsOf(entries).map(({ number, from, to }) => {
    // Entries before the last one are the same when that is: new ones are made from the first change on.
    const last = entries[to - 1]!;
    const length = to - from;
    const height = offsets[to]! - offsets[from]!;
    const isOut = to <= start || from >= end;
    const before = known.get(number);
    if (isOut && before?.last === last && before.length === length && before.height === height)
      return before.section;

    const drawn: Drawn = [];
    let drawnTo = from;
    let isOutline = hasOutline && isOut;
    const leaveSpaceUpTo = (index: number) => {
      const space = offsets[index]! - offsets[drawnTo]!;
      const previous = drawn.at(-1);
      if (typeof previous === 'object' && 'outlined' in previous) previous.height += space;
      else if (space > 0) drawn.push(space);
    };
    for (let index = from; index < to; index++) {
      const entry = entries[index]!;
      const isEntryOut = (index < start || index >= end) && !isKept(entry);
      if (isEntryOut && !(hasOutline && entry.row?.type === 'ask')) continue;
      leaveSpaceUpTo(index);
      drawn.push(isEntryOut ? { outlined: entry as RowEntry, height: entry.size.height } : entry);
      drawnTo = index + 1;
      isOutline &&= isEntryOut;
    }
    leaveSpaceUpTo(to);
    const section = { number, drawn, outlinedHeight: isOutline ? height : null };
    if (isOutline && last.row) known.set(number, { section, last, length, height });
    else known.delete(number);
    return section;
  });
}

/** The entries of each section, from the first to before the last. */
function sectionsOf(entries: readonly Entry[]): { number: number; from: number; to: number }[] {
  const numberAt = (index: number) => {
    // The banner belongs to what is before it.
    const entry = entries[index]!.row ? entries[index] : entries[index - 1];
    return entry ? Math.floor((entry as RowEntry).askCount / ASKS_IN_SECTION) : 0;
  };
  const sections = [];
  for (let from = 0; from < entries.length; from = sections.at(-1)!.to) {
    const number = numberAt(from);
    let to = from + 1;
    for (let beyond = entries.length; to < beyond;) {
      const middle = (to + beyond) >> 1;
      if (numberAt(middle) === number) to = middle + 1;
      else beyond = middle;
    }
    sections.push({ number, from, to });
  }
  return sections;
}
