import { createHash } from 'node:crypto';
import { readFileSync, realpathSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';

const LONGEST_SCRIPT = 10_000;

/** The name of the snap that this program starts, or undefined for other programs. */
export function snapOf(executable: string): string | undefined {
  if (process.platform !== 'linux') return undefined;
  const program = realpathSync(executable);
  // The commands of all snaps are links to one program, which goes by the name of the link.
  if (basename(program) === 'snap') return basename(executable);
  // Ubuntu has scripts for those who look for the package that a snap has replaced.
  if (statSync(program).size > LONGEST_SCRIPT) return undefined;
  return /^#![^]*^\s*exec \/snap\/bin\/([\w-]+)/m.exec(readFileSync(program, 'latin1'))?.[1];
}

/** Where this browser can keep the profile that belongs into `profileDir`: a snap may not write to hidden folders. */
export function profileFor(executable: string, profileDir: string): string {
  const snap = snapOf(executable);
  if (!snap) return profileDir;
  const digest = createHash('sha256').update(profileDir).digest('hex').slice(0, 12);
  return join(homedir(), 'snap', snap, 'common', `orvanteel-${digest}`);
}
