/*
 * Shows the rows of one of two sessions in a scrolling log, above a draft field and buttons that
 * add a row or toggle a flag. The rows are kept per session in state and feed both the scroll hook
 * and the overlay hook. Two refs carry reading positions over a change of session: while the new
 * session renders, the place reached in the old one is stored under the old id. What the overlays
 * report, quotes as well as errors, goes out through onMessage.
 */
import { useRef, useState, type RefObject } from 'react';
import {
  rememberReadingPosition,
  type ReadingPosition,
} from '../../src/page/kit/scrolling/readingPosition.ts';
import { Button } from '../../src/page/kit/controls/Button.tsx';
import { useElementRef } from '../../src/page/kit/react/useElementRef.ts';
import { useScrollFollow } from '../../src/page/kit/scrolling/useScrollFollow.ts';
import { useTextOverlays } from '../../src/page/kit/overlays/useTextOverlays.tsx';

interface TranscriptProps {
  sessionId: string;
  centrePaneRef: RefObject<HTMLElement | null>;
  onMessage: (message: string) => void;
}

const firstRows = Array.from({ length: 40 }, (_, index) => index);

/** Messages that can be added to, with a field to write in. */
export function Transcript({ sessionId, centrePaneRef, onMessage }: TranscriptProps) {
  const [rowsById, setRowsById] = useState<Record<string, number[]>>({ Alpha: firstRows, Beta: firstRows });
  const [streaming, setStreaming] = useState(false);
  const positions = useRef<ReadonlyMap<string, ReadingPosition>>(new Map());
  const shown = useRef(sessionId);
  const transcriptRef = useElementRef<HTMLDivElement>();
  // Only Alpha and Beta have rows, so another id gives undefined here and the map over the rows
  // below throws.
  const rows = rowsById[sessionId]!;

  const follow = useScrollFollow({
    scrollContainerRef: transcriptRef,
    sessionId,
    content: rows,
    enabled: true,
    instant: streaming,
    restorePosition: positions.current.get(sessionId) ?? null,
  });
  // Done while rendering, because the element still holds the old session's rows until React
  // commits. Going from Alpha to Beta stores the place under Alpha, and the hook gets it back when
  // Alpha is shown again.
  if (shown.current !== sessionId) {
    const position = follow.captureReadingPosition();
    if (position) positions.current = rememberReadingPosition(positions.current, shown.current, position);
    shown.current = sessionId;
  }
  const { onContextMenu, overlays } = useTextOverlays({
    centrePaneRef,
    transcriptRef,
    content: rows,
    sessionId,
    onAddQuote: ({ role, messageId, text }) => onMessage(`quote of ${role} ${messageId}: ${text}`),
    onError: onMessage,
  });
  // The length is the next number: 40 rows run from 0 to 39, so the first one added is 40, an ask.
  const add = () =>
    setRowsById(rowsById => ({
      ...rowsById,
      [sessionId]: [...rowsById[sessionId]!, rowsById[sessionId]!.length],
    }));

  return (
    <div className="conversation" onContextMenu={onContextMenu}>
      <div ref={transcriptRef} className="transcript" role="log" aria-label="Transcript" tabIndex={0}>
        <div>
          {rows.map(row => (
            <article
              key={`${sessionId} ${row}`}
              data-message-key={`id:${sessionId}-${row}`}
              data-message-type={row % 2 ? 'llm_message' : 'ask'}
            >
              <p>
                {sessionId} message {row}
              </p>
              {row % 2 === 1 && (
                <p>
                  It keeps the offset, see <a href="https://docs.test/uploads">the notes</a>.
                </p>
              )}
            </article>
          ))}
        </div>
      </div>
      {follow.awayFromBottom && <Button onClick={follow.scrollToBottom}>Jump to latest</Button>}
      <footer>
        <textarea aria-label="Draft" defaultValue="hello world" />
        <Button onClick={add}>Add message</Button>
        <Button aria-pressed={streaming} onClick={() => setStreaming(!streaming)}>
          Streaming
        </Button>
      </footer>
      {overlays}
    </div>
  );
}
