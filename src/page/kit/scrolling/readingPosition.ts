/** Where somebody was in a conversation's transcript when they left it. */
export interface ReadingPosition {
  /** At the end, where new text appears. */
  followBottom: boolean;
  /** `data-message-key` of the first row in view; empty when following or without rows. */
  anchorKey: string;
  /** From the top of the view to the top of that row. */
  anchorOffset: number;
  scrollTop: number;
}

const POSITIONS_KEPT = 20;

/** The map with this conversation as the one left last; the longest left are forgotten. */
export function rememberReadingPosition(
  positions: ReadonlyMap<string, ReadingPosition>,
  sessionId: string,
  position: ReadingPosition,
): ReadonlyMap<string, ReadingPosition> {
  if (!sessionId) return positions;
  const others = [...positions].filter(([id]) => id !== sessionId);
  return new Map([...others, [sessionId, position] as const].slice(-POSITIONS_KEPT));
}
