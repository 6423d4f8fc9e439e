import { spawn, type ChildProcess } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import type { Off } from '../../protocol/values/off.ts';
import { CannotStartError } from './cannotStartError.ts';
import { Connection } from './connection.ts';
import { environmentWithoutDesktopTools, removeDesktopShortcut } from './desktopShortcuts.ts';
import { isKeyringMissing } from './missingKeyring.ts';
import { MANIFEST_ID, PAGE_HOST, PAGE_ORIGIN } from './pageAddress.ts';
import { makePrivateFolder } from './privateFolder.ts';
import { mendProfile, noteInstalledVersion } from './profileMending.ts';

type TargetInfo = { type: string; url: string; targetId: string };

/** A slow computer with a full disk needs half of it. */
const LONGEST_START_MS = 60_000;
/** It won't start the next time either. */
const HOPELESS = /disallowed by the system admin|Failed to create socket directory/i;

interface ChromiumOptions {
  executable: string;
  /** Of its own: Chromium opens a profile once at a time. */
  profileDir: string;
  pagePort: number;
  /** What the page's manifest says. */
  pageVersion: string;
  headless: boolean;
}

/** The browser process that shows the application's windows. */
export class Chromium {
  readonly connection: Connection;
  readonly #process: ChildProcess;
  readonly exited: Promise<void>;
  readonly #profileDir: string;
  readonly #pageVersion: string;

  /** Resolves once the browser answers. One that doesn't is killed when `signal` aborts. */
  static async start(options: ChromiumOptions, signal: AbortSignal, spawned: () => void): Promise<Chromium> {
    await makePrivateFolder(options.profileDir);
    const [env, hasNoKeyring] = await Promise.all([
      environmentWithoutDesktopTools(options.profileDir),
      isKeyringMissing(),
    ]);
    // The browser of an application that was killed takes a moment to end, and holds the profile until then.
    for (const patience = Date.now() + 8000; ;) {
      signal.throwIfAborted();
      await mendProfile(options.profileDir, options.pageVersion);
      const chromium = new Chromium(options, env, hasNoKeyring);
      spawned();
      const kill = () => chromium.kill();
      signal.addEventListener('abort', kill);
      const tooLong = setTimeout(kill, LONGEST_START_MS);
      try {
        await chromium.connection.browser.send('Target.setDiscoverTargets', { discover: true, filter: [{}] });
        return chromium;
      } catch {
        await chromium.exited;
        if (/Missing X server|platform failed to initialize/i.test(chromium.#lastWords)) {
          throw new CannotStartError(
            'Orvanteel needs a display for its window, and there is none: start it from a desktop session, or set DISPLAY.',
          );
        }
        if (Date.now() > patience || HOPELESS.test(chromium.#complaints())) {
          throw new Error(`${options.executable} does not start. What it wrote: ${chromium.#complaints()}`);
        }
        await new Promise(resolve => setTimeout(resolve, 200));
      } finally {
        signal.removeEventListener('abort', kill);
        clearTimeout(tooLong);
      }
    }
  }

  #firstWords = '';
  #lastWords = '';

  private constructor(options: ChromiumOptions, env: NodeJS.ProcessEnv, hasNoKeyring: boolean) {
    this.#profileDir = options.profileDir;
    this.#pageVersion = options.pageVersion;
    // The cookies that it stores then can also be read with a keyring; the other way round they would be lost.
    const withoutKeyring = hasNoKeyring ? ['--password-store=basic'] : [];
    this.#process = spawn(options.executable, [...flags(options), ...withoutKeyring], {
      env,
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      // Out of the terminal's reach: Ctrl+C asks the application to quit, which still needs its pages then.
      detached: process.platform !== 'win32',
    });
    this.#process.stderr!.on('data', (text: Buffer) => {
      this.#firstWords += text.subarray(0, Math.max(0, 20_000 - this.#firstWords.length));
      this.#lastWords = (this.#lastWords + text).slice(-2000);
    });
    this.exited = new Promise(resolve => {
      this.#process.on('exit', () => resolve());
      this.#process.on('error', error => {
        this.#lastWords += error.message;
        resolve();
      });
    });
    this.connection = new Connection(this.#process.stdio[3] as Writable, this.#process.stdio[4] as Readable);
    void this.exited.then(() => this.connection.close());
  }

  /** The reason often comes first, among much about the system's message bus, which never is one. */
  #complaints() {
    const lines = this.#firstWords.split('\n').filter(line => line && !line.includes(':ERROR:dbus/'));
    return lines.join('\n').slice(0, 1500) || this.#lastWords.trim();
  }

  /** Opens a window; answers the id of its page. */
  async launch(): Promise<string> {
    try {
      return await this.#launch();
    } catch (error) {
      // A new profile does not know the page yet. What it remembers then (name, icon) stays until the next version.
      const { message } = error as Error;
      if (/wasn't found/.test(message)) {
        throw new CannotStartError(
          'This Chromium is too old. Update it, or name a newer one in ORVANTEEL_CHROMIUM.',
        );
      }
      if (!/launch/i.test(message)) throw error;
      await this.connection.browser.send('PWA.install', {
        manifestId: MANIFEST_ID,
        installUrlOrBundleUrl: `http://${PAGE_HOST}/`,
      });
      await Promise.all([
        removeDesktopShortcut(this.#profileDir),
        noteInstalledVersion(this.#profileDir, this.#pageVersion),
      ]);
      return this.#launch();
    }
  }

  async #launch(): Promise<string> {
    const { browser } = this.connection;
    const offs: Off[] = [];
    const appeared = new Promise<string>((resolve, reject) => {
      const look = ({ targetInfo: { type, url, targetId } }: { targetInfo: TargetInfo }) => {
        // Its type changes from the one to the other while it opens.
        if (
          (type !== 'page' && type !== 'app') ||
          !url.startsWith(PAGE_ORIGIN) ||
          this.#launched.has(targetId)
        )
          return;
        this.#launched.add(targetId);
        resolve(targetId);
      };
      offs.push(browser.on('Target.targetCreated', look), browser.on('Target.targetInfoChanged', look));
      // It answers with the tab around the page, which is of no use.
      browser.send('PWA.launch', { manifestId: MANIFEST_ID }).catch(reject);
      const late = () => reject(new Error('The browser has not shown the window within a minute.'));
      const tooLong = setTimeout(late, LONGEST_START_MS);
      offs.push(() => clearTimeout(tooLong));
    });
    return appeared.finally(() => offs.forEach(off => off()));
  }
  readonly #launched = new Set<string>();

  /** Resolves when no process is left. */
  async close() {
    const asked = this.connection.browser.send('Browser.close').catch(() => {});
    const tooLong = setTimeout(() => this.kill(), 15_000);
    await asked;
    await this.exited;
    clearTimeout(tooLong);
  }

  kill() {
    try {
      if (process.platform === 'win32') this.#process.kill('SIGKILL');
      // It leads a process group, which holds its helpers.
      else if (this.#process.pid) process.kill(-this.#process.pid, 'SIGKILL');
    } catch {
      // It has ended meanwhile.
    }
  }
}

/** An address at which nothing answers. */
const NOBODY = 'http://127.0.0.1:9/';

function flags({ profileDir, pagePort, headless }: ChromiumOptions) {
  return [
    '--remote-debugging-pipe',
    `--user-data-dir=${profileDir}`,
    '--enable-features=IsolatedWebApps,IsolatedWebAppDevMode,ControlledFrame',
    // The browser would start a process in reserve together with the page, which neither it nor a guest page could use.
    // And it would let go of a page that is loaded anew before that has saved what was written last. The last two would ask
    // its maker for the time and for advice on pages.
    '--disable-features=Translate,SpareRendererForSitePerProcess,RenderDocument,NetworkTimeServiceQuerying,OptimizationHints',
    // An installed app remembers the address that it came from; the page server's port differs at each start.
    `--host-resolver-rules=MAP ${PAGE_HOST} 127.0.0.1:${pagePort}`,
    // The name of our menu entry, by which a task bar finds the window's.
    '--class=orvanteel',
    '--window-size=1440,940',
    '--no-startup-window',
    '--no-first-run',
    '--no-default-browser-check',
    '--hide-crash-restore-bubble',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    // At each start it would still call its maker, for an account that nobody has here and for components that it doesn't load.
    `--gaia-url=${NOBODY}`,
    `--component-updater=url-source=${NOBODY}`,
    // A failed guest page would try again by itself, and its error message flicker each time.
    '--disable-auto-reload',
    // Without it, keys pressed while a document is new go past all scripts, and Ctrl+R twice in a guest page would
    // reload the application.
    '--allow-pre-commit-input',
    '--disable-quic',
    // A covered window goes on working: the agent uses its pages while the user looks elsewhere.
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    '--disable-background-timer-throttling',
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    // Its screen would be 800 by 600.
    ...(headless ? ['--headless=new', '--screen-info={1920x1080}'] : []),
  ];
}
