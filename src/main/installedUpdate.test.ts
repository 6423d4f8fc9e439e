/*
 * Runs `cleanInstalledUpdate` on real folders below a temporary one and checks which downloads
 * survive. The Windows rules are asked for explicitly, so the tests don't depend on the system
 * they run on.
 */
import { mkdir, mkdtemp, readdir, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { cleanInstalledUpdate } from './installedUpdate.ts';

async function cacheRoot() {
  const root = await mkdtemp(join(tmpdir(), 'updates-'));
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await rm(root, { recursive: true });
  });
  // On Windows the cache folder is taken from this variable, so the code under test stays inside
  // the temporary folder.
  vi.stubEnv('LOCALAPPDATA', root);
  return root;
}

/**
 * Leaves two files, the installer and the note that names it. Hence a kept download counts 2
 * entries below and a deleted one 0.
 */
async function download(pending: string, fileName: string) {
  await mkdir(pending, { recursive: true });
  await writeFile(join(pending, fileName), 'installer');
  await writeFile(join(pending, 'update-info.json'), JSON.stringify({ fileName }));
}

// Parts are compared as numbers, so 1.9.0 is older than 1.10.0. A release comes after its betas,
// so 1.2.0 is kept while 1.2.0-beta.2 runs. A running version such as 1.2.0-rc.1 can't be parsed,
// and then nothing is deleted.
test.each([
  ['1.1.1', 'Orvanteel-1.1.1-win-x64.exe', 'deleted'],
  ['1.1.1', 'Orvanteel-1.2.0-win-x64.exe', 'kept'],
  ['1.10.0', 'Orvanteel-1.9.0-win-arm64.exe', 'deleted'],
  ['1.2.0-beta.2', 'Orvanteel-1.2.0-win-x64.exe', 'kept'],
  ['1.2.0', 'Orvanteel-1.2.0-beta.5-win-x64.exe', 'deleted'],
  ['1.2.0-rc.1', 'Orvanteel-1.0.0-win-x64.exe', 'kept'],
  ['1.2.0', 'Other-1.0.0-win-x64.exe', 'kept'],
])('while %s runs, %s is %s', async (running, fileName, fate) => {
  const pending = join(await cacheRoot(), 'orvanteel-desktop-updater', 'pending');
  await download(pending, fileName);
  await cleanInstalledUpdate(running, 'win32');
  expect(await readdir(pending)).toHaveLength(fate === 'kept' ? 2 : 0);
});

test('follows no link, and damage in one folder does not save the other', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const root = await cacheRoot();
  const [old, current] = ['@orvanteeldesktop-updater', 'orvanteel-desktop-updater'].map(name =>
    join(root, name, 'pending'),
  );
  const fileName = 'Orvanteel-1.0.0-win-x64.exe';
  await download(old!, fileName);
  // JSON that breaks off makes the first folder fail with a SyntaxError; the second must be
  // cleaned all the same.
  await writeFile(join(old!, 'update-info.json'), '{"fileName":');
  await download(current!, fileName);
  await cleanInstalledUpdate('1.0.0', 'win32');
  expect(warn).toHaveBeenCalledExactlyOnceWith('Could not clean installed update:', expect.any(SyntaxError));
  expect(await readdir(current!)).toEqual([]);

  const elsewhere = join(root, 'elsewhere');
  await download(elsewhere, fileName);
  await rm(current!, { recursive: true });
  // The pending folder is now a link to a download that would otherwise be deleted, as it has the
  // running version.
  await symlink(elsewhere, current!);
  await cleanInstalledUpdate('1.0.0', 'win32');
  expect(await readdir(elsewhere)).toHaveLength(2);
});
