/*
 * Checks that a folder reaches the trash whole when it cannot be renamed there. Every rename in
 * this file fails with EXDEV, so moveToFreedesktopTrash has to copy the entry and then delete it,
 * here between real temporary folders.
 */
import { lstat, mkdir, mkdtemp, readdir, readFile, readlink, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { moveToFreedesktopTrash } from './trash.ts';

// Mounting needs an administrator.
vi.mock('node:fs/promises', async importOriginal => ({
  ...(await importOriginal<object>()),
  rename: async () => {
    throw Object.assign(new Error('EXDEV: cross-device link not permitted'), { code: 'EXDEV' });
  },
}));

test.runIf(process.platform === 'linux')(
  'takes a copy where the system refuses to move a folder, as between two mounts of one disk',
  async () => {
    const folder = await mkdtemp(join(tmpdir(), 'trash-'));
    onTestFinished(() => rm(folder, { recursive: true }));
    // The data folder lies beside the entry, on the same device, so the user's own trash is chosen
    // without a search for the disk's top.
    vi.stubEnv('XDG_DATA_HOME', join(folder, 'data'));
    onTestFinished(() => void vi.unstubAllEnvs());
    await mkdir(join(folder, 'notes'));
    await writeFile(join(folder, 'notes', 'one'), '1', { mode: 0o600 });
    await symlink('nowhere', join(folder, 'notes', 'link'));

    await moveToFreedesktopTrash(join(folder, 'notes'));
    expect(await readdir(folder)).toEqual(['data']);
    const moved = join(folder, 'data', 'Trash', 'files', 'notes');
    expect(await readFile(join(moved, 'one'), 'utf8')).toBe('1');
    expect((await lstat(join(moved, 'one'))).mode & 0o777).toBe(0o600);
    // The link leads nowhere, so a copy that followed it would fail.
    expect(await readlink(join(moved, 'link'))).toBe('nowhere');
  },
);
