/*
 * Lets four processes add one to the same number, in thirty rounds that each begin with a lock
 * left by a process that has ended. The test sends each counter the file's path and waits for its
 * message that it is done. An addition that gets lost shows in the final number.
 */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { readdir, readFile, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { folderForTest } from '../../../testing/folderForTest.ts';
import { programForTest } from '../../../testing/programForTest.ts';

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
    // The counters keep listening for messages and wouldn't end by themselves.
    onTestFinished(() => void counter.kill());
    return counter;
  });
  // `spawnSync` returns once the process has ended, which leaves the number of one that no longer
  // runs.
  const { pid: killed } = spawnSync(process.execPath, ['--version']);
  for (let round = 0; round < 30; round++) {
    const path = join(folder, `${round}.txt`);
    await writeFile(path, '0');
    // The link's text has the form that `changeInOrder` gives its locks: the process number, then
    // a count.
    await symlink(`${killed} 1`, `${path}.lock`);
    await Promise.all(
      counters.map(async counter => {
        // Listening starts before the path is sent, so that the answer can't be missed.
        const done = once(counter, 'message');
        counter.send(path);
        await done;
      }),
    );
    expect(await readFile(path, 'utf8')).toBe(`${counters.length}`);
  }
  // This also finds a leftover ".lock.removal".
  expect((await readdir(folder)).filter(name => name.includes('.lock'))).toEqual([]);
});
