import { randomUUID } from 'node:crypto';
import { unlessGone } from '../connection.ts';
import type { Off, Rect } from '../platform.ts';
import type { WindowHost } from '../windowHost.ts';
import { GuestPageView } from './guestPage.ts';
import type { LeftKey, LoadFailure } from './guestMessage.ts';

/** Chromium makes the page within milliseconds, or not at all. */
const BIRTH_LIMIT = 20_000;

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
    link.handle(
      'guest:load',
      (token: string, url: string) =>
        void page(token)
          .load(url)
          .catch(() => {}),
    );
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
      if (this.#birthByToken.has(token))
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
    const page = new GuestPageView({
      connection,
      session: connection.session(sessionId),
      targetId,
      downloads: this.#host.downloads,
      tellElement: (type, detail, state) => link.post('guest:event', token, type, detail, state),
      command: (...command) => link.post('guest:command', token, ...command),
      keyLeft: this.#keyLeft,
    });
    // Its element went away while we attached: nobody has heard of the page yet.
    if (!this.#birthByToken.has(token)) return page.destroy();
    this.#pageByToken.set(token, page);
    page.onDestroyed(() => {
      this.#pageByToken.delete(token);
      this.#birthByToken.delete(token);
      this.#pageByTarget.delete(targetId);
      this.#pageByTarget.delete(tabTargetId);
      link.post('guest:ended', token);
    });
    this.#pageByTarget.set(targetId, page).set(tabTargetId, page);
    this.#host.guestAttached.emit(page);
    await page.guard();
    if (!this.#birthByToken.delete(token) || page.destroyed) return;
    link.post('guest:born', token, page.id);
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

  #watchBrowser() {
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
