import { spawn } from 'node:child_process';
import { readdir, statfs } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { CannotStartError } from './cannotStartError.ts';
import { ConnectionClosedError } from './connection.ts';
import { isTerminalWindow } from './terminalWindow.ts';

/** Less than the browser writes for an empty profile. */
const LEAST_FREE_BYTES = 5_000_000;

/** Where companies tell the browsers on Linux what their users may do. */
const POLICY_PLACES = ['/etc/chromium', '/etc/chromium-browser', '/etc/opt/chrome', '/etc/opt/edge'];

/** What a browser answers, writes or shows when a policy is the reason. */
const FORBIDDEN =
  /by policy|by the system admin|kFailedErrorPageLoaded|BLOCKED_BY_ADMINISTRATOR|^Not allowed$/i;

/** Whichever of these the desktop has. The message comes as an argument, so no sign in it means anything to the shell. */
const SHOW = `title='Orvanteel could not start'
if command -v zenity; then exec zenity --error --no-markup --title "$title" --text "$1"; fi
if command -v kdialog; then exec kdialog --title "$title" --error "$1"; fi
if command -v notify-send; then exec notify-send --urgency critical "$title" "$1"; fi
printf '%s: %s' "$title" "$1" | fold -s | xmessage -center -file -`;

/** Who starts the application from a menu sees nothing of what it prints. */
export function tellStartFailure(error: unknown) {
  const isExplained = error instanceof CannotStartError;
  console.error(isExplained ? error.message : error);
  const hasDesktop = process.env.DISPLAY || process.env.WAYLAND_DISPLAY;
  if (process.platform !== 'linux' || isTerminalWindow(2) || !hasDesktop) return;
  if (process.env.ORVANTEEL_HEADLESS === '1') return;
  const message = error instanceof Error ? error.message : String(error);
  const shown = spawn('/bin/sh', ['-c', SHOW, 'sh', message], { detached: true, stdio: 'ignore' });
  shown.on('error', () => {});
  shown.unref();
}

/** The error in words that say what its user can do, where we know. `folder` is where the browser keeps its files. */
export async function explainStartFailure(error: Error, folder: string, executable: string): Promise<Error> {
  const fullDisk = await explainFullDisk(error, folder);
  if (fullDisk) return fullDisk;
  if (FORBIDDEN.test(error.message)) {
    return new CannotStartError(
      `A policy on this computer keeps ${executable} from showing Orvanteel. Ask whoever looks after the computer, or name another browser in ORVANTEEL_CHROMIUM.`,
    );
  }
  if (/Failed to create socket directory/.test(error.message)) {
    return new CannotStartError(
      `Orvanteel needs a folder for temporary files, and ${executable} can't write to ${tmpdir()}.`,
    );
  }
  const isKnown = error instanceof CannotStartError || error instanceof ConnectionClosedError;
  if (isKnown || !(await hasPolicies())) return error;
  return new CannotStartError(
    `${executable} can't show Orvanteel. This computer has policies for its browsers, and one of them may forbid it: ask whoever looks after the computer, or name another browser in ORVANTEEL_CHROMIUM. What went wrong: ${error.message}`,
  );
}

async function hasPolicies() {
  const folders = POLICY_PLACES.map(place => readdir(`${place}/policies/managed`).catch(() => []));
  return (await Promise.all(folders)).some(({ length }) => length > 0);
}

/** Null when there is room. */
export async function explainFullDisk(error: Error, folder: string): Promise<Error | null> {
  const { code } = error as NodeJS.ErrnoException;
  if (code !== 'ENOSPC' && !(await isFull(folder))) return null;
  return new CannotStartError(
    `The disk is full, and Orvanteel can't open its window without some room in ${folder}. Delete something, then start it again.`,
  );
}

async function isFull(folder: string) {
  const space = await statfs(folder).catch(() => null);
  return space !== null && space.bavail * space.bsize < LEAST_FREE_BYTES;
}
