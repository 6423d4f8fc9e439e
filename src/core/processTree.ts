import { spawn, type ChildProcess } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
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

/** Holds a process and all that it has started, as far as the system can, and answers how they go on. */
export function holdProcessTree(pid: number): () => void {
  const signalTree = (signal: 'SIGSTOP' | 'SIGCONT') => {
    try {
      if (pid !== 0 && process.platform !== 'win32') process.kill(-pid, signal);
    } catch {
      // It has ended by itself.
    }
  };
  signalTree('SIGSTOP');
  return () => signalTree('SIGCONT');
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

/**
 * Tells a process from a later one that was given the same number; undefined on other systems and once it is gone. Linux
 * counts from its own start, so that corrections of the clock don't matter.
 */
export function readLinuxStart(pid: number): string | undefined {
  try {
    const boot = readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim();
    return `${boot} ${readLinuxStatus(pid)![19]}`;
  } catch {
    return undefined;
  }
}

/** Whether anything is left of what the process has started, also after it has ended itself. */
export function isProcessTreeAlive(pid: number): boolean {
  if (pid === 0) return false;
  // Windows knows no groups.
  if (process.platform === 'win32') return isProcessAlive(pid);
  if (!isProcessAlive(-pid)) return false;
  if (process.platform !== 'linux') return true;
  // Where nobody collects orphans, as in many containers, they stay behind as dead entries of the group.
  const lives = (member: number) => {
    const [state, , group] = readLinuxStatus(member) ?? [];
    return Number(group) === pid && state !== 'Z' && state !== 'X';
  };
  const known = livingMembers.get(pid) ?? pid;
  if (lives(known)) return true;
  const found = readdirSync('/proc').map(Number).find(lives);
  if (found) livingMembers.set(pid, found);
  else livingMembers.delete(pid);
  return found !== undefined;
}

/** By group: who was found alive last, so that not all processes are looked at each time. */
const livingMembers = new Map<number, number>();

/** The fields of the process from its state on. */
function readLinuxStatus(pid: number): string[] | undefined {
  try {
    // The program's name stands before them in brackets, and may hold blanks and brackets itself.
    return readFileSync(`/proc/${pid}/stat`, 'utf8')
      .replace(/^.*\) /s, '')
      .split(' ');
  } catch {
    return undefined;
  }
}

function tryKill(pid: number) {
  try {
    return process.kill(pid, 'SIGKILL');
  } catch {
    // It has ended by itself.
    return false;
  }
}
