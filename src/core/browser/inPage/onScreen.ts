/** The element and all that it is drawn in: parts of a component lie in the component's own tree. */
export function* selfAndParents(element: Element): Generator<Element> {
  for (let each: Element | null = element; each; each = parentOf(each)) yield each;
}

function parentOf(element: Element): Element | null {
  if (element.assignedSlot) return element.assignedSlot;
  if (element.parentElement) return element.parentElement;
  const root = element.getRootNode();
  return root instanceof ShadowRoot ? root.host : null;
}

/** The part of the element's rectangle that the viewport shows. */
export function clippedRect(element: Element) {
  return clip(element.getBoundingClientRect());
}

function clip({ left, top, right, bottom }: DOMRect) {
  return {
    left: Math.max(0, left),
    top: Math.max(0, top),
    right: Math.min(innerWidth, right),
    bottom: Math.min(innerHeight, bottom),
  };
}

/** Where to look for the element: in the middle of what is on screen, or else of one of its lines. The middle of a
 *  link that goes on in the next line often lies in the text around it. */
export function middlesOf(element: Element): { x: number; y: number }[] {
  const lines = [...element.getClientRects()].map(clip);
  return [clippedRect(element), ...(lines.length > 1 ? lines : [])]
    .filter(({ left, top, right, bottom }) => left < right && top < bottom)
    .map(({ left, top, right, bottom }) => ({ x: (left + right) / 2, y: (top + bottom) / 2 }));
}

/** Whether a click at the point would reach the element, in its own tree and in those around it. */
export function isHit(element: Element, x: number, y: number): boolean {
  const root = element.getRootNode() as Document | ShadowRoot;
  const found = root.elementFromPoint(x, y);
  if (!found) return false;
  const host = root instanceof ShadowRoot ? root.host : null;
  if (!element.contains(found) && !slottedNodes(element).some(node => covers(node, found, host, x, y))) {
    return false;
  }
  return !host || isHit(host, x, y);
}

/** What the users of a component put into it, such as the text of a button, is drawn inside its elements. */
function slottedNodes(element: Element): Node[] {
  return [...element.querySelectorAll('slot')].flatMap(slot => slot.assignedNodes({ flatten: true }));
}

function covers(node: Node, found: Element, host: Element | null, x: number, y: number) {
  if (!(node instanceof Text)) return node.contains(found);
  // The browser answers with the whole component for a text inside it.
  if (found !== host) return false;
  const range = document.createRange();
  range.selectNode(node);
  return [...range.getClientRects()].some(
    ({ left, top, right, bottom }) => x >= left && x < right && y >= top && y < bottom,
  );
}
