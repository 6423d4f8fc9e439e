/*
 * Takes one mark file through its states: absent, written by this machine, written by another, and
 * no longer renewed.
 */
import { utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { folderForTest } from '../../../testing/folderForTest.ts';
import { isOpenElsewhere, markOpen } from './openMark.ts';

test('a profile is taken as long as another machine shows that it has it open', async () => {
  const mark = join(await folderForTest(), 'open');
  expect(await isOpenElsewhere(mark)).toBe(false);
  await markOpen(mark);
  expect(await isOpenElsewhere(mark)).toBe(false);
  await writeFile(mark, 'another-machine');
  expect(await isOpenElsewhere(mark)).toBe(true);
  // A minute is beyond the 40 seconds that a mark may go without renewal.
  const longAgo = new Date(Date.now() - 60_000);
  await utimes(mark, longAgo, longAgo);
  expect(await isOpenElsewhere(mark)).toBe(false);
});
