import { mkdir, symlink, writeFile } from 'node:fs/promises';
import { join, sep } from 'node:path';
import { expect, test } from 'vitest';
import { scratchHome } from '../../../../testing/scratchHome.ts';
import { makeUnreadableFolder } from '../../../../testing/unreadableFolder.ts';
import { listDirHandler } from './listDir.ts';

test('a folder is listed without what the workspace ignores; links are not followed', async () => {
  const home = await scratchHome();
  const root = join(home, 'project');
  for (const folder of ['a/sub', '.git', '..cache/node_modules', 'a/logs']) {
    await mkdir(join(root, folder), { recursive: true });
  }
  for (const file of ['a/sub/f.ts', 'a/logs/x', 'a/logo.png', '.gitignore']) {
    await writeFile(join(root, file), 'a/logs/\n');
  }
  await symlink(root, join(root, 'link'));
  const list = async (args: object) => {
    const { files, error } = await listDirHandler(args, root);
    return error ?? files.sort();
  };
  expect(await list({})).toEqual(['..cache/', '.gitignore', 'a/', 'link']);
  expect(await list({ path: 'a', recursive: true })).toEqual([`sub/`, `sub${sep}f.ts`]);
  expect(await list({ path: '..cache' })).toEqual([]);
  expect(await list({ path: home })).toContain('project/');
  for (const path of ['none', 'none/..', '.gitignore/../a'])
    expect(await listDirHandler({ path }, root)).toEqual({ files: [], error: 'Directory not found.' });
  expect(await list({ path: '.gitignore' })).toContain('ENOTDIR');

  // Outside the workspace everything is shown.
  expect((await listDirHandler({ path: root }, join(home, 'other'))).files).toContain('.git/');
});

test('a list that is too long for a conversation ends early and says so', async () => {
  const root = await scratchHome();
  await Promise.all(
    Array.from({ length: 1100 }, (_, index) => writeFile(join(root, `${index}`.padStart(200, 'x')), '')),
  );
  const { files, note } = await listDirHandler({}, root);
  expect(files).toHaveLength(1001);
  expect(note).toContain('Only the first 1001 names are listed.');
});

test.skipIf(process.platform === 'win32')('a folder that cannot be read is left out and named', async () => {
  const root = await scratchHome();
  makeUnreadableFolder(root, 'deep');
  await writeFile(join(root, 'f.ts'), '');
  const { files, error, note } = await listDirHandler({ recursive: true }, root);
  expect(error).toBeUndefined();
  expect(files).toEqual(expect.arrayContaining(['deep/', 'f.ts']));
  expect(note).toMatch(/^Left out because it can't be read: deep\/x+\//);
});
