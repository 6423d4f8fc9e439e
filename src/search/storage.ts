import { readFileSync } from 'node:fs';
import { DoubtError, NoIndexError } from './doubt.ts';
import { statusOf } from './fileStatus.ts';

/** Those that tell of every change, because nobody can change their files but through this system. */
const LOCAL_FILE_SYSTEMS = new Set(
  'ext2 ext3 ext4 xfs btrfs f2fs zfs bcachefs jfs reiserfs tmpfs overlay'.split(' '),
);

/** What a folder lies on, to be asked again before each answer: something may have been mounted or put in its place. */
export class Storage {
  readonly #root: string;
  readonly #mounts: string;
  readonly #identity: string;

  /** Fails where changes can go unnoticed. */
  constructor(root: string) {
    this.#root = root;
    if (process.platform !== 'linux') throw new NoIndexError('Changes can be watched on Linux only.');
    const mounts = mountsOf(root);
    const unsafe = mounts.find(({ type }) => !LOCAL_FILE_SYSTEMS.has(type));
    if (unsafe) throw new NoIndexError(`Changes on "${unsafe.type}" can go unnoticed.`);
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

/** What the folder lies on, and what is mounted within it. */
function mountsOf(root: string): { path: string; type: string }[] {
  const mounts = readFileSync('/proc/self/mountinfo', 'utf8')
    .trimEnd()
    .split('\n')
    .map(line => {
      const [before, after] = line.split(' - ');
      const path = before
        .split(' ')[4]
        .replace(/\\(\d{3})/g, (_, code) => String.fromCharCode(parseInt(code, 8)));
      return { path, type: after.split(' ')[0] };
    });
  const contains = (folder: string, path: string) =>
    path === folder || path.startsWith(folder.endsWith('/') ? folder : `${folder}/`);
  const below = mounts.filter(({ path }) => path !== root && contains(root, path));
  // Of several at one place the last counts.
  const own = mounts
    .filter(({ path }) => contains(path, root))
    .reduce((deepest, mount) => (mount.path.length >= deepest.path.length ? mount : deepest));
  return [own, ...below];
}
