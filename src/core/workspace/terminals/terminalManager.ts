import { randomUUID } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { basename } from 'node:path';
import type { Off } from '../../../protocol/values/off.ts';
import type {
  TerminalEvent,
  TerminalPlacement,
  TerminalRecord,
} from '../../../protocol/workspace/terminals.ts';
import { KeptOutput } from './keptOutput.ts';
import { openPseudoTerminal, type PseudoTerminal } from './pseudoTerminal.ts';
import {
  buildEnv,
  checkShellStarts,
  defaultTitle,
  pickShell,
  shellArgs,
  type TerminalColorScheme,
} from './terminalShell.ts';

/** Characters that a listener may be behind before the program has to wait for it. All of them are still shown after
 *  the user has interrupted the program. */
const MAX_WAITING = 64_000;
/** Characters that go to the listeners together. A terminal hands out its output in much smaller pieces. */
const MAX_PIECE = 8_000;
/** A short piece costs the page as much as a long one, so a program that goes on printing gets one a frame. */
const FRAME_MS = 16;
/** What a key makes a program print comes in several pieces, and none of them has to wait. */
const PIECES_AT_ONCE = 16;

export interface CreateTerminalOptions {
  ownerSessionId: string;
  placement?: TerminalPlacement;
  cols?: number;
  rows?: number;
  title?: string;
  colorScheme?: TerminalColorScheme;
}

/** May answer a promise for when it is done with the event; a program that prints faster is held up. */
type TerminalListener = (event: TerminalEvent) => void | Promise<void>;

interface Terminal {
  record: TerminalRecord;
  pty: PseudoTerminal;
  output: KeptOutput;
  /** What is read so far of the next piece. */
  piece: string;
  /** When that may be passed on, by `performance.now()`. */
  due: number;
  isScheduled: boolean;
  /** Characters that the listeners, or the kept output, have got but aren't done with. */
  waiting: Map<TerminalListener | KeptOutput, number>;
  isHeldUp: boolean;
}

/** The users' shells, each owned by a conversation. */
export class TerminalManager {
  readonly #terminalById = new Map<string, Terminal>();
  readonly #listeners = new Set<TerminalListener>();
  readonly #keepsEnvironment: boolean;

  /** With `keepsEnvironment`, no login file of a shell sets anew what the application has, such as the PATH. */
  constructor({ keepsEnvironment = false } = {}) {
    this.#keepsEnvironment = keepsEnvironment;
  }

  /** Throws when the shell can't be started. */
  create(cwd: string, options: CreateTerminalOptions): TerminalRecord {
    const shell = pickShell();
    checkShellStarts(shell, cwd);
    const size = { columns: options.cols ?? 80, rows: options.rows ?? 24 };
    const isLogin = !this.#keepsEnvironment;
    const pty = openPseudoTerminal({
      program: shell,
      args: shellArgs(shell, { isLogin }),
      cwd,
      env: buildEnv(options.colorScheme, { isLogin }),
      ...size,
    });
    const record: TerminalRecord = {
      id: randomUUID(),
      title: options.title || defaultTitle(shell, cwd),
      cwd,
      shell,
      pid: pty.pid,
      createdAt: Date.now(),
      ownerSessionId: options.ownerSessionId,
      placement: options.placement ?? 'dock',
    };
    const terminal: Terminal = {
      record,
      pty,
      output: new KeptOutput(size),
      piece: '',
      due: 0,
      isScheduled: false,
      waiting: new Map(),
      isHeldUp: false,
    };
    this.#terminalById.set(record.id, terminal);
    pty.onData(data => this.#onData(terminal, data));
    pty.onExit(({ exitCode, signal }) => {
      this.#passOn(terminal);
      this.#terminalById.delete(record.id);
      this.emit({ type: 'exit', id: record.id, exitCode, ...(signal && { signal }) });
    });
    this.emit({ type: 'created', terminal: record });
    return record;
  }

  /** In the order in which they were created. */
  list(ownerSessionId?: string, placement?: TerminalPlacement): TerminalRecord[] {
    return [...this.#terminalById.values()]
      .map(terminal => terminal.record)
      .filter(record => !ownerSessionId || record.ownerSessionId === ownerSessionId)
      .filter(record => !placement || record.placement === placement);
  }

  /** Whether it runs anything besides the shell, also in the background. */
  isAtWork(id: string): boolean {
    const terminal = this.#terminalById.get(id);
    if (!terminal) return false;
    const { pty, record } = terminal;
    // A script may bear the name of the same shell.
    if (process.platform === 'linux') return hasOthersInSession(pty.pid);
    return basename(pty.process) !== basename(record.shell);
  }

  /** Answers whether another program than the shell has the keyboard there. Only that gets the data. */
  writeToProgram(id: string, data: string): boolean {
    const terminal = this.#terminalById.get(id);
    if (!terminal) return false;
    const { pty, record } = terminal;
    const isShell =
      process.platform === 'linux'
        ? readStatus(pty.pid)?.groupInFront === pty.pid
        : basename(pty.process) === basename(record.shell);
    if (!isShell) pty.write(data);
    return !isShell;
  }

  /** Whether a program reads a line there without showing it, such as a password. */
  async hidesInput(id: string): Promise<boolean> {
    return (await this.#terminalById.get(id)?.pty.hidesInput?.()) ?? false;
  }

  /** What a view has to write to look as if it had been there from the start. */
  getBuffer(id: string): string {
    return this.#terminalById.get(id)?.output.toString() ?? '';
  }

  write(id: string, data: string) {
    this.#terminalById.get(id)?.pty.write(data);
  }

  resize(id: string, columns: number, rows: number) {
    const terminal = this.#terminalById.get(id);
    const size = { columns: Math.max(1, columns), rows: Math.max(1, rows) };
    try {
      terminal?.pty.resize(size.columns, size.rows);
      terminal?.output.resize(size);
    } catch {
      // It is about to end.
    }
  }

  /** Gone from the list at once; the event follows when the shell has ended. */
  kill(id: string) {
    const terminal = this.#terminalById.get(id);
    if (!terminal) return;
    this.#terminalById.delete(id);
    try {
      terminal.pty.kill();
    } catch {
      // It has ended by itself.
    }
  }

  killForSession(ownerSessionId: string) {
    for (const { id, ownerSessionId: owner } of this.list()) if (owner === ownerSessionId) this.kill(id);
  }

  killAll() {
    for (const id of [...this.#terminalById.keys()]) this.kill(id);
  }

  subscribe(listener: TerminalListener): Off {
    this.#listeners.add(listener);
    return () => {
      this.#listeners.delete(listener);
      for (const terminal of this.#terminalById.values()) this.#takeOff(terminal, listener, Infinity);
    };
  }

  emit(event: TerminalEvent) {
    for (const listener of this.#listeners) void listener(event);
  }

  #onData(terminal: Terminal, data: string) {
    terminal.piece += data;
    if (terminal.piece.length >= MAX_PIECE) this.#passOn(terminal);
    else if (!terminal.isScheduled) this.#schedule(terminal);
  }

  #schedule(terminal: Terminal) {
    const now = performance.now();
    terminal.due = Math.max(terminal.due + FRAME_MS, now - PIECES_AT_ONCE * FRAME_MS);
    terminal.isScheduled = true;
    const passOn = () => {
      terminal.isScheduled = false;
      this.#passOn(terminal);
    };
    if (terminal.due <= now) setImmediate(passOn);
    else setTimeout(passOn, terminal.due - now);
  }

  #passOn(terminal: Terminal) {
    const data = terminal.piece;
    if (!data) return;
    terminal.piece = '';
    // Together: whoever asks for the kept output gets the rest by events.
    this.#holdUp(terminal, terminal.output, data, terminal.output.append(data));
    for (const listener of this.#listeners) {
      this.#holdUp(terminal, listener, data, listener({ type: 'data', id: terminal.record.id, data }));
    }
  }

  /** Lets the program wait when somebody is done with its output much later than it prints. */
  #holdUp(
    terminal: Terminal,
    reader: TerminalListener | KeptOutput,
    { length }: string,
    done: Promise<void> | void,
  ) {
    if (!done) return;
    const waiting = (terminal.waiting.get(reader) ?? 0) + length;
    terminal.waiting.set(reader, waiting);
    if (waiting > MAX_WAITING && !terminal.isHeldUp) {
      terminal.isHeldUp = true;
      terminal.pty.pause();
    }
    void done
      .catch(error => console.error("[Desktop] A terminal's output could not be taken:", error))
      .then(() => this.#takeOff(terminal, reader, length));
  }

  #takeOff(terminal: Terminal, reader: TerminalListener | KeptOutput, length: number) {
    const waiting = (terminal.waiting.get(reader) ?? 0) - length;
    if (waiting > 0) terminal.waiting.set(reader, waiting);
    else terminal.waiting.delete(reader);
    if (terminal.isHeldUp && [...terminal.waiting.values()].every(each => each <= MAX_WAITING)) {
      terminal.isHeldUp = false;
      terminal.pty.resume();
    }
  }
}

/** Whether the shell has started programs that would end with the terminal. */
function hasOthersInSession(shellPid: number): boolean {
  return readdirSync('/proc').some(name => {
    if (!/^\d+$/.test(name) || Number(name) === shellPid) return false;
    const status = readStatus(Number(name));
    return status?.session === shellPid && status.state !== 'Z';
  });
}

/** Undefined for a process that has ended. */
function readStatus(pid: number) {
  try {
    const status = readFileSync(`/proc/${pid}/stat`, 'utf8');
    // Behind the name, which can hold anything.
    const [, state, , , session, , groupInFront] = status.slice(status.lastIndexOf(')')).split(' ');
    return { state, session: Number(session), groupInFront: Number(groupInFront) };
  } catch {
    return undefined;
  }
}
