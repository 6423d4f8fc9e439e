/*
 * Writes texts to a folder and opens it a second time, to compare what is in memory with what a
 * new start would read. One test overlaps writes of the same key, the other puts an unreadable
 * file beside a good one.
 */
import { readdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { folderForTest } from '../../../../testing/folderForTest.ts';
import { KeptTexts } from './keptTexts.ts';

test('the newest text of each key is kept, and nothing of those that were taken away', async () => {
  const folder = join(await folderForTest(), 'texts');
  const texts = await KeptTexts.open(folder);
  const long = 'ä'.repeat(6_000_000);
  // All six calls run before any write starts, so those for one key share a waiting write, which
  // takes the newest text: '3' for a/b, and a removal for gone.
  await Promise.all([
    texts.keep('a/b', '1'),
    texts.keep('a/b', '2'),
    texts.keep('c', long),
    texts.keep('a/b', '3'),
    texts.keep('gone', 'x'),
    texts.keep('gone', null),
  ]);
  expect(new Map((await KeptTexts.open(folder)).all)).toEqual(new Map(texts.all));
  expect(new Map(texts.all)).toEqual(
    new Map([
      ['a/b', '3'],
      ['c', long],
    ]),
  );
  expect(await readdir(folder)).toHaveLength(2);
});

test('a damaged file costs only its own text, and stays', async () => {
  const folder = await folderForTest();
  await writeFile(join(folder, 'x.json'), '{"key":"x","te');
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const texts = await KeptTexts.open(folder);
  await texts.keep('a', '1');
  expect((await KeptTexts.open(folder)).all).toEqual([['a', '1']]);
  // Once for each time the folder was opened.
  expect(log).toHaveBeenCalledTimes(2);
  expect(await readdir(folder)).toContain('x.json');
});
