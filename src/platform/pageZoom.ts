import type { Session } from './connection.ts';
import type { Size } from './platform.ts';

const FACTORS = [0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3];

/** Zooms a window's page. Nothing outside the browser can move its own zoom, so the page gets a smaller or larger
 *  view that fills the same window; the page itself sees exactly what the browser's zoom would show it. */
export class PageZoom {
  factor = 1;
  readonly #session: () => Session;
  /** What the window has around its content, and the pixels of its screen; known while it is zoomed. */
  #frame: Size = { width: 0, height: 0 };
  #screenFactor = 1;
  #outer: Size = { width: 0, height: 0 };
  #watch: NodeJS.Timeout | undefined;
  #work: Promise<void> = Promise.resolve();

  constructor(session: () => Session) {
    this.#session = session;
  }

  /** One step larger or smaller, or back to the actual size. */
  change(direction: 1 | -1 | 0): Promise<void> {
    return this.#inTurn(async () => {
      const next = direction === 0 ? 1 : (FACTORS[FACTORS.indexOf(this.factor) + direction] ?? this.factor);
      if (next === this.factor) return;
      if (this.factor === 1) await this.#measure();
      this.factor = next;
      await this.#apply();
      clearInterval(this.#watch);
      if (next === 1) return;
      // Fails while the page is loaded anew; the next look finds it again.
      const look = () => void this.#inTurn(() => this.#watchSize()).catch(() => {});
      this.#watch = setInterval(look, 250).unref();
    });
  }

  /** No event tells a zoomed page that its window has another size. */
  async #watchSize() {
    const before = this.#outer;
    const [width, height] = await this.#read('[outerWidth, outerHeight]');
    if (this.factor === 1 || (width === before.width && height === before.height)) return;
    // A maximised window has another frame, which only shows without the zoom.
    await this.#measure();
    await this.#apply();
  }

  dispose() {
    clearInterval(this.#watch);
  }

  async #measure() {
    await this.#session().send('Emulation.clearDeviceMetricsOverride');
    const sizes = await this.#read('[outerWidth, outerHeight, innerWidth, innerHeight, devicePixelRatio]');
    const [outerWidth, outerHeight, innerWidth, innerHeight, screenFactor] = sizes;
    this.#outer = { width: outerWidth!, height: outerHeight! };
    this.#frame = { width: outerWidth! - innerWidth!, height: outerHeight! - innerHeight! };
    this.#screenFactor = screenFactor!;
  }

  async #read(expression: string): Promise<number[]> {
    const { result } = await this.#session().send('Runtime.evaluate', { expression, returnByValue: true });
    return result.value;
  }

  async #apply() {
    const session = this.#session();
    if (this.factor === 1) return void (await session.send('Emulation.clearDeviceMetricsOverride'));
    const fitted = (side: 'width' | 'height') =>
      Math.max(1, Math.round((this.#outer[side] - this.#frame[side]) / this.factor));
    await session.send('Emulation.setDeviceMetricsOverride', {
      width: fitted('width'),
      height: fitted('height'),
      scale: this.factor,
      deviceScaleFactor: this.factor * this.#screenFactor,
      mobile: false,
    });
  }

  #inTurn(work: () => Promise<void>): Promise<void> {
    const done = this.#work.then(work);
    this.#work = done.catch(() => {});
    return done;
  }
}
