/*
 * Tries InstanceLock on real sockets: a second taker is refused, a leaving holder is waited for,
 * and a socket without a living owner is taken over. The rivals mostly share the test's own
 * process, which works because the lock depends on who listens at the socket, not on process ids.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { folderForTest } from '../../../testing/folderForTest.ts';
import { InstanceLock } from './instanceLock.ts';

async function folder(...names: string[]) {
  const scratch = await folderForTest();
  return join(scratch, ...names);
}

// The name of 120 characters exceeds the 100 bytes that socketPath allows, so outside Windows that
// lock has its socket in the folder for temporary files.
test.each([
  ['a folder', 'data'],
  ['a folder whose name is too long for a socket', 'x'.repeat(120)],
])('%s has one holder, which hears of the others', async (_case, name) => {
  const path = await folder(name);
  const onAsked = vi.fn();
  const held = await InstanceLock.take(path, onAsked);
  expect(held).not.toBeNull();
  expect(await InstanceLock.take(path, () => {})).toBeNull();
  expect(onAsked).toHaveBeenCalledOnce();
  held!.release();
  const next = await InstanceLock.take(path, () => {});
  expect(next).not.toBeNull();
  next!.release();
});

test('who comes while the holder is leaving gets the lock after it', async () => {
  const path = await folder('data');
  const onAsked = vi.fn(() => 'leaving' as const);
  const held = await InstanceLock.take(path, onAsked);
  // Not awaited here: take asks again every 50 ms until the release below, so awaiting it first
  // would never end.
  const next = InstanceLock.take(path, () => {});
  await vi.waitFor(() => expect(onAsked).toHaveBeenCalled());
  held!.release();
  expect(await next).not.toBeNull();
  (await next)!.release();
});

test.skipIf(process.platform === 'win32')('a holder that ends before it answers is gone', async () => {
  const path = await folder('data');
  // Taking the lock once creates the folder that the plain server below needs for its socket.
  (await InstanceLock.take(path, () => {}))!.release();
  // Accepts and hangs up without an answer, which askHolder reports as leaving. Closing the server
  // then frees the path for a later attempt.
  const ending = createServer(socket => {
    socket.destroy();
    ending.close();
  });
  await once(ending.listen(join(path, 'running.sock')), 'listening');
  const next = await InstanceLock.take(path, () => {});
  expect(next).not.toBeNull();
  next!.release();
});

test.skipIf(process.platform === 'win32')(
  'of many that find a crashed holder, one gets the lock',
  async () => {
    const path = await folder('data');
    const abandoned = await InstanceLock.take(path, () => {});
    abandoned!.release();
    const script = `require('net').createServer().listen(${JSON.stringify(join(path, 'running.sock'))}, () => console.log(1))`;
    const crashing = spawn(process.execPath, ['-e', script], { stdio: ['ignore', 'pipe', 'inherit'] });
    // The output shows that the socket exists; a kill before that could leave nothing stale to
    // find.
    await once(crashing.stdout, 'data');
    // SIGKILL gives the process no chance to remove its socket file, as closing the server would.
    crashing.kill('SIGKILL');
    await once(crashing, 'exit');

    const taken = await Promise.all(Array.from({ length: 8 }, () => InstanceLock.take(path, () => {})));
    const holders = taken.filter(lock => lock !== null);
    expect(holders).toHaveLength(1);
    holders[0]!.release();
  },
);
