import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { type Session, unlessGone } from '../connection.ts';
import type { Off, Rect } from '../platform.ts';
import type { WindowHost } from '../windowHost.ts';
import { GuestPageView } from './guestPage.ts';
import type { LeftKey, LoadFailure } from './guestMessage.ts';

/** Chromium makes the page within milliseconds, or not at all. */
const BIRTH_LIMIT = 20_000;
/** Between the wish for a window and the tab that shows it. */
const WINDOW_LIMIT = 10_000;
const ADOPTION_LIMIT = 3000;
const ANSWER_LIMIT = 300;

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
  /** Opened by other pages, and without an element yet. */
  readonly #openedByTarget = new Map<
    string,
    { page: GuestPageView; show(token: string): void; isGuarded: Promise<boolean> }
  >();
  /** For which the user has had pages open a window. */
  readonly #wantedAddresses = new Set<string>();
  /** What stands around the page that was made last. */
  #lastTab = '';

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
      if (this.#wantedAddresses.delete(url)) page(token).touched();
      loading.catch(() => {});
    });
    link.handle('guest:mayAdopt', () => this.#mayAdopt());
    link.handle('guest:adopt', (token: string) => this.#adopt(token));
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
    link.handle('guest:focused', (isFocused: boolean) => void (this.#isFocused = isFocused));
    host.isMistakenReload = () => this.#hasSwallowedKey();
    host.attached.on(() => this.#watchBrowser());
    host.pageEnded.on(() => this.#closeAll());
    host.gone.on(() => this.#closeAll());
  }

  /** Answers the token at which the element lets the page begin, or null when there shall be none. */
  #open(url: string, partition: string): string | null {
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
    const page = this.#makePage(connection.session(sessionId), targetId, tabTargetId, () => token);
    this.#join(token, page);
    await page.guard();
    if (!this.#birthByToken.delete(token) || page.destroyed) return;
    link.post('guest:born', token, page.id, false);
  }

  #makePage(
    session: Session,
    targetId: string,
    tabTargetId: string,
    token: () => string,
    shown?: Promise<void>,
  ): GuestPageView {
    const { connection, link, downloads } = this.#host;
    const page = new GuestPageView({
      connection,
      session,
      targetId,
      downloads,
      shown,
      tellElement: (type, detail, state) => link.post('guest:event', token(), type, detail, state),
      command: (...command) => link.post('guest:command', token(), ...command),
      keyLeft: this.#keyLeft,
    });
    this.#pageByTarget.set(targetId, page).set(tabTargetId, page);
    page.onDestroyed(() => {
      this.#pageByTarget.delete(targetId);
      this.#pageByTarget.delete(tabTargetId);
    });
    page.onWindowRequest(url => {
      if (!page.isTouched) return;
      this.#wantedAddresses.add(url);
      setTimeout(() => this.#wantedAddresses.delete(url), WINDOW_LIMIT).unref();
    });
    this.#host.guestAttached.emit(page);
    return page;
  }

  /** The element with this token shows the page from now on. */
  #join(token: string, page: GuestPageView) {
    this.#pageByToken.set(token, page);
    page.onDestroyed(() => {
      this.#pageByToken.delete(token);
      this.#birthByToken.delete(token);
      this.#host.link.post('guest:ended', token);
    });
  }

  /** A page has opened a window, which loads already: the browser can't make it wait without stopping the page, too. */
  async #guardOpened(session: Session, targetId: string, tab: string, opener: GuestPageView | undefined) {
    let token = '';
    let show!: (token: string) => void;
    const shown = new Promise<void>(resolve => {
      show = given => {
        token = given;
        resolve();
      };
    });
    const page = this.#makePage(session, targetId, tab, () => token, shown);
    if (opener?.isTouched) page.touched();
    const isGuarded = page.guard().then(
      () => page.isGuarded(),
      () => false,
    );
    this.#openedByTarget.set(targetId, { page, show, isGuarded });
    page.onDestroyed(() => this.#openedByTarget.delete(targetId));
  }

  /** Nothing that was loaded before its guards were in place may be seen. */
  async #mayAdopt(): Promise<boolean> {
    const opened = [...this.#openedByTarget.values()];
    const areGuarded = Promise.all(opened.map(({ isGuarded }) => isGuarded));
    // Some answer only once they are shown, and load nothing before.
    const isWaiting = sleep(ANSWER_LIMIT, [true], { ref: false });
    return opened.length > 0 && (await Promise.race([areGuarded, isWaiting])).every(Boolean);
  }

  /** An element has just taken over an opened window: the one that has become a guest by that. */
  async #adopt(token: string): Promise<boolean> {
    const { browser } = this.#host.connection;
    for (const end = Date.now() + ADOPTION_LIMIT; Date.now() < end; await sleep(10)) {
      const { targetInfos } = await browser.send('Target.getTargets', { filter: [{ type: 'webview' }] });
      for (const { targetId } of targetInfos) {
        const opened = this.#openedByTarget.get(targetId);
        const birth = this.#birthByToken.get(token);
        if (!opened || !birth) continue;
        this.#openedByTarget.delete(targetId);
        if (!(await opened.isGuarded) || !this.#birthByToken.has(token)) {
          opened.page.destroy();
          return false;
        }
        this.#birthByToken.delete(token);
        birth.cancel();
        this.#join(token, opened.page);
        this.#host.link.post('guest:born', token, opened.page.id, true);
        opened.show(token);
        return true;
      }
    }
    return false;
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
    this.#host.onBrowserEvent('Target.targetCreated', ({ targetInfo: { type, targetId, openerId } }) => {
      if (type === 'tab') this.#lastTab = targetId;
      if (type !== 'other' || openerId === undefined || openerId === host) return;
      const tab = this.#lastTab;
      unlessGone(
        connection.browser
          .send('Target.attachToTarget', { targetId, flatten: true })
          .then(({ sessionId }) =>
            this.#guardOpened(connection.session(sessionId), targetId, tab, this.#pageByTarget.get(openerId)),
          ),
      );
    });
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
