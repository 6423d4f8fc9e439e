/*
 * Puts real git repositories into a wanted state with shell scripts and checks what the functions
 * for changes, diffs, staging, committing, switching and syncing make of them. Most tests get a
 * folder `root` and a shell function `sh` from `repositoryWith`, run a script, call the function
 * under test and compare its result with plain git output or with a fresh `getGitChanges`. Steps
 * within a test build on each other, so their order matters: a later expectation often relies on
 * what an earlier one staged, committed or had refused. Scripts that provoke a conflict end in `||
 * true`, because git exits with an error there.
 */
import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { repositoryWith } from '../../../../testing/gitRepository.ts';
import { commitGitChanges, switchGitBranch, updateGitIndex } from './gitActions.ts';
import { getGitChanges } from './gitChanges.ts';
import { getGitFileDiff } from './gitFileDiff.ts';
import { syncGitBranch } from './pushAndPull.ts';

/**
 * Turns each entry into one line: index status, work tree status, path, status, then the staged
 * counts before the unstaged ones. A file with one line staged and another one added since reads
 * 'MM both.txt: Modified, +1 -0, +1 -0'. The word 'binary' takes the place of counts where lines
 * mean nothing.
 */
const summary = async (workspaceRoot: string) =>
  (await getGitChanges(workspaceRoot)).entries.map(
    ({ indexStatus, workTreeStatus, relativePath, status, stagedStats, unstagedStats }) =>
      `${indexStatus}${workTreeStatus} ${relativePath}: ${status}, ` +
      [stagedStats, unstagedStats]
        .map(({ additions, deletions, binary }) => (binary ? 'binary' : `+${additions} -${deletions}`))
        .join(', '),
  );

test('lists the changes below the workspace with their line counts', async () => {
  // The six lines of old.txt let git still see a rename after one more is added. `moved in.txt`
  // and `outside.txt` start outside `sub`, the folder that is asked about.
  const { root, sh } = await repositoryWith({
    'sub/old.txt': 'a\nb\nc\nd\ne\nf\n',
    'sub/both.txt': '1\n',
    'sub/gone.txt': '1\n2\n',
    'sub/odd\tname "é".txt': '1\n',
    'sub/picture': '\0',
    'moved in.txt': 'x\ny\nz\n',
    'outside.txt': '1\n',
  });
  // JavaScript resolves the single backslashes first, so the shell gets a real tab and real line
  // breaks, while the doubled ones reach `printf` as escapes and become zero bytes there.
  sh(`
    echo more >> outside.txt
    git mv "moved in.txt" sub/
    cd sub
    git mv old.txt new.txt && echo g >> new.txt && git add .
    echo 2 >> both.txt && git add both.txt && echo 3 >> both.txt
    rm gone.txt
    echo 2 >> "$(printf 'odd\tname "é".txt')"
    printf '\\0\\0' > picture
    printf 'a\nb' > untracked.txt
    : > empty.txt
    ln -s both.txt link
    git init -q nested && touch nested/file && git -C nested add . && git -C nested commit -qm x
  `);
  // The renamed file counts as a whole, seven lines in and six out, though only `g` is new. The
  // link counts one line, which is the path it points to, and `a\nb` counts two although its last
  // line has no end. The file that came from outside the workspace is Added, not Renamed, and
  // outside.txt is missing.
  expect(await summary(join(root, 'sub'))).toEqual([
    'MM both.txt: Modified, +1 -0, +1 -0',
    '?? empty.txt: Untracked, +0 -0, +0 -0',
    ' D gone.txt: Deleted, +0 -0, +0 -2',
    '?? link: Untracked, +0 -0, +1 -0',
    'A  moved in.txt: Added, +3 -0, +0 -0',
    '?? nested/: Untracked, +0 -0, +0 -0',
    'R  new.txt: Renamed, +7 -6, +0 -0',
    ' M odd\tname "é".txt: Modified, +0 -0, +1 -0',
    ' M picture: Modified, +0 -0, binary',
    '?? untracked.txt: Untracked, +0 -0, +2 -0',
  ]);
  // Only the rename within the workspace has a previous path; `moved in.txt` gets none, as its old
  // place lies outside.
  const { entries } = await getGitChanges(join(root, 'sub'));
  expect(entries.flatMap(({ previousPath }) => previousPath ?? [])).toEqual(['old.txt']);
});

test('finds among thousands of new files those that were written again', async () => {
  const names = Array.from({ length: 1500 }, (_, index) => `${index}.txt`);
  const { root } = await repositoryWith({});
  for (const name of names) await writeFile(join(root, name), 'a\n');
  const countsOf = async () => {
    const { entries } = await getGitChanges(root);
    return new Map(entries.map(({ relativePath, unstagedStats }) => [relativePath, unstagedStats.additions]));
  };
  const before = new Map(names.map(name => [name, 1]));
  // What was written a moment ago isn't remembered yet.
  await delay(100);
  // The result is dropped on purpose: this call gives the counts a chance to be remembered, so
  // that the next one is checked with them in place.
  await countsOf();
  expect(await countsOf()).toEqual(before);
  // Two bytes as before, but two lines instead of one, so the size alone can't give the change
  // away.
  await writeFile(join(root, '7.txt'), '\n\n');
  await rm(join(root, '8.txt'));
  before.delete('8.txt');
  // `set` returns the same map, so this expects every count as it was, except 2 for 7.txt and no
  // entry for 8.txt.
  expect(await countsOf()).toEqual(before.set('7.txt', 2));
});

test('counts the lines of a new file anew when it was written again, and only then', async () => {
  const { root } = await repositoryWith({});
  const path = join(root, 'new.txt');
  const additions = async () => (await getGitChanges(root)).entries[0]!.unstagedStats.additions;
  for (let turn = 0; turn < 10; turn++) {
    // Equally long, and often within one step of the disk's clock.
    await writeFile(path, 'a\nb\n');
    expect(await additions()).toBe(2);
    await writeFile(path, 'abc\n');
    expect(await additions()).toBe(1);
  }
  // The rest measures reads through `/proc`, which other systems don't have.
  if (process.platform !== 'linux') return;
  // The file is nothing but line ends, so this number is both its lines and its bytes.
  const size = 30_000_000;
  await writeFile(path, '\n'.repeat(size));
  // Tells how many bytes this process read during one count. Reading the file again would add at
  // least `size` to the difference.
  const bytesRead = async () => {
    const before = await readSoFar();
    expect(await additions()).toBe(size);
    return (await readSoFar()) - before;
  };
  // Early rounds may still read the whole file, since a fresh count isn't remembered at once. The
  // test passes as soon as one round gives the right count without reading that much.
  await vi.waitFor(async () => expect(await bytesRead()).toBeLessThan(size), 5000);
});

/** By this process. */
const readSoFar = async () => Number(/rchar: (\d+)/.exec(await readFile('/proc/self/io', 'utf8'))![1]);

test('lists a conflict, and tells where there is no repository or no git', async () => {
  const { home, root, sh } = await repositoryWith({ 'a.txt': '1\n' });
  sh(`
    git switch -qc other && echo 2 > a.txt && git commit -qam two
    git switch -q main && echo 3 > a.txt && git commit -qam three
    git merge -q other || true
  `);
  expect((await getGitChanges(root)).entries).toMatchObject([{ relativePath: 'a.txt', status: 'Conflict' }]);
  // A folder without a repository is an ordinary answer with no `error`, unlike the missing git
  // below.
  expect(await getGitChanges(home)).toEqual({ isRepository: false, branches: [], entries: [] });
  // With this search path no git can be found, though the repository itself is still there.
  vi.stubEnv('PATH', 'relative/folder');
  expect(await getGitChanges(root)).toMatchObject({ isRepository: false, error: 'Git is not installed.' });
});

test('shows the diff of each scope, and the text of a new file', async () => {
  // Taken as a pattern, `[a].txt` also matches a.txt, which gets a staged line `two` as well. A
  // diff that didn't take the name literally would show `+two` twice.
  const { root, sh } = await repositoryWith({ 'sub/[a].txt': 'one\n', 'sub/a.txt': 'one\n' });
  sh(
    `cd sub; echo two >> a.txt; echo two >> "[a].txt"; git add .; echo three >> "[a].txt"; echo new > new.txt
    git init -q part; git -C part commit -q --allow-empty -m One`,
  );
  const workspace = join(root, 'sub');
  // Keeps the added and removed lines made of one word. Headers such as `+++ b/…` drop out,
  // because a word character has to follow the first sign.
  const changedLines = async (path: string, scope?: 'staged' | 'unstaged') =>
    (await getGitFileDiff(workspace, path, scope)).diff.match(/^[+-]\w+$/gm);
  expect(await changedLines('[a].txt')).toEqual(['+two', '+three']);
  expect(await changedLines('[a].txt', 'staged')).toEqual(['+two']);
  expect(await changedLines('[a].txt', 'unstaged')).toEqual(['+three']);
  // A new file has no earlier side, so its plain text stands in for the diff. The leading `./` is
  // gone from the path, and without a given scope the answer is for 'uncommitted'.
  expect(await getGitFileDiff(workspace, './new.txt')).toEqual({
    relativePath: 'new.txt',
    diff: 'new\n',
    kind: 'untracked',
    scope: 'uncommitted',
    truncated: false,
  });
  expect((await getGitFileDiff(workspace, 'part/')).diff).toContain('a repository of its own');
  await expect(getGitFileDiff(workspace, '../outside.txt')).rejects.toThrow('Path is outside the workspace.');
});

test('a conflict can be read in each scope, and a change of line ends is told as that', async () => {
  const { root, sh } = await repositoryWith({
    'a.txt': '1\n',
    'gone.txt': '1\n',
    'ends.txt': 'a\nb\n',
    'last.txt': 'a\n',
  });
  // a.txt is changed on both branches, while gone.txt is deleted on one and changed on the other,
  // so no conflict marks can be written into it. The last line then changes only line ends:
  // ends.txt gets carriage returns, last.txt loses its final line break.
  sh(`
    git switch -qc other && echo 2 > a.txt && git rm -q gone.txt && git commit -qam two
    git switch -q main && echo 3 > a.txt && echo 3 > gone.txt && git commit -qam three; git merge -q other || true
    printf 'a\\r\\nb\\r\\n' > ends.txt; printf a > last.txt`);
  for (const scope of ['uncommitted', 'staged', 'unstaged'] as const) {
    const { diff } = await getGitFileDiff(root, 'a.txt', scope);
    // Our single line stands against the five of the work tree: the opening mark, `3`, the
    // divider, `2` and the closing mark. The scope makes no difference here.
    expect(diff).toMatch(/^@@ -1 \+1,5 @@$/m);
    expect((await getGitFileDiff(root, 'gone.txt', scope)).diff).toContain('This file has conflicts.');
  }
  for (const path of ['ends.txt', 'last.txt']) {
    expect((await getGitFileDiff(root, path)).diff).toBe('Only the ends of lines have changed.');
  }
});

// Each script runs after `a` was renamed to `b`. In the third, the old path `a` has become a
// folder holding the moved file and a copy of it, so git would take the bare name `a` to mean both
// of them. The diff still has to show the line added to `a/b`.
test.each([
  ['its changes only', 'sed -i s/^7$/seven/ b', / 6\n-7\n\+seven\n$/],
  ['that its name alone has changed', 'true', /^Only the name has changed\.$/],
  ['them also beside its likeness', 'mkdir a; mv b a/b; cp a/b a/c; git add .; echo x >> a/b', /^\+x$/m],
])('of a file that was moved, one reads %s', async (_what, script, expected) => {
  const { root, sh } = await repositoryWith({ a: '1\n2\n3\n4\n5\n6\n7\n' });
  sh(`git mv a b; ${script}`);
  // The old path has to be handed on with the new one; it is what lets the diff compare against
  // the file before its move.
  const moved = (await getGitChanges(root)).entries.find(entry => entry.previousPath)!;
  const { diff } = await getGitFileDiff(root, moved.relativePath, 'uncommitted', moved.previousPath);
  expect(diff).toMatch(expected);
});

test('tells of staged files outside the workspace, which the next commit takes along', async () => {
  // `sub2` begins with the same letters as `sub`, so comparing paths without the slash would count
  // b.txt as inside the workspace.
  const { root, sh } = await repositoryWith({ 'sub/a.txt': '1\n', 'sub2/b.txt': '1\n' });
  sh('echo 2 | tee sub/a.txt > sub2/b.txt; git add .');
  expect(await getGitChanges(join(root, 'sub'))).toMatchObject({ stagedElsewhere: 1, entries: [{}] });
  // Seen from the root nothing lies elsewhere, and then the property is left out rather than being
  // 0.
  expect(await getGitChanges(root)).not.toHaveProperty('stagedElsewhere');
});

test('commits what is staged, or everything in the workspace', async () => {
  const { root, sh } = await repositoryWith({ 'a.txt': '1\n', 'sub/b.txt': '1\n' });
  // A commit that can't be made resolves with `ok: false` and the current changes; it doesn't
  // throw.
  const nothing = await commitGitChanges(root, { message: 'x', stageAll: false });
  expect(nothing).toMatchObject({ ok: false, changes: { isRepository: true } });
  expect(nothing.error).toContain('nothing to commit');
  expect(await commitGitChanges(root, { message: '  ', stageAll: true })).toMatchObject({
    ok: false,
    error: 'Write a commit message first.',
    changes: { isRepository: true },
  });

  sh('echo 2 >> a.txt; echo 2 >> sub/b.txt; echo new > sub/c.txt');
  // Once trimmed, the message starts with a dash and must still arrive as text, not as an option
  // for git. "Everything" ends at the workspace: c.txt is new and goes in, while a.txt above `sub`
  // stays modified.
  const committed = await commitGitChanges(join(root, 'sub'), { message: ' -m odd\n\nWhy ', stageAll: true });
  expect(committed).toMatchObject({ ok: true, subject: '-m odd', changes: { entries: [] } });
  expect(committed.hash).toBe(sh('git rev-parse --short HEAD').trim());
  expect(await summary(root)).toEqual([' M a.txt: Modified, +0 -0, +1 -0']);
});

test('a refused commit of everything leaves the index as it was, and the next one takes what is there then', async () => {
  const { root, sh } = await repositoryWith({ 'a.txt': '1\n', 'gone.txt': '1\n' });
  // The hook refuses a commit while the staged diff contains `secret`. The index also holds a file
  // marked with `--intent-to-add`, a state of its own that has to survive the refusal.
  sh(`
    echo secret >> a.txt; rm gone.txt; printf new | tee 'ü new.txt' > 'ü soon.txt'
    git add --intent-to-add 'ü soon.txt'
    printf '#!/bin/sh\n! git diff --cached | grep -q secret' > .git/hooks/pre-commit; chmod +x .git/hooks/pre-commit`);
  const before = await summary(root);
  expect(await commitGitChanges(root, { message: 'x', stageAll: true })).toMatchObject({ ok: false });
  // Staging everything was needed for the attempt, but none of it may remain: the statuses and
  // counts equal those from before.
  expect(await summary(root)).toEqual(before);
  sh('echo 2 > a.txt');
  const { changes } = await commitGitChanges(root, { message: 'x', stageAll: true });
  expect(changes!.entries).toEqual([]);
  // HEAD has the later text `2`, and three files are tracked: a.txt and the two new ones, with
  // gone.txt removed.
  expect(sh('git show HEAD:a.txt; git ls-files | wc -l')).toBe('2\n3\n');
});

test.each([
  ['cherry-pick', 'git cherry-pick other~2 other~1 other'],
  ['revert', 'git revert --no-edit HEAD~1 HEAD~2'],
])('a %s of several commits isn’t over with the first', async (operation, start) => {
  // The last commit, `mine`, makes the first step collide with the file's content, so git stops
  // with further steps waiting.
  const { root, sh } = await repositoryWith({ a: '1\n' });
  sh(`
    for text in 2 3 4; do echo $text > a; git commit -qam $text; done; git branch other
    echo mine > a; git commit -qam Mine; ${start} > /dev/null 2>&1 || true`);
  expect(await getGitChanges(root)).toMatchObject({ operation, hasMoreSteps: true });
  sh('echo resolved > a; git commit -qam Resolved');
  // A plain commit finishes the current step but not the sequence, which then waits without a
  // conflict. Continuing runs into the next conflict, and the operation bears its bare name again.
  expect((await getGitChanges(root)).operation).toBe(`paused ${operation}`);
  sh(`git ${operation} --continue > /dev/null 2>&1 || true`);
  expect((await getGitChanges(root)).operation).toBe(operation);
});

test('a commit names the file that still has a conflict', async () => {
  const { root, sh } = await repositoryWith({ 'ä.txt': '1\n' });
  sh(`
    git switch -qc other && echo 2 > ä.txt && git commit -qam two
    git switch -q main && echo 3 > ä.txt && git commit -qam three; git merge -q other || true`);
  for (const stageAll of [true, false]) {
    const { error, changes } = await commitGitChanges(root, { message: 'x', stageAll });
    // By default git prints such a name with its bytes escaped, so this also checks that it
    // arrives readable. The entry stays a conflict even with `stageAll`, since staging the file
    // would have declared it resolved.
    expect(error).toContain('“ä.txt” has conflicts');
    expect(changes!.entries).toMatchObject([{ status: 'Conflict' }]);
  }
});

test('names the resolved files in which marks of the conflict still stand', async () => {
  const { root, sh } = await repositoryWith({ 'sub/left.md': '1\n', 'sub/ä.md': '1\n', 'sub/git.md': '1\n' });
  const marked = async () =>
    (await getGitChanges(join(root, 'sub'))).entries
      .filter(({ hasConflictMarks }) => hasConflictMarks)
      .map(({ relativePath }) => relativePath);
  // Two files must not be named: left.md was in conflict, but its `=======` only underlines a
  // heading, and git.md holds a mark without ever having been in conflict. The forced colors put
  // control codes into git's output wherever they aren't turned off.
  sh(`git config --global color.ui always
    git switch -qc other && cd sub && echo 2 > left.md && echo 2 > ä.md && git commit -qam two
    git switch -q main && echo 3 > left.md && echo 3 > ä.md && git commit -qam three; git merge -q other || true
    printf 'Changes\n=======\n' > left.md; printf '<<<<<<< HEAD\n' > git.md; git add left.md git.md`);
  // ä.md is full of marks but still unresolved, so it doesn't count yet; staging it is what makes
  // it resolved.
  expect(await marked()).toEqual([]);
  await updateGitIndex(join(root, 'sub'), 'stage', ['ä.md']);
  expect(await marked()).toEqual(['ä.md']);
  // What is mended counts once it is staged.
  sh('echo 4 > sub/ä.md');
  expect(await marked()).toEqual(['ä.md']);
  sh('git add .');
  expect(await marked()).toEqual([]);
});

test('unstages both paths of a renamed file, also of one from outside the workspace', async () => {
  const { root, sh } = await repositoryWith({
    'sub/old': 'many\nlines\n',
    outside: 'other\nlines\n',
    deleted: '1\n',
  });
  sh('git mv sub/old sub/new; git mv outside sub/inside; git rm -q deleted');
  // Only the new names are given. Their old paths, `sub/old` and `outside`, have to return to the
  // index too, or their deletions would stay staged.
  await updateGitIndex(join(root, 'sub'), 'unstage', ['new', 'inside']);
  // The deletion nobody selected is still staged, and the listing below shows that the moved files
  // keep their new places on disk.
  expect(sh('git diff --cached --name-status')).toBe('D\tdeleted\n');
  expect(sh('ls . sub')).toBe('.:\nsub\n\nsub:\ninside\nnew\n');
});

test('stages and unstages the selected files only, however many', async () => {
  const { root, sh } = await repositoryWith({});
  // The names add up to over 60,000 characters, more than one command line holds on Windows. Cut
  // at the first space, each would leave `[ab]`, a pattern for the files `a` and `b`, which must
  // stay unstaged.
  const paths = Array.from({ length: 900 }, (_, index) => `[ab] ${'long name '.repeat(6)}${index}.txt`);
  await Promise.all(['a', 'b', ...paths].map(path => writeFile(join(root, path), '1\n')));
  // The first path comes twice, which must do no harm.
  const staged = await updateGitIndex(root, 'stage', [...paths, paths[0]!, '']);
  expect(staged.entries.filter(entry => !entry.staged).map(entry => entry.relativePath)).toEqual(['a', 'b']);

  // One that was edited since it was staged, before there is any commit.
  await writeFile(join(root, paths[0]!), '2\n');
  // Without a commit there is no HEAD to go back to, so unstaging has to take the entries out of
  // the index, even where the file on disk no longer matches what was staged.
  const unstaged = await updateGitIndex(root, 'unstage', paths);
  expect(unstaged.entries.some(entry => entry.staged)).toBe(false);
  sh('git commit -q --allow-empty -m x');
  // The same once more now that HEAD exists: `b` stays staged when only `a` is taken back.
  await updateGitIndex(root, 'stage', ['a', 'b']);
  expect((await updateGitIndex(root, 'unstage', ['a'])).entries.filter(entry => entry.staged)).toMatchObject([
    { relativePath: 'b' },
  ]);
});

test('stages the others when some have gone, are staged already or cannot be read', async () => {
  const { root, sh } = await repositoryWith({ 'deleted.txt': '1\n', 'removed.txt': '1\n' });
  sh('git rm -q removed.txt; rm deleted.txt; echo other > new.txt');
  const stage = async (...paths: string[]) =>
    (await updateGitIndex(root, 'stage', paths)).entries.map(entry => entry.indexStatus);
  // A path that exists nowhere is passed over. The statuses follow the order of paths: deleted.txt
  // is missing but unstaged, new.txt is untracked, removed.txt is staged.
  expect(await stage('gone.txt')).toEqual([' ', '?', 'D']);
  expect(await stage('gone.txt', 'removed.txt', 'deleted.txt', 'new.txt')).toEqual(['D', 'A', 'D']);

  sh(
    'git commit -qm x; mkdir folder; touch folder/file; git add .; git commit -qm x; rm -r folder; ln -s . folder',
  );
  // `folder` is now a link, so `folder/file` lies behind it, where git refuses to add. It is
  // staged as a deletion and the link as a new file.
  expect(await stage('folder', 'folder/file')).toEqual(['A', 'D']);

  // Git can't take up a repository without any commit.
  sh('git init -q empty; touch empty/x last.txt');
  // Such long names don't fit into one call of git.
  const longNames = Array.from({ length: 110 }, (_, index) => `${index}`.padStart(200, '0'));
  sh(`touch ${longNames.join(' ')}`);
  // The repository that fails comes first and last.txt last, so they fall into different calls.
  // The error is reported, but only after the remaining files were staged.
  await expect(stage('empty/', ...longNames, 'last.txt')).rejects.toThrow('empty');
  expect(sh('git diff --cached --name-only')).toContain('last.txt');
});

test('switches branches only where no file would be lost', async () => {
  const { root, sh } = await repositoryWith({ 'a.txt': '1\n' });
  // On `main` the file `settings` is ignored, and git by default overwrites ignored files without
  // a word when it switches to a branch that has them.
  sh(`
    git switch -qc other && echo shared > settings && git add . && git commit -qm settings
    git switch -q main && echo settings > .git/info/exclude && echo mine > settings
  `);
  await expect(switchGitBranch(root, 'other')).rejects.toThrow('would be overwritten');
  expect(sh('cat settings')).toBe('mine\n');
  sh('rm settings; touch new');
  // One untracked file is enough for a refusal, even though `other` has no file of that name.
  await expect(switchGitBranch(root, 'other')).rejects.toThrow('Nothing was changed.');
  await expect(switchGitBranch(root, 'none')).rejects.toThrow('does not exist locally');
  // The name now stands for a tag as well as a branch, and the branch has to win.
  sh('rm new; git tag other');
  expect(await switchGitBranch(root, 'other')).toMatchObject({ currentBranch: 'other', entries: [] });

  // Nobody would find these commits again.
  sh('git switch -q --detach; git commit -q --allow-empty -m mine');
  await expect(switchGitBranch(root, 'main')).rejects.toThrow('The last commits are on no branch');
  // With a branch pointing at them the commits can be found again, so the same switch goes
  // through.
  sh('git branch kept');
  expect(await switchGitBranch(root, 'main')).toMatchObject({ currentBranch: 'main' });
});

test('publishes, pushes and pulls, and says why it could not', async () => {
  const { root, sh } = await repositoryWith({ 'a.txt': '1\n' });
  const refused = await syncGitBranch(root, 'push');
  expect(refused).toMatchObject({ ok: false, changes: { currentBranch: 'main', ahead: 0, behind: 0 } });
  expect(refused.error).toContain('No configured push destination');

  sh(`git init -q --bare ../remote && git remote add origin ../remote`);
  // Publishing also sets the upstream, which the counts of `ahead` and `behind` and the later
  // pulls rely on.
  expect(await syncGitBranch(root, 'publish')).toMatchObject({
    ok: true,
    changes: { upstreamBranch: 'origin/main', defaultBranch: 'main' },
  });
  sh(`
    git clone -q ../remote ../colleague && cd ../colleague
    echo theirs > theirs && git add . && git commit -qm theirs && git push -q
  `);
  expect((await syncGitBranch(root, 'fetch')).changes).toMatchObject({ ahead: 0, behind: 1 });
  // An ignored file is in the way of the one that arrives, so a plain merge could replace it
  // silently. The pull has to refuse and leave `mine` in place.
  sh('echo theirs > .git/info/exclude; echo mine > theirs');
  expect(await syncGitBranch(root, 'pull')).toMatchObject({
    ok: false,
    error: expect.stringContaining('would be overwritten'),
  });
  expect(sh('cat theirs')).toBe('mine\n');
  sh('rm theirs');
  expect(await syncGitBranch(root, 'pull')).toMatchObject({ ok: true, changes: { ahead: 0, behind: 0 } });
  sh('git commit -q --allow-empty -m ours');
  expect((await getGitChanges(root)).ahead).toBe(1);
  expect(await syncGitBranch(root, 'push')).toMatchObject({ ok: true, changes: { ahead: 0 } });
  sh('git switch -q --detach');
  expect(await syncGitBranch(root, 'publish')).toMatchObject({
    ok: false,
    error: 'Detached HEAD has no branch to publish.',
  });
});

test.runIf(process.platform !== 'win32')(
  'does not wait for what a hook leaves in the background, and lets it go on',
  async () => {
    const { root, sh } = await repositoryWith({ 'a.txt': '1\n' });
    // The background part keeps the hook's output open until `.git/go` appears, so a caller
    // waiting for that output to close would hang. It writes before it leaves its trace, because a
    // write to an output already torn down could end it first. The check for `.git` stops the loop
    // once the repository is deleted.
    const hook = `#!/bin/sh
      (while test -d .git && ! test -e .git/go; do sleep 0.05; done; echo late >&2; touch .git/$(basename $0)) &`;
    for (const name of ['post-commit', 'post-checkout', 'pre-push']) {
      await writeFile(join(root, '.git/hooks', name), hook, { mode: 0o755 });
    }
    sh('git branch other; git init -q --bare ../remote; git remote add origin ../remote; echo 2 > a.txt');
    expect(await commitGitChanges(root, { message: 'x', stageAll: true })).toMatchObject({ ok: true });
    expect(await switchGitBranch(root, 'other')).toMatchObject({ currentBranch: 'other' });
    expect(await syncGitBranch(root, 'publish')).toMatchObject({ ok: true });
    // Given only after the three calls have returned, so none of them can have waited for its hook
    // to finish. Each hook then leaves a file with its own name, and `ls` fails until the three
    // are there.
    sh('touch .git/go');
    await vi.waitFor(() => sh('cd .git; ls post-commit post-checkout pre-push'), 5000);
  },
);

test.runIf(process.platform === 'linux')('gives hooks no terminal to ask in', async () => {
  const { root, sh } = await repositoryWith({});
  // The sixth field of `stat` is the session the process belongs to. `$$` is left for the shell to
  // replace with its own process number.
  const sessionOf = (process: string) => `cut -d ' ' -f 6 /proc/${process}/stat`;
  await writeFile(join(root, '.git/hooks/pre-commit'), `#!/bin/sh\n${sessionOf('$$')} > .git/session`, {
    mode: 0o755,
  });
  await writeFile(join(root, 'a.txt'), '');
  expect(await commitGitChanges(root, { message: 'x', stageAll: true })).toMatchObject({ ok: true });
  // A different session from that of a shell started by the test means the hook was cut off from
  // the test's terminal, so a password prompt can't open it and wait there.
  expect(sh('cat .git/session')).not.toBe(sh(sessionOf('$$')));
});
