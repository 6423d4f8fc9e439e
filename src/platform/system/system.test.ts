import {
  chmod,
  lstat,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  readlink,
  rm,
  symlink,
  writeFile,
} from 'node:fs/promises';
import { existsSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { DesktopShell } from './system.ts';

const shell = new DesktopShell(async () => false);

async function scratch(parent = tmpdir()) {
  const folder = await mkdtemp(join(parent, 'system-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  return folder;
}

/** Puts a program before all others; answers what it was called with. */
async function standIn(name: string, script: string) {
  const folder = await scratch();
  const log = join(folder, 'log');
  await writeFile(join(folder, name), `#!/bin/sh\nprintf '%s\\n' "$@" >> '${log}'\n${script}\n`);
  await chmod(join(folder, name), 0o755);
  vi.stubEnv('PATH', folder + delimiter + process.env.PATH);
  onTestFinished(() => void vi.unstubAllEnvs());
  return () => readFile(log, 'utf8').catch(() => '');
}

describe.runIf(process.platform === 'linux')('opening', () => {
  test('an address reaches the browser as one argument, whatever signs it has', async () => {
    const calls = await standIn('xdg-open', 'exit 0');
    await shell.openExternal('https://e.test/a b?x=$(touch /tmp/x)&y=\'`"');
    expect(await calls()).toBe('https://e.test/a%20b?x=$(touch%20/tmp/x)&y=%27`%22\n');
  });

  test('a missing browser, another kind of address and a missing file are errors', async () => {
    const calls = await standIn('xdg-open', 'echo "no application found" >&2; exit 3');
    await expect(shell.openExternal('https://e.test/')).rejects.toThrow('no application found');
    expect(await shell.openPath(await scratch())).toBe('no application found');
    const before = await calls();
    await expect(shell.openExternal('file:///etc/passwd')).rejects.toThrow('Only web and mail');
    expect(await shell.openPath('/not/there')).toContain('ENOENT');
    expect(await shell.reveal('/not/there')).toContain('ENOENT');
    expect(await calls()).toBe(before);
  });

  test.each([
    "xdg-open: 882: w3m: not found\nxdg-open: no method available for opening '$1'",
    'gio: file://$1: Failed to find default application for content type ‘application/octet-stream’',
  ])('a file that no application opens: %s', async words => {
    await standIn('xdg-open', `echo "${words}" >&2; exit 3`);
    expect(await shell.openPath(await scratch())).toBe('The system has no application that opens it.');
  });

  test('a viewer lives on, whatever it writes later', async () => {
    const go = join(await scratch(), 'go');
    const view = `while ! test -e '${go}'; do sleep 0.05; done; echo warning; echo warning >&2; touch '${go}.on'`;
    await standIn('xdg-open', `(${view}) & exit 0`);
    expect(await shell.openPath(await scratch())).toBe('');
    await writeFile(go, '');
    await vi.waitFor(() => expect(existsSync(`${go}.on`)).toBe(true), 5000);
  });

  test('something opens also where no temporary file can be made', async () => {
    await standIn('xdg-open', 'exit 0');
    const folder = await scratch();
    vi.stubEnv('TMPDIR', '/not/there');
    expect(await shell.openPath(folder)).toBe('');
  });

  test('an address that cannot be opened is not told to whoever shows the error', async () => {
    await standIn('xdg-open', 'echo "no way to open $1" >&2; exit 3');
    const opened = shell.openExternal('https://e.test/?state=secret');
    await expect(opened).rejects.toThrow('no program for web addresses');
  });
});

describe.runIf(process.platform === 'linux')('the trash', () => {
  async function trashIn(home: string) {
    vi.stubEnv('XDG_DATA_HOME', home);
    onTestFinished(() => void vi.unstubAllEnvs());
    return join(home, 'Trash');
  }

  test('takes entries of one name, records where they were, and a link but not its target', async () => {
    const folder = await scratch();
    const trash = await trashIn(await scratch());
    const file = join(folder, 'a ü%.txt');
    for (const text of ['first', 'second']) {
      await writeFile(file, text);
      await shell.trash(file);
    }
    expect(existsSync(file)).toBe(false);
    expect(await readFile(join(trash, 'files/a ü%.txt'), 'utf8')).toBe('first');
    expect(await readFile(join(trash, 'files/a ü%.txt.2'), 'utf8')).toBe('second');
    expect(await readFile(join(trash, 'info/a ü%.txt.trashinfo'), 'utf8')).toMatch(
      new RegExp(
        `^\\[Trash Info\\]\nPath=${folder}/a%20%C3%BC%25\\.txt\nDeletionDate=\\d{4}-\\d\\d-\\d\\dT[\\d:]{8}\n$`,
      ),
    );

    await mkdir(join(folder, 'target'));
    await symlink(join(folder, 'target'), join(folder, 'link'));
    await shell.trash(`${join(folder, 'link')}/`);
    expect(await readlink(join(trash, 'files/link'))).toBe(join(folder, 'target'));
    expect(existsSync(join(folder, 'target'))).toBe(true);
  });

  const other = '/dev/shm';
  test.runIf(existsSync(other) && statSync(other).dev !== statSync(tmpdir()).dev)(
    'on another disk lies on that disk, and a link in its place is not followed',
    async () => {
      const folder = await scratch(other);
      const trash = await trashIn(await scratch());
      const own = join(other, `.Trash-${process.getuid!()}`);
      if (existsSync(own)) return; // Somebody's real trash.
      onTestFinished(() => rm(own, { recursive: true, force: true }));

      await writeFile(join(folder, 'one'), '1');
      await shell.trash(join(folder, 'one'));
      expect(await readdir(join(own, 'files'))).toEqual(['one']);
      // The disk may be a project of its own.
      expect(await readFile(join(own, '.gitignore'), 'utf8')).toBe('*\n');
      const info = await readFile(join(own, 'info/one.trashinfo'), 'utf8');
      expect(info).toContain(`Path=${folder.slice(other.length + 1)}/one\n`);

      await rm(own, { recursive: true });
      const elsewhere = await scratch(other);
      await symlink(elsewhere, own);
      await writeFile(join(folder, 'two'), '2');
      await shell.trash(join(folder, 'two'));
      expect(await readdir(elsewhere)).toEqual([]);
      expect(await readFile(join(trash, 'files/two'), 'utf8')).toBe('2');
      expect(existsSync(join(folder, 'two'))).toBe(false);
    },
  );

  test('that cannot be used leaves everything where it is', async () => {
    const folder = await scratch();
    const home = await scratch();
    await writeFile(join(home, 'Trash'), 'in the way');
    await trashIn(home);
    await writeFile(join(folder, 'kept'), 'x');
    await expect(shell.trash(join(folder, 'kept'))).rejects.toThrow();
    expect((await lstat(join(folder, 'kept'))).isFile()).toBe(true);
  });
});
