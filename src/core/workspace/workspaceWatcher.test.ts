import { execFileSync } from 'node:child_process';
import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { WorkspaceChangeEvent } from '../../protocol/workspaceFiles.ts';
import { WorkspaceWatcher } from './workspaceWatcher.ts';

test('reports each change once to every subscriber, by the root that it gave', async () => {
  const { root, folder, watcher, events, observed } = await startedWatcher();
  const link = join(folder, 'link');
  await symlink(root, link);
  const [first, second] = await Promise.all([watcher.watch(root), watcher.watch(link)]);
  await writeFile(join(root, 'b.txt'), '1');
  await delay(200);
  await writeFile(join(root, 'b.txt'), '2');
  await writeFile(join(root, 'a.txt'), '1');
  await vi.waitFor(() => expect(events).toHaveLength(2));
  const changedPaths = [join(root, 'a.txt'), join(root, 'b.txt')];
  expect(new Set(events)).toEqual(
    new Set([
      { watchId: first.watchId, workspaceRoot: root, changedPaths },
      { watchId: second.watchId, workspaceRoot: link, changedPaths },
    ]),
  );
  expect(new Set(observed)).toEqual(
    new Set(['a.txt', 'b.txt'].flatMap(name => [`${root} ${root}/${name}`, `${link} ${link}/${name}`])),
  );

  watcher.unwatch(second.watchId);
  watcher.unwatch('unknown');
  await writeFile(join(root, 'a.txt'), '2');
  await vi.waitFor(() => expect(events).toHaveLength(3));
  await writeFile(join(root, 'a.txt'), '3');
  await vi.waitFor(() => expect(observed.length).toBeGreaterThan(5));
  watcher.unwatch(first.watchId);
  await delay(1500);
  expect(events).toHaveLength(3);

  // Nobody has seen what changed while the folder wasn't watched.
  observed.length = 0;
  await watcher.watch(root);
  expect(observed).toEqual([`${root} ${root}`]);
});

test('tells searches and the page only what concerns them', async () => {
  const { root, watcher, events, observed } = await startedWatcher();
  const folders = ['node_modules/x', '.git', '.orvanteel/plans', 'src/node_modules', 'src/dist', 'dist'];
  for (const folder of folders) await mkdir(join(root, folder), { recursive: true });
  await watcher.watch(root);
  for (const folder of [...folders, 'src']) await writeFile(join(root, folder, 'file'), '');
  await vi.waitFor(() => expect(events).toHaveLength(1));
  expect(events[0]!.changedPaths).toEqual(
    ['.git', '.orvanteel/plans', 'src/dist', 'src', 'src/node_modules'].map(folder =>
      join(root, folder, 'file'),
    ),
  );
  expect(new Set(observed)).toEqual(new Set([`${root} ${join(root, 'src/file')}`]));
});

test('notices commits made in a worktree, whose git folder lies elsewhere', async () => {
  const { root, folder, watcher, events, observed } = await startedWatcher();
  const git = (cwd: string, ...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...args], { cwd, stdio: 'pipe' });
  git(root, 'init');
  git(root, 'commit', '--allow-empty', '-m', 'first');
  const worktree = join(folder, 'worktree');
  git(root, 'worktree', 'add', worktree);
  await watcher.watch(worktree);
  git(worktree, 'commit', '--allow-empty', '-m', 'second');
  await vi.waitFor(() => expect(events).toHaveLength(1));
  expect(events[0]!.changedPaths).toContain(join(root, '.git/worktrees/worktree/logs/HEAD'));
  expect(observed).toEqual([]);
});

test('fails for a folder that is gone, and for one whose watching was stopped meanwhile', async () => {
  const { root, watcher } = await startedWatcher();
  await expect(watcher.watch(join(root, 'gone'))).rejects.toThrow('ENOENT');
  for (const wait of [0, 5]) {
    const watching = watcher.watch(root);
    if (wait) await delay(wait);
    watcher.closeAll();
    await expect(watching).rejects.toThrow('stopped');
  }
});

async function startedWatcher() {
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'watcher-')));
  const root = join(folder, 'project');
  await mkdir(root);
  const events: WorkspaceChangeEvent[] = [];
  const observed: string[] = [];
  const watcher = new WorkspaceWatcher(
    event => events.push(event),
    (workspaceRoot, path) => observed.push(`${workspaceRoot} ${path}`),
  );
  onTestFinished(async () => {
    watcher.closeAll();
    await rm(folder, { recursive: true });
  });
  return { root, folder, watcher, events, observed };
}
