const MARK = 'data-focused-by-mouse';

/** The mouse was pressed, and no key since. */
let isByMouse = false;
let marked: Element | null = null;

function mark(element: Element | null) {
  marked?.removeAttribute(MARK);
  marked = element;
  marked?.setAttribute(MARK, '');
}

/**
 * The browser draws a ring around all that a script gives the focus after somebody has typed, also when they have pressed the
 * mouse since. What gets it after a press bears a mark until the next key, for the styles to leave out the ring. What had the
 * focus before keeps its own. Wanted once for each root, as none sees where the focus moves in another.
 */
export function markFocusByMouse(root: Window | ShadowRoot) {
  root.addEventListener('focusin', ({ target }) => mark(isByMouse ? (target as Element) : null), true);
  if (!(root instanceof Window)) return;
  root.addEventListener('pointerdown', () => (isByMouse = true), true);
  const showRing = () => {
    isByMouse = false;
    mark(null);
  };
  root.addEventListener('keydown', showRing, true);
  // Nobody hears the keys in a web page.
  root.addEventListener('blur', ({ target }) => target === window && showRing(), true);
}
