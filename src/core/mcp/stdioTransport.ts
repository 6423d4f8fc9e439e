import type { ChildProcess } from 'node:child_process';
import { setImmediate as otherWork, setTimeout as sleep } from 'node:timers/promises';
import { deserializeMessage, serializeMessage } from '@modelcontextprotocol/sdk/shared/stdio.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js';
import spawn from 'cross-spawn';
import { isProcessTreeAlive, killProcessTree } from '../processTree.ts';
import { serverProcesses } from './serverProcesses.ts';

/** A finished reply waits for its servers to end, so they don't get long. */
const END_OF_INPUT_PATIENCE_MS = 300;
const TERMINATION_PATIENCE_MS = 2000;
/** A program that hasn't answered yet may still be being installed: killed in the middle of that, it may never start again.
 *  Nobody waits for it to end. */
const INSTALLATION_PATIENCE_MS = 10_000;
/** For the rest of the output, when something that the server has started keeps it open. */
const DRAINING_MS = 500;
export const LONGEST_MESSAGE = 256 * 1024 * 1024;
/** A program that never stops writing must not keep the application from everything else. */
const LONGEST_READING_MS = 5;

interface StdioServer {
  command: string;
  args: string[];
  env: Record<string, string>;
  cwd?: string;
}

/** Talks to a server over the input and output of a program that it starts, and ends with all the program started. */
export class StdioTransport implements Transport {
  onclose?: () => void;
  onerror?: (error: Error) => void;
  onmessage?: (message: JSONRPCMessage) => void;
  /** What the program writes to its standard error. */
  onErrorOutput?: (text: string) => void;
  readonly #server: StdioServer;
  #child: ChildProcess | undefined;
  #unfinishedLine: Buffer[] = [];
  #unfinishedLength = 0;
  /** Resolves when the program has ended and its output has been read. */
  #ended: Promise<void> = Promise.resolve();
  #closing: Promise<void> | undefined;
  #hasAnswered = false;

  constructor(server: StdioServer) {
    this.#server = server;
  }

  async start(): Promise<void> {
    if (this.#closing) throw new Error('Connection closed');
    const { command, args, env, cwd } = this.#server;
    const child = spawn(command, args, {
      env,
      cwd,
      stdio: 'pipe',
      windowsHide: true,
      // A process group of its own can be ended as a whole.
      detached: process.platform !== 'win32',
    });
    this.#child = child;
    this.#ended = new Promise(resolve => {
      const endSoon = () => void sleep(DRAINING_MS, undefined, { ref: false }).then(() => resolve());
      child.once('close', () => resolve());
      child.once('exit', endSoon);
      // Without input or output it is no server any more.
      child.stdin!.on('error', endSoon);
      child.stdout!.once('end', endSoon);
    });
    child.stdout!.on('data', (chunk: Buffer) => void this.#read(chunk));
    child.stderr!.setEncoding('utf8').on('data', (text: string) => this.onErrorOutput?.(text));
    void this.#ended.then(() => this.close());
    serverProcesses.add(child, () => this.close());
    await new Promise<void>((resolve, reject) => {
      child.once('spawn', resolve);
      child.on('error', error => {
        this.onerror?.(error);
        reject(error);
      });
    });
  }

  /** A program that no longer reads is about to be closed, which its requests hear of. */
  async send(message: JSONRPCMessage): Promise<void> {
    const input = this.#child?.stdin;
    if (!input || this.#closing) throw new Error('Not connected');
    await new Promise<void>(resolve => input.write(serializeMessage(message), () => resolve()));
  }

  close(): Promise<void> {
    this.#closing ??= this.#end();
    return this.#closing;
  }

  async #end() {
    const child = this.#child;
    if (child?.pid !== undefined) {
      child.stdin!.end();
      if (!(await isGoneWithin(child, END_OF_INPUT_PATIENCE_MS))) {
        // Windows knows no way to ask.
        if (process.platform !== 'win32') signalGroup(child.pid, 'SIGTERM');
        // Once the program itself has ended, nobody looks after what it has left.
        const patienceOfRunning = this.#hasAnswered ? TERMINATION_PATIENCE_MS : INSTALLATION_PATIENCE_MS;
        const patience = hasEnded(child) ? END_OF_INPUT_PATIENCE_MS : patienceOfRunning;
        const isGone = process.platform !== 'win32' && (await isGoneWithin(child, patience));
        if (!isGone) killProcessTree(child.pid, child);
      }
      // What the system itself holds up doesn't even end when it is killed.
      await Promise.race([this.#ended, sleep(TERMINATION_PATIENCE_MS, undefined, { ref: false })]);
      serverProcesses.remove(child);
      for (const stream of child.stdio) stream?.destroy();
    }
    this.onclose?.();
  }

  async #read(chunk: Buffer) {
    const output = this.#child!.stdout!;
    let start = 0;
    let pauseAt = performance.now() + LONGEST_READING_MS;
    for (let end; (end = chunk.indexOf('\n', start)) !== -1; start = end + 1) {
      if (performance.now() > pauseAt) {
        output.pause();
        await otherWork();
        pauseAt = performance.now() + LONGEST_READING_MS;
      }
      const line = Buffer.concat([...this.#unfinishedLine.splice(0), chunk.subarray(start, end)]).toString();
      this.#unfinishedLength = 0;
      if (line.trim()) this.#receive(line);
    }
    if (start < chunk.length) this.#unfinishedLine.push(chunk.subarray(start));
    this.#unfinishedLength += chunk.length - start;
    output.resume();
    if (this.#unfinishedLength < LONGEST_MESSAGE) return;
    this.#unfinishedLine = [];
    this.onerror?.(new Error('The MCP server sent a message without end.'));
    void this.close();
  }

  #receive(line: string) {
    // Many a program greets its user there, or logs: looking closer takes a thousand times longer.
    if (!line.includes('"jsonrpc"')) return;
    let message: JSONRPCMessage;
    try {
      message = deserializeMessage(line);
    } catch (error) {
      this.onerror?.(error as Error);
      return;
    }
    this.#hasAnswered = true;
    this.onmessage?.(message);
  }
}

function hasEnded({ exitCode, signalCode }: ChildProcess) {
  return exitCode !== null || signalCode !== null;
}

async function isGoneWithin(child: ChildProcess, patienceMs: number): Promise<boolean> {
  for (const end = Date.now() + patienceMs; ; await sleep(10)) {
    const isGone = hasEnded(child) && (process.platform === 'win32' || !isProcessTreeAlive(child.pid!));
    if (isGone || Date.now() >= end) return isGone;
  }
}

function signalGroup(pid: number, signal: NodeJS.Signals) {
  try {
    process.kill(-pid, signal);
  } catch {
    // It has ended by itself.
  }
}
