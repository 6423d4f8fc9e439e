/*
 * Runs expandTabMentions against real files in a scratch home, with a small stub in place of the
 * workspace services. Paths are resolved by the stub, but the type checks and line counts come
 * from the disk, so each test creates its files before it expands the mentions. The cases cover
 * the tags for files and folders, mentions that are dropped, a list too long to give in full, and
 * a count that is cut short.
 */
import { mkdir, truncate, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { processorTime } from '../../../../testing/processorTime.ts';
import { scratchHome } from '../../../../testing/scratchHome.ts';
import type { TabMention } from '../../../protocol/conversation/messages.ts';
import { listDir } from '../../tools/files/listDir.ts';
import { expandTabMentions } from './tabMentions.ts';

const workspace = {
  resolveWorkspacePath(root: string, path: string) {
    // This throw becomes a rejection of that one mention, which expandTabMentions turns into an
    // empty tag.
    if (path.startsWith('..')) throw new Error('Path is outside the workspace.');
    return join(root, path);
  },
  createIgnoreMatcher: async () => ({ isIgnored: () => false }),
  listDir: async (folder: string) => (folder.endsWith('empty') ? [] : ['a.ts', 'sub/']),
};

test.each<[string, Partial<TabMention>, string]>([
  ['a folder', { fullPath: 'src', fileName: 'src/' }, '<dir_list path="src">\n  a.ts\n  sub/\n</dir_list>'],
  ['an empty folder', { fullPath: 'empty' }, '<dir_list path="empty">\n\n</dir_list>'],
  [
    'a file that ends with a line break',
    { fileName: 'two.txt' },
    '<file_ref path="two.txt">lines:3</file_ref>',
  ],
  ['an empty file', { fileName: 'none.txt' }, '<file_ref path="none.txt">lines:1</file_ref>'],
  [
    'some lines of a file',
    { fileName: 'two.txt', range: '10-20' },
    '<file_ref path="two.txt">lines:11</file_ref>',
  ],
  [
    'an impossible range',
    { fileName: 'two.txt', range: '20-10' },
    '<file_ref path="two.txt">lines:3</file_ref>',
  ],
  ['a deleted file', { fileName: 'gone.txt' }, ''],
  ['a file outside the workspace', { fileName: '../out.txt' }, ''],
  ['nothing', {}, ''],
])('the agent is told of an attached file or folder: %s', async (_name, mention, tag) => {
  const root = await scratchHome();
  await mkdir(join(root, 'src'));
  await mkdir(join(root, 'empty'));
  // Two line feeds make three pieces, the last one empty, hence lines:3. The range 10-20 gives 20
  // - 10 + 1 = 11 without counting, while 20-10 gives 0 and falls back to the count.
  await writeFile(join(root, 'two.txt'), 'one\r\ntwo\n');
  await writeFile(join(root, 'none.txt'), '');
  // The second mention is there in every case, to show that a dropped one doesn't take its
  // neighbours with it.
  const mentions = [mention, { fileName: 'none.txt' }] as TabMention[];
  expect(await expandTabMentions(workspace, 'Hi', mentions, root)).toBe(
    ['Hi', tag, '<file_ref path="none.txt">lines:1</file_ref>'].filter(Boolean).join('\n\n'),
  );
});

test('the list of a folder with very many files leaves the conversation room for more', async () => {
  const root = await scratchHome();
  await mkdir(join(root, 'many'));
  // 2000 names of 200 characters make 400,000, well above the bound checked below, so the list has
  // to be cut.
  const names = Array.from({ length: 2000 }, (_, index) => `${index}`.padEnd(200, '-'));
  await Promise.all(names.map(name => writeFile(join(root, 'many', name), '')));
  const mentions = [{ fileName: 'many' }] as TabMention[];
  const told = await expandTabMentions({ ...workspace, listDir }, 'Hi', mentions, root);
  expect(told.length).toBeLessThan(210_000);
  expect(told).toMatch(/^Only the first \d+ names are listed\..*\n<\/dir_list>$/m);
});

test('a stopped turn stops the reading of a large file, and keeps it in the message', async () => {
  const root = await scratchHome();
  const size = 4 * 1024 ** 3;
  await writeFile(join(root, 'large.log'), '');
  // Growing the file fills it with zero bytes, none of which is a line feed, so the count stays at
  // 1.
  await truncate(join(root, 'large.log'), size);
  const started = processorTime();
  const told = await expandTabMentions(
    workspace,
    'Hi',
    [{ fileName: 'large.log' }] as TabMention[],
    root,
    AbortSignal.timeout(20),
  );
  expect(told).toBe('Hi\n\n<file_ref path="large.log">lines:1</file_ref>');
  // The text alone can't prove the stop, as a full read would also count 1; the processor time
  // can.
  expect(processorTime() - started).toBeLessThan(1000);
});
