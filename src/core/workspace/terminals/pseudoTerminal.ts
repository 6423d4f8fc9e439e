import { execFile } from 'node:child_process';
import { closeSync, constants, openSync, writeSync } from 'node:fs';
import { createRequire } from 'node:module';
import { promisify } from 'node:util';
import type { IPty } from '@lydell/node-pty';

const WRITE_RETRY_MS = 10;
const END_CHECK_MS = 50;

interface PseudoTerminalOptions {
  program: string;
  args: string[];
  cwd: string;
  env: Record<string, string>;
  columns: number;
  rows: number;
}

export type PseudoTerminal = Pick<
  IPty,
  'pid' | 'process' | 'write' | 'resize' | 'kill' | 'pause' | 'resume' | 'onData' | 'onExit'
> & {
  /** Whether a program reads a line without showing it. Windows has no way to tell. */
  hidesInput?(): Promise<boolean>;
};

/** Starts a program in a terminal. On Unix, one that can't be started only shows in an early exit. */
export function openPseudoTerminal(options: PseudoTerminalOptions): PseudoTerminal {
  const { program, args, cwd, env, columns: cols, rows } = options;
  // Loaded here, because not every kind of computer has it, and the application has to start there too.
  const { spawn } = createRequire(import.meta.url)('@lydell/node-pty') as typeof import('@lydell/node-pty');
  const pty = spawn(program, args, { name: 'xterm-256color', cols, rows, cwd, env });
  return process.platform === 'win32' ? pty : new UnixPseudoTerminal(pty as UnixPty);
}

interface UnixPty extends IPty {
  /** Of our end. It never blocks, and is closed some time after the program has ended. */
  readonly fd: number;
  /** The path of the program's end. */
  readonly ptsName: string;
}

/**
 * Makes up for what Node's streams do to a terminal: their writes hold up the whole process until the program reads,
 * and they take its end for the end of its output, so that the last lines are lost.
 */
class UnixPseudoTerminal implements PseudoTerminal {
  readonly pid: number;
  readonly onData: IPty['onData'];
  readonly onExit: IPty['onExit'];
  readonly #pty: UnixPty;
  readonly #unsent: Buffer[] = [];
  #retry: NodeJS.Timeout | undefined;
  #endCheck: NodeJS.Timeout | undefined;

  constructor(pty: UnixPty) {
    this.#pty = pty;
    this.pid = pty.pid;
    this.onData = pty.onData;
    this.onExit = pty.onExit;
    // While somebody has the program's end open, there is no end that the stream could notice too early.
    const programEnd = openProgramEnd(pty);
    pty.onExit(() => {
      closeSync(programEnd);
      clearTimeout(this.#retry);
      clearInterval(this.#endCheck);
    });
  }

  write(data: string | Buffer) {
    this.#unsent.push(Buffer.from(data as string));
    if (!this.#retry) this.#send();
  }

  resize(columns: number, rows: number) {
    this.#pty.resize(columns, rows);
  }

  kill(signal?: string) {
    this.#pty.kill(signal);
  }

  async hidesInput() {
    const device = process.platform === 'darwin' ? '-f' : '-F';
    const { stdout } = await promisify(execFile)('stty', [device, this.#pty.ptsName, '-a']);
    // A shell that edits its line shows it by itself, and takes each key at once.
    return ['-echo', 'icanon'].every(mode => stdout.split(/[\s;]+/).includes(mode));
  }

  /** The name of the program that has the keyboard. */
  get process() {
    return this.#pty.process;
  }

  pause() {
    // What is unread soon after the end is thrown away.
    if (!this.#isRunning()) return;
    this.#pty.pause();
    this.#endCheck ??= setInterval(() => {
      if (!this.#isRunning()) this.resume();
    }, END_CHECK_MS);
  }

  resume() {
    clearInterval(this.#endCheck);
    this.#endCheck = undefined;
    this.#pty.resume();
  }

  #send() {
    this.#retry = undefined;
    // Once the program has ended, the number may soon stand for another open file.
    while (this.#unsent.length > 0 && this.#isRunning()) {
      const [data] = this.#unsent as [Buffer];
      try {
        const written = writeSync(this.#pty.fd, data);
        if (written === data.length) this.#unsent.shift();
        else this.#unsent[0] = data.subarray(written);
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'EAGAIN') break;
        this.#retry = setTimeout(() => this.#send(), WRITE_RETRY_MS);
        return;
      }
    }
    this.#unsent.length = 0;
  }

  #isRunning(): boolean {
    try {
      return process.kill(this.pid, 0);
    } catch (error) {
      // It may run as another user by now.
      return (error as NodeJS.ErrnoException).code === 'EPERM';
    }
  }
}

function openProgramEnd(pty: UnixPty): number {
  try {
    return openSync(pty.ptsName, constants.O_RDWR | constants.O_NOCTTY);
  } catch (error) {
    // Nobody will know of the program that was started.
    pty.kill();
    throw error;
  }
}
