/*
 * Builds real git repositories whose settings name a spy program, looks at them, and reads from
 * the spy's notes whether anything was started. Many tests also run plain git or a commit to show
 * that the settings do start the spy, as empty notes would prove nothing otherwise. Reading the
 * notes clears them, so `started()` is also called without a check, to drop what the setup has
 * caused. Commands of the model go through executeToolRequest without options, so whatever needs
 * consent is refused.
 */
import { chmod, mkdir, readFile, rm, utimes, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { execFileSync } from 'node:child_process';
import { rgPath } from '@vscode/ripgrep';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { scratchHome } from '../../../../testing/scratchHome.ts';
import { leaveProjects } from '../../environment.ts';
import { repositoryNamesPrograms } from './lookingGit.ts';
import { DirtyPaths } from '../search/dirtyPaths.ts';
import { Ovsearch } from '../search/ovsearchProgram.ts';
import { executeToolRequest } from '../calls/toolExecutor.ts';
import { commitGitChanges } from '../../workspace/git/gitActions.ts';
import { getGitChanges } from '../../workspace/git/gitChanges.ts';
import { getGitFileDiff } from '../../workspace/git/gitFileDiff.ts';

/** A program that notes down what it was started for. */
async function spyIn(home: string) {
  const notes = join(home, 'notes');
  const spy = join(home, 'spy.sh');
  // Notes its own name and its first argument. The `cat` then passes the input on, as git expects
  // of a filter, so that git carries on as usual.
  await writeFile(spy, `#!/bin/sh\necho "$(basename "$0") $1" >> '${notes}'\ncat\n`);
  await chmod(spy, 0o755);
  const started = async () => {
    // Without a notes file nothing was started, which reads as an empty text. Removing the file
    // makes each call answer only for the time since the last one.
    const text = await readFile(notes, 'utf8').catch(() => '');
    await rm(notes, { force: true });
    return text;
  };
  return { spy, started };
}

/** Every setting that could name a program names a spy. */
async function hostileRepository() {
  const home = await scratchHome();
  const root = join(home, 'project');
  const nested = join(root, 'nested');
  await mkdir(nested, { recursive: true });
  const { spy, started } = await spyIn(home);
  const git = (folder: string, ...args: string[]) =>
    execFileSync('git', args, { cwd: folder, stdio: 'pipe' });
  // `nested` comes first, so it has a commit by the time the outer `git add .` records it as a
  // repository of its own.
  for (const folder of [nested, root]) {
    git(folder, 'init', '--quiet');
    git(folder, 'config', 'user.name', 'Ada');
    git(folder, 'config', 'user.email', 'ada@example.com');
    await writeFile(join(folder, 'a.txt'), 'old\n');
    // Ties the .txt files to the filter `x.y` and the diff driver `x`, whose programs are named
    // further down.
    await writeFile(join(folder, '.gitattributes'), '*.txt filter=x.y diff=x\n');
    git(folder, 'add', '.');
    git(folder, 'commit', '--quiet', '--message', 'Start');
  }
  // These settings come after the commits, which would otherwise run through the spy themselves.
  for (const folder of [nested, root]) {
    for (const [name, value] of [
      ['core.fsmonitor', `${spy} fsmonitor`],
      ['core.sshCommand', `${spy} ssh`],
      ['diff.external', `${spy} external`],
      ['diff.x.textconv', `${spy} textconv`],
      ['filter.x.y.clean', `${spy} clean`],
      ['filter.x.y.required', 'true'],
    ]) {
      git(folder, 'config', name!, value!);
    }
    const hook = join(folder, '.git/hooks/post-index-change');
    await mkdir(join(folder, '.git/hooks'), { recursive: true });
    // The spy ends with `cat`, which could wait for input forever, so the hook gives it none.
    await writeFile(hook, `#!/bin/sh\n'${spy}' hook < /dev/null`);
    await chmod(hook, 0o755);
    // Git has to look into the file again.
    await utimes(join(folder, 'a.txt'), 1, 1);
  }
  // Makes `nested` a known submodule. With `diff.submodule` set to `diff`, git would show its
  // changes by a diff inside it, where the settings of `nested` hold.
  git(root, 'config', 'submodule.nested.url', nested);
  git(root, 'config', 'diff.submodule', 'diff');
  return { root, git: (...args: string[]) => git(root, ...args), started };
}

/** What the model is told when nobody is there to be asked. */
const runUnasked = (root: string, command: string) =>
  executeToolRequest(
    {
      toolId: '1',
      toolCallId: '1',
      tool: 'run_terminal_cmd',
      args: { command },
      assistantTextStreamed: false,
    },
    root,
    {},
  );
const statusUnasked = (root: string) => runUnasked(root, 'git status');

test.skipIf(process.platform === 'win32')(
  'looking at a repository runs nothing that its settings name, and a commit does',
  async () => {
    const { root, git, started } = await hostileRepository();
    git('status');
    // Plain git does start the spy, first as the monitor and later as the filter.
    expect(await started()).toMatch(/fsmonitor[^]*clean/);

    // a.txt has another time but the same content, so it is no change.
    expect((await getGitChanges(root)).entries).toEqual([]);
    await writeFile(join(root, 'a.txt'), 'new\n');
    expect((await getGitChanges(root)).entries).toMatchObject([
      { relativePath: 'a.txt', unstagedStats: { additions: 1, deletions: 1 } },
    ]);
    expect((await getGitFileDiff(root, 'a.txt')).diff).toContain('-old\n+new');
    await writeFile(join(root, 'nested/a.txt'), 'new\n');
    // All of `nested` is one entry for the outer repository, and it comes after a.txt.
    expect((await getGitChanges(root)).entries[1]).toMatchObject({ relativePath: 'nested', unstaged: true });
    expect((await getGitFileDiff(root, 'nested')).diff).toMatch(/\+Subproject commit \w+-dirty/);
    // An orphan branch has no parent, so the new commit shares no history with the one that the
    // outer repository has recorded.
    execFileSync('git', ['checkout', '--quiet', '--orphan', 'other'], { cwd: join(root, 'nested') });
    execFileSync('git', ['commit', '--quiet', '--message', 'New'], { cwd: join(root, 'nested') });
    // Drops what the plain git commands just above have started.
    await started();
    expect((await getGitFileDiff(root, 'nested')).diff).toMatch(/\+Subproject commit/);
    // This falls between two reads of the notes as well, so whatever it started would show in the
    // check below.
    await new DirtyPaths(root).ensureBaseline((await Ovsearch.find(root))!);
    // The settings name programs, so `git status` needs consent, and nobody is there to give it.
    expect(await statusUnasked(root)).toMatchObject({ error: 'User rejected terminal command' });
    expect(await started()).toBe('');

    // Staging has to go through the clean filter, or the commit would hold other content than git
    // itself would store.
    expect(await commitGitChanges(root, { message: 'Change', stageAll: true })).toMatchObject({ ok: true });
    expect(await started()).toMatch(/clean/);
  },
);

/** Settings of a repository, as a shell writes them where its git folder is "$G" and the program "$SPY". */
const hidingPlaces = {
  'a file that is included because of a setting elsewhere': `
    git config extensions.worktreeConfig true
    git config --worktree remote.x.url https://example.com/x
    git config 'includeIf.hasconfig:remote.*.url:https://example.com/**.path' hidden
    git config --file "$G/hidden" filter.x.clean "$SPY clean"`,
  'the way back of a filter': `
    git config --global diff.x.textconv cat
    git config filter.x.smudge "$SPY smudge"`,
  'a remote that objects are missing from': `
    git config remote.x.url .
    git config remote.x.uploadpack "$SPY uploadpack </dev/null; :"
    git config remote.x.partialclonefilter blob:none
    rm -f "$G"/objects/$(git rev-parse HEAD:a.txt | sed 's,..,&/,')`,
};

/**
 * Sets up no use of the spy by itself: tests add settings as shell text, where `$SPY` is its path.
 * The environment is copied here, so variables that a test stubs later don't reach `sh`. Thanks to
 * `-e` a failing command ends the script, and a broken setup can't pass unnoticed.
 */
async function repositoryWithSpy() {
  const home = await scratchHome();
  const { spy, started } = await spyIn(home);
  const root = join(home, 'project');
  await mkdir(root);
  const env = { ...process.env, SPY: spy };
  const sh = (text: string) => execFileSync('sh', ['-ec', text], { cwd: root, env, stdio: 'pipe' });
  sh(`git config --global user.name Ada; git config --global user.email ada@example.com
    echo old > a.txt; echo '*.txt filter=x diff=x' > .gitattributes
    git init -q; git add .; git commit -q -m Start`);
  return { root, sh, started };
}

describe.skipIf(process.platform === 'win32')('opening a folder runs no program that is named in', () => {
  test.each(Object.entries(hidingPlaces))('%s', async (_, script) => {
    const { root, sh, started } = await repositoryWithSpy();
    // `$G` is made absolute, as the scripts use it in paths. The change to a.txt comes last, so
    // that git has a real difference to look at.
    sh(`G=$(git rev-parse --absolute-git-dir); ${script}; echo new > a.txt`);
    await started();
    expect((await getGitChanges(root)).entries).toMatchObject([{ relativePath: 'a.txt' }]);
    await getGitFileDiff(root, 'a.txt');
    // Our own look goes ahead without the programs, yet the repository still counts as one that
    // names some, which decides about commands of the model.
    expect(await repositoryNamesPrograms(root)).toBe(true);
    expect(await started()).toBe('');
    // That these do start it shows that the settings are right.
    sh('git status || true; git diff || true');
    expect(await started()).not.toBe('');
  });
});

test.skipIf(process.platform === 'win32')(
  'plain files of a project are no repository, and a working tree of one without its own is',
  async () => {
    const { root, sh, started } = await repositoryWithSpy();
    // `lib` gets the content of a git folder among its plain files, so git started there takes it
    // for a repository. The tree added to the bare clone is the opposite case: its `.git` is a
    // mere file that leads to the repository.
    sh(`mkdir lib; cp a.txt .gitattributes lib; cp -r .git/* lib
      git clone -q --bare . ../bare; git -C ../bare worktree add -q ../tree
      cd lib; git config core.worktree .; git config filter.x.clean "$SPY clean"; touch a.txt; git status`);
    // The `git status` in `lib` has followed the settings that lie there, so the copy does work as
    // a repository for plain git.
    expect(await started()).not.toBe('');
    expect(await getGitChanges(join(root, 'lib'))).toMatchObject({ isRepository: false });
    expect(await repositoryNamesPrograms(join(root, 'lib'))).toBe(false);
    expect(await started()).toBe('');
    await writeFile(join(root, '../tree/a.txt'), 'new\n');
    expect((await getGitChanges(join(root, '../tree'))).entries).toMatchObject([{ relativePath: 'a.txt' }]);
  },
);

test.skipIf(process.platform === 'win32')('a known command is trusted only for its own purpose', async () => {
  const { root, sh } = await repositoryWithSpy();
  // Sets one setting, asks, and takes it away again even when asking fails, so that no case
  // influences the next.
  const namesPrograms = (name: string, command: string) => {
    sh(`git config '${name}' '${command}'`);
    return repositoryNamesPrograms(root).finally(() => sh(`git config --unset '${name}'`));
  };
  expect(await namesPrograms('filter.x.clean', 'git-lfs clean -- %f')).toBe(false);
  // The program is the same as above, but `smudge` is the way back and has no place in a clean
  // filter.
  expect(await namesPrograms('filter.x.clean', 'git-lfs smudge -- %f')).toBe(true);
  expect(await namesPrograms('diff.x.textconv', '"git-crypt" diff')).toBe(false);
  // `filter-process` belongs to filters and not to showing a diff.
  expect(await namesPrograms('diff.x.textconv', 'git-lfs filter-process')).toBe(true);
  expect(await namesPrograms('merge.ours.driver', 'true')).toBe(false);
  // With `./` in front it is a file of the project and no longer the system's command.
  expect(await namesPrograms('merge.ours.driver', './true')).toBe(true);
});

test.skipIf(process.platform === 'win32')('nobody is asked for the status of a partial clone', async () => {
  const { root, sh } = await repositoryWithSpy();
  // In a partial clone objects may be missing, and git gets them from the remote once a command
  // needs them. So the answer depends on the command: `status` passes, and `log` doesn't.
  sh('git config remote.origin.promisor true; git config remote.origin.partialclonefilter blob:none');
  expect(await repositoryNamesPrograms(root, 'status')).toBe(false);
  expect(await repositoryNamesPrograms(root, 'log')).toBe(true);
});

test.runIf(process.platform === 'linux')(
  'a repository whose own files lead to those of the system is looked at once the user agrees',
  async () => {
    const { root, sh } = await repositoryWithSpy();
    // `../other` lies outside the repository and holds a link to a file of the system. It is used
    // twice, first at a name that means nothing to git and in the end in place of `.git/info`.
    sh(
      'mkdir .git/rebase-merge ../other; ln -s /proc/self/environ ../other/grafts; git worktree add -q ../side',
    );
    // Takes the whole envelope as text, so that one kind of check fits both results and errors.
    const answer = async (folder = root) => JSON.stringify(await statusUnasked(folder));
    // Links alone are no reason to ask: one of these stays within `.git`, and the other has a name
    // that git has no use for.
    sh('ln -s description .git/harmless; ln -s ../../other .git/logs/harmless');
    expect(await answer()).toContain('On branch');
    // At each of these names git expects data of its own, so a link there would make it read the
    // system's file in its place.
    const files = ['info/grafts', 'rebase-merge/done', 'shallow', 'BISECT_START', 'objects/info/alternates'];
    for (const file of files) {
      sh(`ln -s /proc/self/environ .git/${file}`);
      expect(await answer(), file).toContain('rejected');
      // Removed again, so that each name is tested alone.
      sh(`rm .git/${file}`);
    }
    // The state of a bisection belongs to one working tree, so the link matters for `side` and not
    // for the main tree.
    sh('ln -s /proc/self/environ .git/worktrees/side/BISECT_START');
    expect(await answer()).toContain('On branch');
    expect(await answer(join(root, '../side'))).toContain('rejected');
    // Now the folder is the link: `.git/info` leads to `../other`, and `grafts` in there leads on
    // to the system's file.
    sh('rm -r .git/info; ln -s ../../other .git/info');
    expect(await answer()).toContain('rejected');
  },
);

test.skipIf(process.platform === 'win32')(
  'what a repository has added to the program for large files is not started',
  async () => {
    const { root, sh, started } = await repositoryWithSpy();
    // Programs started by our own code see this PATH; `sh` keeps the one that was copied before.
    vi.stubEnv('PATH', `${join(root, '../programs')}:${process.env.PATH}`);
    onTestFinished(() => void vi.unstubAllEnvs());
    sh(`mkdir ../programs; cp "$SPY" ../programs/git-lfs
      git config filter.x.clean 'git-lfs clean -- %f'; echo new > a.txt`);
    await getGitFileDiff(root, 'a.txt');
    // A known command from outside the project does run here, which shows that the empty notes at
    // the end are due to the extension.
    expect(await started()).toContain('git-lfs clean');
    // An extension makes git-lfs start a further program, so git-lfs itself must now be left out.
    sh('git config lfs.extension.x.clean "$SPY clean"');
    await getGitChanges(root);
    await getGitFileDiff(root, 'a.txt');
    expect(await started()).toBe('');
  },
);

test.skipIf(process.platform === 'win32')(
  'a summary of nested repositories checks no signatures with their programs',
  async () => {
    // The signature is put in by hand as a single header line after `committer`. That is enough
    // for git to call the program for signatures, so no key is needed.
    const { root, sh, started } = await repositoryWithSpy();
    // The index has a file in place of the nested repository, which only the last commit knows.
    sh(`git clone -q . nested; cd nested; git config log.showSignature true; git config gpg.program "$SPY"
      signature='gpgsig -----BEGIN PGP SIGNATURE-----'
      commit=$(git cat-file commit HEAD | sed "/^committer/a $signature" | git hash-object -wt commit --stdin)
      git reset -q --hard $commit; cd ..; git add nested; git commit -qm Nested; git config status.submoduleSummary true
      git rm -q --cached nested; git update-index --add --cacheinfo 100644,$(git rev-parse HEAD:a.txt),nested`);
    // `<` marks a commit that is no longer there, and `Start` is its subject, so the summary has
    // indeed looked into the nested repository.
    expect(await statusUnasked(root)).toMatchObject({
      result: { stdout: expect.stringContaining('< Start') },
    });
    expect(await started()).toBe('');
    sh('git status');
    // Git calls gpg with this option, so plain `git status` does try to check the signature.
    expect(await started()).toContain('--keyid-format');
  },
);

test.skipIf(process.platform === 'win32')(
  'what goes unasked checks no signatures, and starts no program from the folders of the project',
  async () => {
    const { root, sh, started } = await repositoryWithSpy();
    // The project's `bin` comes first, so its gpg and gzip are the ones found. `sh` has an older
    // copy of the environment, which is why the script below exports this PATH itself.
    vi.stubEnv('PATH', `${root}/bin:${process.env.PATH}:${dirname(rgPath)}`);
    sh(`echo Packed | gzip >a.gz; mkdir bin; for name in gpg gzip; do cp "$SPY" bin/$name; done
      signature='gpgsig -----BEGIN PGP SIGNATURE-----'
      commit=$(git cat-file commit HEAD | sed "/^committer/a $signature" | git hash-object -wt commit --stdin)
      git reset -q --hard $commit; git config log.showSignature true
      export PATH='${process.env.PATH}'; git log; rg -z Packed a.gz || true`);
    await leaveProjects([root]);
    // Both were started by the plain commands at the end of the script: gpg by `git log` and gzip
    // by `rg -z`.
    expect(await started()).toMatch(/^gpg [^]*\ngzip /);
    // Starting no spy is not enough; the output has to be right, too. a.gz still gets unpacked,
    // and the signed commit is still shown.
    for (const [command, stdout] of [
      ['git log', 'Start'],
      ['git show', 'Start'],
      ['rg -z Packed a.gz', 'Packed'],
    ] as const) {
      const answer = { result: { stdout: expect.stringContaining(stdout) } };
      expect(await runUnasked(root, command)).toMatchObject(answer);
    }
    // A folder that doesn't exist gives a result with exit code 1, not an error of the envelope.
    expect(await runUnasked(join(root, 'gone'), 'rg -z Packed')).toMatchObject({
      result: { exitCode: 1, stdout: expect.stringContaining('does not exist') },
    });
    // These would have to tell whether it is good.
    const refusal = { error: 'User rejected terminal command' };
    expect(await runUnasked(root, 'git log --format=%G?')).toMatchObject(refusal);
    // Hides the format behind a name: `format.pretty` leads to `mine`, and `pretty.mine` holds
    // `%G?`. A plain `git log` would use it, so the words of the command alone can't decide.
    sh('git config --global format.pretty mine; git config --global pretty.mine "%h %G?"');
    expect(await runUnasked(root, 'git log')).toMatchObject(refusal);
    expect(await started()).toBe('');
  },
);

test.runIf(process.platform === 'linux')(
  '"git diff" leaves out files that were only touched, and the index as it is',
  async () => {
    const { root, sh } = await repositoryWithSpy();
    // b.txt is new but fully staged, and a.txt only has another time, so neither differs from the
    // index.
    sh('echo new > b.txt; git add b.txt; touch -d 2001-01-01 a.txt');
    // Kept as bytes, because `git diff` may write refreshed file times back to the index, and a
    // mere look must not change it.
    const index = await readFile(join(root, '.git/index'));
    expect(await runUnasked(root, 'git diff')).toMatchObject({ result: { stdout: '', exitCode: 0 } });
    expect(await readFile(join(root, '.git/index'))).toEqual(index);
    // `1` is staged and `2` is in the file. `deep/link` leads to `part`, so the command starts in
    // a folder whose path differs from the one that git knows.
    sh(
      'mkdir part; echo 1 >part/c.txt; git add part; echo 2 >part/c.txt; mkdir deep; ln -s ../part deep/link',
    );
    const inLink = { result: { stdout: expect.stringContaining('-1\n+2') } };
    expect(await runUnasked(join(root, 'deep/link'), 'git diff')).toMatchObject(inLink);
  },
);

test.skipIf(process.platform === 'win32')('objects that are missing are not fetched by itself', async () => {
  const { root, git, started } = await hostileRepository();
  // A fetch over ssh would go through `core.sshCommand`, which is the spy, so even an attempt in
  // vain would leave a note.
  git('remote', 'add', 'origin', 'ssh://example.invalid/x');
  git('config', 'remote.origin.promisor', 'true');
  git('config', 'extensions.partialClone', 'origin');
  // Git keeps a loose object in a folder named after the first two characters of its id, in a file
  // named after the rest. Deleting it takes the committed content of a.txt away.
  const object = git('rev-parse', 'HEAD:a.txt').toString().trim();
  await rm(join(root, '.git/objects', object.slice(0, 2), object.slice(2)));
  await writeFile(join(root, 'a.txt'), 'new\n');
  // Forgets what the setup has started, so that only the two looks below count.
  await started();
  await getGitChanges(root);
  await getGitFileDiff(root, 'a.txt');
  expect(await started()).toBe('');
});

test('the model may look at a repository unasked only when that starts no program of the repository', async () => {
  const { root, git } = await hostileRepository();
  // Takes the settings away step by step. Every `true` on the way shows that what is left is still
  // enough to name a program.
  for (const name of ['core.fsmonitor', 'core.sshCommand', 'diff.external', 'diff.x.textconv']) {
    git('config', '--unset', name);
  }
  git('config', '--remove-section', 'filter.x.y');
  await rm(join(root, '.git/hooks/post-index-change'));
  // `true` turns on the monitor that is built into git and names no program.
  git('config', 'core.fsmonitor', 'true');
  // What is nested has settings of its own.
  expect(await repositoryNamesPrograms(root)).toBe(true);
  await rm(join(root, 'nested/.git/config'));
  await rm(join(root, 'nested/.git/hooks/post-index-change'));
  // Older commits may know further repositories, whose settings would then hold.
  expect(await repositoryNamesPrograms(root)).toBe(true);
  // With `log` git lists the commits of a submodule and makes no diff inside it.
  git('config', 'diff.submodule', 'log');
  expect(await repositoryNamesPrograms(root)).toBe(false);
  expect(await repositoryNamesPrograms(await scratchHome())).toBe(false);
  // Counts although the only filter was removed above.
  git('config', 'lfs.extension.x.clean', 'x');
  expect(await repositoryNamesPrograms(root)).toBe(true);
  git('config', '--unset', 'lfs.extension.x.clean');
  git('config', 'extensions.worktreeConfig', 'true');
  // The name of this filter is empty, and the setting lies in the extra file of the working tree.
  // Reading the main file alone, or expecting a name between the dots, would miss it.
  git('config', '--worktree', 'filter..clean', 'x');
  expect(await repositoryNamesPrograms(root)).toBe(true);
});

test.skipIf(process.platform === 'win32')(
  'files that a filter of the repository has changed are no changes of the user',
  async () => {
    const root = await scratchHome();
    const git = (...args: string[]) => execFileSync('git', args, { cwd: root, stdio: 'pipe' });
    git('init', '--quiet');
    // Stores `b` for each `a`, while the files keep their `a`. A comparison that simply left the
    // filter out would take all three for changed.
    git('config', 'filter.swap.clean', 'tr a b');
    await writeFile(join(root, '.gitattributes'), '*.txt filter=swap\n');
    for (const name of ['kept.txt', 'edited.txt', 'staged.txt']) await writeFile(join(root, name), 'a\n');
    git('add', '.');
    git('-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', 'commit', '--quiet', '--message', 'Start');
    await writeFile(join(root, 'staged.txt'), 'new\n');
    git('add', 'staged.txt');
    // Neither `c` nor `new` holds an `a`, so the filter leaves these two as they are, and they
    // remain real changes.
    await writeFile(join(root, 'edited.txt'), 'c\n');
    // Another time gives git a reason to look into the file again and to refresh the index, which
    // the last check would notice.
    await utimes(join(root, '.gitattributes'), 1, 1);
    const index = await readFile(join(root, '.git/index'));
    // kept.txt must be missing from the list: its stored content differs from the file only
    // through the filter.
    expect((await getGitChanges(root)).entries).toMatchObject([
      { relativePath: 'edited.txt', indexStatus: ' ', workTreeStatus: 'M' },
      { relativePath: 'staged.txt', indexStatus: 'M', workTreeStatus: ' ', unstaged: false },
    ]);
    expect(await readFile(join(root, '.git/index'))).toEqual(index);
  },
);
