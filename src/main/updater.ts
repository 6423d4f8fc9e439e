import { UPDATE_FEED_URL } from '../protocol/settings/publisherAddresses.ts';
import type { UpdateState } from '../protocol/bridge/updates.ts';
import type { Platform } from '../platform/platform.ts';
import { cleanInstalledUpdate } from './installedUpdate.ts';
import { updateApplicationMenuState } from './menu.ts';

const FIRST_CHECK_MS = 30_000;
const CHECK_EVERY_MS = 4 * 60 * 60 * 1000;

const feedFolders: Partial<Record<NodeJS.Platform, string>> = { darwin: 'mac', win32: 'win' };

interface Surroundings {
  os: NodeJS.Platform;
  feedUrl: string;
}

/** Keeps an installed application up to date, and tells menu and page how far that is. */
export class DesktopUpdater {
  readonly #platform: Platform;
  readonly #prepareRestart: () => Promise<boolean>;
  readonly #surroundings: Surroundings;
  #state: UpdateState = { status: 'disabled' };
  #checking = false;
  #installing = false;
  /** The user has asked for the check under way, and is told how it ends. */
  #manual = false;

  /** `prepareRestart` asks the user and ends what runs; false when the user would rather go on. */
  constructor(
    platform: Platform,
    prepareRestart: () => Promise<boolean>,
    surroundings: Surroundings = { os: process.platform, feedUrl: UPDATE_FEED_URL },
  ) {
    this.#platform = platform;
    this.#prepareRestart = prepareRestart;
    this.#surroundings = surroundings;
  }

  getState(): UpdateState {
    return this.#state;
  }

  async start(): Promise<void> {
    const { app, updater } = this.#platform;
    const { os, feedUrl } = this.#surroundings;
    const feedFolder = feedFolders[os];
    if (!app.packaged || !feedFolder || !feedUrl) return this.#setState({ status: 'disabled' });

    await cleanInstalledUpdate(app.version, os);
    const channel = app.version.includes('-') ? 'beta' : 'latest';
    updater.configure({
      folder: `${feedUrl.replace(/\/+$/, '')}/production/updates/${feedFolder}/${process.arch}/`,
      channel,
      prerelease: channel === 'beta',
    });
    this.#follow();
    this.#setState({ status: 'idle' });

    // They end with the process: a request to quit may still be cancelled.
    setTimeout(() => void this.check(), FIRST_CHECK_MS).unref();
    setInterval(() => void this.check(), CHECK_EVERY_MS).unref();
  }

  /** `manual` when the user has asked for it. An update that is there already is then installed. */
  async check(manual = false): Promise<void> {
    const { status } = this.#state;
    if (status === 'ready') return manual ? this.install() : undefined;
    if (this.#checking || status === 'disabled' || status === 'downloading') return;
    this.#checking = true;
    this.#manual = manual;
    try {
      const found = await this.#platform.updater.check();
      await found?.download;
    } catch {
      // The error event has told it.
    } finally {
      this.#checking = false;
      this.#manual = false;
    }
  }

  /** Restarts the application with the update, if the user agrees. */
  async install(): Promise<void> {
    if (this.#state.status !== 'ready' || this.#installing) return;
    this.#installing = true;
    try {
      if (await this.#prepareRestart()) this.#platform.updater.quitAndInstall();
    } finally {
      this.#installing = false;
    }
  }

  #follow() {
    const { app, updater } = this.#platform;
    updater.on('checking', () => this.#setState({ status: 'checking' }));
    updater.on('available', ({ version = '' }) => this.#setState({ status: 'downloading', version }));
    updater.on('none', () => {
      this.#setState({ status: 'idle' });
      this.#tellWhoAsked('info', 'You’re up to date.', `Orvanteel ${app.version}`);
    });
    updater.on('downloaded', ({ version = '' }) => {
      this.#manual = false;
      this.#setState({ status: 'ready', version });
    });
    updater.on('error', ({ error }) => {
      console.error('Desktop update failed:', error);
      this.#setState({ status: 'error' });
      const advice = 'Check your connection and try Check for Updates again later.';
      this.#tellWhoAsked('error', 'Could not update Orvanteel.', advice);
    });
  }

  #tellWhoAsked(type: 'info' | 'error', message: string, detail: string) {
    if (!this.#manual) return;
    this.#manual = false;
    this.#platform.dialogs
      .message({ type, message, detail })
      .catch(error => console.error('The outcome of the update check could not be shown:', error));
  }

  #setState(state: UpdateState) {
    this.#state = state;
    updateApplicationMenuState(state);
    for (const { page } of this.#platform.windows()) page.send('desktop:update-state', state);
  }
}
