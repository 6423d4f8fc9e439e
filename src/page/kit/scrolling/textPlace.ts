/** A place in the page's text that can be found again when the text has wrapped anew. */
export class TextPlace {
  readonly #node: Node;
  readonly #offset: number;

  private constructor(node: Node, offset: number) {
    this.#node = node;
    this.#offset = offset;
  }

  /** What is drawn at this point of the window; null when that isn't in the element. */
  static at(x: number, y: number, element: Element): TextPlace | null {
    const caret = document.caretPositionFromPoint(x, y);
    if (!caret || caret.offsetNode === element || !element.contains(caret.offsetNode)) return null;
    const { offsetNode: node, offset } = caret;
    if (!(node instanceof Text)) return new TextPlace(node, 0);
    // A space has no place of its own where a line ends.
    const ahead = node.data.slice(offset).search(/\S/);
    return new TextPlace(ahead < 0 ? node.parentElement! : node, offset + ahead);
  }

  /** In the window; null once it is no longer drawn. */
  get top(): number | null {
    if (this.#node instanceof Element) {
      return this.#node.checkVisibility() ? this.#node.getBoundingClientRect().top : null;
    }
    const range = document.createRange();
    const end = Math.min(this.#offset + 1, this.#node.textContent!.length);
    range.setStart(this.#node, end - 1);
    range.setEnd(this.#node, end);
    return range.getClientRects()[0]?.top ?? null;
  }
}
