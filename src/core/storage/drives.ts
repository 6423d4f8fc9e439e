import { readFileSync, readlinkSync } from 'node:fs';
import { statfs } from 'node:fs/promises';
import { dirname, isAbsolute, join, resolve } from 'node:path';
import { withTimeout } from '../withTimeout.ts';

/** A drive of another computer that has gone, or whose network has, lets everybody wait who touches it. */
const LONGEST_WAIT_MS = 5000;
const MAX_LINKS = 40;
/** They lie on this computer, though on no device of their own. Whatever else there may be is asked before it is used. */
const LOCAL_KINDS = ['btrfs', 'ecryptfs', 'overlay', 'ramfs', 'tmpfs', 'zfs'];

const questions = new Map<string, Promise<boolean>>();
/** Those that have let us wait, until they answer. */
const silentDrives = new Set<string>();

/**
 * Whether one can go to a path without being held there for good. A call that isn't answered keeps one of the few threads that
 * all others need, or stops the whole application. So each drive is asked only once until it answers.
 */
export async function answers(path: string): Promise<boolean> {
  const { drive } = locate(path);
  return drive === undefined || ask(drive);
}

function ask(drive: string): Promise<boolean> {
  let question = questions.get(drive);
  if (!question) {
    // A refusal is an answer, too.
    const answer = statfs(drive).then(
      () => true,
      () => true,
    );
    question = withTimeout(answer, LONGEST_WAIT_MS, () => {
      silentDrives.add(drive);
      return false;
    });
    questions.set(drive, question);
    void answer.then(() => {
      silentDrives.delete(drive);
      questions.delete(drive);
    });
  }
  return question;
}

/** Those drives that don't answer. Whoever only passes by them has to wait as well. */
export async function findSilentDrives(): Promise<string[]> {
  const drives = process.platform === 'linux' ? [...findDrives()] : [];
  const areThere = await Promise.all(drives.map(ask));
  return drives.filter((_, index) => !areThere[index]);
}

/** For work that can't wait for an answer, right after `findSilentDrives`. */
export function isSilent(path: string): boolean {
  return silentDrives.size > 0 && silentDrives.has(locate(path).drive ?? '');
}

export async function requireAnswer(path: string): Promise<void> {
  if (!(await answers(path))) throw new Error(`Can’t reach ${path}: its drive doesn’t answer.`);
}

/** Takes a real path. */
export function beginsDrive(folder: string): boolean {
  return process.platform === 'linux' && findDrives().has(folder);
}

/** Whether only this computer changes the files there, and so knows of each change. */
export function isOnThisComputer(path: string): boolean {
  return process.platform !== 'linux' || locate(path).drive === undefined;
}

/**
 * The drive that a path leads to, if that may have to be waited for, and the place that the path stands for. Goes name by name
 * as the system does, but never onto such a drive.
 */
export function locate(path: string): { drive?: string; place: string } {
  const whole = resolve(path);
  // Others don't tell what lies where.
  if (process.platform !== 'linux') return { drive: whole, place: whole };
  const drives = findDrives();
  if (drives.size === 0) return { place: whole };
  const names = whole.split('/');
  let place = '/';
  for (let links = 0; names.length > 0;) {
    const next = join(place, names.shift()!);
    if (drives.has(next)) return { drive: next, place: join(next, ...names) };
    const link = next === place || next === dirname(place) ? null : readLink(next);
    if (link === null) place = next;
    else if (++links > MAX_LINKS) break;
    else {
      names.unshift(...link.split('/'));
      if (isAbsolute(link)) place = '/';
    }
  }
  return { place: whole };
}

function readLink(path: string): string | null {
  try {
    return readlinkSync(path);
  } catch {
    // It is none, or nothing at all.
    return null;
  }
}

/** By the clock on the wall: the other one stands still while the computer sleeps. */
const MOUNTS_KEPT_MS = 1000;
let found = { drives: new Set<string>(), at: 0 };

/** Where those drives begin that may have to be waited for. */
function findDrives(): Set<string> {
  if (Math.abs(Date.now() - found.at) < MOUNTS_KEPT_MS) return found.drives;
  const drives = new Set<string>();
  for (const line of readMounts().split('\n')) {
    const [mount = '', kind = ''] = line.split(' - ');
    const [, , device, , folder = ''] = mount.split(' ');
    if (!device?.startsWith('0:') || LOCAL_KINDS.includes(kind.split(' ')[0]!)) continue;
    // Blanks and the like are written as numbers.
    const path = folder.replace(/\\(\d{3})/g, (_, code) => String.fromCharCode(parseInt(code, 8)));
    // Those are the system's own, and without the root there is nothing at all.
    if (!/^\/((dev|proc|sys)(\/|$)|$)/.test(path)) drives.add(path);
  }
  found = { drives, at: Date.now() };
  return drives;
}

function readMounts(): string {
  try {
    return readFileSync('/proc/self/mountinfo', 'utf8');
  } catch {
    return '';
  }
}
