import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { appForTest } from '../appForTest.ts';
import type { RunningApp } from '../driver.ts';
import { folderForTest } from '../folderForTest.ts';
import { openProject, sendMessage } from '../openProject.ts';
import { serviceForTest } from '../service/forTests.ts';

test.each([
  ['is killed', (app: RunningApp) => app.killAll()],
  ['is asked to quit', (app: RunningApp) => app.kill('SIGTERM')],
])('a message for a new worktree is there again when the application %s meanwhile', async (ending, end) => {
  const home = await folderForTest();
  const { url: backendUrl } = await serviceForTest();
  let app = await appForTest({ home, backendUrl });
  const project = await openProject(app, 'harbour', { 'README.md': '# Harbour' });
  const sh = (script: string) => execFileSync('/bin/sh', ['-ec', script], { cwd: project, encoding: 'utf8' });
  sh(`git init -qb main && git add . && git -c user.name=Ada -c user.email=ada@example.com commit -qm Start
    echo 'touch "${project}/begun"; sleep 2' > .git/hooks/post-checkout && chmod +x .git/hooks/post-checkout`);
  await app.evaluate(() => location.reload());
  await app.click('button', /Local/);
  await app.click('option', /^New worktree/);
  await sendMessage(app, 'Port it');
  await expect.poll(() => existsSync(join(project, 'begun'))).toBe(true);
  await end(app);

  app = await appForTest({ home, backendUrl });
  await expect.poll(() => app.text('textbox', /^Message/)).toBe('Port it');
  // Nobody is left with a worktree that nothing was said in.
  if (ending === 'is asked to quit') expect(sh('git worktree list').trim().split('\n')).toHaveLength(1);
});

test.each([
  ['is a folder inside its repository', 'cd ..; git init -qb main; git add harbour'],
  ['has its history elsewhere', 'git init -qb main --separate-git-dir ../store; git add .'],
])('“Local” leads back into the project, also when that %s', async (_, begin) => {
  const { url: backendUrl } = await serviceForTest();
  const app = await appForTest({ backendUrl });
  const project = await openProject(app, 'harbour', { 'README.md': '# Harbour' });
  const worktree = join(app.home, 'side');
  execFileSync(
    '/bin/sh',
    [
      '-ec',
      `${begin}; git -c user.name=Ada -c user.email=ada@example.com commit -qm Start
      git worktree add -q ${worktree}`,
    ],
    { cwd: project },
  );
  await app.evaluate(() => location.reload());
  await app.click('button', /Local/);
  await app.click('option', /^side/);
  await app.click('button', 'Work in: side');
  await app.click('option', /^Local/);
  await app.waitFor('button', 'Work in: Local');
  const { repositories } = await app.evaluate(() => (globalThis as any).orvanteelDesktop.bootstrap());
  const folders = repositories.flatMap(({ sessions }: any) =>
    sessions.map((each: any) => each.workspaceRoot),
  );
  expect(folders.sort()).toEqual([project, worktree]);
});
