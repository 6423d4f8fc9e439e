import { readlinkSync } from 'node:fs';
import { isatty } from 'node:tty';

/** Whether this file descriptor leads to a terminal that somebody has in view. */
export function isTerminalWindow(descriptor: number): boolean {
  return isatty(descriptor) && !isConsole(descriptor);
}

/** Who starts their desktop by a command on a console has all programs that they open there hold it, behind the desktop. */
function isConsole(descriptor: number) {
  try {
    return /^\/dev\/tty\d+$/.test(readlinkSync(`/proc/self/fd/${descriptor}`));
  } catch {
    // Only Linux tells.
    return false;
  }
}
