/**
 * On Linux the browser pastes the selected text when the middle button is let go, into whatever has the focus, wherever
 * the mouse is. Text that a press on a tab or a button brings is meant by nobody. Wanted once for each root, as none
 * sees what was pressed in another.
 */
export function pasteWherePressed(root: Window | ShadowRoot) {
  /** Where the middle button was pressed last, until something else is. */
  let pressed: { target: Element; x: number; y: number } | null = null;

  const listen = <K extends keyof WindowEventMap>(type: K, act: (event: WindowEventMap[K]) => void) =>
    root.addEventListener(type, event => act(event as WindowEventMap[K]), true);
  listen('pointerdown', ({ isTrusted, button, target, clientX: x, clientY: y }) => {
    if (isTrusted) pressed = button === 1 && target instanceof Element ? { target, x, y } : null;
  });
  listen('keydown', ({ isTrusted }) => {
    if (isTrusted) pressed = null;
  });
  listen('paste', event => {
    if (!event.isTrusted || !pressed || !(event.target instanceof Element)) return;
    const { target, x, y } = pressed;
    const field = fieldOf(event.target);
    // A terminal puts its field under the mouse only for this.
    const isUnderMouse = () =>
      target.isConnected && (root instanceof Window ? document : root).elementFromPoint(x, y) === field;
    if (fieldOf(target) === field || isUnderMouse()) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  });
}

/** What is written in around the element, else the element itself. */
function fieldOf(element: Element): Element {
  let field = element;
  while (isWritten(field) && field.parentElement && isWritten(field.parentElement))
    field = field.parentElement;
  return field;
}

const isWritten = (element: Element) => element instanceof HTMLElement && element.isContentEditable;
