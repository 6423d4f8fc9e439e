import { execFileSync } from 'node:child_process';
import * as fs from 'node:fs';
import { mkdtemp, realpath, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { folderForTest } from '../../../../testing/folderForTest.ts';
import { watchFolderTree } from './folderTreeWatch.ts';

vi.mock('node:fs', { spy: true });

test.runIf(process.platform !== 'win32')('follows folders that are made, moved and replaced', async () => {
  const root = await realpath(await mkdtemp(join(tmpdir(), 'tree-')));
  const sh = (script: string) => void execFileSync('/bin/sh', ['-ec', script], { cwd: root });
  sh('mkdir -p old/inner ignored other/ignored; touch old/inner/file; ln -s .. other/link');
  const changed = new Set<string>();
  const stop = await watchFolderTree(root, {
    ignored: ['ignored'],
    since: Infinity,
    onChanged: paths => paths.forEach(path => changed.add(path.slice(root.length + 1))),
    onError: error => expect.unreachable(error.message),
  });
  onTestFinished(async () => {
    stop();
    await rm(root, { recursive: true });
  });
  const expectChange = async (script: string, path: string) => {
    changed.clear();
    sh(script);
    await vi.waitFor(() => expect([...changed]).toContain(path));
  };
  await expectChange('mkdir -p a/b/c; echo 1 > a/b/c/file', 'a/b/c/file');
  await expectChange('echo 2 > a/b/c/file', 'a/b/c/file');
  await expectChange('mv old/inner a/b/c/moved', 'a/b/c/moved/file');
  await expectChange('echo 2 > a/b/c/moved/file', 'a/b/c/moved/file');
  await expectChange('rm -r a; mkdir -p a/b; touch a/b/new', 'a/b/new');
  await expectChange('echo 2 > a/b/new', 'a/b/new');
  await expectChange('touch ignored/x other/ignored/x', 'other/ignored/x');
  expect([...changed]).toEqual(['other/ignored/x']);
});

test.runIf(process.platform === 'linux').each([
  ['ENOTCONN', 'goes on without a drive that was lost', false],
  ['ENOSPC', 'fails where the system watches no more folders', true],
])('with %s it %s', async (code, _, fails) => {
  const root = await folderForTest({ 'far/a.txt': '', 'near/a.txt': '' });
  const { watch } = await vi.importActual<typeof fs>('node:fs');
  vi.mocked(fs.watch).mockImplementation(((path: string, ...others: [any, any]) => {
    if (path === join(root, 'far')) throw Object.assign(new Error(code), { code });
    return watch(path, ...others);
  }) as typeof watch);
  onTestFinished(() => void vi.mocked(fs.watch).mockRestore());
  const onChanged = vi.fn();
  const watching = watchFolderTree(root, { ignored: [], since: Infinity, onChanged, onError: () => {} });
  if (fails) return expect(watching).rejects.toThrow(code);
  onTestFinished(await watching);
  fs.writeFileSync(join(root, 'near/a.txt'), 'new');
  await vi.waitFor(() => expect(onChanged).toHaveBeenCalledWith([join(root, 'near/a.txt')]));
});
