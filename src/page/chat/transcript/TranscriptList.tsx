import { useLayoutEffect, useMemo, useRef, useState, type ReactNode } from 'react';
import { PanelErrorBoundary } from '../../kit/PanelErrorBoundary.tsx';
import type { TranscriptRow } from '../../rows/types.ts';
import { ForkBanner } from './ForkBanner.tsx';
import { EntryList, type Entry, type RowEntry } from './listEntries.ts';
import { MessageRow, type SharedRowProps } from './MessageRow.tsx';
import { useWindowedEntries, type Measure } from './useWindowedEntries.ts';
import './TranscriptList.css';

/** From so many rows on, only those near the view are drawn. */
const WINDOWED_FROM = 40;

export interface TranscriptListProps extends SharedRowProps {
  messages: TranscriptRow[];
  /** A summary stands in the history for the messages before it. */
  sessionSummarized?: boolean;

  showForkBanner?: boolean;
  /** Without it the banner stands at the end. */
  forkBannerBeforeMessageId?: string | null;
  onDismissForkBanner?: () => void;
}

/** The rows of a conversation; its parent element is the one that scrolls. However many rows there are, only what can
 *  be seen and what has changed is drawn. */
export function TranscriptList(props: TranscriptListProps) {
  const { messages, sessionSummarized = false, slashCatalog, editingMessageId } = props;
  const { showForkBanner, forkBannerBeforeMessageId, onDismissForkBanner, ...rowProps } = props;
  const [entryList] = useState(() => new EntryList());
  const rows = entryList.of(messages);
  const entries = useMemo(
    () => (showForkBanner ? entryList.withForkBanner(rows, forkBannerBeforeMessageId) : rows),
    [entryList, rows, showForkBanner, forkBannerBeforeMessageId],
  );
  const listRef = useRef<HTMLDivElement>(null);
  const isWindowed = rows.length >= WINDOWED_FROM;
  const { drawn, measure } = useWindowedEntries(entries, { listRef, isWindowed, editingMessageId });
  const summaryIndex = rows.at(-1)?.summaryIndex ?? -1;
  const seenKeys = new Set<string>();

  const drawRow = ({ row, key, size, index, askIndex, needsSpace }: RowEntry) => {
    // Stored rows can have the same id by mistake; React would drop one of them.
    const ownKey = seenKeys.has(key) ? `${key} ${index}` : key;
    seenKeys.add(key);
    return (
      <RowFrame
        key={ownKey}
        entryKey={key}
        type={row.type}
        needsSpace={needsSpace}
        size={size}
        measure={measure}
      >
        <PanelErrorBoundary label="This message">
          <MessageRow
            {...rowProps}
            message={row}
            askIndex={askIndex}
            // Only there, so that a new catalogue draws no other row again.
            slashCatalog={row.id !== undefined && row.id === editingMessageId ? slashCatalog : undefined}
            sessionSummarized={sessionSummarized && (summaryIndex < 0 || index < summaryIndex)}
          />
        </PanelErrorBoundary>
      </RowFrame>
    );
  };

  return (
    <div ref={listRef} className="transcript-rows">
      {drawn.map((part, place) => {
        if (typeof part === 'number') return <div key={`space ${place}`} style={{ height: part }} />;
        if (part.row) return drawRow(part as RowEntry);
        const banner = <ForkBanner key={part.key} onDismiss={onDismissForkBanner} />;
        return isWindowed ? (
          <RowFrame key={part.key} entryKey={part.key} size={part.size} measure={measure}>
            {banner}
          </RowFrame>
        ) : (
          banner
        );
      })}
    </div>
  );
}

interface RowFrameProps {
  entryKey: string;
  type?: string;
  needsSpace?: boolean;
  size: Entry['size'];
  /** Absent while heights don't matter. */
  measure: Measure | null;
  children: ReactNode;
}

/** The same element whether it is measured or not: what the row holds must live on when the list grows long. */
function RowFrame({ entryKey, type, needsSpace, size, measure, children }: RowFrameProps) {
  const ref = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => measure?.(ref.current!, size), [measure, size]);
  return (
    <div
      ref={ref}
      className="transcript-row"
      data-message-key={entryKey}
      data-message-type={type}
      data-needs-space={needsSpace || undefined}
    >
      {children}
    </div>
  );
}
