/*
 * Turns what the window's host and its debugging session report into events of the page, and
 * passes messages and editing commands the other way. The link's handlers are set in the
 * constructor, while the session is listened to once the host reports that it is attached. Console
 * calls, exceptions and log entries then end in one console event of the same shape. A crash makes
 * the page count as destroyed until started is called.
 */
import { Emitter } from './emitter.ts';
import type { AppPage, GuestPage } from './platform.ts';
import type { WindowHost } from './windowHost.ts';

export type EditingCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'delete' | 'selectAll';
type ConsoleMessage = Parameters<Parameters<AppPage['onConsole']>[0]>[0];

/** The page of a window, as the application sees it. */
export class AppPageView implements AppPage {
  readonly #host: WindowHost;
  readonly #navigatesAway = new Emitter<[url: string]>();
  readonly #windowRequested = new Emitter<[url: string]>();
  readonly #console = new Emitter<[message: ConsoleMessage]>();
  readonly #processGone = new Emitter<[event: { reason: string; exitCode: number }]>();
  #crashed = false;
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
   * A message for a destroyed page is dropped silently; it isn't kept for the next document.
   */
  send(channel: string, ...payload: unknown[]) {
    if (!this.destroyed) this.#host.link.post('push', channel, payload);
  }

  /**
   * Both factors multiply: 1.5 in the page and 2 at the host give 3.
   */
  zoomFactor() {
    return this.#zoomFactor * this.#host.zoom.factor;
  }

  /**
   * The key event names no key and only carries the command, which the browser applies to whatever
   * has the focus.
   */
  edit(command: EditingCommand) {
    if (this.destroyed || !this.#host.isOpen) return;
    this.#host.session
      .send('Input.dispatchKeyEvent', { type: 'keyDown', commands: [command] })
      .catch(error => console.error(`Could not ${command}:`, error));
  }

  openDevTools(_dock: 'right') {
    if (!this.#host.isOpen) return;
    this.#host.connection.browser
      .send('Target.openDevTools', { targetId: this.#host.targetId })
      .catch(error => console.error('Could not open the developer tools:', error));
  }

  /**
   * Fields are initialised from top to bottom, so these must stay below the emitters they read.
   */
  readonly onNavigateAway = this.#navigatesAway.on;
  readonly onWindowRequest = this.#windowRequested.on;
  readonly onConsole = this.#console.on;
  readonly onProcessGone = this.#processGone.on;

  onGuestAttaching(fn: (event: { url: string; partition: string; cancel(): void }) => void) {
    return this.#host.guestAttaching.on(fn);
  }
  onGuestAttached(fn: (guest: GuestPage) => void) {
    return this.#host.guestAttached.on(fn);
  }

  /** A new document is there, perhaps after a crash. */
  started() {
    this.#crashed = false;
  }

  #listen() {
    const { session, connection, targetId } = this.#host;
    session.on('Runtime.consoleAPICalled', event => {
      // The innermost frame is the place of the call. The protocol counts lines from 0, hence the
      // + 1; without a stack both source and line stay undefined.
      const place = event.stackTrace?.callFrames[0];
      this.#console.emit({
        level: levelOf(event.type),
        message: event.args.map(textOf).join(' '),
        source: place?.url || undefined,
        line: place && place.lineNumber + 1,
      });
    });
    // The text "Uncaught" and the description "Error: x" give "Uncaught Error: x". A description
    // that already begins with the text stands alone, so nothing is said twice.
    session.on('Runtime.exceptionThrown', ({ exceptionDetails: details }) => {
      const description = details.exception && textOf(details.exception);
      this.#console.emit({
        level: 'error',
        message: description?.startsWith(details.text)
          ? description
          : `${details.text} ${description ?? ''}`.trim(),
        source: details.url || undefined,
        line: details.lineNumber + 1,
      });
    });
    session.on('Log.entryAdded', ({ entry }) => {
      this.#console.emit({
        level: entry.level === 'verbose' ? 'debug' : entry.level,
        message: entry.text,
        source: entry.url || undefined,
        line: entry.lineNumber === undefined ? undefined : entry.lineNumber + 1,
      });
    });
    session.send('Log.enable').catch(() => {});
    // The browser's connection can report crashes of other targets too, so the id is compared.
    connection.browser.on('Target.targetCrashed', event => {
      if (event.targetId === targetId) this.#onCrashed(event.status, event.errorCode);
    });
  }

  /**
   * The flag is set before the host and the listeners are told, so they already find the page
   * destroyed. A second report of the same crash stops at the guard.
   */
  #onCrashed(reason: string, exitCode: number) {
    if (this.destroyed) return;
    this.#crashed = true;
    this.#host.crashed();
    this.#processGone.emit({ reason, exitCode });
  }

  async #readZoom() {
    const { cssVisualViewport } = await this.#host.session.send('Page.getLayoutMetrics');
    this.#zoomFactor = cssVisualViewport.zoom ?? 1;
  }
}

/**
 * Types without a level of their own, such as "log" or "table", become "info".
 */
function levelOf(type: string): ConsoleMessage['level'] {
  if (type === 'error' || type === 'assert') return 'error';
  if (type === 'warning' || type === 'debug') return type;
  return 'info';
}

function textOf(value: {
  type: string;
  value?: unknown;
  description?: string;
  unserializableValue?: string;
}) {
  if (value.type === 'string') return String(value.value);
  // NaN and the like have no JSON value and come as text. For null neither text is there, so
  // String gives "null".
  return value.description ?? value.unserializableValue ?? String(value.value);
}
