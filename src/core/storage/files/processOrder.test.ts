/*
 * Checks the lock links of changeInOrder between processes. Real child processes compete for a
 * lock whose holder has ended; then locks that name another machine or none are watched under a
 * faked clock; at last a long step has to renew its own lock.
 */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { lstat, lutimes, readdir, readFile, readlink, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { folderForTest } from '../../../../testing/folderForTest.ts';
import { programForTest } from '../../../../testing/programForTest.ts';
import { changeInOrder } from './processOrder.ts';
import { thisMachine } from './thisMachine.ts';

/** Adds one to the number in each file that it is told. */
const COUNTER = `
  import { readFile, writeFile } from 'node:fs/promises';
  import { setTimeout as delay } from 'node:timers/promises';
  import { changeInOrder } from './processOrder.ts';
  process.on('message', async path => {
    await changeInOrder(path, async () => {
      const number = Number(await readFile(path, 'utf8'));
      await delay(1);
      await writeFile(path, String(number + 1));
    });
    process.send('done');
  });
`;

test('of processes that find the lock of one that was killed, no two change the file at once', async () => {
  const folder = await folderForTest();
  const program = await programForTest(import.meta.dirname, COUNTER);
  const counters = Array.from({ length: 4 }, () => {
    const counter = spawn(process.execPath, [program], { stdio: ['ignore', 'inherit', 'inherit', 'ipc'] });
    onTestFinished(() => void counter.kill());
    return counter;
  });
  // spawnSync returns once the process has ended, so its number belongs to nobody, unless the
  // system gives it out again.
  const { pid: killed } = spawnSync(process.execPath, ['--version']);
  for (let round = 0; round < 30; round++) {
    const path = join(folder, `${round}.txt`);
    await writeFile(path, '0');
    // The form that underLock writes: process, count, machine. With this machine's name, a dead
    // holder is noticed without any waiting.
    await symlink(`${killed} 1 ${thisMachine()}`, `${path}.lock`);
    await Promise.all(
      counters.map(async counter => {
        // Listening starts before the path is sent, or a quick answer could be missed.
        const done = once(counter, 'message');
        counter.send(path);
        await done;
      }),
    );
    // Two counters that read the same number would leave less than 4.
    expect(await readFile(path, 'utf8')).toBe(`${counters.length}`);
  }
  // This also covers the ".lock.removal" links.
  expect((await readdir(folder)).filter(name => name.includes('.lock'))).toEqual([]);
});

/**
 * That it has ended here must not count below, where only patience decides.
 */
const { pid: ended } = spawnSync(process.execPath, ['--version']);

test.each([
  ['another machine', `${ended} 1 another-machine`, 10_000],
  ['an older version, which named no machine', `${ended} 1`, 4000],
])('the lock of %s holds as long as it is renewed, and no longer', async (_, holder, step) => {
  // Timers stay real, so the retries go on while the age of the lock follows the faked clock.
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const path = join(await folderForTest(), 'config.json');
  const lock = `${path}.lock`;
  await symlink(holder, lock);
  const change = vi.fn(async () => {});
  const changing = changeInOrder(path, change);
  for (let renewal = 1; renewal <= 5; renewal++) {
    // Its clock goes wrong.
    await lutimes(lock, renewal, renewal);
    // Several retries fit in here and see the renewal before the clock jumps.
    await delay(50);
    vi.advanceTimersByTime(step);
  }
  // 50 or 20 seconds have passed in all, more than the patience of 15 or 5, but each renewal began
  // the count anew.
  expect(change).not.toHaveBeenCalled();
  expect(await readlink(lock)).toBe(holder);
  await vi.waitFor(() => {
    vi.advanceTimersByTime(step);
    expect(change).toHaveBeenCalled();
  });
  await changing;
});

test('whoever works for long renews the lock', async () => {
  const path = join(await folderForTest(), 'config.json');
  await changeInOrder(path, async () => {
    const { mtimeMs } = await lstat(`${path}.lock`);
    await vi.waitFor(async () => expect((await lstat(`${path}.lock`)).mtimeMs).toBeGreaterThan(mtimeMs));
  });
  // The step made no config.json, so an empty folder means that the lock is gone.
  expect(await readdir(join(path, '..'))).toEqual([]);
});
