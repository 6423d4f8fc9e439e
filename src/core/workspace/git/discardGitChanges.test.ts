import { join } from 'node:path';
import { expect, test } from 'vitest';
import { repositoryWith } from '../../../../testing/gitRepository.ts';
import { operationEndedBy } from '../../../protocol/workspace/git.ts';
import { discardGitChanges } from './discardGitChanges.ts';
import { getGitChanges } from './gitChanges.ts';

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
      echo x > a; git rm -q folder/b; rm folder/c; echo x > new; echo x > added; git add added`,
    discard: ['a', 'folder/b', 'folder/c', 'new', 'added'],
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
    // Many disks find it by both names.
    name: 'a file whose name is only spelled anew',
    change: 'git mv a A',
    discard: ['A'],
    left: 'a: old, folder/b: old, folder/c: old',
  },
  {
    name: 'a file whose name is only spelled anew, and that is written anew',
    change: 'git mv a A; seq 50 > A; git add A',
    discard: ['a', 'A'],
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
    name: 'an added file whose folder is a link now, but nothing behind the link',
    change: 'mkdir x; echo x > x/b; git add x; rm -r x; ln -s folder x',
    discard: ['x', 'x/b'],
    left: 'a: old, folder/b: old, folder/c: old',
  },
  {
    name: 'a deleted folder together with the file that took its place',
    change: 'rm -r folder; echo x > folder',
    discard: ['folder', 'folder/b', 'folder/c'],
    left: 'a: old, folder/b: old, folder/c: old',
  },
  {
    name: 'what is staged of files that git doesn’t look at, but not what they hold',
    change: `
      echo x | tee a folder/b; git add .; git update-index --assume-unchanged a
      git update-index --skip-worktree folder/b; echo mine | tee a folder/b; rm folder/c`,
    discard: ['a', 'folder/b', 'folder/c'],
    left: 'a: mine, folder/b: mine, folder/c: old',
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

test.each(['', 'a'])('a file that was only taken out of git stays, ignored as “%s”', async ignored => {
  const { root, sh } = await repositoryWith({ a: 'old\n' });
  const takeOut = () =>
    sh(`git reset -q; git rm -q --cached a; echo mine > a; echo "${ignored}" > .git/info/exclude`);
  takeOut();
  expect((await discardGitChanges(root, ['a'])).entries).toMatchObject([{ status: 'Modified' }]);
  expect(sh('cat a')).toBe('mine\n');
  if (ignored) return;
  takeOut();
  const [deleted] = (await discardGitChanges(root, [], { takenOutPaths: ['a'] })).entries;
  expect(deleted).toMatchObject({ relativePath: 'a', status: 'Deleted' });
  takeOut();
  expect((await discardGitChanges(root, ['a'], { takenOutPaths: ['a'] })).entries).toEqual([]);
});

test('what is staged stays when unstaged changes are discarded', async () => {
  const { root, sh } = await repositoryWith({
    edited: '1\n',
    untouched: '1\n',
    gone: '1\n',
    old: 'many\nlines\n',
  });
  sh(`
    echo 2 > edited; echo 2 > added; git mv old moved; git add .; echo 3 | tee -a edited added moved > untouched
    rm gone; echo 3 > new; echo 3 > intended; git add --intent-to-add intended`);
  const staged = sh('git diff --cached');
  const paths = ['edited', 'added', 'moved', 'untouched', 'gone', 'new', 'intended'];
  const { entries } = await discardGitChanges(root, paths, { scope: 'unstaged' });
  expect(entries.map(entry => `${entry.indexStatus}${entry.workTreeStatus} ${entry.relativePath}`)).toEqual([
    'A  added',
    'M  edited',
    'R  moved',
  ]);
  expect(sh('git diff --cached')).toBe(staged);
  expect(sh('cat added edited gone moved untouched; ls')).toBe(
    '2\n2\n1\nmany\nlines\n1\nadded\nedited\ngone\nmoved\nuntouched\n',
  );
});

test.each(['Start', ''])('never deletes a repository inside this one, after a commit "%s"', async commit => {
  const { root, sh } = await repositoryWith(commit ? { a: '1\n' } : {});
  sh(`
    for name in own submodule; do
      git init -q $name; echo mine > $name/file; git -C $name add .; git -C $name commit -qm Mine
    done
    git clone -q --bare own 'bare one'; git init -q --bare empty
    git -C own worktree add -q ../worktree; git add submodule 2> /dev/null; echo x > new`);
  const { entries } = await getGitChanges(root);
  const after = await discardGitChanges(
    root,
    entries.map(entry => entry.relativePath),
  );
  expect(after.entries.map(entry => entry.relativePath)).not.toContain('new');
  for (const name of ['own', 'submodule', 'worktree', 'bare one']) {
    expect(sh(`git -C '${name}' show HEAD:file`)).toBe('mine\n');
  }
  expect(sh('git -C empty rev-parse --is-bare-repository')).toBe('true\n');
  expect(sh('cat own/file submodule/file worktree/file')).toBe('mine\n'.repeat(3));
});

test.each([
  { operation: 'merge', start: 'git merge -q theirs' },
  { operation: 'cherry-pick', start: 'git cherry-pick theirs' },
  { operation: 'revert', start: 'git revert --no-edit HEAD~1' },
  { operation: 'rebase', start: 'git rebase theirs' },
  { operation: 'am', start: 'git format-patch -1 theirs --stdout > ../patch; git am --3way ../patch' },
] as const)('ends a $operation with all of its changes', async ({ operation, start }) => {
  const { root, sh } = await repositoryWith({ 'sub/both': '1\n', outside: '1\n' });
  sh(`
    git switch -qc theirs; echo theirs > sub/both; echo theirs > sub/their; git add .; git commit -qm Theirs
    git switch -q main; echo ours > sub/both; git commit -qam Ours; echo more > sub/both; git commit -qam More`);
  const before = sh('git rev-parse HEAD; git branch --show-current');
  sh(`(${start}) > /dev/null 2>&1 || true`);
  const sub = join(root, 'sub');
  const changes = await getGitChanges(sub);
  expect(changes.operation).toBe(operation);
  expect(operationEndedBy(changes.entries, changes, 'uncommitted')).toBe(operation);
  expect(operationEndedBy(changes.entries.slice(1), changes, 'uncommitted')).toBeUndefined();
  const paths = changes.entries.map(entry => entry.relativePath);

  sh('echo mine > outside; git add outside');
  await expect(discardGitChanges(sub, paths, { ending: operation })).rejects.toThrow(
    '“outside” has changes, too',
  );
  expect((await getGitChanges(sub)).entries).toEqual(changes.entries);
  sh('git reset -q outside; git checkout -q outside');

  const after = await discardGitChanges(sub, paths, { ending: operation });
  expect(after).toMatchObject({ entries: [] });
  expect(after.operation).toBeUndefined();
  expect(sh('git rev-parse HEAD; git branch --show-current')).toBe(before);
});

test.each(['merge', 'rebase'] as const)('a %s also ends when a submodule has changes', async operation => {
  const { root, sh } = await repositoryWith({ a: '1\n', b: '1\n' });
  sh(`
    git -c protocol.file.allow=always submodule --quiet add ../project nested; git commit -qm Nested
    git switch -qc theirs; echo theirs | tee a new; git add .; git commit -qm Theirs
    git switch -q main; echo ours > a; git commit -qam Ours; echo mine | tee b nested/a; git config submodule.recurse true`);
  const before = sh('git rev-parse HEAD; git branch --show-current');
  sh(`git ${operation} --autostash theirs > /dev/null 2>&1 || true`);
  const { entries } = await getGitChanges(root);
  const paths = entries.map(entry => entry.relativePath);
  const discard = () => discardGitChanges(root, [...paths, 'b'], { ending: operation });
  await expect(discard()).rejects.toThrow('“nested” is a repository of its own');
  // Else the next commit would be the merge without their file.
  expect((await getGitChanges(root)).operation).toBeUndefined();
  expect(sh('git rev-parse HEAD; git branch --show-current')).toBe(before);
  // What git had set aside is back, and a second press must not take it.
  await expect(discard()).rejects.toThrow('has ended or gone on');
  expect(sh('git status --short --ignore-submodules; cat b nested/a')).toBe(' M b\nmine\nmine\n');
});

test('a merge whose changes are gone by now stays, with what was resolved, and the user is told', async () => {
  const { root, sh } = await repositoryWith({ a: '1\n' });
  sh(`
    git switch -qc theirs; echo theirs > a; git commit -qam Theirs
    git switch -q main; echo ours > a; git commit -qam Ours; git merge -q theirs > /dev/null || true
    git checkout --ours a 2> /dev/null; git add a`);
  await expect(discardGitChanges(root, ['a'], { ending: 'merge' })).rejects.toThrow('gone already');
  expect((await getGitChanges(root)).operation).toBe('merge');
});

test.each([
  ['cherry-pick', 'theirs~2..theirs'],
  ['revert', 'HEAD HEAD~2'],
] as const)('what a %s has committed before its conflict stays', async (operation, commits) => {
  const { root, sh } = await repositoryWith({ a: '1\n', b: '1\n' });
  sh(`
    git switch -qc theirs; for file in c a; do echo theirs > $file; git add .; git commit -qm Theirs; done
    git switch -q main; for text in 2 3; do echo $text > b; git commit -qam $text; done
    echo x > a; git commit -qam x; git ${operation} --no-edit ${commits} > /dev/null 2>&1 || true`);
  const before = sh('git log --format=%s%H');
  expect(before).not.toMatch(/^x/);
  const { entries } = await getGitChanges(root);
  const paths = entries.map(entry => entry.relativePath);
  expect(await discardGitChanges(root, paths, { ending: operation })).toEqual(
    expect.not.objectContaining({ operation }),
  );
  expect(sh('git log --format=%s%H; git status --short')).toBe(before);
});

test('a discard that git refuses is no success, and changes nothing', async () => {
  const { root, sh } = await repositoryWith({ a: 'old\n' });
  sh('echo new > a; echo added > b; git add b; touch .git/index.lock');
  for (const path of ['a', 'b']) {
    await expect(discardGitChanges(root, [path])).rejects.toThrow('index.lock');
  }
  expect(sh('cat a b')).toBe('new\nadded\n');
});

test('a file whose old version can’t be had at the moment stays as it is', async () => {
  const { root, sh } = await repositoryWith({
    '.gitattributes': '*.bin filter=large\n',
    'a 1.bin': 'old\n',
    b: 'old\n',
  });
  sh(`git config filter.large.clean cat; git config filter.large.smudge 'echo offline >&2; exit 1'; git config filter.large.required true
    for file in 'a 1.bin' b; do echo staged > "$file"; git add "$file"; echo new > "$file"; done`);
  const before = sh('git status --short; cat a*.bin b');
  for (const scope of ['uncommitted', 'unstaged'] as const) {
    await expect(discardGitChanges(root, ['a 1.bin', 'b'], { scope })).rejects.toThrow('offline');
    expect(sh('git status --short; cat a*.bin b')).toBe(before);
  }
  sh(`git config filter.large.smudge cat`);
  await discardGitChanges(root, ['a 1.bin', 'b'], { scope: 'unstaged' });
  expect(sh('cat a*.bin b')).toBe('staged\nstaged\n');
});

test('deletes the selected files of a repository without a commit', async () => {
  const { root, sh } = await repositoryWith({});
  sh('for file in a b c; do echo 1 > $file; done; git add a b; echo 2 > a');
  const { entries } = await discardGitChanges(root, ['a', 'c']);
  expect(entries.map(entry => entry.relativePath)).toEqual(['b']);
  expect(sh('ls')).toBe('b\n');
});

test.each([
  {
    discard: ['both', 'deleted by us', 'deleted by them', 'added', 'their name', 'old name', 'our name'],
    left: '',
  },
  {
    discard: ['deleted by us', 'edited'],
    left: 'AA added, UU both, UD deleted by them, DD old name, AU our name, UA their name',
  },
  {
    discard: ['both', 'old name', 'new'],
    left: 'AA added, UD deleted by them, DU deleted by us, M edited, AU our name, UA their name',
  },
])('discards $discard in a merge conflict', async ({ discard, left }) => {
  const { root, sh } = await repositoryWith({
    both: '1\n',
    'deleted by us': '1\n',
    'deleted by them': '1\n',
    'old name': 'many\nlines\n',
    edited: '1\n',
  });
  sh(`
    git switch -qc theirs; echo 2 > both; echo 2 > 'deleted by us'; git rm -q 'deleted by them'; echo 2 > added
    git mv 'old name' 'their name'; git add .; git commit -qm Theirs
    git switch -q main; echo 3 > both; git rm -q 'deleted by us'; echo 3 > 'deleted by them'; echo 3 > added
    git mv 'old name' 'our name'; git add .; git commit -qm Ours
    git merge theirs > /dev/null || true; echo 4 > edited; echo 4 > new`);
  const { entries } = await discardGitChanges(root, [...discard, ...(left ? [] : ['edited', 'new'])]);
  const remaining = entries.filter(entry => entry.relativePath !== 'new');
  expect(
    remaining
      .map(entry => `${(entry.indexStatus + entry.workTreeStatus).trim()} ${entry.relativePath}`)
      .join(', '),
  ).toBe(left);
  for (const path of discard) {
    const inCommit = sh(`git show 'HEAD:${path}' 2>/dev/null || echo none`);
    expect(sh(`cat '${path}' 2>/dev/null || echo none`), path).toBe(inCommit);
  }
});

// Each starts with the committed files old and folder/a. All of them are edited on both sides, where they are there.
const RENAMED = 'git mv old new; echo theirs >> new';
const EDITED = 'echo ours >> old';
test.each<{
  name: string;
  theirs?: string;
  ours?: string;
  start?: string;
  discard?: string;
  status: string;
  files?: string;
}>([
  { name: 'a file that the others have renamed', status: '' },
  { name: 'the same in a rebase', theirs: EDITED, ours: RENAMED, start: 'git rebase theirs', status: '' },
  { name: 'the same in a cherry-pick', start: 'git cherry-pick theirs', status: '' },
  {
    name: 'the same when changes come back from the stash',
    theirs: 'echo x > unrelated',
    start: `${RENAMED}; git stash -q; ${EDITED}; git commit -qam More; git stash pop`,
    ours: 'true',
    status: '',
  },
  {
    name: 'a file that both have renamed, as the last commit has it',
    ours: 'git mv old our; echo ours >> our',
    discard: 'our',
    status: 'UA new, DD old',
    files: 'folder/a new our',
  },
  {
    name: 'a file that was deleted here',
    ours: 'git rm -q old',
    status: '',
    files: 'folder/a',
  },
  {
    name: 'a file that came into a renamed folder',
    theirs: 'git mv folder renamed',
    ours: 'echo ours > folder/b',
    discard: 'renamed/b',
    status: 'R folder/a -> renamed/a',
    files: 'folder/b old renamed/a',
  },
  {
    name: 'a file that came into a renamed folder, and that the others have deleted',
    theirs: `git switch -q main; seq 50 > folder/b; git add .; git commit -qm More; git switch -qC theirs
      git rm -q folder/a; git mv folder renamed`,
    ours: 'git mv folder/a folder/c',
    discard: 'renamed/c',
    status: 'R folder/b -> renamed/b',
    files: 'folder/c old renamed/b',
  },
  {
    name: 'none of several equal ones',
    theirs: 'git mv folder renamed',
    ours: 'echo ours | tee folder/b > folder/c',
    discard: 'renamed/b',
    status: 'D folder/b, D folder/c, R folder/a -> renamed/a, AU renamed/c',
    files: 'old renamed/a renamed/c',
  },
  {
    name: 'a file of which the others have also made another one',
    theirs: `head -n 15 old > part; ${RENAMED}`,
    status: 'A part',
    files: 'folder/a old part',
  },
  {
    name: 'a conflict in its own place, and no equal file that the others have deleted',
    theirs: 'git rm -q folder/a; echo theirs >> old',
    ours: 'cp folder/a old',
    discard: 'old',
    status: 'D folder/a',
    files: 'old',
  },
  {
    name: 'a renamed file, but not a new one with its old name',
    start: 'git merge theirs; echo mine > old',
    status: 'M old',
  },
  {
    name: 'a renamed file, but not an ignored one with its old name',
    start: 'git merge theirs; echo mine > old; echo old > .git/info/exclude',
    status: 'M old',
  },
])(
  'discarding $name',
  async ({ theirs = RENAMED, ours = EDITED, start = 'git merge theirs', ...expected }) => {
    const { discard = 'new', status, files = 'folder/a old' } = expected;
    for (const scope of ['uncommitted', 'unstaged'] as const) {
      const old = Array.from({ length: 20 }, (_, line) => `${line}\n`).join('');
      const { root, sh } = await repositoryWith({ old, 'folder/a': 'old\n' });
      sh(`
      git switch -qc theirs; ${theirs}; git add .; git commit -qm Theirs
      git switch -q main; ${ours}; git add .; git commit -qm Ours --allow-empty; (${start}) > /dev/null 2>&1 || true`);
      await discardGitChanges(root, [discard], { scope });
      const after = sh('git status --short')
        .trim()
        .split('\n')
        .map(line => line.trim().replace('  ', ' '))
        .join(', ');
      expect(after, scope).toBe(status);
      expect(sh('find * -type f | sort').trim().replaceAll('\n', ' '), scope).toBe(files);
      if (status === 'M old') expect(sh('cat old')).toBe('mine\n');
    }
  },
);

test('a merge of nothing but a renamed file ends with its conflict', async () => {
  const { root, sh } = await repositoryWith({ old: 'many\nlines\nin\nit\n' });
  sh(`
    git switch -qc theirs; ${RENAMED}; git commit -qam Theirs
    git switch -q main; ${EDITED}; git commit -qam Ours; git merge theirs > /dev/null || true`);
  const changes = await getGitChanges(root);
  const conflict = changes.entries.filter(entry => entry.relativePath === 'new');
  // Else the next commit would still be the merge, without anything of theirs.
  expect(operationEndedBy(conflict, changes, 'unstaged')).toBe('merge');
  const after = await discardGitChanges(root, ['new'], { scope: 'unstaged', ending: 'merge' });
  expect(after).toEqual(expect.not.objectContaining({ operation: 'merge' }));
  expect(sh('git status --short; ls')).toBe('old\n');
});

test('a discarded submodule is back at its commit, and what was edited in it stays', async () => {
  const { home, root, sh } = await repositoryWith({ a: 'old\n' });
  sh(`
    git init -q ../library; cd ../library; echo 1 > file; git add .; git commit -qm 1; cd "$OLDPWD"
    git -c protocol.file.allow=always submodule --quiet add ${join(home, 'library')} nested; git commit -qm Nested
    cd nested; echo 2 > file; git commit -qam 2; cd ..; git add nested; echo new > a`);
  expect((await discardGitChanges(root, ['nested', 'a'])).entries).toEqual([]);
  expect(sh('cat nested/file a')).toBe('1\nold\n');

  sh('rm -r nested');
  expect((await discardGitChanges(root, ['nested'])).entries).toEqual([]);
  expect(sh('cat nested/file')).toBe('1\n');

  sh('git rm -q --cached nested; echo new > a');
  expect((await discardGitChanges(root, ['nested', 'nested/', 'a'])).entries).toEqual([]);
  expect(sh('cat nested/file')).toBe('1\n');

  // Whoever made the repository has named them.
  sh(`git config -f .gitmodules 'submodule.nested.update=!touch ../started #.path' x; git commit -qam Name`);
  sh('rm -r nested');
  expect((await discardGitChanges(root, ['nested'])).entries).toEqual([]);
  expect(sh('ls')).toBe('a\nnested\n');

  sh('echo mine > nested/file; echo new > a');
  await expect(discardGitChanges(root, ['nested', 'a'])).rejects.toThrow(
    '“nested” is a repository of its own',
  );
  expect(sh('cat nested/file a')).toBe('mine\nold\n');

  // On no branch, as submodules are after a clone.
  sh('cd nested; git switch -q --detach; git commit -qam Mine');
  await expect(discardGitChanges(root, ['nested'])).rejects.toThrow('its last commits are on no branch');
  expect(sh('git -C nested log -1 --format=%s')).toBe('Mine\n');

  // What comes back must not take the place of an ignored file.
  sh(`
    cd nested; git rm -q file; git commit -qm Gone; git branch gone
    echo file > "$(git rev-parse --git-path info/exclude)"; echo mine > file`);
  await expect(discardGitChanges(root, ['nested'])).rejects.toThrow('would be overwritten');
  expect(sh('cat nested/file')).toBe('mine\n');
});
