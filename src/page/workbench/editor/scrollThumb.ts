/*
 * Draws a bar that follows scrolling, resizing and changes in the text's height. Each of them only
 * asks for a measurement, in which CodeMirror calls `read` before `write`, so that the layout is
 * not read between changes of style.
 */
import { ViewPlugin, type EditorView, type ViewUpdate } from '@codemirror/view';

const LEAST_HEIGHT = 36;

/** Shows how far the text is scrolled. */
export const scrollThumb = ViewPlugin.fromClass(
  class {
    readonly #view: EditorView;
    readonly #thumb = document.createElement('div');
    readonly #measure = {
      key: this,
      read: ({ scrollDOM }: EditorView) => placeOfThumb(scrollDOM),
      write: (place: ReturnType<typeof placeOfThumb>) => {
        this.#thumb.hidden = !place;
        if (!place) return;
        this.#thumb.style.height = `${place.height}px`;
        this.#thumb.style.translate = `0 ${place.top}px`;
      },
    };
    // Several events in one frame are one measurement.
    readonly #follow = () => this.#view.requestMeasure(this.#measure);
    readonly #observer = new ResizeObserver(this.#follow);

    constructor(view: EditorView) {
      this.#view = view;
      this.#thumb.className = 'cm-scroll-thumb';
      this.#thumb.hidden = true;
      view.dom.append(this.#thumb);
      view.scrollDOM.addEventListener('scroll', this.#follow, { passive: true });
      this.#observer.observe(view.scrollDOM);
      this.#follow();
    }

    update({ geometryChanged }: ViewUpdate) {
      if (geometryChanged) this.#follow();
    }

    destroy() {
      this.#observer.disconnect();
      this.#view.scrollDOM.removeEventListener('scroll', this.#follow);
      this.#thumb.remove();
    }
  },
);

function placeOfThumb(scroller: HTMLElement) {
  const { scrollTop, scrollHeight, clientHeight, offsetTop } = scroller;
  const range = scrollHeight - clientHeight;
  // Without this, a text that fits would mean dividing by zero below.
  if (clientHeight === 0 || range <= 1) return null;
  // The thumb's share of the height is that of the visible text: 500 of 2000 pixels give 125,
  // while 500 of 20000 would give 13 and get 36. Scrolled halfway, the first stands 188 pixels
  // down.
  const height = Math.max(LEAST_HEIGHT, Math.round(clientHeight ** 2 / scrollHeight));
  return { height, top: offsetTop + Math.round((scrollTop / range) * (clientHeight - height)) };
}
