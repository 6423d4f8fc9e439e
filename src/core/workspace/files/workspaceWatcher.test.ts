/*
 * Runs the watcher on real folders and git repositories and looks at its two outputs. `observed`
 * gets a line as soon as a change is noticed, for each subscriber, while `events` gets batches
 * once things are quiet, or earlier when that takes too long. Subscribing adds a line for the root
 * itself, so some tests empty `observed` after `watch`. Files written during the setup would count
 * as recent changes, which is why `age` sets their times back before a watch begins. Only the test
 * of steady writing replaces the clock, and the notices of the file system stay real there too.
 */
import { execFile, execFileSync } from 'node:child_process';
import { appendFile, mkdir, mkdtemp, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn, setTimeout as delay } from 'node:timers/promises';
import { promisify } from 'node:util';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { WorkspaceChangeEvent } from '../../../protocol/workspace/workspaceFiles.ts';
import { WorkspaceWatcher } from './workspaceWatcher.ts';

test('reports each change once to every subscriber, by the root that it gave', async () => {
  const { root, folder, watcher, events, observed } = await startedWatcher();
  const link = join(folder, 'link');
  await symlink(root, link);
  // Both paths have the same real path, so the two calls share one record and wait for the same
  // opening.
  const [first, second] = await Promise.all([watcher.watch(root), watcher.watch(link)]);
  // Nobody has seen what changed while the folder wasn't watched.
  expect(new Set(observed.splice(0))).toEqual(new Set([`${root} ${root}`, `${link} ${link}`]));
  await writeFile(join(root, 'b.txt'), '1');
  // Well below the second of quiet, so both writes to `b.txt` fall into one batch and its path is
  // told once.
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
  // Longer than the quiet time: the last write would have been told by now if closing the record
  // had left its timers running.
  await delay(1500);
  expect(events).toHaveLength(3);
});

test('tells now and then of what is written all the time, and everything once it is quiet', async ({
  signal,
}) => {
  const { root, watcher, events, observed } = await startedWatcher();
  const [steady, hasty] = [join(root, 'a.txt'), join(root, 'b.txt')];
  for (const path of [steady, hasty]) await writeFile(path, '');
  await age(root);
  const { watchId } = await watcher.watch(root);
  // Starts only after the folder is watched. `setImmediate` stays real, so `until` can let notices
  // from the file system come in while the clock stands still.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const until = async (isTrue: () => boolean) => {
    while (!isTrue()) await nextTurn(undefined, { signal });
  };
  // Waits until each write is noticed before moving the clock, so the watcher's timers start at
  // exact times.
  const writeFor = async (path: string, duration: number, pause: number) => {
    for (let time = 0; time < duration; time += pause) {
      observed.length = 0;
      await appendFile(path, '1');
      await until(() => observed.length > 0);
      await vi.advanceTimersByTimeAsync(pause);
    }
  };
  const told = { watchId, workspaceRoot: root };
  // Seven writes bring the clock to 2800 ms. The first change has then waited less than the 3000
  // ms after which a pause is enough, and the gaps of 400 ms never reach a quiet second.
  await writeFor(steady, 2800, 400);
  expect(events).toEqual([]);
  await writeFor(steady, 400, 400);
  await until(() => events.length === 1);
  expect(events[0]).toEqual({ ...told, changedPaths: [steady], isUnderWay: true });

  // Gaps of 80 ms are shorter than the 100 ms that count as a pause, so only the limit of 30
  // seconds can end the wait.
  await writeFor(hasty, 29_000, 80);
  expect(events).toHaveLength(1);
  await writeFor(hasty, 1200, 80);
  await until(() => events.length === 2);
  expect(events[1]).toEqual({ ...told, changedPaths: [hasty], isUnderWay: true });

  await writeFor(steady, 1000, 1000);
  await until(() => events.length === 3);
  // The report at quiet names everything since the last quiet time, `hasty` included, though that
  // has been told before.
  expect(events[2]).toEqual({ ...told, changedPaths: [steady, hasty] });

  await writeFor(steady, 3200, 400);
  await until(() => events.length === 4);
  await vi.advanceTimersByTimeAsync(1000);
  await until(() => events.length === 5);
  // Nothing came after the report at the pause, so whoever reads all changes is up to date
  // already.
  expect(events[4]).toEqual({ ...told, changedPaths: [steady], isForFilesOnly: true });

  // Of many, only the files themselves are read again so soon.
  observed.length = 0;
  // At 2 ms for each change, some 2500 files mean a rest of about 5 seconds. The report after 3
  // seconds falls within it, the next one, after about 6, doesn't, and the third comes too soon
  // after that one.
  const many = Array.from({ length: 2500 }, (_, index) => join(root, `${index}.txt`));
  await Promise.all(many.map(path => writeFile(path, '')));
  await until(() => new Set(observed).size === many.length);
  await writeFor(steady, 3200, 400);
  await until(() => events.length === 6);
  expect(events[5]).toMatchObject({ isUnderWay: true, isForFilesOnly: true });
  await writeFor(steady, 3200, 400);
  await until(() => events.length === 7);
  expect(events[6]).toEqual({ ...told, changedPaths: [steady], isUnderWay: true });
  await writeFor(steady, 3200, 400);
  await until(() => events.length === 8);
  expect(events[7]).toMatchObject({ isForFilesOnly: true });
  await vi.advanceTimersByTimeAsync(1000);
  await until(() => events.length === 9);
  // The report before it left out whoever reads all changes, so this one has to reach them
  // although no path is new.
  expect(events[8]).not.toHaveProperty('isForFilesOnly');
});

test.runIf(process.platform === 'linux')(
  'tells of what came just before everything was watched',
  async () => {
    const { root, watcher, events } = await startedWatcher();
    for (const folder of ['old', 'changed']) {
      await mkdir(join(root, folder));
      await writeFile(join(root, folder, 'file'), '');
    }
    await age(root);
    // Adding a file changes the time of its folder too, so `changed/file` is told along with it
    // despite its old date, while `old` is left out.
    await writeFile(join(root, 'changed/new'), '');
    await watcher.watch(root);
    await vi.waitFor(() => expect(events).toHaveLength(1));
    expect(events[0]!.changedPaths).toEqual(
      ['changed', 'changed/file', 'changed/new'].map(name => join(root, name)),
    );
  },
);

test('a watch of a folder that is replaced ends, and the next one watches the new folder', async () => {
  const { root, watcher, events } = await startedWatcher();
  const replace = async () => {
    await rm(root, { recursive: true });
    await mkdir(root);
  };
  const first = await watcher.watch(root);
  await replace();
  await vi.waitFor(() => expect(events.at(-1)).toMatchObject({ watchId: first.watchId, isOver: true }));
  expect(watcher.isWatched(root)).toBe(false);

  const second = await watcher.watch(root);
  await replace();
  // Also before anybody has been told.
  const third = await watcher.watch(root);
  // `watch` itself finds that the folder was replaced and ends the old record before opening
  // another, so no waiting is needed here.
  expect(events.at(-1)).toMatchObject({ watchId: second.watchId, isOver: true });
  await writeFile(join(root, 'file'), '');
  await vi.waitFor(() =>
    expect(events.at(-1)).toEqual({
      watchId: third.watchId,
      workspaceRoot: root,
      changedPaths: expect.arrayContaining([join(root, 'file')]),
    }),
  );
});

test('tells searches and the page only what concerns them', async () => {
  const { root, watcher, events, observed } = await startedWatcher();
  const folders = ['node_modules/x', '.git', '.orvanteel/plans', 'src/node_modules', 'src/dist', 'dist'];
  for (const folder of folders) await mkdir(join(root, folder), { recursive: true });
  await age(root);
  await watcher.watch(root);
  observed.length = 0;
  for (const folder of [...folders, 'src']) await writeFile(join(root, folder, 'file'), '');
  await vi.waitFor(() => expect(events).toHaveLength(1));
  // Only generated folders at the top are left out. Those below `src` are still told to the page,
  // but not to searches.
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
  observed.length = 0;
  // An empty commit touches no file in the worktree, so the event can only come from the git
  // folder inside `root`.
  git(worktree, 'commit', '--allow-empty', '-m', 'second');
  await vi.waitFor(() => expect(events).toHaveLength(1));
  expect(events[0]!.changedPaths).toContain(join(root, '.git/worktrees/worktree/logs/HEAD'));
  expect(observed).toEqual([]);
});

test('fails for a folder that is gone, and for one whose watching was stopped meanwhile', async () => {
  const { root, watcher } = await startedWatcher();
  await expect(watcher.watch(join(root, 'gone'))).rejects.toThrow('ENOENT');
  // Without a wait, closing comes while `watch` is still finding the real path. The short wait
  // lets it get further first.
  for (const wait of [0, 5]) {
    const watching = watcher.watch(root);
    if (wait) await delay(wait);
    watcher.closeAll();
    await expect(watching).rejects.toThrow('stopped');
  }
});

async function startedWatcher() {
  // The folder for temporary files can itself be reached by a link, and the expected paths have to
  // match the real ones.
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'watcher-')));
  const root = join(folder, 'project');
  await mkdir(root);
  await age(root);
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

/** As if nothing in it had changed for years. */
async function age(folder: string) {
  // Covers the folder itself as well as its contents, so it has to run after the last file of the
  // setup is written.
  await promisify(execFile)('find', [folder, '-exec', 'touch', '-d', '2020-01-01', '{}', '+']);
}
