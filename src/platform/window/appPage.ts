/*
 * Connects the application with the page in a window: messages go out over the host's link, and
 * what the page or the browser reports comes back through emitters. Listening to the browser
 * starts when the host is attached, because it needs the session. A crash makes the page count as
 * destroyed, which stops messages and editing commands, until `started` tells of a new document.
 * The zoom factor is kept from the page's last report, so that it can be read without waiting.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { listenToConsole } from './consoleMessages.ts';
import { Emitter } from '../emitter.ts';
import type { AppPage, ConsoleMessage, GuestPage } from '../platform.ts';
import { showRemotePictures } from './remotePictures.ts';
import type { WindowHost } from './windowHost.ts';

export type EditingCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'delete' | 'selectAll';
type TargetInfo = { targetId: string; type: string; url: string };
type Histogram = { name: string; buckets: { low: number }[] };

/** The browser counts which details of its pages other programs have asked for. No event tells of it. */
const ACCESSIBILITY_MODES = 'Accessibility.ModeFlag';
/** Only screen readers want these. */
const LINES_OF_TEXT = 2;
/** The browser puts pages to sleep that nobody looks at, and a page can hang. */
const LONGEST_SILENCE_MS = 5000;

/** The page of a window, as the application sees it. */
export class AppPageView implements AppPage {
  readonly #host: WindowHost;
  readonly #navigatesAway = new Emitter<[url: string]>();
  readonly #windowRequested = new Emitter<[url: string]>();
  readonly #told = new Emitter<[text: string]>();
  readonly #console = new Emitter<[message: ConsoleMessage]>();
  readonly #processGone = new Emitter<[event: { reason: string; exitCode: number }]>();
  #crashed = false;
  #isSilent = false;
  #zoomFactor = 1;

  constructor(host: WindowHost) {
    this.#host = host;
    host.link.handle('page:navigates-away', (url: string) => this.#navigatesAway.emit(url));
    host.link.handle('page:window-requested', (url: string) => this.#windowRequested.emit(url));
    host.link.handle('page:scaled', () => this.#readZoom());
    host.attached.on(() => this.#listen());
  }

  get destroyed() {
    return this.#host.isGone || this.#crashed;
  }

  /**
   * Sends without waiting for an answer; `deliver` makes the same call but resolves when the page
   * has handled it or has ended.
   */
  send(channel: string, ...payload: unknown[]) {
    if (!this.destroyed) this.#host.link.post('push', channel, payload);
  }

  async deliver(channel: string, ...payload: unknown[]) {
    if (this.destroyed) return;
    // Fails only when the page ends first.
    await this.#host.link.call('push', channel, payload).catch(() => {});
  }

  /**
   * Waits until the page has drawn, at most five seconds. After a timeout later calls return at
   * once, so a sleeping page costs that wait only once; its late answer, or the failure of the
   * call, ends this state.
   */
  async keptUp() {
    if (this.destroyed || !this.#host.hasStartedPage || this.#isSilent) return;
    const answered = this.#host.link.call('page:drawn').catch(() => {});
    // Without `ref: false` this timer could hold up the end of the process.
    const isSilent = sleep(LONGEST_SILENCE_MS, true, { ref: false });
    if (!(await Promise.race([answered, isSilent]))) return;
    this.#isSilent = true;
    void answered.then(() => (this.#isSilent = false));
  }

  zoomFactor() {
    return this.#zoomFactor;
  }

  async isReadAloud() {
    const { histograms } = await this.#host.connection.browser.send('Browser.getHistograms', {
      query: ACCESSIBILITY_MODES,
    });
    // The query also finds names that merely contain the text, so the name is compared in full.
    return histograms.some(
      ({ name, buckets }: Histogram) =>
        name === ACCESSIBILITY_MODES && buckets.some(({ low }) => low === LINES_OF_TEXT),
    );
  }

  edit(command: EditingCommand) {
    if (this.destroyed || !this.#host.isOpen) return;
    this.#host.session
      .send('Input.dispatchKeyEvent', { type: 'keyDown', commands: [command] })
      .catch(error => console.error(`Could not ${command}:`, error));
  }

  openDevTools() {
    if (!this.#host.isOpen) return;
    this.#host.connection.browser
      .send('Target.openDevTools', { targetId: this.#host.targetId })
      .catch(error => console.error('Could not open the developer tools:', error));
  }

  /**
   * Fields are initialised in the order they are written, so the emitters must stay above these.
   * `on` is handed out apart from its emitter and must work without it as `this`.
   */
  readonly onNavigateAway = this.#navigatesAway.on;
  readonly onWindowRequest = this.#windowRequested.on;
  readonly onTold = this.#told.on;
  readonly onConsole = this.#console.on;
  readonly onProcessGone = this.#processGone.on;

  onEnded(fn: () => void) {
    return this.#host.pageEnded.on(fn);
  }
  onGuestAttaching(fn: (event: { url: string; partition: string; cancel(): void }) => void) {
    return this.#host.guestAttaching.on(fn);
  }
  onGuestAttached(fn: (guest: GuestPage) => void) {
    return this.#host.guestAttached.on(fn);
  }

  told(text: string) {
    this.#told.emit(text);
  }

  /** A new document is there, perhaps after a crash. */
  started() {
    this.#crashed = false;
  }

  #listen() {
    const { session, targetId, options } = this.#host;
    if (options.fetchPicture) showRemotePictures(session, options.fetchPicture);
    this.#refuseOtherWindows();
    listenToConsole(session, message => this.#console.emit(message));
    // The browser reports crashes of all its targets here, so the id picks out this window's page.
    this.#host.onBrowserEvent('Target.targetCrashed', event => {
      if (event.targetId === targetId) this.#onCrashed(event.status, event.errorCode);
    });
  }

  /** The browser can be asked past the page, as by its own menu on a link: what opened goes, and is reported. */
  #refuseOtherWindows() {
    // A target can be announced several times. Remembering its id closes and reports it once.
    const refused = new Set<string>();
    const look = ({ targetInfo: { targetId, type, url } }: { targetInfo: TargetInfo }) => {
      const isSite = /^https?:/i.test(url);
      const isNewTab = /^chrome:\/\/new-?tab/.test(url);
      if (type !== 'page' || !(isSite || isNewTab) || refused.has(targetId)) return;
      refused.add(targetId);
      this.#host.connection.browser.send('Target.closeTarget', { targetId }).catch(() => {});
      // An empty new tab is closed too, but has no address worth reporting.
      if (isSite) this.#windowRequested.emit(url);
    };
    this.#host.onBrowserEvent('Target.targetCreated', look);
    // A target may get its address only after it was created: one that starts blank is passed over
    // at first and caught here when it turns to a site.
    this.#host.onBrowserEvent('Target.targetInfoChanged', look);
  }

  #onCrashed(reason: string, exitCode: number) {
    // It may crash again before its next document is there.
    if (this.#host.isGone) return;
    // Set before the event goes out, so listeners already find `destroyed` true.
    this.#crashed = true;
    this.#host.crashed();
    this.#processGone.emit({ reason, exitCode });
  }

  async #readZoom() {
    const { cssVisualViewport } = await this.#host.session.send('Page.getLayoutMetrics');
    // The browser may leave the zoom out; 1 then means unscaled.
    this.#zoomFactor = cssVisualViewport.zoom ?? 1;
  }
}
