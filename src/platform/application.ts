import { existsSync, readFileSync } from 'node:fs';
import { readFile, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { CannotStartError } from './browser/cannotStartError.ts';
import type { Channels } from './window/channels.ts';
import { ConnectionClosedError } from './browser/connection.ts';
import { Emitter } from './emitter.ts';
import { guestScriptText } from './guests/guestFrames.ts';
import { InstanceLock, type Holder } from './browser/instanceLock.ts';
import { isOpenElsewhere, markOpen } from './browser/openMark.ts';
import type { App, QuitRequest } from './platform.ts';
import { explainFullDisk, tellStartFailure } from './browser/startFailure.ts';
import type { WindowBrowser } from './window/windowBrowser.ts';

/** The built files lie in dist/main or dist/chunks. */
const APP_DIR = join(import.meta.dirname, '..', '..');

const MANIFEST_FILE = join(APP_DIR, 'package.json');
const manifest: Manifest = JSON.parse(readFileSync(MANIFEST_FILE, 'utf8'));

interface Manifest {
  version: string;
  build?: string;
}

const buildOf = ({ build, version }: Manifest) => build ?? version;

/** The life of the process. */
export class Application implements App {
  readonly appDir = APP_DIR;
  readonly resourcesDir = join(APP_DIR, 'resources');
  readonly packaged = !existsSync(join(APP_DIR, 'src'));
  readonly version = manifest.version;
  readonly build = buildOf(manifest);
  readonly scriptMode = { executable: process.execPath, env: {} };
  /** For the updater: runs when all has closed, right before the process ends. */
  readonly lastSteps: ((startsAgain: boolean) => void | Promise<void>)[] = [];

  readonly #browser: WindowBrowser;
  readonly #channels: Channels;
  readonly #beforeQuit = new Emitter<[request: QuitRequest]>();
  readonly #secondInstance = new Emitter();
  readonly #activated = new Emitter();
  readonly #allWindowsClosed = new Emitter();
  #name = 'Orvanteel';
  #userDataDir: string | null = null;
  #lock: 'free' | 'taken' | 'refused' = 'free';
  readonly #held: InstanceLock[] = [];
  /** Lies in the profile while a browser has it open. */
  #openMark = '';
  #isStorageOld = false;
  #quitting = false;
  /** Only unfinished work keeps the process. */
  #isLeaving = false;
  /** It ends to be started anew. */
  #startsAgain = false;

  constructor(browser: WindowBrowser, channels: Channels) {
    this.#browser = browser;
    this.#channels = channels;
    browser.windowClosed.on(() => {
      if (this.#quitting || browser.hosts.length > 0) return;
      // On a Mac it stays without windows.
      if (process.platform !== 'darwin') this.#isLeaving = true;
      this.#allWindowsClosed.emit();
    });
    browser.died.on(() => this.#onBrowserDied());
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
      process.on(signal, () => this.quit({ isFromSystem: true }));
    }
  }

  get name() {
    return this.#name;
  }
  setName(name: string) {
    this.#name = name;
  }

  get userDataDir() {
    return (this.#userDataDir ??= join(settingsFolder(), this.#name));
  }
  set userDataDir(folder: string) {
    if (this.#lock !== 'free') throw new Error('The data folder can only be set before the lock is taken.');
    this.#userDataDir = resolve(folder);
  }

  get profileDirs() {
    return this.#browser.profileDirs;
  }

  get isPageStorageOld() {
    return this.#isStorageOld;
  }

  async lock() {
    const lock = await this.#lockFolder(this.userDataDir, () => {
      // Who starts the application again right after closing it gets a new one, not silence.
      if (this.#quitting || this.#isLeaving) return 'leaving';
      this.#secondInstance.emit();
      // Clicks in the dock go to the browser; starting the application again is how its user asks for a window.
      if (process.platform === 'darwin') this.#activated.emit();
      return 'here';
    });
    this.#lock = lock ? 'taken' : 'refused';
    if (lock) this.#held.push(lock);
    return lock !== null;
  }

  async installedBuild() {
    const text = await readFile(MANIFEST_FILE, 'utf8').catch(() => null);
    return text === null ? null : buildOf(JSON.parse(text));
  }

  async holdPageFiles() {
    guestScriptText();
    await this.#browser.server.holdFiles();
  }

  async whenReady() {
    await new Promise(resolve => setImmediate(resolve));
    // The process is about to end; whatever waits here must not happen any more.
    if (this.#lock === 'refused' || this.#quitting) return new Promise<void>(() => {});
    // Its process is there before anybody loads more of the application, which would keep us from starting it.
    await new Promise<void>(resolve => {
      this.#browser
        .start(() => this.#claimProfile(), resolve)
        .catch(error => {
          // Whoever quits meanwhile does not want it any more.
          if (!this.#quitting) this.#cannotStart(error);
        });
    });
  }

  async tellStartFailure(error: Error) {
    // Its user has closed it meanwhile.
    if (error instanceof ConnectionClosedError) return console.error(error.message);
    process.exitCode = 1;
    tellStartFailure((await explainFullDisk(error, this.userDataDir)) ?? error);
  }

  quit({ startsAgain = false, isFromSystem = false } = {}) {
    if (this.#quitting) return;
    let isCancelled = false;
    let isHeld = false;
    this.#beforeQuit.emit({
      cancel: () => void (isCancelled = true),
      isFromSystem,
      repeat: () => this.quit({ startsAgain, isFromSystem }),
      hold: () => {
        isHeld = true;
        this.#isLeaving = true;
        return this.#browser.closeWindows();
      },
    });
    if (isCancelled) return;
    // A request that came to nothing leaves no trace; one that is held ends with whichever comes next.
    this.#startsAgain ||= startsAgain;
    if (isHeld) return;
    this.#quitting = true;
    void this.#end();
  }

  readonly onBeforeQuit = this.#beforeQuit.on;
  readonly onSecondInstance = this.#secondInstance.on;
  readonly onAllWindowsClosed = this.#allWindowsClosed.on;
  readonly onActivate = this.#activated.on;

  async #end() {
    try {
      await this.#browser.close(() => within(1000, this.#channels.idle()));
      if (this.#openMark) await rm(this.#openMark, { force: true });
      for (const step of this.lastSteps) await step(this.#startsAgain);
    } catch (error) {
      console.error('Quitting did not go as it should:', error);
    }
    for (const lock of this.#held) lock.release();
    process.exit();
  }

  /** Without a lock on the data folder several copies run side by side, each with a profile of its own. */
  async #claimProfile() {
    for (let n = 1; ; n++) {
      const folder = join(this.userDataDir, n === 1 ? 'window' : `window-${n}`);
      if (await isOpenElsewhere(openMarkOf(folder))) continue;
      const lock = await this.#lockFolder(folder, () => {});
      if (lock) {
        this.#held.push(lock);
        await this.#markOpen(folder);
        return folder;
      }
    }
  }

  async #markOpen(folder: string) {
    this.#openMark = openMarkOf(folder);
    this.#isStorageOld = existsSync(this.#openMark);
    // A full disk is no reason not to start.
    await markOpen(this.#openMark).catch(error => console.error('The profile could not be marked:', error));
  }

  async #lockFolder(folder: string, onAsked: () => Holder | void) {
    try {
      return await InstanceLock.take(folder, onAsked);
    } catch (error) {
      return this.#cannotStart(
        new CannotStartError(`Orvanteel cannot use its data folder. ${(error as Error).message}`),
      );
    }
  }

  #cannotStart(error: Error): never {
    tellStartFailure(error);
    process.exit(1);
  }

  /** Nothing can be shown any more: the application saves what it has and ends. */
  #onBrowserDied() {
    // It can't have written all that its pages had stored.
    this.#openMark = '';
    setTimeout(() => process.exit(1), 15_000);
    if (this.#quitting) return;
    console.error('The browser that shows the window has ended; quitting.');
    this.quit();
  }
}

const openMarkOf = (profileDir: string) => join(profileDir, 'open');

function settingsFolder() {
  switch (process.platform) {
    case 'darwin':
      return join(homedir(), 'Library', 'Application Support');
    case 'win32':
      return process.env.APPDATA ?? join(homedir(), 'AppData', 'Roaming');
    default:
      return process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
  }
}

function within(ms: number, work: Promise<void>) {
  return new Promise<void>((resolve, reject) => {
    const timer = setTimeout(resolve, ms);
    work.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}
