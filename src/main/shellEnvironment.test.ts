import { exec } from 'node:child_process';
import { chmod, mkdtemp, readdir, readFile, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir, userInfo } from 'node:os';
import { delimiter, join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { promisify } from 'node:util';
import { expect, onTestFinished, test, vi } from 'vitest';
import { folderForTest } from '../../testing/folderForTest.ts';
import { adoptShellEnvironment, leaveStartersVariables, leaveStartFolder } from './shellEnvironment.ts';

/** Sets a login shell that runs these lines before it does what it is told. */
async function useShell(startUpLines: string, name = 'shell') {
  const folder = await mkdtemp(join(tmpdir(), "it's a shell-"));
  const environment = { ...process.env };
  onTestFinished(async () => {
    process.env = environment;
    await rm(folder, { recursive: true });
  });
  const shell = join(folder, name);
  await writeFile(
    shell,
    `#!/bin/sh\ncd "$(dirname "$0")"\n${startUpLines}\nfor line; do :; done\neval "$line"\n`,
  );
  await chmod(shell, 0o755);
  await symlink(process.execPath, join(folder, 'node'));
  process.env.SHELL = shell;
  return { folder, scriptMode: { executable: join(folder, 'node'), env: { SCRIPT_MODE: '1' } } };
}

test.skipIf(process.platform === 'win32')(
  'goes home, or to / without one; what was named from the first folder is still found',
  async () => {
    const before = process.cwd();
    onTestFinished(() => {
      process.chdir(before);
      vi.unstubAllEnvs();
    });
    const start = await folderForTest({ 'home/notes.txt': '' });
    process.chdir(start);
    const kept = { PATH: `bin${delimiter}${process.env.PATH}`, EDITOR: 'nano', XDG_CACHE_HOME: '/cache' };
    const named = { HOME: 'home', XDG_CONFIG_HOME: './settings', ORVANTEEL_CHROMIUM: '../browser' };
    const variables = { ...kept, ...named, PWD: start, OLDPWD: start };
    for (const [name, value] of Object.entries(variables)) vi.stubEnv(name, value);
    await leaveStartFolder();
    expect(process.cwd()).toBe(join(start, 'home'));
    expect(process.env).toMatchObject({
      ...kept,
      HOME: join(start, 'home'),
      XDG_CONFIG_HOME: join(start, 'settings'),
      ORVANTEEL_CHROMIUM: join(start, '../browser'),
    });
    expect([process.env.PWD, process.env.OLDPWD]).toEqual([undefined, undefined]);

    for (const name of Object.keys(named)) vi.stubEnv(name, '');
    await leaveStartFolder();
    expect(Object.keys(process.env).filter(name => name in named)).toEqual([]);
    expect(process.cwd()).toBe(await realpath(userInfo().homedir));

    vi.stubEnv('HOME', join(start, 'missing'));
    await leaveStartFolder();
    expect(process.cwd()).toBe('/');
  },
);

test('leaves what npm adds for its scripts', async () => {
  const environment = { ...process.env };
  onTestFinished(() => void (process.env = environment));
  // The tests may be run by npm, too.
  leaveStartersVariables();
  Object.assign(process.env, {
    EDITOR: 'nano',
    PATH: `/own/node_modules/.bin-not${delimiter}${process.env.PATH}`,
  });
  const before = { ...process.env };
  const folder = await mkdtemp(join(tmpdir(), 'npm-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const print = 'console.log(JSON.stringify(process.env))';
  await writeFile(join(folder, 'print.cjs'), print);
  await writeFile(join(folder, 'package.json'), '{"scripts":{"print":"node print.cjs"}}');
  const { stdout } = await promisify(exec)('npm run --silent print', { cwd: folder });
  process.env = JSON.parse(stdout);
  expect(process.env.npm_lifecycle_event).toBe('print');
  leaveStartersVariables();
  const { SHLVL, PWD, OLDPWD, _, ...after } = process.env;
  expect(before).toMatchObject(after);
  expect(Object.keys(after)).toEqual(expect.arrayContaining(['EDITOR', 'HOME']));
});

function warnings() {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  return warn;
}

test.skipIf(process.platform === 'win32')(
  "takes over what the user's shell sets up, whatever else its start-up files do",
  async () => {
    const warn = warnings();
    const { folder, scriptMode } = await useShell(`
      echo hi
      read answer
      export FOO="1
two" SHLVL=9
      sleep 600 & echo $! >background`);
    const { SHLVL, PWD } = process.env;
    process.env.KEPT = 'yes';
    await adoptShellEnvironment(scriptMode);
    // Throws when that has ended, which nobody shall wait for.
    process.kill(Number(await readFile(join(folder, 'background'), 'utf8')));
    expect(warn).not.toHaveBeenCalled();
    expect(process.env).toMatchObject({ FOO: '1\ntwo', KEPT: 'yes' });
    expect([process.env.SHLVL, process.env.PWD, process.env.SCRIPT_MODE]).toEqual([SHLVL, PWD, undefined]);
  },
);

test.skipIf(process.platform === 'win32')('asks a C shell, which takes no -l beside others', async () => {
  const warn = warnings();
  const { scriptMode } = await useShell('[ "$2" = -l ] && exit 1; export FOO=1', 'tcsh');
  await adoptShellEnvironment(scriptMode);
  expect(warn).not.toHaveBeenCalled();
  expect(process.env.FOO).toBe('1');
});

test.skipIf(process.platform === 'win32').each([
  ['exit 3', /shell ended with exit code 3\.$/],
  ['exit 0', /The shell printed no environment\.$/],
  ['head -c 5000000 /dev/zero; sleep 60', /The login shell printed more than 4 MiB\.$/],
])('goes on with the environment it has when the shell does "%s"', async (lines, reason) => {
  const warn = warnings();
  const { scriptMode } = await useShell(`export FOO=1; ${lines}`);
  expect(await adoptShellEnvironment(scriptMode)).toMatch(reason);
  expect(warn).toHaveBeenCalledExactlyOnceWith(expect.stringMatching(reason));
  expect(process.env.FOO).toBeUndefined();
});

test.skipIf(process.platform === 'win32')('waits 5 s and leaves nothing running', async () => {
  const warn = warnings();
  const { folder, scriptMode } = await useShell('(while sleep 0.1; do echo >beat; done) & wait');
  await adoptShellEnvironment(scriptMode);
  expect(warn).toHaveBeenCalledExactlyOnceWith(
    '[Desktop] Could not read the login shell environment; tools on the shell PATH may not be found. The login shell did not answer within 5000 ms.',
  );
  await rm(join(folder, 'beat'));
  await setTimeout(500);
  expect(await readdir(folder)).not.toContain('beat');
});
