// Where things that float over the page go. All numbers are CSS pixels in the window.

export interface Size {
  width: number;
  height: number;
}
export interface Point {
  x: number;
  y: number;
}
export type Edges = Pick<DOMRect, 'top' | 'bottom' | 'left' | 'right'>;

/** Nothing that floats comes closer to the window's edge. */
const MARGIN = 8;
/** Between a button and its menu. */
const GAP = 6;

interface MenuPlacement {
  left: number;
  top?: number;
  /** From the window's bottom. */
  bottom?: number;
  /** What the window has room for; a longer menu scrolls. */
  maxHeight: number;
}

/** Whether the menu of a button has its place above that: below is less room, and too little. */
export function fitsOnlyAbove(button: Edges, menuHeight: number, window: Size): boolean {
  const below = window.height - MARGIN - GAP - button.bottom;
  return menuHeight > below && below < button.top - GAP - MARGIN;
}

/** With `above`, the top edge of the element that the menu stands on. */
export function placeMenu(
  { x, y }: Point,
  { width, height }: Size,
  window: Size,
  above?: number,
): MenuPlacement {
  const left = Math.max(MARGIN, Math.min(x, window.width - width - MARGIN));
  if (above !== undefined) {
    const bottom = Math.max(MARGIN, window.height - above + GAP);
    return { left, bottom, maxHeight: window.height - bottom - MARGIN };
  }
  const top = Math.max(MARGIN, Math.min(y, window.height - height - MARGIN));
  return { left, top, maxHeight: window.height - top - MARGIN };
}

/** Below the element, or above it where the window ends. */
export function placeTooltip(anchor: Edges, { width, height }: Size, window: Size) {
  const gap = 8;
  const middle = (anchor.left + anchor.right) / 2;
  const left = Math.max(MARGIN, Math.min(middle - width / 2, window.width - width - MARGIN));
  const below = anchor.bottom + gap;
  const fitsBelow = below + height <= window.height - MARGIN;
  return { left, top: fitsBelow ? below : Math.max(MARGIN, anchor.top - height - gap) };
}

/** `centre` is the middle of the button, which is laid out around it. */
export function placeQuoteButton(selection: Edges, window: Size) {
  const [width, height, gap] = [132, 30, 8];
  const side = width / 2 + MARGIN;
  const centre = Math.max(side, Math.min((selection.left + selection.right) / 2, window.width - side));
  const above = selection.top - gap - height;
  if (above >= MARGIN) return { centre, top: above };
  return { centre, top: Math.min(selection.bottom + gap, window.height - MARGIN - height) };
}
