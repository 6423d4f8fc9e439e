import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { AppProcess, type DriverSession, type Exit } from './driver/appProcess.ts';
import { deleteProjects, forgetTexts, isLikeNew, resetWindow, writeConfig } from './driver/leftovers.ts';
import { GuestList } from './driver/guestList.ts';
import { addInstalledProfile } from './driver/installedProfile.ts';
import {
  createScratchHome,
  deleteFolder,
  environmentOfHome,
  withoutOwnSettings,
} from './driver/scratchHome.ts';
import { writeOpenBrowser } from './driver/openBrowser.ts';
import { Surface, type Name } from './driver/surface.ts';

export { AppEndedError } from './driver/appProcess.ts';
export type { ClickOptions, Found, Name, Surface, WaitOptions } from './driver/surface.ts';

/** The program that shows the page's parts, to be opened in place of the application. */
export const GALLERY = join(import.meta.dirname, '../dist/testing/gallery.js');

export interface LaunchOptions {
  /** A home folder to use and keep, for what must survive a restart. Otherwise a new one that `close` deletes. */
  home?: string;
  /** What the user has set already, as it stands in their config.json. */
  config?: object;
  /** The service to talk to, signed in already. Without one nothing answers, and nobody is signed in. */
  backendUrl?: string;
  /** Further variables; undefined takes one away. */
  env?: NodeJS.ProcessEnv;
  /** Show the window on this computer's display. */
  display?: boolean;
  /** Another program on the window layer, in place of the built application. */
  program?: string;
  /** The command of an installed application, in place of the built one. */
  installed?: string;
  /** Where it is started, in place of the home folder. */
  startFolder?: string;
}

/** Starts the built application and resolves once its page has loaded.
 *  In a test: `const app = await launchApp(); onTestFinished(() => app.close());` */
export async function launchApp(options: LaunchOptions = {}): Promise<RunningApp> {
  if (options.home) return start(options.home, options);
  const home = await createScratchHome();
  await addInstalledProfile(home, async firstHome => {
    const app = await start(firstHome, { home: firstHome });
    await app.close();
  });
  return start(home, options);
}

async function start(home: string, options: LaunchOptions): Promise<RunningApp> {
  if (options.config) await writeConfig(home, options.config);
  const process = new AppProcess(await environment(home, options), home, options);
  try {
    const session = await process.attach(await process.pageTargetId);
    return new RunningApp(process, session, options);
  } catch (error) {
    await process.killAll();
    if (!options.home) await deleteFolder(home);
    throw error;
  }
}

async function environment(home: string, { backendUrl, env, display, installed }: LaunchOptions) {
  // Port 9 refuses at once; the real services must never hear from a test.
  const serviceUrl = backendUrl ?? 'http://127.0.0.1:9';
  return {
    ...withoutOwnSettings(process.env),
    ...(await environmentOfHome(home)),
    ORVANTEEL_BACKEND_URL: serviceUrl,
    ORVANTEEL_OPENAI_AUTH_ISSUER: serviceUrl,
    ORVANTEEL_OPENAI_AUTH_CLIENT_ID: 'app_test',
    ORVANTEEL_CHATGPT_ORIGIN: serviceUrl,
    ORVANTEEL_GITHUB_ORIGIN: serviceUrl,
    ORVANTEEL_GITHUB_ARCHIVE_ORIGIN: serviceUrl,
    ...(backendUrl ? { ORVANTEEL_AUTH_TOKEN: 'stand-in-token' } : {}),
    ...(display ? {} : { ORVANTEEL_HEADLESS: '1' }),
    ORVANTEEL_DRIVER: '1',
    ...(installed ? { ORVANTEEL_CHROMIUM: await writeOpenBrowser(home) } : {}),
    ...env,
  };
}

/** The application with its window. Being a surface, it finds, clicks and types in its page. */
export class RunningApp extends Surface {
  readonly home: string;
  readonly #process: AppProcess;
  readonly #options: LaunchOptions;
  readonly #guests: GuestList;
  #closing: Promise<void> | undefined;

  constructor(process: AppProcess, session: DriverSession, options: LaunchOptions) {
    super(session);
    this.home = process.home;
    this.#process = process;
    this.#options = options;
    this.#guests = new GuestList(process);
  }

  /** Process id of the main process. */
  get pid() {
    return this.#process.pid;
  }

  /** Resolves when the main process has ended, for whatever reason. */
  get exited(): Promise<Exit> {
    return this.#process.exited;
  }

  get hasEnded(): boolean {
    return this.#process.hasEnded;
  }

  /** Everything printed so far, with what the page wrote to its console. */
  logs(): string {
    return this.#process.output();
  }

  /** A page of the built-in browser, counted from 0 in the order they were opened; waits for it. */
  async guest(index = 0): Promise<Surface> {
    return this.#guests.at(index);
  }

  /** Speaks with the browser itself, for what no page can ask of it. */
  async browser(): Promise<DriverSession> {
    return this.#process.attach('browser');
  }

  /** Another window than the first; waits for it. */
  async otherWindow(): Promise<Surface> {
    const browser = await this.browser();
    const first = await this.#process.pageTargetId;
    for (const end = performance.now() + 60_000; performance.now() < end; await sleep(20)) {
      const { targetInfos } = await browser.send('Target.getTargets', { filter: [{}] });
      const other = targetInfos.find((info: any) => info.type === 'app' && info.targetId !== first);
      if (other) return new Surface(await this.#process.attach(other.targetId));
    }
    throw new Error('No other window has opened within 60 s.');
  }

  /** Presses a button of the open message box and answers what the box says. */
  async messageBox(button: Name): Promise<string> {
    const box = this.within('alertdialog');
    const text = await this.text('alertdialog');
    await box.click('button', button);
    await this.waitForGone('alertdialog');
    return text;
  }

  /** Gives the page this size in CSS pixels. */
  async resize(width: number, height: number): Promise<void> {
    const { windowId, bounds } = await this.session.send('Browser.getWindowForTarget');
    const inner = await this.evaluate(() => [innerWidth, innerHeight]);
    const frame = { width: bounds.width - inner[0]!, height: bounds.height - inner[1]! };
    await this.session.send('Browser.setWindowBounds', {
      windowId,
      bounds: { width: width + frame.width, height: height + frame.height },
    });
    await this.waitUntil((...size) => innerWidth === size[0] && innerHeight === size[1], width, height);
    // The page hears of it with the next frame.
    await this.evaluate(() => new Promise(resolve => requestAnimationFrame(resolve)));
  }

  /** Loads the page anew, and resolves once that is there. `last` is an expression that the old one runs right before. */
  async reload(last = 'null'): Promise<void> {
    await this.evaluate(`void (${last}, globalThis.isOld = true, location.reload())`);
    await this.waitUntil("!globalThis.isOld && document.readyState === 'complete'");
  }

  /** Ends and deletes all projects and conversations. False when more was changed, which only a new start has as it was. */
  async clear(): Promise<boolean> {
    await deleteProjects(this, this.home);
    return isLikeNew(this.home, this.#options.config);
  }

  /** Once it is cleared: the same application as after a first start. This object is of no use any more. */
  async again(): Promise<RunningApp> {
    const app = await this.#attachAnew();
    await resetWindow(app.session);
    await forgetTexts(app);
    await app.reload();
    await app.evaluate(() => navigator.clipboard.writeText(''));
    return app;
  }

  /** The same of a program whose page keeps nothing. */
  async withNewPage(): Promise<RunningApp> {
    const app = await this.#attachAnew();
    await app.reload();
    return app;
  }

  async #attachAnew() {
    await this.#process.forget();
    const session = await this.#process.attach(await this.#process.pageTargetId);
    const app = new RunningApp(this.#process, session, this.#options);
    // While a page of the built-in browser still loads, the application's own may refuse to be loaded anew.
    await app.evaluate(() => document.querySelectorAll('orvanteel-guest').forEach(guest => guest.remove()));
    return app;
  }

  /** Nobody takes what it prints any more, as after its terminal was closed. */
  closeOutput(): void {
    this.#process.closeOutput();
  }

  /** Ends the main process as a crash or the system would, and resolves when it is gone. */
  async kill(signal: NodeJS.Signals = 'SIGKILL'): Promise<Exit> {
    this.#process.signal(signal);
    return this.exited;
  }

  /** Ends all its processes in one moment, the browser included, so that nobody writes any more. */
  async killAll(): Promise<void> {
    await this.#process.killAll();
  }

  /** An orderly quit. Afterwards none of its processes is left; an application that leaves one, or that does not
   *  end by itself, fails the test. */
  close(): Promise<void> {
    return (this.#closing ??= this.#close());
  }

  async #close() {
    const problem = await this.#process.quit();
    if (!this.#options.home) await deleteFolder(this.home);
    if (problem) throw new Error(`${problem} The application printed:\n${this.logs()}`);
  }
}
