import { execFileSync } from 'node:child_process';
import { mkdtemp, realpath, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { watchFolderTree } from './folderTreeWatch.ts';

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
