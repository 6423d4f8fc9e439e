import { useLayoutEffect, useState, type RefObject } from 'react';
import type { ReadingPosition } from './readingPosition.ts';
import { ScrollFollow } from './scrollFollow.ts';
import { useLatest } from '../react/useLatest.ts';

interface ScrollFollowOptions {
  /** The transcript's scrolling element; its first child holds the rows. From `useElementRef`, since the element may
   *  be replaced. */
  scrollContainerRef: RefObject<HTMLElement | null>;
  sessionId: string | null | undefined;
  /** The rows shown; a new list is new content. */
  content: unknown;
  enabled: boolean;
  /** Text is streaming in: no animation. */
  instant: boolean;
  /** Where the reader left this conversation; read when the conversation changes. */
  restorePosition: ReadingPosition | null;
  /** So many pixels from the end the view follows again; the first value counts. */
  threshold?: number;
}

/** Keeps the transcript at its end while it grows, unless its reader has scrolled away. */
export function useScrollFollow({
  scrollContainerRef,
  sessionId,
  content,
  enabled,
  instant,
  restorePosition,
  threshold,
}: ScrollFollowOptions) {
  const [away, setAway] = useState(false);
  const [follow] = useState(() => new ScrollFollow(() => scrollContainerRef.current, setAway, threshold));
  const container = scrollContainerRef.current;
  const latestPosition = useLatest(restorePosition);

  useLayoutEffect(() => follow.begin(latestPosition.current), [follow, latestPosition, sessionId]);
  useLayoutEffect(() => {
    if (!enabled) return;
    follow.watch();
    return () => follow.unwatch();
  }, [follow, sessionId, enabled, container]);
  useLayoutEffect(() => {
    if (enabled) follow.contentChanged({ instant });
  }, [follow, content, instant, enabled, sessionId, container]);

  const [actions] = useState(() => ({
    scrollToBottom: () => follow.scrollToBottom(),
    captureReadingPosition: () => follow.capture(),
  }));
  return {
    /** Far enough from the end to offer a way back. */
    awayFromBottom: enabled && away,
    ...actions,
  };
}
