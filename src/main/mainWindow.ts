import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { App, AppPage, AppWindow, Platform } from '../platform/platform.ts';
import { GuestPages } from './guestPages.ts';
import type { Services } from './services.ts';
import { isWebAddress } from './webAddress.ts';

const SLOW_START_MS = 30_000;
const LONGEST_SCRIPT = 16 * 1024 * 1024;

/** The application's window. On a Mac it may be closed while everything else goes on, and be opened again. */
export class MainWindow {
  readonly #platform: Platform;
  #current: AppWindow | null = null;
  readonly #closeRefused = new Set<(window: AppWindow) => void>();

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  get current(): AppWindow | null {
    return this.#current;
  }

  /** Its page objects to being closed. */
  onCloseRefused(fn: (window: AppWindow) => void) {
    this.#closeRefused.add(fn);
  }

  /** Brings it before the user. */
  show() {
    if (this.#current?.minimized) this.#current.restore();
    this.#current?.focus();
  }

  /** Null when nobody would see what is sent there. */
  get page(): AppPage | null {
    const page = this.#current?.page;
    return page && !page.destroyed ? page : null;
  }

  /** Dropped when there is no page. */
  push(channel: string, ...payload: unknown[]): void {
    this.page?.send(channel, ...payload);
  }

  /** Resolves when more can be pushed without piling up; at once when there is no page. */
  async keptUp(): Promise<void> {
    await this.page?.keptUp();
  }

  /** Resolves when the page has loaded. When that fails, the window stays open. */
  async open(services: Services): Promise<void> {
    const { app } = this.#platform;
    const { browser, chat, completedTurns, terminals, terminalViews, texts, workspaceWatcher } = services;
    const readScript = (name: string) => readFileSync(join(app.appDir, 'dist', 'scripts', name), 'utf8');
    const bridge = readScript('bridge.js');
    const window = this.#platform.openWindow({
      width: 1440,
      height: 940,
      minWidth: 480,
      minHeight: 720,
      title: 'Orvanteel',
      icon: resolveAppIconPath(app),
      // The page's own, so that nothing flashes before it paints.
      backgroundColor: '#16191f',
      bridge: () => bridgeWith(texts.all, bridge),
      observer: readScript('clickedLink.js'),
      // Loaded with the first picture: the window needs nothing of it to start.
      fetchPicture: async url => (await import('../core/service/fetchPicture.ts')).fetchPicture(url),
    });
    this.#current = window;
    this.#openLinksOutside(window.page);
    logConsole(window.page);
    new GuestPages(window.page, browser, url => this.#openOutside(url));
    const { changesUnderWay, lastClick } = services;
    window.page.onTold(text => lastClick.note(JSON.parse(text)));
    window.page.onGuestAttached(guest => {
      guest.onDownload(ended => {
        changesUnderWay.add(ended);
        void ended.then(() => changesUnderWay.delete(ended));
      });
    });
    // A program that prints faster than the page can show it has to wait.
    const stopTerminalEvents = terminals.subscribe(event => {
      const drawn = event.type === 'data' && terminalViews.drawn(event.id, event.data.length);
      if (!drawn) return window.page.deliver('desktop:terminal-event', event);
      window.page.send('desktop:terminal-event', event);
      return drawn;
    });
    window.page.onEnded(() => {
      // The next page asks for those that it needs.
      workspaceWatcher.closeAll();
      terminalViews.forgetAll();
      completedTurns.onPageEnded();
      chat.state.runEvents.onPageEnded();
    });
    window.onCloseRefused(() => this.#closeRefused.forEach(fn => fn(window)));
    window.onClosed(() => {
      if (this.#current === window) this.#current = null;
      stopTerminalEvents();
      terminalViews.forgetAll();
      browser.dispose();
      workspaceWatcher.closeAll();
      chat.state.runEvents.forgetUnheard();
    });

    const developmentServer = process.env.ORVANTEEL_DESKTOP_DEV_SERVER;
    const slow = setTimeout(() => {
      console.error('The window has not opened yet. If it does not come, quit with Ctrl+C and start again.');
    }, SLOW_START_MS);
    try {
      await window.load(
        developmentServer
          ? { url: developmentServer }
          : { file: join(app.appDir, 'dist', 'renderer', 'index.html') },
      );
    } finally {
      clearTimeout(slow);
    }
    if (process.env.ORVANTEEL_DESKTOP_DEV === '1') window.page.openDevTools();
  }

  /** The page itself never goes anywhere. */
  #openLinksOutside(page: AppPage) {
    const open = (url: string) => {
      if (isWebAddress(url)) this.#openOutside(url);
    };
    page.onNavigateAway(open);
    page.onWindowRequest(open);
  }

  #openOutside(url: string) {
    this.#platform.system
      .openExternal(url)
      .catch(error => console.error('Could not open external link:', error));
  }
}

/** What the page has kept, with pictures that wait in drafts, may be more than the browser takes at once. */
function bridgeWith(keptTexts: [key: string, text: string][], bridge: string): string[] {
  const data = JSON.stringify(keptTexts);
  if (data.length <= LONGEST_SCRIPT) return [`const keptTexts = ${data};\n${bridge}`];
  const scripts = ['void (globalThis.keptParts = [])'];
  for (let at = 0; at < data.length; at += LONGEST_SCRIPT)
    scripts.push(`keptParts.push(${JSON.stringify(data.slice(at, at + LONGEST_SCRIPT))})`);
  const join = `const keptTexts = JSON.parse(keptParts.join(''));\ndelete globalThis.keptParts;`;
  return [...scripts, `${join}\n${bridge}`];
}

function resolveAppIconPath({ appDir, packaged, resourcesDir }: App): string | undefined {
  const buildFolders = [appDir, dirname(appDir), process.cwd()].map(folder => join(folder, 'build'));
  const inBuildFolders = (name: string) => buildFolders.map(folder => join(folder, name));
  const candidates =
    process.platform === 'win32'
      ? [
          ...(packaged ? [join(resourcesDir, 'icon-win.ico')] : []),
          ...inBuildFolders('icon-win.ico'),
          ...inBuildFolders('icon-win.png'),
        ]
      : inBuildFolders('icon.png');
  return candidates.find(path => existsSync(path));
}

function logConsole(page: AppPage) {
  page.onConsole(({ level, message, source, line }) => {
    if (level !== 'error' && level !== 'warning') return;
    const place = line === undefined ? source : `${source}:${line}`;
    const text = `[renderer] ${message}${source ? ` (${place})` : ''}`;
    if (level === 'error') console.error(text);
    else console.warn(text);
  });
  page.onProcessGone(({ reason, exitCode }) => {
    console.error('[renderer] process gone:', reason, exitCode);
  });
}
