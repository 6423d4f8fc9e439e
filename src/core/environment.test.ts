/*
 * Builds real git repositories, a worktree, a nested repository and links in a scratch home, then
 * checks which PATH folder survives once a project is left. Each row names the project, the folder
 * on the PATH and whether it stays. The user's own PATH must come back whole in every case.
 */
import { execFileSync } from 'node:child_process';
import { delimiter, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { scratchHome } from '../../testing/scratchHome.ts';
import { leaveProjects, usersEnvironment } from './environment.ts';

test.skipIf(process.platform === 'win32').each([
  ['its own folder', 'harbour', 'harbour/bin', false],
  ['one that is missing yet', 'harbour', 'harbour/new/bin', false],
  ['a link of its own that leads out', 'harbour', 'harbour/out', false],
  ['a link that leads into it', 'harbour', 'tools/in', false],
  ['a folder around it in its repository', 'harbour/docs', 'harbour/bin', false],
  ['another worktree', 'harbour/docs', 'side/bin', false],
  ['the repository of a worktree', 'side', 'harbour/bin', false],
  ['the repository around a submodule', 'harbour/part', 'harbour/bin', false],
  ['the folder that a program starts in', 'harbour', '', false],
  ['a folder beside it', 'harbour', 'harbour-tools', true],
  ['a clone of something else', 'harbour', 'tools/bin', true],
  ['the home folder of a repository that holds it', 'docs', '.local/bin', true],
  ['the home folder as a project', '.', '.local/bin', true],
])('%s: with the project %s, the PATH keeps %s: %s', async (_, project, folder, isKept) => {
  const home = await scratchHome();
  const script = `
    export GIT_AUTHOR_NAME=Ada GIT_AUTHOR_EMAIL=a@b.example GIT_COMMITTER_NAME=Ada GIT_COMMITTER_EMAIL=a@b.example
    git init -q; mkdir -p docs .local/bin harbour-tools other
    for name in harbour tools harbour/part; do git init -q $name; mkdir $name/bin; done
    git -C harbour commit -q --allow-empty -m Start; git -C harbour worktree add -q ../side
    mkdir harbour/docs side/bin; ln -s ../other harbour/out; ln -s ../harbour/bin tools/in`;
  // With `-e` the shell stops at the first command that fails, so a half-built home fails the test
  // here instead of giving a misleading result.
  execFileSync('/bin/sh', ['-ec', script], { cwd: home });
  // An empty folder gives "/usr/bin::/bin", whose empty middle part means the folder that a
  // program starts in.
  const path = ['/usr/bin', folder && join(home, folder), '/bin'].join(delimiter);
  vi.stubEnv('PATH', path);
  await leaveProjects([join(home, project)]);
  expect(process.env.PATH).toBe(isKept ? path : '/usr/bin:/bin');
  // Works because PATH still holds the value that the module has set, which it swaps back for the
  // user's.
  expect(usersEnvironment().PATH).toBe(path);
});
