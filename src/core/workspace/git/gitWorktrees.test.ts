import { chmod, mkdir, writeFile } from 'node:fs/promises';
import { delimiter, dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { repositoryWith } from '../../../../testing/gitRepository.ts';
import { makeUnreadableFolder } from '../../../../testing/unreadableFolder.ts';
import { switchGitBranch } from './gitActions.ts';
import {
  createGeneratedGitWorktree,
  createGitWorktreeAt,
  listGitWorktrees,
  removeUnusedManagedGitWorktree,
  restoreManagedGitWorktree,
} from './gitWorktrees.ts';

test('makes a worktree on a new branch, and removes it only when nothing is lost', async () => {
  const { home, root, sh } = await repositoryWith({
    'sub/a.txt': '1\n',
    'build/tracked': '1\n',
    'notes.nb': 'input\n',
    '.gitattributes': '*.nb filter=outputs\n',
  });
  sh(`git config filter.outputs.clean 'grep -v output'`);
  const created = await createGeneratedGitWorktree(root, 'main');
  const { workspaceRoot, workspaceName, branch } = created;
  expect(workspaceRoot).toBe(join(home, '.orvanteel/desktop/worktrees', workspaceName));
  expect(branch).toMatch(/^orvanteel\/[0-9a-f]{7}$/);
  expect(await listGitWorktrees(join(workspaceRoot, 'sub'))).toMatchObject([
    { path: root, branch: 'main', current: false },
    { path: workspaceRoot, branch, current: true, detached: false, locked: false },
  ]);

  const remove = (folder = workspaceRoot) => removeUnusedManagedGitWorktree(root, folder);
  sh('printf ".env\nnode_modules\n" > .git/info/exclude');
  sh(`cd ${workspaceRoot}
    mkdir sub/node_modules .venv; touch sub/node_modules/x .venv/python; echo "*" >.venv/.gitignore
    ln -s ../node_modules
    mkdir -p .orvanteel/mcp-outputs/orvanteel-browser; cd .orvanteel/mcp-outputs
    echo "*" >.gitignore; touch orvanteel-browser/browser_take_screenshot-2027-01-02T10-00-00-000Z.png`);
  sh(`
    git init -q ../source; cd ../source; touch file; git add .; git commit -qm one; git tag v1
    for name in a b; do git clone -q . ../clones/$name; done
    git commit -qm two --allow-empty; git tag v2; git reset -q --hard v1
    cd ../clones/a; git fetch -q origin tag v2; git switch -q --detach v2`);
  const own = join(home, 'own');
  sh(`git worktree add -q -b own ${own}`);
  expect(await remove(root)).toBe(false);
  expect(await remove(own)).toBe(false);
  for (const [use, undo] of [
    ['touch new', 'rm new'],
    ['touch .env', 'rm .env'],
    // Of the agent's pictures only those of web pages can be made again.
    ['cd .orvanteel/mcp-outputs; mkdir x; touch x/a.png', 'rm -r .orvanteel/mcp-outputs/x'],
    ['touch .orvanteel/mcp-outputs/orvanteel-browser/own.png', 'rm .orvanteel/mcp-outputs/*/own.png'],
    // A folder that git tracks isn't made again as a whole.
    ['touch build/.env', 'rm build/.env'],
    ...['assume-unchanged', 'skip-worktree'].map(flag => [
      `git update-index --${flag} sub/a.txt; echo mine >sub/a.txt`,
      `git update-index --no-${flag} sub/a.txt; git restore sub/a.txt`,
    ]),
    // What tools have made around a repository can be made again, but not its commits.
    ['git init -q sub/node_modules/x.own', 'rm -r sub/node_modules/x.own'],
    ['git init -q --bare .venv/own', 'rm -r .venv/own'],
    ['mkdir -p .venv/own/.hg', 'rm -r .venv/own'],
    ...[
      'echo mine >file',
      'echo mine >file; git stash -q',
      'git commit -qm mine --allow-empty; git switch -q --detach origin/main',
      'git switch -q --detach; git commit -qm mine --allow-empty',
      'echo made >.git/info/exclude; git clone -q . made; cd made; git commit -qm mine --allow-empty',
    ].map(work => [`cp -r ${home}/clones .venv/clones; cd .venv/clones/b; ${work}`, 'rm -rf .venv/clones']),
    ['echo output >>notes.nb', 'git restore notes.nb'],
    ['git switch -q --detach', `git switch -q ${branch}`],
    ['git worktree lock .', 'git worktree unlock .'],
    // Git holds the file's change back until the merge is finished.
    [
      `echo mine >sub/a.txt; other=$(git commit-tree -p HEAD -m x HEAD^{tree})
        git merge -q --autostash --no-ff --no-commit -s ours $other; [ -z "$(git status --porcelain)" ]`,
      'git merge --abort; git restore sub/a.txt',
    ],
  ]) {
    sh(`cd ${workspaceRoot}; ${use}`);
    expect(await remove(), use).toBe(false);
    sh(`cd ${workspaceRoot}; ${undo}`);
  }
  // What tools have cloned they can clone again, and submodules can be fetched again.
  sh(`cp -r ${home}/clones ${workspaceRoot}/.venv; cd ${workspaceRoot}
    git -c protocol.file.allow=always submodule --quiet add ${home}/source sub/part; git commit -qm part`);
  // Git takes a folder for empty that it may not read, as databases in containers have them.
  makeUnreadableFolder(workspaceRoot, 'data');
  expect(await remove()).toBe(false);
  sh(`rm -rf ${workspaceRoot}/data; cd ${workspaceRoot}; git sparse-checkout set --no-cone sub`);
  expect(await remove()).toBe(true);
  expect((await listGitWorktrees(root)).map(worktree => worktree.path)).toEqual([root, own]);
  expect(sh('git branch --list "orvanteel/*"')).toContain(branch);
  expect(await listGitWorktrees(home)).toEqual([]);
});

test.each([
  ['a submodule', 'git -c protocol.file.allow=always submodule --quiet add ../project own'],
  ['a repository that lies apart from its files', 'git clone -q --separate-git-dir=../store . own'],
  [
    'a folder that is linked to its repository',
    'git clone -q . own; mv own/.git ../store; ln -s ../../store own/.git',
  ],
  [
    'a worktree of a bare repository',
    `git clone -q --bare . ../store; for name in another own; do git -C ../store worktree add -q -b $name $PWD/$name; done`,
  ],
])('in %s, the project’s own worktree comes first, also seen from another', async (_, make) => {
  const { root, sh } = await repositoryWith({ a: '1\n' });
  sh(make);
  const project = join(root, 'own');
  const { workspaceRoot, branch } = await createGeneratedGitWorktree(project, 'main');
  const before = await listGitWorktrees(project);
  expect(before[0]).toMatchObject({ path: project, current: true });
  const [own, ...others] = await listGitWorktrees(workspaceRoot, project);
  expect(own).toEqual({ ...before[0], current: false });
  expect(others).toContainEqual(expect.objectContaining({ path: workspaceRoot, branch, current: true }));
  expect(await removeUnusedManagedGitWorktree(project, workspaceRoot)).toBe(true);
  expect(await listGitWorktrees(project)).toEqual(before.filter(({ path }) => path !== workspaceRoot));
});

test.each([
  ['with its branch', '', 'work'],
  ['when its branch was deleted after merging', 'git merge -q work; git branch -d work', 'work'],
  ['when its branch is checked out elsewhere', 'git switch -q work', ''],
])('makes a removed worktree anew %s', async (_, meanwhile, branch) => {
  const { root, sh } = await repositoryWith({ a: '1\n' });
  const { workspaceRoot } = await createGeneratedGitWorktree(root, 'main');
  const head = sh(
    `cd ${workspaceRoot}; git switch -qc work; git commit -q --allow-empty -m x; git rev-parse HEAD`,
  );
  expect(await removeUnusedManagedGitWorktree(root, workspaceRoot)).toBe(true);
  sh(meanwhile);
  await restoreManagedGitWorktree(root, workspaceRoot);
  expect((await listGitWorktrees(root))[1]).toMatchObject({ path: workspaceRoot, branch, head: head.trim() });
});

test('makes a worktree anew whose folder was deleted by hand, and says when its branch is gone', async () => {
  const { root, sh } = await repositoryWith({ a: '1\n' });
  const { workspaceRoot, branch } = await createGeneratedGitWorktree(root, 'main');
  sh(`git -C ${workspaceRoot} switch -qc work; rm -r ${dirname(workspaceRoot)}`);
  await restoreManagedGitWorktree(root, workspaceRoot);
  expect((await listGitWorktrees(root))[1]).toMatchObject({ path: workspaceRoot, branch: 'work' });

  sh(`rm -r ${workspaceRoot}; git worktree prune; git branch -D work ${branch}`);
  const restored = restoreManagedGitWorktree(root, workspaceRoot);
  await expect(restored).rejects.toThrow(`Its branch ${branch} was deleted.`);
});

test('a worktree comes back whole, whatever has happened to its folder', async () => {
  const { root, sh } = await repositoryWith({ a: '1\n' });
  const { workspaceRoot, branch } = await createGeneratedGitWorktree(root, 'main');
  const restore = async () => {
    const notices: string[] = [];
    await restoreManagedGitWorktree(root, workspaceRoot, notice => notices.push(notice));
    expect((await listGitWorktrees(root))[1]).toMatchObject({ path: workspaceRoot, branch });
    return notices;
  };
  const inPlace = 'cat a; git status --short';

  // Something that still ran has written to it.
  expect(await removeUnusedManagedGitWorktree(root, workspaceRoot)).toBe(true);
  sh(`mkdir -p ${workspaceRoot}/dist; echo mine >${workspaceRoot}/dist/b`);
  expect(await restore()).toEqual([expect.stringContaining(`they are in ${workspaceRoot}.found now.`)]);
  expect(sh(`cd ${workspaceRoot}; ${inPlace}; cat ${workspaceRoot}.found/dist/b`)).toBe('1\nmine\n');

  // The application was killed while it removed the worktree, before and after the last look at the files.
  sh(`echo late >${workspaceRoot}/new; mv ${workspaceRoot} ${workspaceRoot}.leaving`);
  expect(await restore()).toEqual([]);
  expect(sh(`cd ${workspaceRoot}; ${inPlace}`)).toBe('1\n?? new\n');
  sh(`rm ${workspaceRoot}/new; mv ${workspaceRoot} ${workspaceRoot}.x.removed`);
  expect(await restore()).toEqual([]);
  expect(sh(`cd ${workspaceRoot}; ${inPlace}`)).toBe('1\n');

  // Git was killed while it checked the files out, or only after that.
  const lock = `cd "$(git -C ${workspaceRoot} rev-parse --git-dir)"; echo initialisiere >locked; touch -r commondir locked`;
  for (const damage of [`rm index ${workspaceRoot}/a`, `rm -r ${workspaceRoot}`]) {
    sh(`${lock}; ${damage}`);
    await restore();
    expect(sh(`cd ${workspaceRoot}; ${inPlace}`)).toBe('1\n');
  }
  // A lock of the user's says that the folder will be back.
  sh(`git worktree lock ${workspaceRoot}; mv ${workspaceRoot} away`);
  await expect(restore()).rejects.toThrow('locked');
  sh(`mv away ${workspaceRoot}; git worktree unlock ${workspaceRoot}`);
  expect(await removeUnusedManagedGitWorktree(root, workspaceRoot)).toBe(true);
  expect(sh(`cd ${dirname(workspaceRoot)}; ls`)).not.toContain('removed');
});

test('a worktree that git was killed at before it had a commit breaks nothing in the repository', async () => {
  const { root, sh } = await repositoryWith({ a: '1\n' });
  const { workspaceRoot } = await createGeneratedGitWorktree(root, 'main');
  sh(`cd ${workspaceRoot}; echo initialisiere >"$(git rev-parse --git-path locked)"; rm a
    printf %040d 0 >"$(git rev-parse --git-path HEAD)"`);
  expect(() => sh('git log --all')).toThrow('bad object');
  // It may just be on its way.
  expect(await listGitWorktrees(root)).toHaveLength(2);
  sh(`touch -d '1 minute ago' ${workspaceRoot}/.git`);
  expect(await listGitWorktrees(root)).toHaveLength(1);
  expect(sh('git log --all --format=%s')).toBe('Start\n');
});

test('a hook that fails keeps nobody from a new worktree or another branch, and a failure leaves nothing', async () => {
  const { root, sh } = await repositoryWith({ a: '1\n' });
  sh(`git branch other; cat >.git/hooks/post-checkout; chmod +x .git/hooks/post-checkout`);
  await writeFile(join(root, '.git/hooks/post-checkout'), '#!/bin/sh\necho No git-lfs >&2\nexit 2\n');
  const notices: string[] = [];
  const report = (notice: string) => void notices.push(notice);
  const { workspaceRoot } = await createGeneratedGitWorktree(root, 'main', report);
  expect(sh(`cat ${workspaceRoot}/a`)).toBe('1\n');
  expect(await switchGitBranch(root, 'other', report)).toMatchObject({ currentBranch: 'other' });
  expect(notices).toEqual([
    `The worktree ${workspaceRoot} was made, but a hook of the repository failed: No git-lfs`,
    'The branch other is checked out, but a hook of the repository failed: No git-lfs',
  ]);

  const before = sh('git branch; git worktree list');
  sh(`echo "a filter=broken" >.git/info/attributes
    git config filter.broken.smudge false; git config filter.broken.required true`);
  await expect(createGeneratedGitWorktree(root, 'main', report)).rejects.toThrow('filter');
  expect(sh('git branch; git worktree list')).toBe(before);
});

test('refuses a branch that cannot be made or started from', async () => {
  const { root } = await repositoryWith({});
  const create = (name: string, base: string) => createGitWorktreeAt(root, name, base, 'folder');
  await expect(create('-f', 'main')).rejects.toThrow('Enter a valid new branch name.');
  await expect(create('a..b', 'main')).rejects.toThrow('Enter a valid new branch name.');
  await expect(create('new', 'main')).rejects.toThrow('Select an existing local starting branch.');
});

test('worktrees last when a whole home is moved with a link left in its place, and back again', async () => {
  const { home, sh } = await repositoryWith({ a: '1\n' });
  const [place, disk] = [join(home, 'me'), join(home, 'disk')];
  const root = join(place, 'project');
  sh(`mkdir ${place}; cp -r ${home}/project ${root}`);
  vi.stubEnv('HOME', place);
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(home, '.gitconfig'));
  const before = await createGeneratedGitWorktree(root, 'main');
  sh(`mv ${place} ${disk}; ln -s ${disk} ${place}`);
  const moved = before.workspaceRoot.replace(place, disk);
  expect(await listGitWorktrees(before.workspaceRoot)).toMatchObject([{}, { path: moved, current: true }]);
  expect(await removeUnusedManagedGitWorktree(root, before.workspaceRoot)).toBe(true);
  await restoreManagedGitWorktree(root, before.workspaceRoot);

  const after = await createGeneratedGitWorktree(join(disk, 'project'), 'main');
  sh(`echo mine >${after.workspaceRoot}/a; rm ${place}; mv ${disk} ${place}`);
  for (const { workspaceRoot } of [before, after]) await restoreManagedGitWorktree(root, workspaceRoot);
  expect(sh(`cd ${after.workspaceRoot}; git status --short`)).toBe(' M a\n');
  expect((await listGitWorktrees(root)).map(({ path }) => path).sort()).toEqual(
    [root, before.workspaceRoot, after.workspaceRoot].sort(),
  );
});

test.runIf(process.platform !== 'win32')('lists worktrees with a git that knows no -z', async () => {
  const { home, root } = await repositoryWith({ a: '1\n' });
  const programs = join(home, 'programs');
  await mkdir(programs);
  await writeFile(
    join(programs, 'git'),
    `#!/bin/sh
case "$*" in
  *-z*) echo "error: unknown switch \\\`z'" >&2; exit 129;;
  *worktree*) cat "$0.output";;
  *) echo ${root};;
esac`,
  );
  await chmod(join(programs, 'git'), 0o755);
  await writeFile(
    join(programs, 'git.output'),
    [
      'worktree /bare\nbare',
      `worktree ${root}\nHEAD 12\nbranch refs/heads/main`,
      'worktree "/caf\\303\\251 \\"x\\"\\t"\nHEAD 34\ndetached\nlocked why',
      'worktree /gone\nHEAD 56\ndetached\nprunable gitdir file points to non-existent location',
    ].join('\n\n') + '\n\n',
  );
  vi.stubEnv('PATH', [programs, process.env.PATH].join(delimiter));
  expect(await listGitWorktrees(root)).toEqual([
    { path: root, branch: 'main', head: '12', detached: false, current: true, locked: false },
    { path: '/café "x"\t', branch: '', head: '34', detached: true, current: false, locked: true },
  ]);
});
