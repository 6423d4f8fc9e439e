/*
 * Checks the ignore rules against real .gitignore files that matcherFor puts into a folder for the
 * test. A table covers how single paths are judged, and separate tests cover the cost of
 * wildcards, files inside ignored folders and a .gitignore that can't be read.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { folderForTest } from '../../../../testing/folderForTest.ts';
import { processorTime } from '../../../../testing/processorTime.ts';
import { createIgnoreMatcher, ignoringFolders } from './ignore.ts';

/** Folders end in "/". */
test.each([
  {
    gitignore: '',
    ignored: [
      'a/node_modules/',
      'src/img/logo.png',
      '.env',
      '.env.local',
      'config/.env',
      'a/.ssh/id_x',
      'x.tar.gz',
    ],
    kept: ['node_modules', 'src/a.ts', 'env', 'a/id_x', 'png'],
  },
  {
    gitignore: '',
    ignored: ['.orvanteel/', '.orvanteel/plans/x', 'sub/.orvanteel/x'],
    kept: ['a.orvanteel/x'],
  },
  { gitignore: '*.log\r\n!keep.log\n!.env', ignored: ['a.log', '.env'], kept: ['keep.log', 'x/keep.log'] },
  { gitignore: '!keep.log\n*.log', ignored: ['keep.log'], kept: [] },
  { gitignore: '*\n!src/*.c', ignored: ['a', 'src/a.h', 'src/x/a.c', 'x/src/b.c'], kept: ['src/a.c'] },
  { gitignore: '/dist', ignored: ['dist', 'dist/'], kept: ['packages/a/dist'] },
  { gitignore: 'dist/', ignored: ['dist/', 'a/dist/'], kept: ['dist'] },
  { gitignore: 'docs/*.md', ignored: ['docs/a.md'], kept: ['docs/sub/a.md', 'x/docs/a.md'] },
  { gitignore: '**/tmp/cache', ignored: ['tmp/cache', 'a/tmp/cache'], kept: ['atmp/cache'] },
  { gitignore: 'a/**/b', ignored: ['a/x/b', 'a/x/y/b'], kept: ['a/b', 'a/x/bc', 'z/a/x/b'] },
  { gitignore: 'te?t**', ignored: ['test', 'a/text.c'], kept: ['te/t', 'test/a'] },
  { gitignore: '\\#notes\n# x\n\\!keep', ignored: ['#notes', '!keep'], kept: ['# x', 'x', 'keep'] },
  { gitignore: 'src/x', ignored: ['./src/x', 'src\\x', '/src/x'], kept: [] },
  { gitignore: '[Bb]in/\n*.py[cod]', ignored: ['Bin/', 'x/bin/', 'x/a.pyc'], kept: ['bin', 'a.py', 'a.pyx'] },
  { gitignore: 'a[!0-9]\n/x/[^b]', ignored: ['ab', 'x/a'], kept: ['a1', 'a/', 'x/b', 'x/'] },
  { gitignore: '[abc\n{a,b}', ignored: ['[abc', '{a,b}'], kept: ['a', 'b'] },
])('the .gitignore $gitignore ignores $ignored, but not $kept', async ({ gitignore, ignored, kept }) => {
  const ignore = await matcherFor(gitignore);
  // The "/" at the end only tells the test that a folder is meant: "dist/" is asked as ("dist",
  // true), "dist" as ("dist", false).
  const isIgnored = (path: string) => ignore.isIgnored(path.replace(/\/$/, ''), path.endsWith('/'));
  // Filtering both lists in one go checks both directions: a path missing from the ignored ones
  // fails, and so does a kept one that slips in.
  expect([...ignored, ...kept].filter(isIgnored)).toEqual(ignored);
});

// Neither path name holds a "b", which both patterns need at their end. A matcher that goes back
// would try a huge number of ways to share 200 signs among 30 wildcards before it gave up.
test('a pattern full of wildcards costs no more than others', async () => {
  const ignore = await matcherFor(`${'*a'.repeat(30)}b\n${'**a/'.repeat(30)}b`);
  const start = processorTime();
  expect(ignore.isIgnored(`${'a'.repeat(200)}/${'a'.repeat(200)}`, false)).toBe(false);
  expect(processorTime() - start).toBeLessThan(5000);
});

// "!out/a" brings back the path itself, but its folder is judged first and stays ignored. The last
// "out" is asked as a file, so "out/", which is for folders, leaves it alone.
test('what lies in an ignored folder is ignored as well', async () => {
  const isIgnored = ignoringFolders(await matcherFor('out/\n!out/a'));
  expect(['out/a', 'x/out/b/c', '.git/config', 'x/b', 'out'].filter(isIgnored)).toEqual([
    'out/a',
    'x/out/b/c',
    '.git/config',
  ]);
});

test('a .gitignore that cannot be read is an error', async () => {
  const root = await folderForTest();
  // A folder of that name exists but can't be read as a file, so the error isn't the one for a
  // missing file, which would count as no patterns.
  await mkdir(join(root, '.gitignore'));
  await expect(createIgnoreMatcher(root)).rejects.toThrow('EISDIR');
});

async function matcherFor(gitignore: string) {
  return createIgnoreMatcher(await folderForTest({ '.gitignore': gitignore }));
}
