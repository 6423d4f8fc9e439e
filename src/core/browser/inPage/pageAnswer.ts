// What the main process and the script in the page say to each other.

export type ActionWord =
  'click' | 'fill' | 'type' | 'key' | 'select' | 'scroll' | 'drag' | 'bounds' | 'highlight' | 'click-xy';

export type PageStep = ActionWord | 'prepare' | 'check' | 'validate-type' | 'release' | 'drop';

export interface ActionSettings {
  clear?: boolean;
  direction?: 'up' | 'down' | 'left' | 'right';
  amount?: number;
  scrollIntoView?: boolean;
  x?: number;
  y?: number;
}

export interface PageAnswer {
  ok: true;
  bounds?: { x: number; y: number; width: number; height: number };
  viewport?: { width: number; height: number };
  devicePixelRatio?: number;
  inViewport?: boolean;
  scroll?: { x: number; y: number; moved: boolean };
  durationMs?: number;
  selectedValue?: string;
  drag?: { dispatched: true };
  key?: { defaultPrevented: boolean; nativeDefaultExecuted: false };
  typing?: { charactersDispatched: number };
  /** What it probably didn't do, and what would. */
  hint?: string;
  /** The page has asked for another document or a file. */
  leaves?: true;
}

export type PageResult = PageAnswer | { ok: false; error: string };
