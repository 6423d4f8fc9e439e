import { useLayoutEffect, useMemo, useRef, useState, type ReactNode } from 'react';
import { lineOf } from '../../kit/text/lineOf.ts';
import { PanelErrorBoundary } from '../../kit/controls/PanelErrorBoundary.tsx';
import type { TranscriptRow } from '../../rows/types.ts';
import { ForkBanner } from './ForkBanner.tsx';
import { EntryList, type Entry, type RowEntry } from './listEntries.ts';
import { MessageRow, type SharedRowProps } from './MessageRow.tsx';
import { ROW_GAP, rowText } from './rowHeights.ts';
import { useWindowedEntries, type Measure, type Outlined, type Section } from './useWindowedEntries.ts';
import './TranscriptList.css';

/** From so many rows on, only those near the view are drawn. */
const WINDOWED_FROM = 40;

export interface TranscriptListProps extends SharedRowProps {
  messages: TranscriptRow[];
  /** A summary stands in the history for the messages before it. */
  sessionSummarized?: boolean;
  /** Each can be opened again as long as its message is in the history. */
  begunEdits?: readonly { messageId: string; draft?: unknown }[];

  showForkBanner?: boolean;
  /** Without it the banner stands at the end. */
  forkBannerBeforeMessageId?: string | null;
  onDismissForkBanner?: () => void;
}

/** The rows of a conversation; its parent element is the one that scrolls. However many rows there are, only what can
 *  be seen and what has changed is drawn. */
export function TranscriptList(props: TranscriptListProps) {
  const { messages, sessionSummarized = false, slashCatalog, editingMessageId } = props;
  const { showForkBanner, forkBannerBeforeMessageId, onDismissForkBanner, begunEdits, ...rowProps } = props;
  const [entryList] = useState(() => new EntryList());
  const rows = entryList.of(messages);
  const entries = useMemo(
    () => (showForkBanner ? entryList.withForkBanner(rows, forkBannerBeforeMessageId) : rows),
    [entryList, rows, showForkBanner, forkBannerBeforeMessageId],
  );
  const listRef = useRef<HTMLDivElement>(null);
  // The same elements each time: there can be a thousand.
  const [outlines] = useState(() => new WeakMap<RowEntry, DrawnOutline>());
  const [outlinedSections] = useState(() => new WeakMap<Section, ReactNode>());
  const isWindowed = rows.length >= WINDOWED_FROM;
  const { sections, measure } = useWindowedEntries(entries, { listRef, isWindowed, editingMessageId });
  const summaryIndex = rows.at(-1)?.summaryIndex ?? -1;

  const drawRow = (entry: RowEntry) => {
    const { row, key, elementKey, size, index, askIndex, needsSpace } = entry;
    // A screen reader may have come by it, and would lose its place.
    const heading = outlines.get(entry)?.heading;
    return (
      <RowFrame
        key={elementKey}
        entryKey={key}
        type={row.type}
        needsSpace={needsSpace}
        size={size}
        measure={measure}
        heading={heading}
      >
        <PanelErrorBoundary label="This message">
          <MessageRow
            {...rowProps}
            message={row}
            askIndex={askIndex}
            isHeading={!heading}
            // Only there, so that a new catalogue draws no other row again.
            slashCatalog={row.id !== undefined && row.id === editingMessageId ? slashCatalog : undefined}
            sessionSummarized={
              sessionSummarized &&
              (summaryIndex < 0 || index < summaryIndex) &&
              // What was written there before the summary would be out of reach.
              !begunEdits?.some(({ messageId, draft }) => draft && messageId === row.id)
            }
          />
        </PanelErrorBoundary>
      </RowFrame>
    );
  };

  const drawOutlined = ({ outlined: entry, height }: Outlined) => {
    const { elementKey, size, needsSpace, row } = entry;
    const known = outlines.get(entry);
    if (known?.height === height) return known.element;
    const heading = known?.heading ?? (
      <div className="sr-only" role="heading" aria-level={2}>
        {lineOf(rowText(row, 'text')) || 'Picture'}
      </div>
    );
    const frame = { type: row.type, needsSpace, size, measure: null, heading, height: height - ROW_GAP };
    const element = <RowFrame key={elementKey} {...frame} />;
    outlines.set(entry, { height, heading, element });
    return element;
  };

  const drawPart = (part: Section['drawn'][number], place: number) => {
    if (typeof part === 'number') return <div key={`space ${place}`} style={{ height: part }} />;
    if ('outlined' in part) return drawOutlined(part);
    if (part.row) return drawRow(part as RowEntry);
    const banner = <ForkBanner key={part.key} onDismiss={onDismissForkBanner} />;
    return isWindowed ? (
      <RowFrame key={part.key} entryKey={part.key} size={part.size} measure={measure}>
        {banner}
      </RowFrame>
    ) : (
      banner
    );
  };

  const drawSection = (section: Section) => {
    const known = outlinedSections.get(section);
    if (known) return known;
    const { number, drawn, outlinedHeight: height } = section;
    const style = height === null ? undefined : { display: 'block', height, contain: 'strict' };
    const element = (
      <div key={number} className="transcript-section" style={style}>
        {drawn.map(drawPart)}
      </div>
    );
    if (style) outlinedSections.set(section, element);
    return element;
  };

  return (
    <div ref={listRef} className="transcript-rows">
      {sections.map(drawSection)}
    </div>
  );
}

interface DrawnOutline {
  height: number;
  heading: ReactNode;
  element: ReactNode;
}

interface RowFrameProps {
  /** Absent while the row itself isn't drawn. */
  entryKey?: string;
  type?: string;
  needsSpace?: boolean;
  size: Entry['size'];
  /** Absent while heights don't matter. */
  measure: Measure | null;
  /** Otherwise that of what it holds. */
  height?: number;
  /** Only for screen readers. */
  heading?: ReactNode;
  children?: ReactNode;
}

/** Who says what is in rows of these types, for screen readers. */
const speakers: Partial<Record<string, string>> = {
  ask: 'You',
  llm_message: 'Agent',
  plan_stream: 'Agent',
} satisfies Partial<Record<TranscriptRow['type'], string>>;

/** The same element whether it is measured or not: what the row holds must live on when the list grows long. */
function RowFrame(props: RowFrameProps) {
  const { entryKey, type = '', needsSpace, size, measure, height, heading, children } = props;
  const ref = useRef<HTMLDivElement>(null);
  const speaker = speakers[type];
  useLayoutEffect(() => measure?.(ref.current!, size), [measure, size]);
  return (
    <div
      ref={ref}
      className="transcript-row"
      role={speaker && 'article'}
      aria-label={speaker}
      data-message-key={entryKey}
      data-message-type={type || undefined}
      data-needs-space={needsSpace || undefined}
      style={height === undefined ? undefined : { height, contain: 'strict' }}
    >
      {heading}
      {children}
    </div>
  );
}
