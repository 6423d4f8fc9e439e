import { setTimeout as sleep } from 'node:timers/promises';
import type { WindowBrowser } from './windowBrowser.ts';
import type { Off } from '../../protocol/values/off.ts';
import { AppPageView } from './appPage.ts';
import { AppWindowView } from './appWindow.ts';
import { ConnectionClosedError, unlessGone, type Connection, type Session } from '../browser/connection.ts';
import { Emitter } from '../emitter.ts';
import { Line } from '../line/line.ts';
import type { PageSource } from './pageServer.ts';
import { PageTexts } from './pageTexts.ts';
import type { GuestPage, WindowOptions } from '../platform.ts';

/** What the layer's script in the page takes; the page itself never sees it. */
const BINDING = 'orvanteelSend';
/** The world of the observer, and the function in it that reaches us. */
const OBSERVER_WORLD = 'orvanteelObserver';
const OBSERVER_BINDING = 'orvanteelTell';

/** A page that fails at each start must not keep the computer busy. */
const CRASH_PAUSE_MS = 3000;

/** One open window, as the parts of the window layer see it. */
export class WindowHost {
  readonly options: WindowOptions;
  readonly window: AppWindowView;
  readonly page: AppPageView;
  /** To the layer's script in the page. What is sent while a page loads arrives once it has started; a reload
   *  rejects the calls that wait. Handlers stay. */
  readonly link: Line;
  /** A new document has its bridge; none of its scripts has run yet. The first one counts too. */
  readonly pageStarted = new Emitter();
  /** The document is gone with everything in it: reload, crash, or the window has closed. */
  readonly pageEnded = new Emitter();
  /** Its page has kept the window from closing. */
  readonly closeRefused = new Emitter();
  /** The window has closed. Once. */
  readonly gone = new Emitter();
  /** All parts can use `session` from here on. Once, before the page's first script. */
  readonly attached = new Emitter();
  readonly guestAttaching = new Emitter<[event: { url: string; partition: string; cancel(): void }]>();
  readonly guestAttached = new Emitter<[guest: GuestPage]>();

  /** The browser shows an error in place of the page. */
  readonly #refused = new Emitter<[error: Error]>();

  /** Set by whoever knows that the browser may reload the page without anybody having wanted it. */
  isMistakenReload: () => boolean = () => false;
  /** Set by whoever knows of what the user has meant to close: a dialog of the browser's that covers the window, or a web page's
   *  tab. True when that goes. */
  closesInItsPlace: () => boolean = () => false;

  readonly #browser: WindowBrowser;
  #connection: Connection | null = null;
  #session: Session | null = null;
  #targetId = '';
  #isGone = false;
  #closing: Promise<void> | null = null;
  #opening: Promise<void> | null = null;

  /** Contexts of the main frame's document: the present one, and the last one that got its bridge. */
  #contextId = 0;
  #startedContextId = 0;
  #texts: PageTexts;

  constructor(options: WindowOptions, browser: WindowBrowser) {
    this.options = options;
    this.#browser = browser;
    this.link = new Line((text, isAnswer) => this.#texts.send(text, isAnswer));
    this.#texts = this.#newTexts();
    this.page = new AppPageView(this);
    this.window = new AppWindowView(this);
  }

  /** Of the page. Throws before the window is open. */
  get session(): Session {
    if (!this.#session) throw new Error('The window is not open yet.');
    return this.#session;
  }
  get connection(): Connection {
    if (!this.#connection) throw new Error('The window is not open yet.');
    return this.#connection;
  }
  get targetId() {
    return this.#targetId;
  }
  get downloads() {
    return this.#browser.downloads;
  }
  get isOpen() {
    return this.#session !== null && !this.#isGone;
  }
  /** False while a document loads. */
  get hasStartedPage() {
    return this.#texts.started;
  }
  get isGone() {
    return this.#isGone;
  }

  /** Resolves when the page has loaded. */
  async load(source: PageSource) {
    const { server } = this.#browser;
    const offs: Off[] = [];
    const loaded = new Promise<void>((resolve, reject) => {
      server.source = source;
      offs.push(
        server.documentFailed.on(reject),
        this.#refused.on(reject),
        this.gone.on(() =>
          reject(new ConnectionClosedError('The window was closed before its page had loaded.')),
        ),
        this.pageStarted.on(() => offs.push(this.session.on('Page.loadEventFired', () => resolve()))),
      );
    });
    // Opening may fail first, and then nobody waits for the page.
    loaded.catch(() => {});
    try {
      if (this.#opening) {
        await this.#opening;
        await this.session.send('Page.reload');
      } else {
        this.#opening = this.#open().catch(async error => {
          throw await this.#browser.explain(error);
        });
        // No window has come, and none will. Whoever asked for it hears the reason first.
        const giveUp = (error: Error) => {
          if (!(error instanceof ConnectionClosedError)) process.exitCode = 1;
          setImmediate(() => this.#end());
        };
        this.#opening.catch(giveUp);
        offs.push(this.#refused.on(giveUp));
        await Promise.race([this.#opening, loaded]);
      }
      await loaded;
    } finally {
      offs.forEach(off => off());
    }
  }

  /** As the window's own button does it: the page may object. */
  async askToClose() {
    if (!this.isOpen) return;
    await this.#untilSettled();
    unlessGone(this.session.send('Page.close'));
  }

  /** Whatever the page says. It is asked to go, so that it can save what it holds. */
  close(): Promise<void> {
    return (this.#closing ??= this.#close());
  }

  async #close() {
    if (this.#isGone) return;
    if (!this.#opening) return this.#end();
    await Promise.race([this.#opening.catch(() => {}), sleep(8000, undefined, { ref: false })]);
    if (this.#isGone || !this.#session) return this.#end();
    await this.#untilSettled();
    // Its user may have closed it meanwhile.
    if (this.#isGone) return;
    const { browser } = this.connection;
    const gone = new Promise<void>(resolve => void this.gone.on(resolve));
    const closeUnasked = () => unlessGone(browser.send('Target.closeTarget', { targetId: this.#targetId }));
    // Fails while the page is still coming up, and has nothing to save.
    this.#session.send('Page.close').catch(closeUnasked);
    // A page that hangs is closed without being asked, and in the end with the browser. One that is only slow, on a
    // busy computer, still has to save its drafts.
    const insist = setTimeout(closeUnasked, 5000);
    const giveUp = setTimeout(() => this.#end(), 10_000);
    await gone;
    clearTimeout(insist);
    clearTimeout(giveUp);
  }

  /** What is on its way from the page has arrived, if that doesn't take too long. */
  async #untilSettled() {
    await Promise.race([this.#texts.settled(), sleep(1000, undefined, { ref: false })]);
  }

  /** Before the first script of a document runs: puts the layer's script and the bridge in place. */
  async startPage() {
    // A window that fails to open reports it to whoever opened it.
    await this.#opening?.catch(() => {});
    if (!this.isOpen) return;
    // The answer comes after the events that tell of the new document.
    await this.session.send('Runtime.evaluate', { expression: '0' });
    // A frame within the page asks too, and gets nothing.
    if (this.#contextId === this.#startedContextId) return;
    const contextId = (this.#startedContextId = this.#contextId);
    const { bridge, observer } = this.options;
    const scripts = typeof bridge === 'string' ? [bridge] : bridge();
    const last = scripts.pop()!;
    for (const expression of scripts) await this.session.send('Runtime.evaluate', { expression, contextId });
    const expression = this.#browser.startScript(BINDING, last);
    const [{ result, exceptionDetails }] = await Promise.all([
      this.session.send('Runtime.evaluate', { expression, contextId }),
      observer && this.#startObserver(observer),
    ]);
    if (exceptionDetails) {
      throw new Error(
        `The bridge failed: ${exceptionDetails.exception?.description ?? exceptionDetails.text}`,
      );
    }
    this.page.started();
    this.pageStarted.emit();
    this.#texts.start(this.session, result.objectId);
  }

  async #startObserver(script: string) {
    const { executionContextId: contextId } = await this.session.send('Page.createIsolatedWorld', {
      frameId: this.#targetId,
      worldName: OBSERVER_WORLD,
    });
    const expression = `(tell => { ${script}\n})(${OBSERVER_BINDING})`;
    const { exceptionDetails } = await this.session.send('Runtime.evaluate', { expression, contextId });
    if (exceptionDetails) throw new Error(`The observer failed: ${exceptionDetails.exception?.description}`);
  }

  async #open() {
    const { connection, targetId } = await this.#browser.launch();
    this.#connection = connection;
    this.#targetId = targetId;
    this.onBrowserEvent('Target.targetDestroyed', event => {
      if (event.targetId === targetId) this.#end();
    });
    this.gone.on(connection.onClose(() => this.#end()));
    const { sessionId } = await connection.browser.send('Target.attachToTarget', { targetId, flatten: true });
    const session = (this.#session = connection.session(sessionId));
    session.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.auxData?.isDefault && context.auxData.frameId === targetId) this.#contextId = context.id;
    });
    session.on('Runtime.executionContextsCleared', () => this.#endPage('The page was loaded anew.'));
    session.on('Runtime.bindingCalled', event => {
      // Frames within the page have a binding of their own, which counts for nothing.
      if (event.name === BINDING && event.executionContextId === this.#startedContextId) {
        this.#texts.receive(event.payload);
      }
      if (event.name === OBSERVER_BINDING) this.page.told(event.payload);
    });
    this.#answerObjections(session);
    session.on('Page.frameNavigated', ({ frame }) => this.#noteRefusal(frame));
    this.attached.emit();
    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: BINDING }),
      session.send('Runtime.addBinding', {
        name: OBSERVER_BINDING,
        executionContextName: OBSERVER_WORLD,
      }),
    ]);
    unlessGone(session.send('Page.getFrameTree').then(({ frameTree }) => this.#noteRefusal(frameTree.frame)));
    this.#withoutErrorPlaces(session);
  }

  /** A policy may have come since the browser has installed the page, and keep it from loading it now. */
  #noteRefusal({ id, unreachableUrl }: { id: string; unreachableUrl?: string }) {
    if (id !== this.#targetId || !unreachableUrl) return;
    const expression = `new Promise(resolve => {
      const read = () => resolve(document.body.innerText.trim());
      if (document.readyState === 'complete') read();
      else addEventListener('load', read);
    })`;
    this.session
      .send('Runtime.evaluate', { expression, awaitPromise: true })
      .then(({ result }) =>
        this.#browser.explain(new Error(`The browser shows no page, but "${result.value}".`)),
      )
      .then(error => this.#refused.emit(error))
      .catch(() => {});
  }

  /** The page objects to its end. Whoever closes it from here has asked before. */
  #answerObjections(session: Session) {
    // It objects to being loaded anew in the same way, by a key that went past all scripts: then it just stays.
    let isReloading = false;
    const noteReload = ({ frameId }: { frameId: string }) => {
      if (frameId === this.#targetId) isReloading = true;
    };
    session.on('Page.frameStartedNavigating', noteReload);
    session.on('Page.frameRequestedNavigation', noteReload);
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === this.#targetId) isReloading = false;
    });
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type !== 'beforeunload') return;
      const accept = this.#closing !== null;
      unlessGone(session.send('Page.handleJavaScriptDialog', { accept }));
      if (!accept && !isReloading && !this.closesInItsPlace()) this.closeRefused.emit();
      isReloading = false;
    });
  }

  /** The browser notes for each new error where in the scripts it arose, and parses them once more for that. Packages
   *  that make errors in advance would hold up the first page; only those who listen need the places. */
  #withoutErrorPlaces(session: Session) {
    const keepPlaces = (size: number) =>
      unlessGone(session.send('Runtime.setMaxCallStackSizeToCapture', { size }));
    keepPlaces(0);
    const off = session.on('Page.loadEventFired', () => {
      off();
      keepPlaces(200);
    });
  }

  /** As long as the window is open. */
  onBrowserEvent(method: string, fn: (event: any) => void) {
    this.gone.on(this.connection.browser.on(method, fn));
  }

  #endPage(reason: string) {
    // The next document may live in a new process, which counts from the beginning.
    this.#startedContextId = 0;
    if (!this.#texts.started) return;
    this.#texts.end();
    this.#texts = this.#newTexts();
    this.link.reset(reason);
    this.pageEnded.emit();
  }

  /** The page's process has died. The application goes on, so its page comes back; after a while, if it failed
   *  only just now. */
  crashed() {
    this.#endPage('The page crashed.');
    const sinceLast = performance.now() - this.#crashedAt;
    this.#crashedAt = performance.now();
    const pause = sinceLast > 10_000 ? 0 : CRASH_PAUSE_MS;
    setTimeout(() => unlessGone(this.session.send('Page.reload')), pause).unref();
  }
  #crashedAt = -Infinity;

  #end() {
    if (this.#isGone) return;
    this.#isGone = true;
    this.#endPage('The window has closed.');
    this.link.reset('The window has closed.');
    this.gone.emit();
  }

  /** For the document that is there, or the next one. */
  #newTexts() {
    return new PageTexts(this.#browser.server, text => this.link.receive(text));
  }
}
