/*
 * Runs the glob search on real folders whose files have fixed, rising times, so that both the
 * choice of files and their order can be compared exactly. The table covers how patterns and
 * target folders are read, and the last test covers the limit on results. Later names in a list
 * given to folderWith are newer and therefore come first in an answer.
 */
import { mkdir, rm, utimes, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { folderForTest } from '../../../../testing/folderForTest.ts';
import { globFileSearchHandler } from './globHandler.ts';

// "[id]" is tried both as a name and as a set of letters, so it finds app/[id] and app/i. The last
// three rows expect no note, because the handler returns before it searches; "gone/../src" counts
// as missing although src exists.
test.each([
  [{ glob_pattern: ' src/*.c ' }, ['lib/src/x.c', 'src/a.c']],
  [{ glob_pattern: '*.{c,h}', target_directory: 'src' }, ['src/lib/b.h', 'src/a.c']],
  [{ glob_pattern: 'a.{{c}}', target_directory: 'src' }, ['src/a.c']],
  [{ glob_pattern: '**/[xy].c' }, ['..cache/y.c', 'lib/src/x.c']],
  // A folder of this name would be ignored.
  [{ glob_pattern: '.eslint*' }, ['.eslintcache']],
  [{ glob_pattern: 'app/(auth)/*.ts' }, ['app/(auth)/a.ts']],
  [{ glob_pattern: '(auth)/**' }, ['app/(auth)/a.ts']],
  [{ glob_pattern: `*/{@(a)+!"|'$,x}/*` }, [`app/@(a)+!"|'$/a.ts`]],
  [{ glob_pattern: '/app/[id]/*.ts' }, ['app/[id]/a.ts', 'app/i/a.ts']],
  [{ glob_pattern: '*.c', target_directory: '..' }, []],
  [{ glob_pattern: '*.c', target_directory: 'gone' }, []],
  [{ glob_pattern: '*.c', target_directory: 'gone/../src' }, []],
])('%j finds %j, the newest first', async (args, files) => {
  const root = await folderWith([
    'src/a.c',
    'src/lib/b.h',
    'lib/src/x.c',
    '..cache/y.c',
    'out/x.c',
    'node_modules/x.c',
    '.orvanteel/x.c',
    '.eslintcache',
    'app/(auth)/a.ts',
    `app/@(a)+!"|'$/a.ts`,
    'app/i/a.ts',
    'app/[id]/a.ts',
  ]);
  await writeFile(join(root, '.gitignore'), 'out/');
  expect(await globFileSearchHandler(args, root)).toEqual({ files, truncated: false });
});

test('answers the 200 newest files', async () => {
  const names = Array.from({ length: 201 }, (_, index) => `${index}.c`);
  const root = await folderWith(names);
  const newest = names.slice(1).reverse();
  expect(await globFileSearchHandler({ glob_pattern: '*' }, root)).toEqual({
    files: newest,
    truncated: true,
  });
  // With exactly 200 files left the answer is the same, but no longer cut: only a 201st makes it
  // truncated.
  await rm(join(root, '0.c'));
  expect(await globFileSearchHandler({ glob_pattern: '*' }, root)).toEqual({
    files: newest,
    truncated: false,
  });
});

/** Each file a second newer than the one before it. */
async function folderWith(paths: string[]) {
  const root = await folderForTest();
  for (const [index, path] of paths.entries()) {
    await mkdir(dirname(join(root, path)), { recursive: true });
    await writeFile(join(root, path), '');
    // Set after writing, which would change the time again. The numbers are seconds.
    await utimes(join(root, path), 1e9 + index, 1e9 + index);
  }
  return root;
}
