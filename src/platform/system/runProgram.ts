import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { closeSync, fstatSync, openSync, readSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const MAX_ERROR_CHARS = 4000;

interface ProgramOptions {
  env?: NodeJS.ProcessEnv;
  input?: string;
  /** A program still running by then has done what was asked, such as a browser that stays open. It prints nothing. */
  goodAfterMs?: number;
  /** Keeps the arguments as they are on Windows, where the program reads its command line itself. */
  verbatim?: boolean;
}

/** Runs a program of the system without any shell and resolves with what it printed. Rejects when it is missing or
 *  reports a failure. */
export function runProgram(program: string, args: string[], options: ProgramOptions = {}): Promise<string> {
  return new Promise((resolve, reject) => {
    // What it opens lives on when the application ends.
    const complaints = options.goodAfterMs === undefined ? undefined : openNamelessFile();
    const child = spawn(program, args, {
      env: { ...process.env, ...options.env },
      stdio: ['pipe', complaints === undefined ? 'pipe' : 'ignore', complaints ?? 'pipe'],
      detached: process.platform !== 'win32',
      windowsHide: true,
      windowsVerbatimArguments: options.verbatim,
    });
    let output = '';
    let errors = '';
    child.stdout?.setEncoding('utf8').on('data', (text: string) => (output += text));
    child.stderr
      ?.setEncoding('utf8')
      .on('data', (text: string) => (errors = (errors + text).slice(-MAX_ERROR_CHARS)));
    // It may end without reading what it was given.
    child.stdin!.on('error', () => {});
    child.stdin!.end(options.input ?? '');

    let isOver = false;
    /** Runs what settles the promise, once. */
    const settle = (end: () => void) => {
      if (isOver) return;
      isOver = true;
      clearTimeout(timer);
      end();
      child.unref();
      for (const stream of [child.stdout, child.stderr]) stream?.destroy();
      if (complaints !== undefined) closeSync(complaints);
    };
    const succeed = () => settle(() => resolve(output));
    const timer = options.goodAfterMs === undefined ? undefined : setTimeout(succeed, options.goodAfterMs);
    child.once('error', error => settle(() => reject(error)));
    const finish = (code: number | null, signal: NodeJS.Signals | null) => {
      if (code === 0) return succeed();
      settle(() => {
        if (complaints !== undefined) errors = readEnd(complaints);
        reject(new Error(errors.trim() || `${program} ended with ${signal ?? `code ${code}`}.`));
      });
    };
    child.once('close', finish);
    // What it started may keep its output open for as long as it lives.
    child.once('exit', (code, signal) => setTimeout(finish, 500, code, signal).unref());
  });
}

/**
 * For what a program writes that may outlive us: the system would end it for writing to a pipe that nobody reads any more.
 * The space is free again once nobody has the file open. Undefined where no file can be made: then a pipe has to do.
 */
function openNamelessFile(): number | undefined {
  const path = join(tmpdir(), `orvanteel-${randomUUID()}`);
  try {
    const file = openSync(path, 'ax+', 0o600);
    rmSync(path);
    return file;
  } catch (error) {
    console.warn('No temporary file could be made:', error);
    return undefined;
  }
}

function readEnd(file: number): string {
  const bytes = Buffer.alloc(MAX_ERROR_CHARS);
  const start = Math.max(0, fstatSync(file).size - bytes.length);
  return bytes.toString('utf8', 0, readSync(file, bytes, 0, bytes.length, start));
}

/** Runs a PowerShell script. Values travel as variables of the environment, or as input, so that no sign in them
 *  can become a part of the script. */
export function runPowerShell(script: string, env: Record<string, string>, input?: string): Promise<string> {
  const whole = `$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
[Console]::InputEncoding = [Console]::OutputEncoding = New-Object Text.UTF8Encoding $false
${script}`;
  const encoded = Buffer.from(whole, 'utf16le').toString('base64');
  return runProgram('powershell.exe', ['-NoProfile', '-NonInteractive', '-EncodedCommand', encoded], {
    env,
    input,
  });
}
