/*
 * Follows a reviewed package from its policy to a running child process and back to none. The
 * policy must be well formed, resolveReviewedChild compares the installed package with it, and
 * launchBoundChild starts what was resolved, with one secret. Calls, listings and the stop then
 * find the child by its id alone, so it outlives a test unless it is stopped; installedServer sees
 * to that.
 */
import { cp, mkdir, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { installReviewedServer, lockfile, policyWith } from '../../../testing/reviewedServer.ts';
import { scratchHome } from '../../../testing/scratchHome.ts';
import { isProcessAlive } from '../processTree.ts';
import { validChildEnvPolicy } from './childEnvPolicy.ts';
import {
  callReviewedChild,
  launchBoundChild,
  listReviewedChildTools,
  reviewedChildRunning,
  stopReviewedChild,
} from './reviewedChildren.ts';
import { packageFilesHash, resolveReviewedChild } from './reviewedPackage.ts';
import { serverProcesses } from './serverProcesses.ts';

const id = 'plugin-figures-local';
const secret = 'hush-hush';
const notReviewed = 'This local server does not match the reviewed release.';

// Each row spoils one field of a policy that is valid otherwise. As for the digest, the 64 bytes
// of a SHA-512 make 86 base64 characters before the padding, so 85 are one too few.
test.each([
  ['a fifth option', { args: ['--a', '--b', '--c', '--d', '--e'] }],
  ['an option with a value', { args: ['--port=1'] }],
  ['a range of versions', { version: '^1.2.3' }],
  ['a short digest', { integrity: `sha512-${'a'.repeat(85)}==` }],
  ['two variables', { env: { TOKEN: 'token', OTHER: 'token' } }],
  ['a variable for nothing', { env: { TOKEN: 'other' } }],
  ['a command', { command: 'sh' }],
])('a policy with %s is refused', async (_, change) => {
  const policy = policyWith('0'.repeat(64));
  expect(validChildEnvPolicy(policy)).toBe(true);
  expect(validChildEnvPolicy({ ...policy, ...change })).toBe(false);
});

test('the hash covers every file but those of other packages, in the order of their whole paths', async () => {
  const folder = await scratchHome();
  // A file's content is its own path, so the printf line below can rebuild the hash: path, zero
  // byte, content, zero byte.
  const add = async (path: string) => {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), path);
  };
  await add('lib/a.js');
  await add('lib2.js');
  // printf 'lib/a.js\0lib/a.js\0lib2.js\0lib2.js\0' | sha256sum
  const hash = '222b922ecfeceda0fbf169aba59618f3d17dc94864257c3e42c5365f152f92c2';
  expect(await packageFilesHash(folder)).toBe(hash);
  await add('lib/node_modules/other/index.js');
  expect(await packageFilesHash(folder)).toBe(hash);
  await add('lib/b.js');
  expect(await packageFilesHash(folder)).not.toBe(hash);
});

test('a reviewed server runs with its secret alone, answers, and is ended', async () => {
  const { launch, workspace } = await installedServer();
  await launch();
  expect(serverProcesses.isAnyRunning).toBe(true);
  const textOf = async (name: string, args = {}) => {
    const { content } = (await callReviewedChild(id, name, args)) as { content: { text: string }[] };
    return content[0]!.text;
  };
  expect(await textOf('env', { name: 'TOKEN' })).toBe(secret);
  expect(await textOf('env', { name: 'HOME' })).toBe('');
  expect(await listReviewedChildTools(id)).toEqual([{ name: 'env', inputSchema: { type: 'object' } }]);
  // toBe compares identity: the second listing must answer the very same array, not an equal one.
  expect(await listReviewedChildTools(id)).toBe(await listReviewedChildTools(id));

  // Of two starts at once one stays, and nothing of the others.
  const pid = Number(await textOf('pid'));
  // Either start may lose, so a rejection is tolerated here. What counts is that the earlier child
  // is gone and one that answers remains.
  await Promise.allSettled([launch(), launch()]);
  expect(isProcessAlive(pid)).toBe(false);
  const latest = Number(await textOf('pid'));
  await stopReviewedChild(id);
  expect([isProcessAlive(latest), serverProcesses.isAnyRunning]).toEqual([false, false]);
  await expect(listReviewedChildTools(id)).rejects.toThrow('Connect this plugin with its token.');

  const stopped = new AbortController();
  const starting = launch({ signal: stopped.signal });
  // The abort has to meet a child that already runs; without this wait it could come before
  // anything was started.
  await vi.waitFor(() => expect(serverProcesses.isAnyRunning).toBe(true));
  stopped.abort(new Error('Stopped by the user.'));
  await expect(starting).rejects.toThrow('Stopped by the user.');
  expect([reviewedChildRunning(id), serverProcesses.isAnyRunning]).toEqual([false, false]);

  // From here on a launch replaces part of what resolve() has just accepted, so the refusal comes
  // from launchBoundChild, which says "The" where resolveReviewedChild says "This".
  await expect(launch({ args: ['-e', `throw '${secret}'`] })).rejects.toThrow(
    notReviewed.replace('This', 'The'),
  );
  await expect(launch({ command: '/bin/sh' })).rejects.toThrow(notReviewed.replace('This', 'The'));
  await expect(launch({ cwd: workspace })).rejects.toThrow(
    'The local server cannot run inside this workspace.',
  );
});

test.each([
  ['a file more', ({ folder }) => writeFile(join(folder, 'more.js'), '')],
  [
    'a script to run at its installation',
    ({ change }) => change('package.json', { scripts: { prepare: 'x' } }),
  ],
  ['another licence', ({ change }) => change('package.json', { license: 'MIT OR X' })],
  ['a program outside', ({ change }) => change('package.json', { bin: '../other/index.js' })],
  [
    'another origin',
    ({ change }) => change('../../package-lock.json', lockfile({ resolved: 'https://x.example/' })),
  ],
  ['another digest', ({ change }) => change('../../package-lock.json', lockfile({ integrity: 'sha512-b' }))],
  [
    'its folder elsewhere',
    async ({ folder, root }) => {
      await cp(folder, join(root, 'elsewhere'), { recursive: true });
      await rm(folder, { recursive: true });
      await symlink(join(root, 'elsewhere'), folder);
    },
  ],
] as [string, (server: Awaited<ReturnType<typeof installedServer>>) => Promise<void>][])(
  'a package with %s does not start',
  async (_, spoil) => {
    const server = await installedServer();
    // Must succeed first, or the refusal at the end could have another cause than the spoiling.
    await server.resolve();
    // Once the hash is taken anew below, changed files no longer explain a refusal, and another
    // check must find the change. The extra file keeps the old hash, since that is what has to
    // notice it.
    await spoil(server);
    // Even if its files had been reviewed so.
    if (_ !== 'a file more') server.policy.filesHash = await packageFilesHash(server.folder);
    await expect(server.resolve()).rejects.toThrow(notReviewed);
  },
);

test('a server does not start in a workspace that holds the folder it runs in', async () => {
  const { resolve, root } = await installedServer();
  await expect(resolve(root)).rejects.toThrow('The local server cannot run inside this workspace.');
});

async function installedServer() {
  const server = await installReviewedServer(await realpath(await scratchHome()));
  const { policy, workspace } = server;
  // Registered before anything starts, so the child is ended even when an expectation fails
  // halfway.
  onTestFinished(() => stopReviewedChild(id));
  // Uses the same policy object that the tests receive, so a filesHash they set there counts at
  // the next call.
  const resolve = (at = workspace) => resolveReviewedChild(policy, at);
  // Resolves anew at each start. `more` is spread last and so wins over what was resolved, such as
  // the command or the folder.
  const launch = async (more: object = {}) =>
    launchBoundChild({
      ...(await resolve()),
      id,
      envName: 'TOKEN',
      secret,
      workspaceRoot: workspace,
      ...more,
    });
  return { ...server, resolve, launch };
}
