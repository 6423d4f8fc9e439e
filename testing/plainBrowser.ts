import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import type { DebuggerHandle } from '../src/core/browser/debuggerHandle.ts';
import type { ElementTarget } from '../src/core/browser/elementTarget.ts';
import { performBrowserAction, type BrowserAction } from '../src/core/browser/performBrowserAction.ts';
import { formatBrowserSnapshot } from '../src/core/browser/snapshot.ts';
import { BrowserDebugger, type DebuggerCall } from '../src/core/browser/browserDebugger.ts';
import { Connection, type Session } from '../src/platform/browser/connection.ts';
import { Emitter } from '../src/platform/emitter.ts';
import { findChromium } from '../src/platform/browser/findChromium.ts';
import { PageDebugger } from '../src/platform/guests/guestDebugger.ts';
import type { GuestPage } from '../src/protocol/browser/guestPage.ts';
import { deleteFolder } from './driver/scratchHome.ts';

const pageScript = () => readFileSync(join(import.meta.dirname, '../dist/scripts/browserActions.js'), 'utf8');

/** A browser without the application around it, for what the agent's tools do in a page. */
export async function openPlainBrowser() {
  const profile = await mkdtemp(join(tmpdir(), 'plain-browser-'));
  const flags = [
    '--headless=new',
    '--remote-debugging-pipe',
    `--user-data-dir=${profile}`,
    '--no-first-run',
    '--disable-background-networking',
    '--window-size=1000,800',
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  ];
  const child = spawn(findChromium(), flags, { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] });
  const exited = once(child, 'exit');
  const connection = new Connection(child.stdio[3] as Writable, child.stdio[4] as Readable);
  return {
    async openPage(url: string) {
      const { targetId } = await connection.browser.send('Target.createTarget', { url: 'about:blank' });
      const attached = await connection.browser.send('Target.attachToTarget', { targetId, flatten: true });
      const page = new PlainPage(connection, targetId, connection.session(attached.sessionId));
      await page.load(url);
      return page;
    },
    async close() {
      await connection.browser.send('Browser.close').catch(() => {});
      await exited;
      await deleteFolder(profile);
    },
  };
}

/** A page of it, used as the agent does, in as far as no tab and no lock are needed. */
export class PlainPage {
  readonly guest: GuestPage;
  readonly debuggers = new BrowserDebugger(() => 'conversation');
  readonly #session: Session;
  readonly #loaded = new Emitter();

  constructor(connection: Connection, targetId: string, session: Session) {
    this.#session = session;
    session.on('Page.loadEventFired', () => this.#loaded.emit());
    const reload = (ignoreCache = false) => void session.send('Page.reload', { ignoreCache });
    const never = () => () => {};
    this.guest = {
      id: 7,
      destroyed: false,
      debugger: new PageDebugger({ connection, targetId, reload, acts: never, inputBegins: never }),
      reload: options => reload(options?.ignoreCache),
      posted: () => false,
      onLoadFinished: this.#loaded.on,
      onLoadFailed: never,
      onLoadStopped: never,
      onDestroyed: never,
    } as Partial<GuestPage> as GuestPage;
  }

  async load(url: string) {
    await this.#session.send('Page.enable');
    const loaded = new Promise<void>(resolve => {
      const off = this.#loaded.on(() => {
        off();
        resolve();
      });
    });
    await this.#session.send('Page.navigate', { url });
    await loaded;
    this.debuggers.invalidateDocument(this.guest.id);
  }

  /** In the page itself, past all that is tested. */
  async evaluate(expression: string): Promise<any> {
    const { result, exceptionDetails } = await this.#session.send('Runtime.evaluate', {
      expression,
      returnByValue: true,
      awaitPromise: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  run<T>(work: (debug: DebuggerHandle) => Promise<T>, call: Partial<DebuggerCall> = {}): Promise<T> {
    const signal = new AbortController().signal;
    return this.debuggers.run({ guest: this.guest, sessionId: 'conversation', signal, ...call }, work);
  }

  async snapshot(maxDepth = 40) {
    const { nodes } = await this.run(debug => debug.send('Accessibility.getFullAXTree'));
    return formatBrowserSnapshot(nodes, 'snapshot', maxDepth);
  }

  /** What a new snapshot has under this role and name. */
  async find(role: string, name: string): Promise<ElementTarget> {
    const { references, snapshot } = await this.snapshot();
    // Some versions of the browser keep the space at the end of a label.
    const target = [...references.values()].find(each => each.role === role && each.name.trim() === name);
    if (!target) throw new Error(`There is no ${role} "${name}" in:\n${snapshot}`);
    return target;
  }

  act(action: BrowserAction['action'], target?: ElementTarget, rest: Partial<BrowserAction> = {}) {
    return this.run(debug =>
      performBrowserAction(debug, {
        action,
        target,
        options: {},
        assertTarget() {},
        signal: new AbortController().signal,
        pageScript: pageScript(),
        ...rest,
      }),
    );
  }
}
