import {
  useCallback,
  useEffect,
  useRef,
  useState,
  type MouseEvent,
  type ReactNode,
  type RefObject,
} from 'react';
import { classifyContextTarget, type ContextTarget } from './contextTarget.ts';
import { QuoteButton } from './QuoteButton.tsx';
import { TextContextMenu } from './TextContextMenu.tsx';
import { hasQuotedRow, transcriptSelectionQuote, type TranscriptQuote } from './transcriptQuote.ts';
import { useContextMenu } from './useContextMenu.ts';
import { useLatest } from '../react/useLatest.ts';

/** So far the transcript may be scrolled under the quote button. */
const DROP_DISTANCE = 8;

interface TextOverlaysOptions {
  /** Both from `useElementRef`. */
  centrePaneRef: RefObject<HTMLElement | null>;
  transcriptRef: RefObject<HTMLElement | null>;
  /** The transcript's rows; a new list is new content. */
  content: unknown;
  sessionId: string | null | undefined;
  onAddQuote: (quote: TranscriptQuote) => void;
  onError: (message: string) => void;
}

/** What the centre pane offers for its text: a menu on right click, and "Add to chat" beside text selected in a
 *  message. */
export function useTextOverlays({
  centrePaneRef,
  transcriptRef,
  content,
  sessionId,
  onAddQuote,
  onError,
}: TextOverlaysOptions): { onContextMenu: (event: MouseEvent<HTMLElement>) => void; overlays: ReactNode } {
  const centrePane = centrePaneRef.current;
  const transcript = transcriptRef.current;
  const menu = useContextMenu<ContextTarget>();
  const [quote, setQuote] = useState<TranscriptQuote | null>(null);
  const scrollTopAtCapture = useRef(0);

  const capture = useCallback(() => {
    scrollTopAtCapture.current = transcriptRef.current?.scrollTop ?? 0;
    setQuote(transcriptSelectionQuote(transcriptRef.current, getSelection()));
  }, [transcriptRef]);

  useEffect(() => {
    if (!centrePane) return;
    const clear = () => setQuote(null);
    const onKeyUp = (event: KeyboardEvent) => {
      if (event.key === 'Shift' || event.shiftKey) capture();
    };
    const onSelectionChange = () => {
      if (getSelection()?.isCollapsed ?? true) clear();
    };
    centrePane.addEventListener('pointerup', capture);
    centrePane.addEventListener('keyup', onKeyUp);
    centrePane.addEventListener('pointerdown', clear);
    document.addEventListener('selectionchange', onSelectionChange);
    return () => {
      centrePane.removeEventListener('pointerup', capture);
      centrePane.removeEventListener('keyup', onKeyUp);
      centrePane.removeEventListener('pointerdown', clear);
      document.removeEventListener('selectionchange', onSelectionChange);
    };
  }, [centrePane, capture]);

  useEffect(() => {
    if (!transcript || !quote) return;
    const onScroll = () => {
      if (Math.abs(transcript.scrollTop - scrollTopAtCapture.current) >= DROP_DISTANCE) setQuote(null);
    };
    transcript.addEventListener('scroll', onScroll);
    return () => transcript.removeEventListener('scroll', onScroll);
  }, [transcript, quote]);

  useEffect(() => {
    if (quote && !(transcript && hasQuotedRow(transcript, quote))) setQuote(null);
  }, [transcript, quote, content]);

  const { close } = menu;
  useEffect(() => {
    close();
    setQuote(null);
  }, [sessionId, close]);

  const addQuote = useLatest(() => {
    if (!quote) return;
    setQuote(null);
    onAddQuote(quote);
  });
  const canQuote = quote !== null && Boolean(sessionId);

  const onContextMenu = (event: MouseEvent<HTMLElement>) => {
    const target = centrePane && classifyContextTarget(event.target, centrePane, getSelection());
    if (!target) return;
    capture();
    menu.open(event, target);
  };
  const overlays = menu.state ? (
    <TextContextMenu
      position={menu.state.position}
      target={menu.state.target}
      onAddQuote={canQuote ? () => addQuote.current() : undefined}
      onDismiss={close}
      onError={onError}
    />
  ) : (
    canQuote && <QuoteButton rect={quote.rect} onAdd={() => addQuote.current()} />
  );
  return { onContextMenu, overlays };
}
