import { spawn, type ChildProcess } from 'node:child_process';
import { join } from 'node:path';

/** Ends a process and everything that it has started; elsewhere than on Windows it must lead a process group. */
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

/** Whether anything is left of what the process has started, also after it has ended itself. */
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
