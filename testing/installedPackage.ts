import { execFile } from 'node:child_process';
import { mkdir, mkdtemp, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { tmpdir } from 'node:os';
import { promisify } from 'node:util';
import { deleteFolder } from './driver/scratchHome.ts';

const run = promisify(execFile);
const packageScript = join(import.meta.dirname, '../tools/package.mjs');

/** Makes the Debian package and installs it as `apt` would, but below a folder of its own. */
export async function installPackage() {
  const { stdout } = await run(process.execPath, [packageScript, '--any-node']);
  const file = /^.*\.deb$/m.exec(stdout)![0];
  const root = await mkdtemp(join(tmpdir(), 'installed-'));
  const records = join(root, 'var/lib/dpkg');
  await mkdir(join(records, 'updates'), { recursive: true });
  await mkdir(join(records, 'info'));
  await writeFile(join(records, 'status'), '');
  // The browser is outside, and not everybody who tests is root.
  const dpkg = (...args: string[]) =>
    run('dpkg', [
      `--root=${root}`,
      '--log=/dev/null',
      '--force-depends',
      '--force-not-root',
      '--force-bad-path',
      ...args,
    ]);
  await dpkg('--install', file);
  return {
    root,
    command: join(root, 'usr/bin/orvanteel'),
    remove: () => dpkg('--purge', 'orvanteel'),
    deleteAll: () => deleteFolder(root),
  };
}
