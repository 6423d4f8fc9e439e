import { readFileSync } from 'node:fs';
import { contains } from '../core/storage/files/realPath.ts';
import { DoubtError } from './doubtError.ts';
import { statusOf } from './fileStatus.ts';

/** Those where every change shows in the times of a file. On others another computer may change it, or, as on tmpfs,
 *  a program that writes through mapped memory does so without a trace. */
const RELIABLE_FILE_SYSTEMS = new Set(['ext2', 'ext3', 'ext4', 'xfs', 'btrfs', 'f2fs', 'overlay']);

/** What a folder lies on, to be asked again before each answer: something may have been mounted or put in its place. */
export class Storage {
  readonly #root: string;
  readonly #mounts: string;
  readonly #identity: string;

  /** Fails where changes can go unnoticed. */
  constructor(root: string) {
    this.#root = root;
    if (process.platform !== 'linux')
      throw new Error('Only on Linux does every change show in the times of a file.');
    const mounts = mountsOf(root);
    const unsafe = mounts.find(mount => !isReliable(mount));
    if (unsafe) throw new Error(`Changes on "${unsafe.type}" can go unnoticed.`);
    this.#mounts = JSON.stringify(mounts);
    this.#identity = this.#readIdentity();
  }

  check() {
    if (this.#readIdentity() !== this.#identity || JSON.stringify(mountsOf(this.#root)) !== this.#mounts) {
      throw new DoubtError('Another folder has taken the place of this one.');
    }
  }

  #readIdentity(): string {
    const status = statusOf(this.#root);
    return `${status?.dev} ${status?.ino}`;
  }
}

interface Mount {
  path: string;
  type: string;
  options: string[];
}

/** The system doesn't tell of those outside a root of our own. */
const UNKNOWN: Mount = { path: '', type: 'unknown', options: [] };

function isReliable({ type, options }: Mount): boolean {
  if (!RELIABLE_FILE_SYSTEMS.has(type)) return false;
  // An overlay is as good as the layer that it writes to, and a volatile one never brings anything to the disk.
  const layer = options.find(option => option.startsWith('upperdir='))?.slice('upperdir='.length);
  if (layer && !RELIABLE_FILE_SYSTEMS.has(mountOf(layer, allMounts()).type)) return false;
  return !options.includes('volatile');
}

/** What the folder lies on, and what is mounted within it. */
function mountsOf(root: string): Mount[] {
  const mounts = allMounts();
  return [mountOf(root, mounts), ...mounts.filter(({ path }) => path !== root && contains(root, path))];
}

function allMounts(): Mount[] {
  return readFileSync('/proc/self/mountinfo', 'utf8')
    .trimEnd()
    .split('\n')
    .map(line => {
      const [before, after] = line.split(' - ');
      const path = before
        .split(' ')[4]
        .replace(/\\(\d{3})/g, (_, code) => String.fromCharCode(parseInt(code, 8)));
      const [type, , options] = after.split(' ');
      return { path, type, options: options.split(',') };
    });
}

function mountOf(path: string, mounts: Mount[]): Mount {
  return (
    mounts
      .filter(mount => contains(mount.path, path))
      // Of several at one place the last counts.
      .reduce((deepest, mount) => (mount.path.length >= deepest.path.length ? mount : deepest), UNKNOWN)
  );
}
