import { cutText } from '../../protocol/values/values.ts';
import { ConnectionClosedError, type Connection, type Session, unlessGone } from '../browser/connection.ts';
import type { Downloads } from '../browser/downloads.ts';
import { Emitter } from '../emitter.ts';
import { decodePicture } from '../pictures.ts';
import type { TakenKey } from '../../protocol/browser/guestPage.ts';
import type { ConsoleMessage, GuestPage, KeyInput, Picture, Rect } from '../platform.ts';
import { FindInPage } from './findInPage.ts';
import { PageDebugger } from './guestDebugger.ts';
import { GuestFrames } from './guestFrames.ts';
import { takenCombinations } from '../line/guestKeys.ts';
import {
  LONGEST_ADDRESS,
  type GuestCommand,
  type GuestMessage,
  type GuestState,
  type LeftKey,
  type LoadFailure,
  type UserInput,
  type WithheldKey,
} from '../line/guestMessage.ts';
import { CREDENTIAL_DECLINED, WARNING_PASSED } from '../line/worlds.ts';
import { inTime, KeysLeadingOut } from './keysLeadingOut.ts';
import { PageAllowance } from './pageAllowance.ts';
import { capturePng } from './pageCapture.ts';
import { readPageIcon } from './pageIcon.ts';
import { PageQuestions } from './pageQuestions.ts';
import { endStuckScript } from './stuckScript.ts';

/** From Control to the next key. */
const LONGEST_SHORTCUT_MS = 3000;
const LONGEST_TITLE = 1000;
const BLOCKED = { code: -20, description: 'ERR_BLOCKED_BY_CLIENT' };

interface GuestNeeds {
  connection: Connection;
  session: Session;
  targetId: string;
  downloads: Downloads;
  /** To the element in the application's page. */
  tellElement(type: string, detail: unknown, state: GuestState): void;
  /** What only the element can do. */
  command(name: GuestCommand, ...args: unknown[]): void;
  /** A dialog of the browser's covers the application, or no longer does. */
  covers(isCovered: boolean): void;
  /** What has the keyboard hears of keys in place of all scripts, or no longer does. */
  hidesKeys(hides: boolean): void;
  /** By a new page at this address. */
  replace(url: string): void;
  /** A key that neither application nor page wanted. */
  keyLeft(key: LeftKey): void;
  /** Once the application's page has dealt with all that it was told; just now with a key that leads out? */
  isKeyboardInPage(isLedOut: boolean): Promise<boolean>;
  /** A key that no page heard of, wherever the keyboard is. */
  pressAgain(key: WithheldKey): Promise<unknown>;
}

/** What is known of one document of a page. It goes with the document. */
interface ShownDocument {
  url: string;
  title: string;
  icon?: string;
  toldIcon?: string;
  /** It stands for one that could not be loaded. */
  isError: boolean;
  /** It answers a form. */
  isPosted: boolean;
  asksForCredential?: boolean;
}

let lastId = 0;

/** One page of the built-in browser, from its birth until its tab closes or its process dies. */
export class GuestPageView implements GuestPage {
  readonly id = ++lastId;
  readonly debugger: PageDebugger;
  readonly onDialog: PageQuestions['onAsked'];
  readonly #needs: GuestNeeds;
  readonly #session: Session;
  readonly #questions: PageQuestions;
  readonly #allowance = new PageAllowance();
  readonly #willNavigate = new Emitter<[event: { url: string; cancel(): void }]>();
  readonly #navigationStarted = new Emitter<[event: { mainFrame: boolean }]>();
  readonly #loadFinished = new Emitter();
  readonly #loadStopped = new Emitter();
  readonly #loadFailed = new Emitter<[event: LoadFailure]>();
  readonly #console = new Emitter<[message: ConsoleMessage]>();
  readonly #download = new Emitter<[ended: Promise<unknown>]>();
  readonly #downloadRefused = new Emitter<[url: string]>();
  readonly #windowRequested = new Emitter<[url: string]>();
  readonly #mailRequested = new Emitter<[url: string]>();
  readonly #userInput = new Emitter<[kind: UserInput]>();
  readonly #destroyed = new Emitter();

  #life: 'attaching' | 'alive' | 'destroyed' = 'attaching';
  /** It has been sent somewhere. Before, the browser may still tell of the empty document that it begins with. */
  #hasBegun = false;
  #keys: { takes(key: KeyInput): TakenKey | false; onTaken(key: KeyInput): void } | null = null;
  #frames: GuestFrames | null = null;
  #keysLeadingOut: KeysLeadingOut | null = null;
  #controlAt = -Infinity;
  #find: FindInPage | null = null;
  #document: ShownDocument = { url: '', title: '', isError: false, isPosted: false };
  #loading = false;
  /** Nothing of the next document has come yet. */
  #isLeaving = false;
  /** Where it was last sent, until it goes there. */
  #leaving: object | null = null;
  /** The last one back or forward, until the browser knows of it. */
  #step: { to: number } | null = null;
  #changedAt = -Infinity;
  /** The next document was asked for by sending a form. */
  #isPosting = false;
  /** Since the element was last told that something loads. */
  #hasFailed = false;
  #history = { canGoBack: false, canGoForward: false };
  /** The blank entry from before the first address. */
  #blankEntry: 'there' | 'removed' = 'there';
  #debuggerInputs = 0;
  /** The page that has opened this one. */
  #opener: GuestPageView | null = null;
  /** Keeps the element's events in order, since some wait for the browser. */
  #telling: Promise<void> = Promise.resolve();

  constructor(needs: GuestNeeds) {
    this.#needs = needs;
    this.#session = needs.session;
    this.debugger = new PageDebugger({
      connection: needs.connection,
      targetId: needs.targetId,
      reload: ignoreCache => this.#reload(ignoreCache),
      acts: () => this.#allowance.leftAlone(),
      inputBegins: () => this.#debuggerInputBegins(),
    });
    this.#questions = new PageQuestions({
      ...needs,
      tell: dialog => this.#tell('dialog', dialog),
      mayLeadOut: () => this.#mayLeadOut(),
      reload: ignoreCache => this.#reload(ignoreCache),
    });
    this.onDialog = this.#questions.onAsked;
    this.#session.onEnd(() => this.destroy());
  }

  readonly onWillNavigate = this.#willNavigate.on;
  readonly onNavigationStart = this.#navigationStarted.on;
  readonly onLoadFinished = this.#loadFinished.on;
  readonly onLoadStopped = this.#loadStopped.on;
  readonly onLoadFailed = this.#loadFailed.on;
  readonly onConsole = this.#console.on;
  readonly onDownload = this.#download.on;
  readonly onDownloadRefused = this.#downloadRefused.on;
  readonly onWindowRequest = this.#windowRequested.on;
  readonly onMailRequest = this.#mailRequested.on;
  readonly onUserInput = this.#userInput.on;
  readonly onDestroyed = this.#destroyed.on;

  get destroyed() {
    return this.#life === 'destroyed';
  }
  url() {
    return this.#document.url;
  }
  /** A document without a title is called by its address, as browsers do. */
  title() {
    const { title, url } = this.#document;
    return title || url.replace(/^https?:\/\//, '');
  }
  leavingDocument() {
    return this.#loading && this.#isLeaving;
  }
  dialog() {
    return this.#questions.dialog;
  }
  posted() {
    return this.#document.isPosted;
  }
  loadingMainFrame() {
    return this.#loading;
  }
  /** Another document is coming, or has just come. */
  get isChanging() {
    return this.#loading || performance.now() - this.#changedAt < 1000;
  }

  takeKeys(takes: (key: KeyInput) => TakenKey | false, onTaken: (key: KeyInput) => void) {
    if (this.#life !== 'attaching')
      throw new Error('Keys can only be taken while the guest page is attached.');
    this.#keys = { takes, onTaken };
  }

  /** Puts the guards in place. Nothing has been loaded yet, and nothing may be before this has resolved. */
  async guard() {
    if (this.destroyed) return;
    this.#life = 'alive';
    const frames = (this.#frames = new GuestFrames(
      this.#needs.connection,
      takenCombinations(key => this.#keys?.takes(key) ?? false),
    ));
    this.#keysLeadingOut = new KeysLeadingOut({ ...this.#needs, frames });
    this.#find = new FindInPage(frames);
    frames.message.on(message => this.#onMessage(message));
    frames.console.on(message => this.#console.emit(message));
    frames.downloadStarted.on((id, name) => {
      const ended = this.#needs.downloads.ended(id);
      this.#download.emit(ended);
      // Whoever opened it for a file alone goes on where they were.
      const shown = this.#yield() ?? this;
      shown.#tell('download', { state: 'running', name });
      void ended.then(path => {
        shown.#tell('download', path ? { state: 'saved', path } : { state: 'failed', name });
      });
    });
    frames.navigationStarted.on(frameId => {
      const mainFrame = frameId === this.#needs.targetId;
      if (mainFrame) {
        this.#hasBegun = true;
        this.#isLeaving = true;
        // While the document that stands for a failed one still loads, the browser reports no other beginning.
        if (this.#loading && this.#hasFailed) this.#tellStart();
      }
      this.#navigationStarted.emit({ mainFrame });
    });
    this.#listen();
    await Promise.all([
      frames.add(this.#session),
      this.#session.send('Fetch.enable', {
        patterns: [{ resourceType: 'Document' }],
        handleAuthRequests: true,
      }),
    ]);
  }

  async load(url: string) {
    this.#allowance.leftAlone();
    this.#opener = null;
    // Some addresses never reach the network, where navigations are guarded otherwise.
    if (!this.#mayNavigate(url)) {
      this.failed({ ...BLOCKED, url, mainFrame: true });
      throw new Error(`${BLOCKED.description} (${BLOCKED.code}) loading '${url}'`);
    }
    if (!(await this.#endStuckScriptBeforeLeaving(url))) throw new Error(`ERR_ABORTED (-3) loading '${url}'`);
    const { errorText } = await this.#session.send('Page.navigate', { url, transitionType: 'typed' });
    if (errorText) throw new Error(`${errorText.replace(/^net::/, '')} loading '${url}'`);
    if (this.#loading) await this.#nextStop();
  }

  /** Another page has opened it without an address, to write into it or to send it somewhere later. */
  showsBlank() {
    this.#hasBegun = true;
    this.#blankEntry = 'removed';
    this.#document.url = 'about:blank';
    this.#tellMoved();
    this.#tell('domready');
  }

  stop() {
    if (this.destroyed) return;
    this.#leaving = null;
    this.#questions.refuse();
    unlessGone(this.#session.send('Page.stopLoading'));
    // A page that never gets to its end would go on loading.
    void endStuckScript(this.#session, this.#needs.targetId).then(hasEnded => {
      if (this.#leaving || this.destroyed) return;
      this.#questions.take();
      // It may only be slow, and goes on later. Until then its user can reload it or leave.
      if (!hasEnded) this.#loadingStopped();
    });
  }

  answerDialog(accepts: boolean, text?: string) {
    this.#questions.answer(accepts, text);
  }

  reload({ ignoreCache }: { ignoreCache: boolean } = { ignoreCache: false }) {
    const { url, isPosted } = this.#document;
    if (!isPosted) return this.#reload(ignoreCache);
    this.#questions.askToResend(url, ignoreCache);
  }

  #reload(ignoreCache: boolean) {
    // Before its first document there is only the blank page of its beginning.
    if (this.destroyed || !this.#document.url) return;
    unlessGone(
      (async () => {
        if (!(await this.#endStuckScriptBeforeLeaving())) return;
        if (ignoreCache) await this.#reloadWithoutCache();
        else this.#needs.command('reload');
      })(),
    );
  }

  go(direction: 1 | -1) {
    unlessGone(
      (async () => {
        // While it is on its way back, that is where it counts from, until that way ends here.
        const { currentIndex, entries, first } = await this.#readHistory();
        // The browser doesn't know yet where the last press has led while the page is too busy to leave.
        const index = (this.#step?.to ?? currentIndex) + direction;
        const entry = entries[index];
        if (!entry || index < first) return;
        const step = (this.#step = { to: index });
        try {
          if (!(await this.#endStuckScriptBeforeLeaving(entry.url))) return;
          await this.#session.send('Page.navigateToHistoryEntry', { entryId: entry.id });
          // Whoever asked before the browser knew of it has been answered by then.
          await this.#readHistory();
        } finally {
          if (this.#step === step) this.#step = null;
        }
      })(),
    );
  }

  async capture(rect?: Rect): Promise<Picture> {
    return decodePicture(await this.capturePng(rect));
  }

  capturePng(rect?: Rect): Promise<Buffer> {
    return capturePng(this.#session, rect);
  }

  async run(script: string, userGesture = false): Promise<unknown> {
    const { result, exceptionDetails: details } = await this.#session.send('Runtime.evaluate', {
      expression: script,
      awaitPromise: true,
      returnByValue: true,
      userGesture,
    });
    if (details) throw new Error(details.exception?.description ?? details.exception?.value ?? details.text);
    return result.value;
  }

  seemFocused(seems: boolean) {
    if (this.destroyed) return;
    unlessGone(this.#session.send('Emulation.setFocusEmulationEnabled', { enabled: seems }));
  }

  find(text: string, options: { forward: boolean; findNext: boolean }) {
    if (!this.#find) return;
    unlessGone(
      this.#find.find(text, options).then(found => {
        if (found) this.#tell('found', found);
      }),
    );
  }

  stopFind() {
    if (this.#find) unlessGone(this.#find.stop());
  }

  async openDevTools() {
    await this.#needs.connection.browser.send('Target.openDevTools', { targetId: this.#needs.targetId });
  }

  /** The user goes on to the page that the browser warns of. */
  passWarning() {
    if (!this.#document.isError) return;
    const frames = this.#frames!;
    const event = `new CustomEvent('${WARNING_PASSED}', { detail: '${frames.secret}' })`;
    unlessGone(frames.evaluateInEach(`location.protocol === 'chrome-error:' && dispatchEvent(${event})`));
  }

  /** Closes the dialog in which the browser asks for a security key or an account. False when there is none. */
  declineCredential(): boolean {
    if (!this.#document.asksForCredential) return false;
    this.#document.asksForCredential = false;
    unlessGone(this.#frames!.evaluateInEach(`dispatchEvent(new Event('${CREDENTIAL_DECLINED}'))`));
    return true;
  }

  /** Reported by the element, the only one that learns the code. */
  failed(failure: LoadFailure) {
    if (this.destroyed) return;
    if (failure.mainFrame) this.#hasFailed = true;
    this.#loadFailed.emit(failure);
    this.#tell('loadfail', failure);
  }

  /** The user has done something in the page, or sent it somewhere. */
  touched() {
    this.#allowance.touched();
  }

  /** Perhaps because its user wanted it. */
  openedBy(opener: GuestPageView) {
    this.#opener = opener;
    this.#allowance.takeFrom(opener.#allowance);
  }

  /** It has opened a window, for which the browser holds it. */
  goOn() {
    this.#frames?.goOn();
  }

  /** Since it last went somewhere by itself. */
  get isTouched() {
    return this.#allowance.isTouched;
  }

  mayDownload(url: string): boolean {
    if (this.#allowance.useDownload()) return true;
    const shown = this.#yield() ?? this;
    shown.#downloadRefused.emit(url);
    shown.#tell('download', { state: 'refused' });
    return false;
  }

  /** An address for which a new window was wanted. */
  windowRequested(url: string) {
    const request = () => {
      if (!this.destroyed) this.#windowRequested.emit(url);
    };
    // A busy page may have the next key already.
    if (this.#mayLeadOut()) unlessGone(inTime(this.#frames!.settled()).then(request));
    else request();
  }

  /** It was to go to an address of another program's. */
  leftWeb(url: string) {
    if (this.destroyed) return;
    if (/^mailto:/i.test(url) && url.length <= LONGEST_ADDRESS && this.#allowance.useMail())
      this.#mailRequested.emit(url);
    this.#yield();
  }

  /** What it was opened for is nothing to be shown, so its tab closes. Answers the page to go on in. */
  #yield(): GuestPageView | null {
    const opener = this.#opener;
    if (!opener || opener.destroyed || this.#document.url) return null;
    this.#tell('needless');
    return opener;
  }

  /** Once. All that still waits is rejected. */
  destroy() {
    if (this.destroyed) return;
    this.#life = 'destroyed';
    this.#loading = false;
    this.debugger.detach();
    // A crashed page keeps its sessions, and with them whoever waits for an answer.
    if (!this.#session.ended) {
      const { browser } = this.#needs.connection;
      unlessGone(browser.send('Target.detachFromTarget', { sessionId: this.#session.id }));
    }
    this.#destroyed.emit();
  }

  #listen() {
    const session = this.#session;
    const isMain = (frameId: string) => frameId === this.#needs.targetId;

    session.on('Fetch.requestPaused', ({ requestId, frameId, request }) => {
      // Asked again for each redirect, most of which go on without the form.
      if (isMain(frameId)) this.#isPosting = request.method === 'POST';
      const refused = isMain(frameId) && !this.#mayNavigate(request.url);
      unlessGone(
        refused
          ? session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
          : session.send('Fetch.continueRequest', { requestId }),
      );
    });
    // Nobody is asked for passwords; the page shows what the server says to strangers.
    session.on('Fetch.authRequired', ({ requestId }) => {
      const authChallengeResponse = { response: 'CancelAuth' };
      unlessGone(session.send('Fetch.continueWithAuth', { requestId, authChallengeResponse }));
    });

    session.on('Page.frameStartedLoading', ({ frameId }) => {
      if (!isMain(frameId) || this.#loading) return;
      this.#loading = true;
      this.#tellStart();
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      if (!isMain(frame.id) || !this.#hasBegun) return;
      this.#changedAt = performance.now();
      this.#isLeaving = false;
      this.#questions.forget();
      this.#document = {
        url: frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? ''),
        title: '',
        isError: frame.unreachableUrl !== undefined,
        isPosted: this.#isPosting,
      };
      this.#isPosting = false;
      this.#tellMoved();
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (!isMain(frameId)) return;
      this.#questions.take();
      if (url.length <= LONGEST_ADDRESS) this.#document.url = url;
      this.#tellMoved();
    });
    session.on('Page.domContentEventFired', () => {
      if (!this.#document.url) return;
      if (this.#blankEntry === 'there') {
        this.#blankEntry = 'removed';
        unlessGone(session.send('Page.resetNavigationHistory'));
      }
      this.#tell('domready');
      void this.#tellIcon();
    });
    session.on('Page.loadEventFired', () => {
      if (this.#document.isError) unlessGone(this.#explainFailure());
      else this.#loadFinished.emit();
    });
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (isMain(frameId)) this.#loadingStopped();
    });
  }

  #loadingStopped() {
    if (!this.#loading) return;
    this.#loading = this.#isLeaving = false;
    this.#questions.take();
    this.#loadStopped.emit();
    this.#tellMoved('loadstop');
  }

  #onMessage(message: GuestMessage) {
    if (this.destroyed) return;
    switch (message.kind) {
      case 'taken':
        this.#keys?.onTaken(message.key);
        this.#controlAt = -Infinity;
        if (message.leadsOut) unlessGone(this.#keysLeadingOut!.follow());
        return;
      case 'withheld':
        return this.#keysLeadingOut!.add(message.key);
      case 'left':
        return this.#needs.keyLeft(message.key);
      case 'input':
        this.#controlAt = -Infinity;
        if (this.#debuggerInputs > 0) return;
        if (message.input !== 'mouseWheel') this.#allowance.pressed();
        if (message.input === 'mouseDown') this.#needs.command('press', message.at);
        return this.#userInput.emit(message.input);
      case 'written':
        if (this.#debuggerInputs === 0) this.#needs.command('written');
        return;
      case 'mail':
        if (this.#debuggerInputs === 0) this.#mailRequested.emit(message.url);
        return;
      case 'window':
        return this.windowRequested(message.url);
      case 'control':
        this.#controlAt = message.isDown ? performance.now() : -Infinity;
        return;
      case 'close':
        // As after a sign-in. One that its user has opened stays, as in every browser.
        if (this.#opener) this.#tell('needless');
        return;
      case 'credential':
        this.#document.asksForCredential = message.asks;
        return this.#needs.covers(message.asks);
      case 'hidesKeys':
        return this.#needs.hidesKeys(message.hides);
      case 'head': {
        const before = this.title();
        this.#document.title = cutText(message.title.trim(), LONGEST_TITLE);
        this.#document.icon = message.icon;
        if (this.title() !== before) this.#tell('titlechange', { title: this.title() });
        if (!this.#loading) void this.#tellIcon();
      }
    }
  }

  /** Control has gone down, and the next key may lead out. What the page brings until then would get what is typed behind it. */
  #mayLeadOut() {
    return performance.now() - this.#controlAt < LONGEST_SHORTCUT_MS;
  }

  #mayNavigate(url: string): boolean {
    let allowed = /^(https?:|about:blank$)/i.test(url.trim());
    this.#willNavigate.emit({ url, cancel: () => (allowed = false) });
    return allowed;
  }

  /** The next document may need the process in which the shown one runs. Answers false when there is nowhere to go any
   *  more: somebody wants to go elsewhere meanwhile, or to stay, or a new page has taken over. */
  async #endStuckScriptBeforeLeaving(nextUrl = this.#document.url): Promise<boolean> {
    const leaving = (this.#leaving = {});
    this.#questions.refuse();
    // It doesn't answer the debugger while it waits for another document.
    if (this.leavingDocument()) unlessGone(this.#session.send('Page.stopLoading'));
    // Without an address it has no scripts.
    const hasEnded = !this.#document.url || (await endStuckScript(this.#session, this.#needs.targetId));
    if (this.#leaving !== leaving || this.destroyed) return false;
    if (!hasEnded) this.#needs.replace(nextUrl);
    return hasEnded;
  }

  async #reloadWithoutCache() {
    const session = this.#session;
    const stopped = this.#nextStop();
    // Sooner or later it stops; a page that goes away takes its settings with it.
    stopped.catch(() => {});
    await session.send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 });
    try {
      await session.send('Network.setCacheDisabled', { cacheDisabled: true });
      await session.send('Network.setBypassServiceWorker', { bypass: true });
      this.#needs.command('reload');
      await stopped;
    } finally {
      await session.send('Network.setBypassServiceWorker', { bypass: false });
      await session.send('Network.disable');
    }
  }

  #nextStop(): Promise<void> {
    return new Promise((resolve, reject) => {
      const offs = [
        this.#loadStopped.on(() => settle(resolve)),
        this.#destroyed.on(() => settle(() => reject(new ConnectionClosedError('The page has closed.')))),
      ];
      const settle = (end: () => void) => {
        offs.forEach(off => off());
        end();
      };
    });
  }

  /** Reports lag behind the protocol's answer, so input counts as dispatched until all of them are in. */
  #debuggerInputBegins() {
    this.#debuggerInputs++;
    return () => {
      void this.#frames!.settled().then(() => this.#debuggerInputs--);
    };
  }

  async #readHistory() {
    const { currentIndex, entries } = await this.#session.send('Page.getNavigationHistory');
    const isBlank = /^about:blank#.{36}$/.test(entries[0]?.url);
    const first = isBlank ? 1 : 0;
    this.#history = { canGoBack: currentIndex > first, canGoForward: currentIndex < entries.length - 1 };
    return { currentIndex, entries: entries as { id: number; url: string }[], first };
  }

  /** The element's getters must be right inside its events, so the history comes first. */
  #tellStart() {
    this.#hasFailed = false;
    this.#tell('loadstart');
  }

  #tellMoved(type: 'navigate' | 'loadstop' = 'navigate') {
    const url = this.#document.url;
    this.#telling = this.#telling.then(async () => {
      await this.#readHistory().catch(() => {});
      this.#tellNow(type, type === 'navigate' ? { url } : undefined);
    });
  }

  #tell(type: string, detail?: unknown) {
    this.#telling = this.#telling.then(() => this.#tellNow(type, detail));
  }

  #tellNow(type: string, detail: unknown) {
    if (this.destroyed) return;
    const { url, isError, isPosted } = this.#document;
    this.#needs.tellElement(type, detail, {
      url,
      title: this.title(),
      showsFailure: isError,
      posted: isPosted,
      ...this.#history,
    });
  }

  /** What only the page knows that the browser shows in place of the missing one. */
  async #explainFailure() {
    const shown = this.#document;
    const { result } = await this.#session.send('Runtime.evaluate', {
      expression: `({
        isPassable: loadTimeDataRaw.overridable === true,
        status: Number(/^HTTP ERROR (\\d+)$/.exec(loadTimeDataRaw.errorCode)?.[1] ?? 0),
      })`,
      returnByValue: true,
    });
    if (result.value && shown === this.#document) this.#tell('explained', result.value);
  }

  async #tellIcon() {
    const shown = this.#document;
    if (shown.isError || !/^https?:/.test(shown.url)) return;
    const icon = shown.icon ?? new URL('/favicon.ico', shown.url).href;
    if (icon === shown.toldIcon) return;
    shown.toldIcon = icon;
    const address = await readPageIcon(this.#session, this.#needs.targetId, icon);
    if (address && shown === this.#document && icon === shown.toldIcon)
      this.#tell('favicons', { urls: [address] });
  }
}
