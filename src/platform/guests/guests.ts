import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { type Session, unlessGone } from '../browser/connection.ts';
import type { Off, Rect } from '../platform.ts';
import type { WindowHost } from '../window/windowHost.ts';
import { GuestPageView } from './guestPage.ts';
import type { LeftKey, LoadFailure, WithheldKey } from '../line/guestMessage.ts';
import { LEFT } from '../line/keys.ts';

/** Chromium makes the page within milliseconds, or not at all. */
const BIRTH_LIMIT = 20_000;
/** Between the wish for a window and the tab that shows it. */
const WINDOW_LIMIT = 10_000;
const ADOPTION_LIMIT = 10_000;
/** A page that is stuck goes sooner, unless it shares its process with others. */
const REPLACEMENT_LIMIT = 5000;
const IS_MAC = process.platform === 'darwin';
const CLOSING_KEY: LeftKey = {
  key: 'w',
  code: 'KeyW',
  ctrlKey: !IS_MAC,
  metaKey: IS_MAC,
  altKey: false,
  shiftKey: false,
  repeat: false,
  isComposing: false,
};

/** By a page. Until an element shows it, it asks no server for anything. */
interface OpenedWindow {
  tabTargetId: string;
  opener: GuestPageView | undefined;
  /** An element shows it, or none will. */
  isTaken: boolean;
  /** It wants a document, and gets an empty one for now. */
  isWaiting: boolean;
  /** Its next document has all guards. */
  isGuarded: boolean;
  /** Resolves when it has that empty document. */
  begun: Promise<void>;
  begin(): void;
}

/** The guest pages of one window. The element in the application's page makes each of them at a blank address with a
 *  token, by which we find and guard it; only then does it hear its id and load a real address. Element and page know
 *  each other by that token from then on. */
export class Guests {
  readonly #host: WindowHost;
  readonly #keyLeft: (key: LeftKey) => void;
  readonly #pageByToken = new Map<string, GuestPageView>();
  /** By the page's own target and by the one around it. */
  readonly #pageByTarget = new Map<string, GuestPageView>();
  readonly #birthByToken = new Map<string, { cancel(): void }>();
  readonly #openedByTarget = new Map<string, OpenedWindow>();
  /** Pages that want to open a window, by its address. */
  readonly #openerByAddress = new Map<string, { opener: GuestPageView }>();
  /** Resolves when the last page that was stuck for good has gone. A new one would get the same process before. */
  #replacedGone: Promise<void> = Promise.resolve();
  /** What stands around the page that was made last. */
  #lastTab = '';

  /** The window was to close on Ctrl+W, of which no script in a guest was told. */
  #hasLostKey = false;
  /** One of the guests has the focus. The page reports it, since it answers no questions while it reloads. */
  #isFocused = false;

  constructor(host: WindowHost, keyLeft: (key: LeftKey) => void) {
    this.#host = host;
    this.#keyLeft = keyLeft;
    const { link } = host;
    const page = (token: string) => {
      const found = this.#pageByToken.get(token);
      if (!found) throw new Error('This page has closed.');
      return found;
    };
    link.handle('guest:open', (url: string, partition: string) => this.#open(url, partition));
    link.handle('guest:close', (token: string) => this.#close(token));
    // Why a load failed comes back as an event.
    link.handle('guest:load', (token: string, url: string) => {
      const loading = page(token).load(url);
      const wish = this.#openerByAddress.get(url);
      if (wish) page(token).openedBy(wish.opener);
      this.#openerByAddress.delete(url);
      loading.catch(() => {});
    });
    link.handle('guest:adopt', (token: string, url: string) => this.#adopt(token, url));
    link.handle('guest:isTouched', (token: string) => page(token).isTouched);
    link.handle('guest:touched', (token: string) => page(token).touched());
    link.handle('guest:download', (token: string, url: string) => page(token).mayDownload(url));
    link.handle('guest:go', (token: string, direction: 1 | -1) => page(token).go(direction));
    link.handle('guest:stop', (token: string) => page(token).stop());
    link.handle('guest:reload', (token: string, ignoreCache: boolean) => page(token).reload({ ignoreCache }));
    link.handle(
      'guest:find',
      (token: string, text: string, options: { forward: boolean; findNext: boolean }) =>
        page(token).find(text, options),
    );
    link.handle('guest:stopFind', (token: string) => page(token).stopFind());
    link.handle('guest:answerDialog', (token: string, accepts: boolean, text?: string) =>
      page(token).answerDialog(accepts, text),
    );
    link.handle('guest:passWarning', (token: string) => page(token).passWarning());
    link.handle('guest:openDevTools', (token: string) => page(token).openDevTools());
    link.handle('guest:run', (token: string, script: string, userGesture: boolean) =>
      page(token).run(script, userGesture),
    );
    link.handle('guest:capture', async (token: string, rect?: Rect) => {
      const png = await page(token).capturePng(rect);
      return png.length ? `data:image/png;base64,${png.toString('base64')}` : 'data:,';
    });
    link.handle('guest:failed', (token: string, failure: LoadFailure) => {
      this.#pageByToken.get(token)?.failed(failure);
    });
    link.handle('guest:window', (token: string, url: string) => {
      this.#pageByToken.get(token)?.windowRequested(url);
    });
    link.handle('guest:leftWeb', (token: string, url: string) => {
      this.#pageByToken.get(token)?.leftWeb(url);
    });
    link.handle('guest:focused', (isFocused: boolean) => void (this.#isFocused = isFocused));
    link.handle('guest:closing', (hasLostKey: boolean) => void (this.#hasLostKey = hasLostKey));
    host.isMistakenReload = () => this.#hasSwallowedKey();
    // Ctrl+W in a dialog of the browser's, or in a list or player of a page, closes the window, with the whole application.
    host.closesInItsPlace = () => {
      if (this.#hasLostKey) keyLeft(CLOSING_KEY);
      const declined = [...this.#pageByToken.values()].filter(page => page.declineCredential());
      return this.#hasLostKey || declined.length > 0;
    };
    host.attached.on(() => this.#watchBrowser());
    host.pageEnded.on(() => this.#closeAll());
    host.gone.on(() => this.#closeAll());
  }

  /** Answers the token at which the element lets the page begin, or null when there shall be none. */
  async #open(url: string, partition: string): Promise<string | null> {
    await this.#replacedGone;
    let allowed = true;
    this.#host.guestAttaching.emit({ url, partition, cancel: () => (allowed = false) });
    if (!allowed) return null;
    const token = randomUUID();
    const { born, cancel } = this.#waitForBirth(token);
    this.#birthByToken.set(token, { cancel });
    this.#attach(token, born).catch(error => {
      // Its element has gone, or shows a page that was there already.
      if (!this.#birthByToken.has(token)) return;
      console.error('A page of the built-in browser could not be made:', error);
      this.#close(token);
      this.#host.link.post('guest:ended', token);
    });
    return token;
  }

  async #attach(token: string, born: Promise<string>) {
    const { connection, link } = this.#host;
    const { browser } = connection;
    const targetId = await born;
    const [{ sessionId }, tabTargetId] = await Promise.all([
      browser.send('Target.attachToTarget', { targetId, flatten: true }),
      this.#findTab(token),
    ]);
    // Its element went away while we attached.
    if (!this.#birthByToken.has(token)) {
      return unlessGone(browser.send('Target.detachFromTarget', { sessionId }));
    }
    const page = this.#makePage(connection.session(sessionId), targetId, tabTargetId, token);
    await page.guard();
    if (!this.#birthByToken.delete(token) || page.destroyed) return;
    link.post('guest:born', token, page.id, false);
  }

  /** The element with this token shows it from now on. */
  #makePage(session: Session, targetId: string, tabTargetId: string, token: string): GuestPageView {
    const { connection, link, downloads } = this.#host;
    const page = new GuestPageView({
      connection,
      session,
      targetId,
      downloads,
      tellElement: (type, detail, state) => link.post('guest:event', token, type, detail, state),
      command: (...command) => link.post('guest:command', token, ...command),
      keyLeft: this.#keyLeft,
      isKeyboardInPage: isLedOut => link.call('guest:hasKeyboard', isLedOut),
      pressAgain: key => pressAgain(this.#host.session, key),
      covers: isCovered => link.post('guest:covers', isCovered),
      hidesKeys: hides => link.post('guest:hidesKeys', hides),
      replace: url => {
        this.#replacedGone = this.#untilDestroyed(targetId);
        link.post('guest:command', token, 'renew', url);
      },
    });
    this.#pageByToken.set(token, page);
    this.#pageByTarget.set(targetId, page).set(tabTargetId, page);
    page.onDestroyed(() => {
      this.#pageByToken.delete(token);
      this.#birthByToken.delete(token);
      this.#pageByTarget.delete(targetId);
      this.#pageByTarget.delete(tabTargetId);
      link.post('guest:ended', token);
    });
    page.onWindowRequest(url => {
      const wish = { opener: page };
      this.#openerByAddress.set(url, wish);
      const forget = () => {
        // The same address may have been wanted once more since.
        if (this.#openerByAddress.get(url) === wish) this.#openerByAddress.delete(url);
      };
      setTimeout(forget, WINDOW_LIMIT).unref();
    });
    this.#host.guestAttached.emit(page);
    return page;
  }

  async #untilDestroyed(targetId: string) {
    let off!: Off;
    const destroyed = new Promise<void>(resolve => {
      off = this.#host.connection.browser.on('Target.targetDestroyed', event => {
        if (event.targetId === targetId) resolve();
      });
    });
    await Promise.race([destroyed, sleep(REPLACEMENT_LIMIT, undefined, { ref: false })]).finally(off);
  }

  /** An element has just taken over an opened window. */
  async #adopt(token: string, url: string): Promise<boolean> {
    const { connection, link } = this.#host;
    const { browser } = connection;
    const targetId = await this.#findShown(token);
    const opened = this.#openedByTarget.get(targetId);
    if (!opened) return false;
    opened.isTaken = true;
    const isLate = sleep(ADOPTION_LIMIT, 'late', { ref: false });
    const hasBegun = url === 'about:blank' || (await Promise.race([opened.begun, isLate])) !== 'late';
    const birth = this.#birthByToken.get(token);
    if (!hasBegun || !birth) return false;
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
    this.#birthByToken.delete(token);
    birth.cancel();
    const page = this.#makePage(connection.session(sessionId), targetId, opened.tabTargetId, token);
    if (opened.opener) page.openedBy(opened.opener);
    // The page that has opened it may keep their common process busy.
    if ((await Promise.race([page.guard(), isLate])) === 'late') page.destroy();
    else opened.isGuarded = true;
    this.#openedByTarget.delete(targetId);
    if (page.destroyed) return true;
    link.post('guest:born', token, page.id, true);
    if (opened.isWaiting) {
      await opened.begun;
      link.post('guest:command', token, 'reload');
    } else page.showsBlank();
    return true;
  }

  /** The opened window that has become a guest, by which an element shows it. */
  async #findShown(token: string): Promise<string> {
    const { browser } = this.#host.connection;
    const end = Date.now() + ADOPTION_LIMIT;
    const isFree = (opened?: OpenedWindow) => opened?.isTaken === false;
    for (; [...this.#openedByTarget.values()].some(isFree) && Date.now() < end; await sleep(10)) {
      const { targetInfos } = await browser.send('Target.getTargets', { filter: [{ type: 'webview' }] });
      const shown = targetInfos.find(({ targetId }: any) => isFree(this.#openedByTarget.get(targetId)));
      if (shown) return shown.targetId;
      // Its page has closed it before. Those that are left are for the next elements.
      if (!this.#birthByToken.has(token)) return '';
    }
    // It has closed itself, or comes too late: then it must not be taken for the next one.
    for (const opened of this.#openedByTarget.values()) opened.isTaken = true;
    return '';
  }

  #close(token: string) {
    this.#birthByToken.get(token)?.cancel();
    this.#birthByToken.delete(token);
    this.#pageByToken.get(token)?.destroy();
  }

  #closeAll() {
    this.#isFocused = false;
    for (const token of [...this.#birthByToken.keys(), ...this.#pageByToken.keys()]) this.#close(token);
  }

  #waitForBirth(token: string) {
    const { browser } = this.#host.connection;
    const offs: Off[] = [];
    let reject: (error: Error) => void;
    const born = new Promise<string>((resolve, rejectBirth) => {
      reject = rejectBirth;
      const look = ({ targetInfo }: { targetInfo: { type: string; url: string; targetId: string } }) => {
        // When the page is quicker than the element around it, it isn't a "webview" yet, and nobody tells when it is.
        if (targetInfo.type !== 'tab' && targetInfo.url === birthplace(token)) resolve(targetInfo.targetId);
      };
      offs.push(browser.on('Target.targetCreated', look), browser.on('Target.targetInfoChanged', look));
      const late = setTimeout(
        () => rejectBirth(new Error('The browser has not made it in time.')),
        BIRTH_LIMIT,
      );
      offs.push(() => clearTimeout(late));
    }).finally(() => offs.forEach(off => off()));
    return { born, cancel: () => reject(new Error('Its tab was closed.')) };
  }

  /** For a few milliseconds, while one document of a guest gives way to the next, a key finds nobody there, and the
   *  browser acts on it. On Ctrl+R or F5 it would reload the application. */
  #hasSwallowedKey(): boolean {
    if (!this.#isFocused) return false;
    return this.#birthByToken.size > 0 || [...this.#pageByToken.values()].some(page => page.isChanging);
  }

  /** What stands around the page; the user's developer tools attach to it, and nobody else does. */
  async #findTab(token: string): Promise<string> {
    const { browser } = this.#host.connection;
    const { targetInfos } = await browser.send('Target.getTargets', { filter: [{ type: 'tab' }] });
    return targetInfos.find(({ url }: { url: string }) => url === birthplace(token))?.targetId ?? '';
  }

  #watchOpened() {
    const { connection, targetId: host } = this.#host;
    const { browser } = connection;
    this.#host.onBrowserEvent('Target.targetCreated', ({ targetInfo: { type, targetId, openerId } }) => {
      if (type === 'tab') this.#lastTab = targetId;
      if (type !== 'other' || openerId === undefined || openerId === host) return;
      let begin!: () => void;
      const begun = new Promise<void>(resolve => (begin = resolve));
      const opened: OpenedWindow = {
        tabTargetId: this.#lastTab,
        opener: this.#pageByTarget.get(openerId) ?? this.#openedByTarget.get(openerId)?.opener,
        isTaken: false,
        isWaiting: false,
        isGuarded: false,
        begun,
        begin,
      };
      this.#openedByTarget.set(targetId, opened);
      const openers = opened.opener ? [opened.opener] : [...this.#pageByToken.values()];
      unlessGone(this.#withholdKeys(targetId, opened).finally(() => openers.forEach(page => page.goOn())));
    });
    const holdOpeners = (holds: boolean) => {
      // Nothing else is held: no kind of page has this name. The browser takes no filter for the end of it.
      const filter = holds ? [{ type: 'none' }] : undefined;
      const params = { autoAttach: holds, waitForDebuggerOnStart: holds, flatten: true, filter };
      unlessGone(browser.send('Target.setAutoAttach', params));
    };
    holdOpeners(true);
    // The page of a next window could not be installed.
    this.#host.gone.on(() => holdOpeners(false));
    this.#host.onBrowserEvent('Target.targetDestroyed', ({ targetId }) => {
      // Whoever waits for it finds that it has gone.
      this.#openedByTarget.get(targetId)?.begin();
      this.#openedByTarget.delete(targetId);
    });
    // The browser can't make a new window wait without stopping the page that opens it, too, and the window takes its
    // guards only with its first document. So that is an empty one, and reloading it makes the request after all.
    unlessGone(browser.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }));
    this.#host.onBrowserEvent('Fetch.requestPaused', ({ requestId, frameId }) => {
      const opened = this.#openedByTarget.get(frameId);
      if (!opened) return unlessGone(browser.send('Fetch.continueRequest', { requestId }));
      opened.isWaiting = true;
      const responseHeaders = [{ name: 'Content-Type', value: 'text/html' }];
      const empty = { requestId, responseCode: 200, responseHeaders };
      unlessGone(browser.send('Fetch.fulfillRequest', empty).then(opened.begin));
    });
  }

  /** A page gets the window that it opens before any guard is in there, and may keep the functions of that first document,
   *  or of frames in it. By those it could cover the application with the browser's dialog for security keys, again and
   *  again. So until the next document, the browser looks for keys where there are none, and shows nothing. */
  async #withholdKeys(targetId: string, opened: OpenedWindow) {
    const { connection } = this.#host;
    const { browser } = connection;
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
    const session = connection.session(sessionId);
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== targetId || !opened.isGuarded) return;
      unlessGone(browser.send('Target.detachFromTarget', { sessionId }));
    });
    // Nobody sees it yet, and its opener stands still meanwhile.
    session.on('Page.javascriptDialogOpening', () => {
      if (!opened.isGuarded) unlessGone(session.send('Page.handleJavaScriptDialog', { accept: false }));
    });
    // Answered once its opener goes on.
    unlessGone(session.send('Page.enable'));
    await session.send('WebAuthn.enable', { enableUI: false });
  }

  #watchBrowser() {
    this.#watchOpened();
    const { connection } = this.#host;
    // Copy buttons work, as in every browser; reading what the user has copied stays forbidden.
    const permission = { name: 'clipboard-write' };
    unlessGone(connection.browser.send('Browser.setPermission', { permission, setting: 'granted' }));
    connection.browser.on('Target.targetCrashed', ({ targetId }) => {
      this.#pageByTarget.get(targetId)?.destroy();
    });
    connection.browser.on('Target.targetInfoChanged', ({ targetInfo: { type, targetId, attached } }) => {
      const page = type === 'tab' ? this.#pageByTarget.get(targetId) : undefined;
      if (page) page.debugger.devToolsOpen = attached;
    });
  }
}

const birthplace = (token: string) => `about:blank#${token}`;

function pressAgain(session: Session, withheld: WithheldKey) {
  const { key, code, keyCode, repeat, altKey, ctrlKey, metaKey, shiftKey } = withheld;
  const modifiers = Number(altKey) + 2 * Number(ctrlKey) + 4 * Number(metaKey) + 8 * Number(shiftKey);
  const up = { key, code, windowsVirtualKeyCode: keyCode, modifiers, location: LEFT };
  if (withheld.isUp) return session.send('Input.dispatchKeyEvent', { ...up, type: 'keyUp' });
  const written = key === 'Enter' ? '\r' : key;
  const writes = [...written].length === 1 && !altKey && !ctrlKey && !metaKey;
  const down = writes ? { type: 'keyDown', text: written } : { type: 'rawKeyDown' };
  return Promise.all([
    session.send('Input.dispatchKeyEvent', { ...up, ...down, autoRepeat: repeat }),
    session.send('Input.dispatchKeyEvent', { ...up, type: 'keyUp' }),
  ]);
}
