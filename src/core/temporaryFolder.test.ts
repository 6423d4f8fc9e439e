/*
 * Checks in a scratch parent folder that only the leftover of an ended process is deleted.
 */
import { spawnSync } from 'node:child_process';
import { mkdir, readdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { scratchHome } from '../../testing/scratchHome.ts';
import { createTemporaryFolder } from './temporaryFolder.ts';

test('a new folder takes the place of those that killed processes have left, and of no others', async () => {
  const parent = await scratchHome();
  // tmpdir reads a different variable depending on the platform, so both are set.
  vi.stubEnv('TMPDIR', parent);
  vi.stubEnv('TEMP', parent);
  // spawnSync returns once the child has exited, so its number belongs to no running process.
  const { pid: ended } = spawnSync(process.execPath, ['--version']);
  const left = `orvanteel-temporary-${ended}-abc`;
  // The parent process is alive during the test.
  const used = `orvanteel-temporary-${process.ppid}-abc`;
  for (const name of [left, used, 'foreign']) {
    await mkdir(join(parent, name));
    await writeFile(join(parent, name, 'file'), '');
  }
  const folder = await createTemporaryFolder();
  expect(await readdir(folder)).toEqual([]);
  expect((await readdir(parent)).map(name => join(parent, name)).sort()).toEqual(
    [folder, join(parent, used), join(parent, 'foreign')].sort(),
  );
});
