import { join } from 'node:path';
import { expect, test } from 'vitest';
import { repositoryWith } from '../../../testing/gitRepository.ts';
import { discardGitChanges } from './discardGitChanges.ts';

const NOT_SELECTED = 'which is not selected';

test('discards a file whose name looks like a pattern, and not those that match it', async () => {
  const { root, sh } = await repositoryWith({ 'a.txt': '1\n', 'b.txt': '1\n', '[ab].txt': '1\n' });
  sh('for file in *; do echo changed > "$file"; done');
  const { entries } = await discardGitChanges(root, ['[ab].txt', 'unknown']);
  expect(entries.map(entry => entry.relativePath)).toEqual(['a.txt', 'b.txt']);
  expect(sh('cat a.txt b.txt "[ab].txt"')).toBe('changed\nchanged\n1\n');
});

// Each starts with the committed files a, folder/b and folder/c, all of which hold "old", in the folder "sub".
test.each<{ name: string; change: string; discard: string[]; left?: string; fails?: string }>([
  {
    name: 'every kind of change',
    change: `
      echo x > a; git rm -q folder/b; rm folder/c; echo x > new; echo x > added; git add added
      git init -q nested; touch nested/file; git -C nested add .; git -C nested commit -qm x`,
    discard: ['a', 'folder/b', 'folder/c', 'new', 'added', 'nested/'],
    left: 'a: old, folder/b: old, folder/c: old',
  },
  {
    name: 'a renamed file, but not a new one with its old name',
    change: 'git mv a renamed; echo mine > a',
    discard: ['renamed'],
    left: 'a: mine, folder/b: old, folder/c: old',
  },
  {
    name: 'a renamed file, but not an ignored one with its old name',
    change: 'git mv a renamed; echo mine > a; echo a > ../.git/info/exclude',
    discard: ['renamed'],
    left: 'a: mine, folder/b: old, folder/c: old',
  },
  {
    name: 'a renamed file together with a new one of its old name',
    change: 'git mv a renamed; echo mine > a',
    discard: ['renamed', 'a'],
    left: 'a: old, folder/b: old, folder/c: old',
  },
  {
    name: 'a copy, but not the edits of its source',
    change: 'git config status.renames copies; cp a copy; git add copy; echo mine >> a; git add a',
    discard: ['copy'],
    left: 'a: old mine, folder/b: old, folder/c: old',
  },
  {
    name: 'a file that was moved into a folder of its own name',
    change: 'git mv a x; mkdir a; git mv x a/a',
    discard: ['a/a'],
    left: 'a: old, folder/b: old, folder/c: old',
  },
  {
    name: 'a deleted file where a folder with new files is now',
    change: 'rm a; mkdir a; echo mine > a/new',
    discard: ['a'],
    fails: NOT_SELECTED,
    left: 'a/new: mine, folder/b: old, folder/c: old',
  },
  {
    name: 'a deleted file where a folder with ignored files is now',
    change: 'rm a; mkdir a; echo mine > a/new; echo new > ../.git/info/exclude',
    discard: ['a'],
    fails: NOT_SELECTED,
    left: 'a/new: mine, folder/b: old, folder/c: old',
  },
  {
    name: 'a deleted file together with the folder that took its place',
    change: 'rm a; mkdir a; echo x > a/new; echo x > a/staged; git add a/staged',
    discard: ['a', 'a/new', 'a/staged'],
    left: 'a: old, folder/b: old, folder/c: old',
  },
  {
    name: 'a file deleted with its folder, where a new file is now',
    change: 'rm -r folder; echo mine > folder',
    discard: ['folder/b'],
    fails: NOT_SELECTED,
    left: 'a: old, folder: mine',
  },
  {
    name: 'a deleted folder together with the file that took its place',
    change: 'rm -r folder; echo x > folder',
    discard: ['folder', 'folder/b', 'folder/c'],
    left: 'a: old, folder/b: old, folder/c: old',
  },
])('discarding $name', async ({ change, discard, fails, left }) => {
  const { root, sh } = await repositoryWith({
    'sub/a': 'old\n',
    'sub/folder/b': 'old\n',
    'sub/folder/c': 'old\n',
  });
  sh(`cd sub; ${change}`);
  const discarded = discardGitChanges(join(root, 'sub'), discard);
  if (fails) await expect(discarded).rejects.toThrow(fails);
  else expect((await discarded).entries.filter(entry => discard.includes(entry.relativePath))).toEqual([]);
  const files = sh('cd sub; find . -type f | sort | while read file; do echo "$file:" $(cat "$file"); done');
  expect(files.trim().replaceAll('./', '').split('\n').join(', ')).toBe(left);
});

test('deletes the selected files of a repository without a commit', async () => {
  const { root, sh } = await repositoryWith({});
  sh('for file in a b c; do echo 1 > $file; done; git add a b; echo 2 > a');
  const { entries } = await discardGitChanges(root, ['a', 'c']);
  expect(entries.map(entry => entry.relativePath)).toEqual(['b']);
  expect(sh('ls')).toBe('b\n');
});
