import { fileURLToPath } from 'node:url';
import { unlessGone } from '../browser/connection.ts';
import { Emitter } from '../emitter.ts';
import type { AppPage, AppWindow, Size } from '../platform.ts';
import type { WindowHost } from './windowHost.ts';
import { areaOf, placeWithin } from './windowPlace.ts';

/** What the page reports of its window; no event of the browser tells it. */
interface WindowState {
  content: Size;
  outer: Size;
  visible: boolean;
  focused: boolean;
}

/** A window, as the application sees it. */
export class AppWindowView implements AppWindow {
  readonly #host: WindowHost;
  /** The user has turned to this window. */
  readonly focused = new Emitter();
  #state: WindowState;
  #minimized = false;
  #settled: NodeJS.Timeout | undefined;

  constructor(host: WindowHost) {
    this.#host = host;
    const { width, height } = host.options;
    this.#state = { content: { width, height }, outer: { width, height }, visible: true, focused: false };
    host.link.handle('window:state', (state: WindowState) => this.#onState(state));
    host.attached.on(() => unlessGone(this.#place({ width, height })));
    host.gone.on(() => clearTimeout(this.#settled));
  }

  get destroyed() {
    return this.#host.isGone;
  }
  get page(): AppPage {
    return this.#host.page;
  }
  get minimized() {
    return this.#minimized;
  }

  load(target: { url: string } | { file: string }) {
    if ('file' in target && target.file.startsWith('file:'))
      return this.#host.load({ file: fileURLToPath(target.file) });
    return this.#host.load(target);
  }

  restore() {
    this.#minimized = false;
    this.#setBounds({ windowState: 'normal' });
  }

  focus() {
    if (this.#host.isOpen) unlessGone(this.#host.session.send('Page.bringToFront'));
  }

  contentSize(): Size {
    const factor = this.#host.page.zoomFactor();
    const { width, height } = this.#state.content;
    return { width: Math.round(width * factor), height: Math.round(height * factor) };
  }

  onCloseRefused(fn: () => void) {
    return this.#host.closeRefused.on(fn);
  }

  close() {
    unlessGone(this.#host.close());
  }

  onClosed(fn: () => void) {
    return this.#host.gone.on(fn);
  }

  #onState(state: WindowState) {
    this.#state = state;
    if (state.focused) this.focused.emit();
    if (state.visible) this.#minimized = false;
    // Dragging an edge sends many sizes; only the last one is put right, and a hidden page may be a covered one.
    clearTimeout(this.#settled);
    this.#settled = setTimeout(() => unlessGone(this.#settle()), 250);
  }

  async #settle() {
    if (!this.#host.isOpen) return;
    const { targetId, connection, options } = this.#host;
    const { bounds } = await connection.browser.send('Browser.getWindowForTarget', { targetId });
    this.#minimized = bounds.windowState === 'minimized';
    if (bounds.windowState !== 'normal') return;
    if (bounds.width < options.minWidth || bounds.height < options.minHeight) await this.#place();
  }

  /** Gives the window its smallest size at least, but no more than the screen has. */
  async #place(size?: Size) {
    const { targetId, connection, session, options } = this.#host;
    const [{ windowId, bounds }, { screenInfos }] = await Promise.all([
      connection.browser.send('Browser.getWindowForTarget', { targetId }),
      session.send('Emulation.getScreenInfos'),
    ]);
    const areas = screenInfos.map((screen: any) => ({
      left: screen.availLeft,
      top: screen.availTop,
      width: screen.availWidth,
      height: screen.availHeight,
    }));
    const wanted = { ...bounds, ...size };
    const min = { width: options.minWidth, height: options.minHeight };
    const place = placeWithin(areaOf(areas, wanted) ?? wanted, wanted, min);
    // The browser takes a pixel off a window that would fill the screen; asking again would never end.
    if (Object.entries(place).every(([side, value]) => Math.abs(value - bounds[side]) <= 1)) return;
    await connection.browser.send('Browser.setWindowBounds', { windowId, bounds: place });
  }

  #setBounds(bounds: object) {
    if (!this.#host.isOpen) return;
    const { browser } = this.#host.connection;
    unlessGone(
      browser
        .send('Browser.getWindowForTarget', { targetId: this.#host.targetId })
        .then(({ windowId }) => browser.send('Browser.setWindowBounds', { windowId, bounds })),
    );
  }
}
