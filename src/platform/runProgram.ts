import { spawn } from 'node:child_process';

interface ProgramOptions {
  env?: NodeJS.ProcessEnv;
  input?: string;
  /** A program still running by then has done what was asked, such as a browser that stays open. */
  goodAfterMs?: number;
  /** Keeps the arguments as they are on Windows, where the program reads its command line itself. */
  verbatim?: boolean;
}

/** Runs a program of the system without any shell and resolves with what it printed. Rejects when it is missing or
 *  reports a failure. */
export function runProgram(program: string, args: string[], options: ProgramOptions = {}): Promise<string> {
  return new Promise((resolve, reject) => {
    // What it opens lives on when the application ends.
    const child = spawn(program, args, {
      env: { ...process.env, ...options.env },
      stdio: ['pipe', 'pipe', 'pipe'],
      detached: process.platform !== 'win32',
      windowsHide: true,
      windowsVerbatimArguments: options.verbatim,
    });
    let output = '';
    let errors = '';
    child.stdout.setEncoding('utf8').on('data', (text: string) => (output += text));
    child.stderr.setEncoding('utf8').on('data', (text: string) => (errors = (errors + text).slice(-4000)));
    // It may end without reading what it was given.
    child.stdin.on('error', () => {});
    child.stdin.end(options.input ?? '');

    const letGo = () => {
      child.unref();
      for (const stream of [child.stdout, child.stderr]) stream.destroy();
      resolve(output);
    };
    const timer = options.goodAfterMs === undefined ? undefined : setTimeout(letGo, options.goodAfterMs);
    child.once('error', error => {
      clearTimeout(timer);
      reject(error);
    });
    const finish = (code: number | null, signal: NodeJS.Signals | null) => {
      clearTimeout(timer);
      if (code === 0) letGo();
      else reject(new Error(errors.trim() || `${program} ended with ${signal ?? `code ${code}`}.`));
    };
    child.once('close', finish);
    // What it started may keep its output open for as long as it lives.
    child.once('exit', (code, signal) => setTimeout(finish, 500, code, signal).unref());
  });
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
