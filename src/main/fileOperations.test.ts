/*
 * Checks that `FileOperations.rename` and edits queued through `inFileOrder` wait for each other,
 * even when the edit names a file and the rename names the folder around it.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { scratchHome } from '../../testing/scratchHome.ts';
import { inFileOrder } from '../core/storage/files/fileOrder.ts';
import { FileOperations } from './fileOperations.ts';

test('a folder is renamed only once the edit of a file in it has ended', async () => {
  const root = await scratchHome();
  const file = join(root, 'old/file');
  await mkdir(join(root, 'old'));
  await writeFile(file, 'a');
  const entries = new FileOperations(
    async () => {},
    () => {},
  );
  // Not awaited here, so the rename is requested while the edit still sleeps. If the rename went
  // first, the later read of `old/file` would find nothing.
  const edited = inFileOrder(file, async () => {
    await delay(200);
    await writeFile(file, `${await readFile(file, 'utf8')}b`);
  });
  expect(await entries.rename(root, 'old', 'new')).toMatchObject({ ok: true });
  await edited;
  expect(await readFile(join(root, 'new/file'), 'utf8')).toBe('ab');
});
