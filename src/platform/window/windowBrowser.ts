import { readFileSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { CannotStartError } from '../browser/cannotStartError.ts';
import { Chromium } from '../browser/chromium.ts';
import { meansGone, type Connection } from '../browser/connection.ts';
import { Downloads } from '../browser/downloads.ts';
import { Emitter } from '../emitter.ts';
import { findChromiums } from '../browser/findChromium.ts';
import { PAGE_ORIGIN } from '../browser/pageAddress.ts';
import { PageServer } from './pageServer.ts';
import type { WindowOptions } from '../platform.ts';
import { profileFor } from '../browser/snaps.ts';
import { explainFullDisk, explainStartFailure } from '../browser/startFailure.ts';
import { WindowHost } from './windowHost.ts';

/** Build results lie beside the folder that this file is built into. */
const LAYER_SCRIPT = join(import.meta.dirname, '..', 'scripts', 'layer.js');

/** The browser with all windows of the application; started when first needed. */
export class WindowBrowser {
  readonly server = new PageServer();
  readonly hosts: WindowHost[] = [];
  /** Windows of the layer itself, which the application knows nothing of. */
  readonly #ownHosts = new Set<WindowHost>();
  readonly windowOpened = new Emitter<[host: WindowHost]>();
  readonly windowClosed = new Emitter<[host: WindowHost]>();
  /** The browser ended without having been asked to. */
  readonly died = new Emitter();
  /** Where the browser may keep what belongs to the windows. Known once the first one has been started. */
  profileDirs: string[] = [];
  #starting: Promise<Chromium> | null = null;
  #downloads: Downloads | null = null;
  readonly #startGivenUp = new AbortController();
  #closing = false;
  #layerScript = '';

  constructor() {
    this.server.beforeScripts = async () => {
      await Promise.all([...this.hosts, ...this.#ownHosts].map(host => host.startPage()));
    };
    this.server.isMistakenReload = () => this.hosts.some(host => host.isMistakenReload());
  }

  /** `claimProfile` answers a profile folder that no other browser uses. `spawned` is called long before the browser
   *  answers. */
  start(claimProfile: () => Promise<string>, spawned: () => void): Promise<Chromium> {
    return (this.#starting ??= (async () => {
      const found = findChromiums();
      const [profileDir] = await Promise.all([claimProfile(), this.server.listen()]);
      this.profileDirs = found.map(executable => profileFor(executable, profileDir));
      const chromium = await this.#startAny(found, profileDir, spawned);
      this.#downloads = new Downloads(chromium.connection, join(this.#profileDir, 'downloads'));
      chromium.connection.onClose(() => {
        if (!this.#closing) this.died.emit();
      });
      return chromium;
    })());
  }

  /** One that is installed may not start, as where it may not use the user's folders; then the next one does. */
  async #startAny(found: string[], profileDir: string, spawned: () => void): Promise<Chromium> {
    const choice = join(profileDir, 'browser');
    const last = await readFile(choice, 'utf8').catch(() => '');
    const executables = found.includes(last) ? [last, ...found.filter(other => other !== last)] : found;
    const headless = process.env.ORVANTEEL_HEADLESS === '1';
    const { signal } = this.#startGivenUp;
    let failure: Error | undefined;
    for (const executable of executables) {
      const ownProfileDir = profileFor(executable, profileDir);
      try {
        const { port: pagePort, version: pageVersion } = this.server;
        const options = { executable, profileDir: ownProfileDir, pagePort, pageVersion, headless };
        const chromium = await Chromium.start(options, signal, spawned);
        if (failure) console.warn(failure.message);
        // What its pages have stored is there with the next start, whichever browsers are installed by then.
        if (failure || ownProfileDir !== profileDir) await writeFile(choice, executable).catch(() => {});
        this.#executable = executable;
        this.#profileDir = ownProfileDir;
        return chromium;
      } catch (error) {
        if (signal.aborted || error instanceof CannotStartError) throw error;
        const fullDisk = await explainFullDisk(error as Error, ownProfileDir);
        if (fullDisk) throw fullDisk;
        failure ??= await explainStartFailure(error as Error, ownProfileDir, executable);
      }
    }
    throw failure!;
  }
  #executable = '';
  #profileDir = '';

  openWindow(options: WindowOptions): WindowHost {
    const { title, backgroundColor, icon } = options;
    this.server.look = { title, backgroundColor, icon };
    const host = new WindowHost(options, this);
    this.hosts.push(host);
    host.gone.on(() => {
      this.hosts.splice(this.hosts.indexOf(host), 1);
      this.windowClosed.emit(host);
    });
    this.windowOpened.emit(host);
    return host;
  }

  /** An empty page in a small window. `connect` prepares its link before the page starts. */
  async openOwnWindow(connect: (host: WindowHost) => void) {
    const { title, backgroundColor } = this.server.look;
    const size = { width: 520, height: 240, minWidth: 520, minHeight: 240 };
    const host = new WindowHost({ ...size, title, backgroundColor, bridge: '' }, this);
    this.#ownHosts.add(host);
    host.gone.on(() => this.#ownHosts.delete(host));
    connect(host);
    await host.load({
      html: `<!doctype html><html style="color-scheme: dark"><title>${title}</title><body></body>`,
    });
    return host;
  }

  /** There as soon as a window is open. */
  get downloads(): Downloads {
    return this.#downloads!;
  }

  /** Used by the windows. */
  async launch(): Promise<{ connection: Connection; targetId: string }> {
    if (!this.#starting) throw new Error('A window can only be opened once the application is ready.');
    const chromium = await this.#starting;
    const { connection } = chromium;
    connection.browser
      .send('Browser.grantPermissions', {
        origin: PAGE_ORIGIN,
        permissions: ['clipboardReadWrite', 'clipboardSanitizedWrite'],
      })
      .catch(error => {
        if (!meansGone(error)) console.error('The page may not use the clipboard:', error);
      });
    return { connection, targetId: await chromium.launch() };
  }

  /** Why a window did not open, in words that say what its user can do, where we know. */
  explain(error: Error): Promise<Error> {
    return explainStartFailure(error, this.#profileDir, this.#executable);
  }

  /** The script that answers the object by which the page gets texts. */
  startScript(binding: string, bridge: string) {
    this.#layerScript ||= readFileSync(LAYER_SCRIPT, 'utf8');
    const platform = JSON.stringify(process.platform);
    return `(layerStart => { ${this.#layerScript}
return layerStart.inbox; })({ platform: ${platform}, binding: '${binding}', runBridge: bridgeContext => { ${bridge}
} })`;
  }

  /** Whatever their pages say. */
  async closeWindows() {
    await Promise.all([...this.hosts, ...this.#ownHosts].map(host => host.close()));
  }

  /** Closes the windows, then the browser. */
  async close(beforeBrowserCloses: () => Promise<void>) {
    this.#closing = true;
    const giveUpStart = setTimeout(() => this.#startGivenUp.abort(), 5000);
    await this.closeWindows();
    await beforeBrowserCloses();
    const chromium = await this.#starting?.catch(() => null);
    clearTimeout(giveUpStart);
    await chromium?.close();
    this.server.close();
  }
}
