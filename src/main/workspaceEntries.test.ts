/*
 * Checks that an edit and a rename of the folder around it, started together, both succeed and
 * that the edited text ends up under the new name.
 */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { scratchHome } from '../../testing/scratchHome.ts';
import { searchReplaceHandler } from '../core/tools/searchReplace.ts';
import { WorkspaceEntries } from './workspaceEntries.ts';

test('an edit that is under way moves along when its folder is renamed', async () => {
  const root = await scratchHome();
  await mkdir(join(root, 'old'));
  // About 100,000 characters give the edit some work, so that the rename can come in while it is
  // under way.
  await writeFile(join(root, 'old/file'), `a\n${'line\n'.repeat(20_000)}`);
  const entries = new WorkspaceEntries(
    async () => {},
    () => {},
  );
  const [edited, renamed] = await Promise.all([
    searchReplaceHandler({ file_path: 'old/file', old_string: 'a', new_string: 'b' }, root, {}),
    entries.rename(root, 'old', 'new'),
  ]);
  expect([edited, renamed]).toMatchObject([{ success: true }, { ok: true }]);
  // A write to the old path must not leave a second folder behind.
  expect(await readdir(root)).toEqual(['new']);
  expect(await readFile(join(root, 'new/file'), 'utf8')).toMatch(/^b/);
});
