import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { PassThrough, Writable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { Connection, ConnectionClosedError } from '../../src/platform/browser/connection.ts';
import { connectToOpenBrowser, loadedPage } from './openBrowser.ts';

const BUILT_APPLICATION = join(import.meta.dirname, '../../dist/main/index.js');

export interface Exit {
  code: number | null;
  signal: NodeJS.Signals | null;
}

/** The application ended although it was still needed; the message holds what it printed. */
export class AppEndedError extends Error {
  override name = 'AppEndedError';
  readonly exitCode: number | null;

  constructor({ code, signal }: Exit, output: string) {
    const how = signal ? `was ended by ${signal}` : `ended with code ${code}`;
    super(`The application ${how}. It printed:\n${output || '(nothing)'}`);
    this.exitCode = code;
  }
}

/** Speaks the browser's protocol with one page. */
export interface DriverSession {
  send(method: string, params?: object): Promise<any>;
  on(method: string, fn: (params: any) => void): unknown;
}

/** The main process, and everything that it starts. */
export class AppProcess {
  readonly home: string;
  readonly pid: number;
  readonly exited: Promise<Exit>;
  /** Known once the page has loaded; rejects when the application ends before. */
  readonly pageTargetId: Promise<string>;
  readonly #child: ChildProcess;
  readonly #connection: Connection;
  readonly #output: string[] = [];
  readonly #sessionIds: string[] = [];
  /** All processes that the application starts inherit it. */
  readonly #mark = randomUUID();

  /** `installed` is the command of an installed application, whose browser has to be an open one. */
  constructor(
    env: NodeJS.ProcessEnv,
    home: string,
    {
      program = BUILT_APPLICATION,
      installed,
      startFolder = home,
    }: { program?: string; installed?: string; startFolder?: string },
  ) {
    this.home = home;
    const child = spawn(installed ?? process.execPath, installed ? [] : [program], {
      cwd: startFolder,
      env: { ...env, ORVANTEEL_DRIVER_RUN: this.#mark },
      stdio: ['ignore', 'pipe', 'pipe', installed ? 'ignore' : 'ipc'],
      // Ctrl+C in the terminal is for the tests; they close the application.
      detached: process.platform !== 'win32',
    });
    this.#child = child;
    this.pid = child.pid!;
    for (const stream of [child.stdout!, child.stderr!]) {
      stream.setEncoding('utf8').on('data', (text: string) => this.#output.push(text));
    }
    this.#connection = installed ? connectToOpenBrowser(home) : connectionTo(child);
    const endWithUs = () => this.#killAll();
    process.once('exit', endWithUs);
    this.exited = new Promise((resolve, reject) => {
      child.once('error', reject);
      child.once('exit', (code, signal) => {
        const finish = () => {
          process.off('exit', endWithUs);
          resolve({ code, signal });
          this.#connection.close();
        };
        // The last output belongs into the errors; but a process left behind may hold it open for good.
        void Promise.race([once(child, 'close'), sleep(500, undefined, { ref: false })]).then(finish);
      });
    });
    this.pageTargetId = new Promise((resolve, reject) => {
      if (installed) loadedPage(this.#connection).then(resolve, reject);
      child.on('message', (message: { ready?: { pageTargetId: string } }) => {
        if (message.ready) resolve(message.ready.pageTargetId);
      });
      this.exited.then(exit => reject(new AppEndedError(exit, this.output())), reject);
      const late = () =>
        reject(new Error(`No page has loaded within 120 s. Printed so far:\n${this.output()}`));
      setTimeout(late, 120_000).unref();
    });
    this.pageTargetId.catch(() => {});
  }

  get hasEnded() {
    return this.#child.exitCode !== null || this.#child.signalCode !== null;
  }

  output() {
    return this.#output.join('');
  }

  closeOutput() {
    this.#child.stdout!.destroy();
    this.#child.stderr!.destroy();
  }

  /** A session of the driver's own with a page, or with the browser itself. */
  async attach(targetId: string | 'browser'): Promise<DriverSession> {
    const browser = this.#sessionOf(undefined);
    const { sessionId } = await (targetId === 'browser'
      ? browser.send('Target.attachToBrowserTarget')
      : browser.send('Target.attachToTarget', { targetId, flatten: true }));
    this.#sessionIds.push(sessionId);
    const session = this.#sessionOf(sessionId);
    if (targetId === 'browser') return session;
    session.on('Runtime.consoleAPICalled', ({ type, args }) => {
      const text = args.map((value: any) => value.value ?? value.description ?? value.type).join(' ');
      this.#output.push(`[page ${type}] ${text}\n`);
    });
    session.on('Runtime.exceptionThrown', ({ exceptionDetails: { text, exception } }) => {
      this.#output.push(`[page exception] ${exception?.description ?? text}\n`);
    });
    await session.send('Runtime.enable');
    return session;
  }

  /** Ends all sessions, and with them whatever they had set in their pages, and forgets what was printed. */
  async forget() {
    const { browser } = this.#connection;
    const detach = (sessionId: string) => browser.send('Target.detachFromTarget', { sessionId });
    // Some have ended with their pages.
    await Promise.allSettled(this.#sessionIds.splice(0).map(detach));
    this.#output.length = 0;
  }

  signal(signal: NodeJS.Signals) {
    this.#child.kill(signal);
  }

  /** Asks the application to quit, and makes sure that nothing is left of it. Answers what went wrong. */
  async quit(): Promise<string | null> {
    const wasRunning = !this.hasEnded;
    this.signal('SIGTERM');
    const exit = await Promise.race([this.exited, sleep(60_000, null, { ref: false })]);
    // Helpers of the browser need a moment longer than the main process.
    for (let waited = 0; exit && waited < 30_000 && this.#descendants().length > 0; waited += 20)
      await sleep(20);
    const left = this.#descendants().map(({ command }) => command);
    await this.killAll();
    if (!exit) return 'It did not quit within 60 s.';
    if (left.length > 0) return `It left processes behind: ${left.join('; ')}.`;
    return wasRunning && exit.code !== 0 ? `It quit with ${exit.signal ?? `code ${exit.code}`}.` : null;
  }

  async killAll() {
    this.#killAll();
    await this.exited;
  }

  #sessionOf(sessionId: string | undefined): DriverSession {
    const session = sessionId === undefined ? this.#connection.browser : this.#connection.session(sessionId);
    return {
      on: (method, fn) => session.on(method, fn),
      send: async (method, params) => {
        try {
          return await session.send(method, params);
        } catch (error) {
          if (error instanceof ConnectionClosedError && this.#connection.closed) {
            throw new AppEndedError(await this.exited, this.output());
          }
          throw new Error(`${method}: ${(error as Error).message}`, { cause: error });
        }
      },
    };
  }

  #killAll() {
    this.#child.kill('SIGKILL');
    for (const { pid } of this.#descendants()) {
      try {
        process.kill(pid, 'SIGKILL');
      } catch {
        // It has ended meanwhile.
      }
    }
  }

  /** All processes that carry our mark, whoever started them. Those that have ended and only wait to be collected
   *  don't count. */
  #descendants(): { pid: number; command: string }[] {
    if (process.platform !== 'linux') return [];
    return readdirSync('/proc').flatMap(pid => {
      if (!/^\d+$/.test(pid) || Number(pid) === this.pid) return [];
      try {
        // Of a process that has ended it is empty.
        if (!readFileSync(`/proc/${pid}/environ`, 'latin1').includes(this.#mark)) return [];
        const command = readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ').slice(0, 200);
        return [{ pid: Number(pid), command }];
      } catch {
        return []; // It ended while we looked, or belongs to somebody else.
      }
    });
  }
}

/** The application passes the browser's protocol on over the channel between parent and child process. */
function connectionTo(child: ChildProcess): Connection {
  const input = new PassThrough();
  child.on('message', (message: { cdp?: object }) => {
    if (message.cdp) input.write(`${JSON.stringify(message.cdp)}\0`);
  });
  const output = new Writable({
    write(chunk: Buffer, _encoding, done) {
      if (!child.connected) return done();
      child.send({ cdp: JSON.parse(chunk.subarray(0, -1).toString()) }, () => done());
    },
  });
  return new Connection(output, input);
}
