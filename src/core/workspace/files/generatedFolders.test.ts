import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { repositoryWith } from '../../../../testing/gitRepository.ts';
import { listWorkspaceEntries } from './workspaceFiles.ts';
import { WorkspaceFileSearch } from '../search/workspaceFileSearch.ts';
import { searchWorkspaceText } from '../search/workspaceTextSearch.ts';
import { WorkspaceWatcher } from './workspaceWatcher.ts';

test('a folder called "build" is hidden where git ignores it, and nowhere else', async () => {
  const { root } = await repositoryWith({
    '.gitignore': '/dist\npackages/*/build\n',
    'build/own.txt': 'text',
    'packages/docs/coverage/own.txt': 'text',
  });
  const write = async (path: string) => {
    await mkdir(dirname(join(root, path)), { recursive: true });
    await writeFile(join(root, path), 'text');
  };
  for (const path of ['dist/made', 'packages/docs/build/made', 'node_modules/x/made']) await write(path);
  const names = async (folder: string) => (await listWorkspaceEntries(root, folder)).map(({ name }) => name);
  expect(await names('')).toEqual(['build', 'packages', '.gitignore']);
  expect(await names('packages/docs')).toEqual(['coverage']);
  const own = ['build/own.txt', 'packages/docs/coverage/own.txt'];
  expect((await searchWorkspaceText(root, 'text')).files.map(file => file.relativePath)).toEqual(own);
  const search = new WorkspaceFileSearch('no thread');
  onTestFinished(() => search.dispose());
  expect(await search.listPaths(root)).toEqual(['.gitignore', ...own]);

  const observed: string[] = [];
  const watcher = new WorkspaceWatcher(
    () => {},
    (_root, path) => observed.push(path.slice(root.length + 1)),
  );
  onTestFinished(() => watcher.closeAll());
  await watcher.watch(root);
  for (const path of ['dist/b', 'packages/docs/build/b', 'build/b', 'packages/docs/coverage/b'])
    await write(path);
  await vi.waitFor(() => expect(observed).toContain('packages/docs/coverage/b'));
  expect(observed).toContain('build/b');
  expect(observed.filter(path => /^dist|docs.build/.test(path))).toEqual([]);
});

test.each([
  ['a repository', 'echo "*" > ../.gitignore', 'lib/own.txt'],
  ['a folder without one', 'rm -r .git; echo "*" > ../.gitignore', 'lib/own.txt'],
  [
    'a folder that the repository of the home folder ignores',
    'mv .git ..; echo "*" > ../.gitignore',
    'lib/own.txt',
  ],
  [
    'a folder in which the repository of the home folder ignores all files',
    'mv .git ..; printf "*\\n!*/\\n!.bashrc\\n" > ../.gitignore',
    'lib/own.txt',
  ],
  ['a repository inside', 'echo lib/ > .gitignore; mkdir in; mv lib in; git init -q in', 'in/lib/own.txt'],
])('the rules of a folder further up hide nothing in %s', async (_, script, path) => {
  const { root, sh } = await repositoryWith({});
  sh(`mkdir lib; echo text > lib/own.txt; ${script}`);
  expect((await searchWorkspaceText(root, 'text')).files.map(file => file.relativePath)).toEqual([path]);
  const search = new WorkspaceFileSearch('no thread');
  onTestFinished(() => search.dispose());
  expect(await search.listPaths(root)).toContain(path);
});
