/*
 * Builds a project full of links in a temporary folder and compares what `findRealPath` and
 * `resolvePath` answer with what the system does for the same path. The places are worked out
 * first, then a file is written through the path, and `realpath` tells where it came to lie.
 * Further cases cover paths that the system refuses, links that lead nowhere, and the names that
 * `resolvePath` keeps.
 */
import { mkdir, realpath, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { folderForTest } from '../../../../testing/folderForTest.ts';
import { findRealPath, resolvePath } from './realPath.ts';

async function projectWithLinks() {
  const home = await folderForTest({ 'project/src/a.ts': '', 'data/deep/b.txt': '' });
  const project = join(home, 'project');
  // Targets needn't exist when a link is made. A relative one starts at the link's own folder:
  // "notes" goes through "here" to the project, then up, and so names new.txt beside the project.
  const links: Record<string, string> = {
    here: '.',
    'src/up': '..',
    deep: join(home, 'data/deep'),
    notes: 'here/../new.txt',
    chain: 'deep/../notes',
    late: 'missing/../src/a.ts',
    circle: 'missing/../circle',
    ring: 'src/up/ring',
    '../data/notes': `${project}//src/./up/../../top.txt`,
  };
  for (const [path, target] of Object.entries(links)) await symlink(target, join(project, path));
  return { home, project };
}

// The fifty "../" climb to the root, where any further ones stay.
test.each([
  'src/a.ts',
  'new.txt',
  'here/here/new.txt',
  'here/../new.txt',
  'src/up/../new.txt',
  'deep/new.txt',
  'deep/../new.txt',
  'notes',
  'chain',
  'deep/../../project/here/../data/../new.txt',
  `${'../'.repeat(50)}tmp/../..//./$HOME/new.txt`,
])('a file written to "%s" comes to lie where it was expected', async path => {
  const { home, project } = await projectWithLinks();
  // Put together as text, since `join` would take out each ".." before any link is followed.
  const named = `${project}/${path.replace('$HOME', home)}`;
  const places = [await findRealPath(named), await findRealPath(await resolvePath('/', named))];
  await writeFile(named, '');
  const place = await realpath(named);
  expect(places).toEqual([place, place]);
});

test.each(['missing/../new.txt', 'src/a.ts/../new.txt', 'late/../new.txt', 'ring/../new.txt'])(
  'where the system refuses to go, as with "%s", finding the place fails, too',
  async path => {
    const { project } = await projectWithLinks();
    const named = `${project}/${path}`;
    await expect(writeFile(named, '')).rejects.toThrow();
    // The code is ENOENT even where the system reports another, as for ".." behind the file
    // src/a.ts.
    const missing = { code: 'ENOENT', message: expect.stringContaining('There is no folder') };
    await expect(findRealPath(named)).rejects.toMatchObject(missing);
    await expect(resolvePath(project, path)).rejects.toMatchObject(missing);
  },
);

test('a link that leads nowhere stands for itself', async () => {
  const { project } = await projectWithLinks();
  for (const name of ['late', 'circle', 'ring', 'ring/a']) {
    expect(await findRealPath(join(project, name))).toBe(join(project, name));
  }
});

test('links keep their names as long as no ".." stands behind them', async () => {
  const { home, project } = await projectWithLinks();
  const place = (path: string) => resolvePath(join(project, 'here'), path);
  expect(await place('deep/b.txt')).toBe(join(project, 'here/deep/b.txt'));
  expect(await place('src/../deep/b.txt')).toBe(join(project, 'here/deep/b.txt'));
  expect(await place('deep/../notes')).toBe(join(home, 'data/notes'));
  // Without this folder, ".." behind "new" would fail. The slash at the end of the path is kept.
  await mkdir(join(project, 'new'));
  expect(await place('new/../new/')).toBe(join(project, 'here/new/'));
});
