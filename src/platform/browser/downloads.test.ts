import { once } from 'node:events';
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { PassThrough } from 'node:stream';
import { expect, onTestFinished, test, vi } from 'vitest';
import { folderForTest } from '../../../testing/folderForTest.ts';
import { Connection } from './connection.ts';
import { Downloads, moveToNewName } from './downloads.ts';

test.each([
  ['tides.txt', 'tides (1).txt'],
  ['tides.tar.gz', 'tides (1).tar.gz'],
  ['tides', 'tides (1)'],
  ['.tides', '.tides (1)'],
])('a second %s becomes %s', async (name, second) => {
  const folder = await folderForTest({ [name]: 'first', new: 'second' });
  expect(await moveToNewName(join(folder, 'new'), folder, name)).toBe(join(folder, second));
  expect(await readFile(join(folder, name), 'utf8')).toBe('first');
  expect(await readFile(join(folder, second), 'utf8')).toBe('second');
});

test('any name becomes one that can be written, in that folder', async () => {
  const folder = await folderForTest();
  for (const name of ['../../evil', '', '..', `${'潮'.repeat(300)}.txt`]) {
    await writeFile(join(folder, 'new'), name);
    const path = await moveToNewName(join(folder, 'new'), join(folder, 'kept'), name);
    expect(await readFile(path, 'utf8')).toBe(name);
  }
  expect(await readdir(folder)).toEqual(['kept']);
  expect(await readdir(join(folder, 'kept'))).toHaveLength(4);
});

test('what is still on its way ends with the browser', async () => {
  const connection = new Connection(new PassThrough(), new PassThrough());
  const downloads = new Downloads(connection, join(await folderForTest(), 'downloads'));
  const params = { guid: 'tides', suggestedFilename: 'tides.txt' };
  connection.browser.receive({ method: 'Browser.downloadWillBegin', params });
  const ended = downloads.ended('tides');
  connection.close();
  expect(await ended).toBe(null);
});

test('what finds no place among the downloads does not stay hidden on the disk', async () => {
  const home = await folderForTest({ Downloads: 'no folder' });
  vi.stubEnv('HOME', home).stubEnv('XDG_CONFIG_HOME', home);
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  onTestFinished(() => {
    vi.unstubAllEnvs();
    log.mockRestore();
  });
  const toBrowser = new PassThrough();
  const connection = new Connection(toBrowser, new PassThrough());
  const folder = join(home, 'profile');
  const downloads = new Downloads(connection, folder);
  await once(toBrowser, 'data');
  await mkdir(folder);
  await writeFile(join(folder, 'tides'), 'low');
  const tell = (method: string, params: object) =>
    connection.browser.receive({ method, params: { guid: 'tides', ...params } });
  tell('Browser.downloadWillBegin', { suggestedFilename: 'tides.txt' });
  tell('Browser.downloadProgress', { state: 'completed' });
  expect(await downloads.ended('tides')).toBe(null);
  expect(await readdir(folder)).toEqual([]);
});
