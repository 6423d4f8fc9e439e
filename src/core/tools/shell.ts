import { spawn, type ChildProcess } from 'node:child_process';
import { join } from 'node:path';
import { isExecutableFile } from '../programs.ts';

/**
 * Runs a command in a shell. Both outputs go straight into the open file, so nothing of them passes
 * through the application, and the command outlives it.
 */
export function spawnInShell(shell: string, command: string, cwd: string, outputFile: number): ChildProcess {
  const child = spawn(command, {
    shell,
    cwd,
    stdio: ['ignore', outputFile, outputFile],
    windowsHide: true,
    // A process group of its own can be ended as a whole.
    detached: process.platform !== 'win32',
  });
  child.unref();
  return child;
}

/** The user's own where possible. */
export async function resolveShell(): Promise<string> {
  if (process.platform === 'win32') return process.env.ComSpec || 'cmd.exe';
  for (const path of [process.env.SHELL, '/bin/bash']) {
    if (path?.trim() && (await isExecutableFile(path))) return path;
  }
  return '/bin/sh';
}

/** Ends the command and everything that it has started. */
export function killProcessTree(pid: number, child?: ChildProcess): void {
  if (pid === 0) return;
  if (process.platform === 'win32') {
    // By its full path, or Windows would take one from the current folder.
    const taskkill = join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'taskkill.exe');
    const options = { windowsHide: true, stdio: 'ignore' } as const;
    spawn(taskkill, ['/pid', String(pid), '/T', '/F'], options).on('error', () => child?.kill());
    return;
  }
  if (!tryKill(-pid)) tryKill(pid);
}

/** Whether there is such a process, whoever it belongs to. */
export function isProcessAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ESRCH';
  }
}

/** Whether anything is left of what the command has started, also after it has ended itself. */
export function isProcessTreeAlive(pid: number): boolean {
  // Windows knows no groups.
  return pid !== 0 && isProcessAlive(process.platform === 'win32' ? pid : -pid);
}

function tryKill(pid: number) {
  try {
    return process.kill(pid, 'SIGKILL');
  } catch {
    // It has ended by itself.
    return false;
  }
}
