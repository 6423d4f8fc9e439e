/**
 * What the page's terminals still have to draw. A program that prints faster than its terminal can draw has to wait;
 * one that nobody looks at never does.
 */
export class TerminalViews {
  /** For each terminal that is in view: the output that it has been sent and hasn't drawn. */
  readonly #undrawnById = new Map<string, { length: number; onDrawn: () => void }[]>();

  /** Resolves when this much output, which has just been sent, is drawn; at once when the terminal is not in view. */
  drawn(id: string, length: number): Promise<void> | undefined {
    const undrawn = this.#undrawnById.get(id);
    return undrawn && new Promise(onDrawn => undrawn.push({ length, onDrawn }));
  }

  /** The page tells that it has drawn so many more characters; 0 when the terminal comes into view, null when it goes. */
  report(id: string, length: number | null) {
    if (length === null) {
      this.#forget(id);
      return;
    }
    const undrawn = this.#undrawnById.get(id) ?? [];
    this.#undrawnById.set(id, undrawn);
    // What was on its way when the view began is drawn too, but was never counted here.
    while (undrawn[0] && length >= undrawn[0].length) {
      length -= undrawn[0].length;
      undrawn.shift()!.onDrawn();
    }
    if (undrawn[0]) undrawn[0].length -= length;
  }

  /** The page loads anew or has gone, and with it all views. */
  forgetAll() {
    for (const id of [...this.#undrawnById.keys()]) this.#forget(id);
  }

  #forget(id: string) {
    const undrawn = this.#undrawnById.get(id);
    this.#undrawnById.delete(id);
    undrawn?.forEach(({ onDrawn }) => onDrawn());
  }
}
