import { access, rename, writeFile } from 'node:fs/promises';
import { createServer as createHttpServer } from 'node:http';
import { createServer, type AddressInfo, type Server } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { repositoryWith } from '../../../../testing/gitRepository.ts';
import { commitGitChanges, switchGitBranch, updateGitIndex } from './gitActions.ts';
import { getGitChanges } from './gitChanges.ts';
import { getGitFileDiff } from './gitFileDiff.ts';
import { syncGitBranch } from './pushAndPull.ts';

const hook = (root: string, name: string, script: string) =>
  writeFile(join(root, '.git/hooks', name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });

/** Others run the script right after git has done this. */
async function comeBetween(home: string, args: string, script: string) {
  const git = `#!/bin/sh
PATH="\${PATH#*:}"
git "$@" || exit
case "$*" in *"${args}"*) ${script};; esac`;
  await writeFile(join(home, 'git'), git, { mode: 0o755 });
  vi.stubEnv('PATH', `${home}:${process.env.PATH}`);
}

async function portOf(server: Server) {
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  return (server.address() as AddressInfo).port;
}

test.each([
  ['damaged settings', 'echo "[" > .git/config', 'bad config line 1'],
  ['a damaged repository', ': > .git/HEAD', 'may be damaged'],
  ['a repository that is closed', 'rm -r .git/objects; ln -s objects .git/objects', 'closed to you'],
  ['a worktree whose repository has moved', 'rm -r .git; echo "gitdir: /gone" > .git', 'repository: /gone'],
])('says what git says of %s, and never that there is no repository', async (_what, script, reason) => {
  const { root, sh } = await repositoryWith({ 'sub/a.txt': '1\n' });
  sh(script);
  await expect(getGitChanges(join(root, 'sub'))).rejects.toThrow(reason);
});

test('a folder that has gone is no folder without a repository', async () => {
  const { root } = await repositoryWith({});
  await rename(root, `${root} 2`);
  await expect(getGitChanges(root)).rejects.toThrow(`There is no folder ${root}.`);
  await writeFile(root, '');
  await expect(getGitChanges(root)).rejects.toThrow(`There is no folder ${root}.`);
});

test('however much hooks have to say, a commit is made, and what matters of a refusal can be read', async () => {
  const { root, sh } = await repositoryWith({ 'a.txt': '1\n' });
  const talk = 'yes "many words" | head -c 12000000';
  await hook(root, 'pre-commit', talk);
  sh('echo 2 > a.txt');
  expect(await commitGitChanges(root, { message: 'x', stageAll: true })).toMatchObject({ ok: true });
  await hook(
    root,
    'pre-commit',
    `printf '\\033[31mFirst\\033[0m\\n' >&2; ${talk} >&2; echo Last >&2; exit 1`,
  );
  sh('echo 3 > a.txt');
  const { error } = await commitGitChanges(root, { message: 'x', stageAll: true });
  expect(error).toMatch(/^First\n[^]*many words\n…\nmany words\n[^]*Last$/);
  expect(error!.length).toBeLessThan(4000);
});

test('a commit that is stopped leaves everything as it was, once its hooks have cleaned up', async () => {
  const { root, sh } = await repositoryWith({ 'a.txt': '1\n' });
  await hook(
    root,
    'pre-commit',
    `trap 'sleep 0.3; echo put back > a.txt; exit 1' INT; echo aside > a.txt; touch .git/waits; while :; do sleep 0.05; done`,
  );
  sh('echo 2 > a.txt');
  const stop = new AbortController();
  const commit = commitGitChanges(root, { message: 'x', stageAll: true }, stop.signal);
  await vi.waitFor(() => access(join(root, '.git/waits')), 5000);
  stop.abort();
  expect(await commit).toMatchObject({ ok: false, error: 'The commit was stopped.' });
  expect(sh('cat a.txt; git status --short')).toBe('put back\n M a.txt\n');
});

test.each([
  ['pre-commit', { ok: false, error: 'The commit was stopped.' }],
  ['post-commit', { ok: true, subject: 'Fix' }],
])('a commit that is stopped in its %s while others commit is known from theirs', async (name, result) => {
  const { root, sh } = await repositoryWith({ a: '1\n' });
  const commitTheirs = 'git commit-tree HEAD: -p HEAD -m "Fix the lamp" | xargs git reset -q --soft';
  await hook(root, name, `${commitTheirs}; touch .git/waits; while :; do sleep 0.05; done`);
  sh('echo 2 > a');
  const stop = new AbortController();
  const commit = commitGitChanges(root, { message: 'Fix', stageAll: true }, stop.signal);
  await vi.waitFor(() => access(join(root, '.git/waits')), 5000);
  stop.abort();
  expect(await commit).toMatchObject(result);
});

test('a hook that hangs after a pull can be stopped, and what was pulled stays', async () => {
  const { root, sh } = await repositoryWith({ 'a.txt': '1\n' });
  sh(`
    git clone -q --bare . ../remote; git remote add origin ../remote; git fetch -q; git branch -qu origin/main
    git clone -q ../remote ../colleague; cd ../colleague; echo 2 > a.txt; git commit -qam theirs; git push -q`);
  await hook(root, 'post-merge', 'touch .git/waits; sleep 600');
  const stop = new AbortController();
  const pull = syncGitBranch(root, 'pull', stop.signal);
  await vi.waitFor(() => access(join(root, '.git/waits')), 5000);
  stop.abort();
  expect(await pull).toMatchObject({ ok: true, changes: { behind: 0, entries: [] } });
  expect(sh('cat a.txt')).toBe('2\n');
});

test('hooks get no terminal for a passphrase', async () => {
  vi.stubEnv('GPG_TTY', '/dev/pts/7');
  const { root, sh } = await repositoryWith({});
  await hook(root, 'pre-commit', 'echo "tty:$GPG_TTY" > .git/tty');
  sh('touch a');
  await commitGitChanges(root, { message: 'x', stageAll: true });
  expect(sh('cat .git/tty')).toBe('tty:\n');
});

test('what works before the first answer may end a sync, and nothing after it', async () => {
  const realTimeout = setTimeout;
  vi.stubGlobal('setTimeout', (run: () => void, ms?: number) => realTimeout(run, ms === 30_000 ? 300 : ms));
  onTestFinished(() => void vi.unstubAllGlobals());
  const { root, sh } = await repositoryWith({ 'a.txt': '1\n' });
  sh('git init -q --bare ../remote; git remote add origin ../remote');
  await hook(root, 'pre-push', 'sleep 1');
  expect(await syncGitBranch(root, 'publish')).toMatchObject({ ok: true });

  const port = await portOf(createServer(() => {}));
  for (const scheme of ['http', 'git']) {
    sh(`git remote set-url origin ${scheme}://127.0.0.1:${port}/x`);
    expect(await syncGitBranch(root, 'push')).toMatchObject({
      ok: false,
      error: 'The remote repository doesn’t answer.',
    });
  }
  vi.unstubAllGlobals();
  const stop = new AbortController();
  const fetch = syncGitBranch(root, 'fetch', stop.signal);
  setTimeout(() => stop.abort(), 300);
  expect(await fetch).toMatchObject({ ok: false, error: 'The fetch was stopped.' });
});

test('a sync signs in with what the user has set up, and says when there is nothing', async () => {
  const { home, root, sh } = await repositoryWith({ 'a.txt': '1\n' });
  for (const name of ['GIT_SSH_COMMAND', 'GIT_ASKPASS', 'SSH_ASKPASS']) vi.stubEnv(name, undefined);
  await writeFile(join(home, 'ssh'), `#!/bin/sh\necho "$0 $@" > ${home}/called; exit 1`, { mode: 0o755 });
  sh(`git remote add origin git@example.com:x; git config core.sshCommand '${home}/ssh -i work'`);
  await syncGitBranch(root, 'fetch');
  expect(sh('cat ../called')).toContain(`${home}/ssh -i work -o BatchMode=yes`);

  // Its window couldn't ask for the passphrase of a key.
  vi.stubEnv('SSH_ASKPASS', '/usr/bin/ask');
  await syncGitBranch(root, 'fetch');
  expect(sh('cat ../called')).not.toContain('BatchMode');
  vi.stubEnv('SSH_ASKPASS', undefined);

  const passwords: (string | undefined)[] = [];
  const server = createHttpServer((request, response) => {
    passwords.push(request.headers.authorization);
    response.writeHead(401, { 'www-authenticate': 'Basic realm="x"' }).end();
  });
  sh(`git remote set-url origin http://127.0.0.1:${await portOf(server)}/x`);
  expect((await syncGitBranch(root, 'fetch')).error).toContain('Git has no password stored for it.');
  expect(passwords.filter(Boolean)).toEqual([]);
  await writeFile(join(home, 'ask'), '#!/bin/sh\necho secret', { mode: 0o755 });
  sh(`git config core.askPass ${home}/ask`);
  await syncGitBranch(root, 'fetch');
  expect(passwords).toContain(`Basic ${btoa('secret:secret')}`);
});

test('publishes to where a plain push would go, once there is something', async () => {
  const { root, sh } = await repositoryWith({});
  expect((await syncGitBranch(root, 'publish')).error).toBe('“main” has no commit to publish yet.');
  sh('git commit -q --allow-empty -m x');
  expect((await syncGitBranch(root, 'publish')).error).toMatch(/^There is no remote “origin” to publish to/);
  sh('git init -q --bare ../one; git init -q --bare ../two; git remote add company ../one');
  const upstream = async () => (await syncGitBranch(root, 'publish')).changes?.upstreamBranch;
  expect(await upstream()).toBe('company/main');
  sh('git remote add fork ../two; git config remote.pushDefault fork; git switch -qc other');
  expect(await upstream()).toBe('fork/other');
});

test.each([
  '',
  // Without an entry in .gitmodules.
  'git init -q inner; git -C inner commit -q --allow-empty -m Inner; git add inner 2> /dev/null; git commit -qm Inner',
  // With its own repository gone.
  `git init -q inner; git -C inner commit -q --allow-empty -m Inner; git add inner 2> /dev/null; git commit -qm Inner
    rm -r inner/.git; echo "gitdir: /gone" > inner/.git`,
  'git config --add remote.origin.fetch "+refs/tags/*:refs/tags/*"',
  'git config remote.origin.fetch "+refs/*:refs/*"',
  'git config fetch.pruneTags true',
  `git -c protocol.file.allow=always submodule --quiet add ../remote nested; git config fetch.recurseSubmodules true
    cd nested; git tag v2; git config --add remote.origin.fetch "+refs/tags/*:refs/tags/*"`,
])('a fetch forgets branches that are gone, and nothing of the user’s own after “%s”', async setting => {
  const { root, sh } = await repositoryWith({ a: '1\n' });
  sh(`
    git init -q --bare ../remote; git remote add origin ../remote; git push -q origin main main:gone
    git -C ../remote branch -qD gone; git switch -qc own; git tag v1; echo mine > a; git stash -q; ${setting}`);
  const refs = 'git for-each-ref refs/heads refs/tags refs/stash';
  const own = `${refs}; if [ -e nested ]; then git -C nested ${refs.slice(4)}; fi`;
  const before = sh(own);
  expect(await syncGitBranch(root, 'fetch')).toMatchObject({ ok: true });
  expect(sh(own)).toBe(before);
  if (!setting.includes('config')) expect(sh('git branch --remotes')).toBe('  origin/main\n');
});

test('a pull brings submodules along as the user has set it, and says what to do when both sides have gone on', async () => {
  const { root, sh } = await repositoryWith({ 'a.txt': '1\n' });
  sh(`
    git config --global protocol.file.allow always
    git init -q ../part; git -C ../part commit -q --allow-empty -m one
    git submodule --quiet add ../part part; git commit -qm part
    git init -q --bare ../remote; git remote add origin ../remote; git push -qu origin main
    git clone -q --recurse-submodules ../remote ../colleague
    git -C ../part commit -q --allow-empty -m two
    cd ../colleague; git submodule --quiet update --remote; git commit -qam "newer part"; git push -q`);
  sh('git config submodule.recurse true');
  expect(await syncGitBranch(root, 'pull')).toMatchObject({ ok: true, changes: { entries: [] } });
  expect(sh('git -C part log -1 --format=%s')).toBe('two\n');

  // On no branch, as submodules are.
  sh(
    'git -C part commit -q --allow-empty -m mine; cd ../colleague; git commit -q --allow-empty -m more; git push -q',
  );
  expect(await syncGitBranch(root, 'pull')).toMatchObject({ ok: true, changes: { behind: 0 } });
  expect(sh('git -C part log -1 --format=%s')).toBe('mine\n');

  sh('cd ../colleague; git commit -q --allow-empty -m theirs; git push -q');
  sh('git commit -q --allow-empty -m ours');
  const { error } = await syncGitBranch(root, 'pull');
  expect(error).toContain('“main” and “origin/main” both have commits that the other lacks.');
});

test('after a pull, a submodule with a file in the way keeps no other one back', async () => {
  const { root, sh } = await repositoryWith({ 'a.txt': '1\n' });
  sh(`
    git config --global protocol.file.allow always; git config submodule.recurse true
    git init -q ../part; git -C ../part commit -q --allow-empty -m one
    git submodule --quiet add ../part one; git submodule --quiet add ../part two; git commit -qm parts
    git init -q --bare ../remote; git remote add origin ../remote; git push -qu origin main
    git clone -q --recurse-submodules ../remote ../colleague
    cd ../part; echo theirs > new; git add .; git commit -qm two
    cd ../colleague; git submodule --quiet update --remote; git commit -qam newer; git push -q`);
  sh('echo mine > one/new');
  expect(await syncGitBranch(root, 'pull')).toMatchObject({ error: expect.stringContaining('new') });
  expect(sh('cat one/new two/new')).toBe('mine\ntheirs\n');
});

test('stages and unstages a file whose name is no UTF-8', async () => {
  const { root, sh } = await repositoryWith({ 'a.txt': '1\n' });
  sh(`touch "$(printf 'caf\\351')"`);
  const { relativePath } = (await getGitChanges(root)).entries[0]!;
  expect((await getGitFileDiff(root, relativePath)).diff).toContain('isn’t valid UTF-8');
  expect((await updateGitIndex(root, 'stage', [relativePath])).entries).toMatchObject([{ staged: true }]);
  expect((await updateGitIndex(root, 'unstage', [relativePath])).entries).toMatchObject([{ staged: false }]);
});

test('a commit of everything takes a new file outside of a sparse checkout, and deletes nothing there', async () => {
  const { root, sh } = await repositoryWith({ 'in/a.txt': '1\n', 'out/b.txt': '1\n' });
  sh('git sparse-checkout set in; mkdir out; echo 2 > out/new.txt; echo 2 > in/a.txt');
  expect(await commitGitChanges(root, { message: 'x', stageAll: true })).toMatchObject({ ok: true });
  expect(sh('git ls-tree -r --name-only HEAD')).toBe('in/a.txt\nout/b.txt\nout/new.txt\n');
});

test.each([
  ['a new file', 'echo mine > in/new', 'in/new'],
  ['an ignored file', 'echo new > .git/info/exclude; echo mine > in/new', 'in/new'],
  ['a folder', 'mkdir in/new; echo mine > in/new/file', 'in/new/file'],
  ['a file in the place of its folder', 'echo mine > in/folder', 'in/folder'],
])('nothing that comes takes the place of %s in a sparse checkout', async (_what, write, path) => {
  const { root, sh } = await repositoryWith({ 'in/a': '1\n', 'out/b': '1\n' });
  sh(`
    git switch -qc theirs; mkdir in/folder; echo theirs | tee in/new > in/folder/b; git add .; git commit -qm Theirs
    git switch -q main; git branch -qu theirs; git sparse-checkout set in; ${write}`);
  const { error } = await syncGitBranch(root, 'pull');
  expect(error).toContain(`“${path}” is not in Git`);
  if (!sh('git status --short')) await expect(switchGitBranch(root, 'theirs')).rejects.toThrow(error);
  expect(sh(`cat ${path}`)).toBe('mine\n');
  sh(`rm -r ${path.slice(0, 'in/new'.length)}*`);
  expect(await syncGitBranch(root, 'pull')).toMatchObject({ ok: true, changes: { entries: [] } });
});

test('what is unstaged outside of a sparse checkout is there, and doesn’t count as deleted', async () => {
  const { root, sh } = await repositoryWith({ 'in/a': '1\n', 'out/b': '1\n' });
  sh('echo mine | tee out/b > out/new; git add .; git sparse-checkout set in; [ ! -e out ]');
  expect((await updateGitIndex(root, 'unstage', ['out/b', 'out/new'])).entries).toMatchObject([
    { relativePath: 'out/b', status: 'Modified', staged: false },
    { relativePath: 'out/new', status: 'Untracked' },
  ]);
  expect(sh('cat out/b out/new')).toBe('mine\nmine\n');
});

test('nothing comes as long as a filter can’t make its files', async () => {
  const { root, sh } = await repositoryWith({
    a: '1\n',
    gone: '1\n',
    '.gitattributes': '*.big filter=far\n',
  });
  sh(`
    git switch -qc theirs; echo 2 > a; echo 2 > x.big; echo near > y.big; rm gone; git add .; git commit -qm Theirs
    git switch -q main; git branch -qu theirs
    git config filter.far.smudge 'grep near'; git config filter.far.required true`);
  await expect(switchGitBranch(root, 'theirs')).rejects.toThrow('filter');
  const { error, changes } = await syncGitBranch(root, 'pull');
  expect(error).toContain('filter');
  expect(changes).toMatchObject({ currentBranch: 'main', entries: [] });
  sh('git config filter.far.smudge cat');
  expect(await syncGitBranch(root, 'pull')).toMatchObject({ ok: true });
  expect(sh('cat a x.big')).toBe('2\n2\n');

  // What comes has no filter any more.
  sh(`git config filter.far.clean cat; git switch -q theirs; echo > .gitattributes; echo 3 > x.big; git commit -qam Plain; git switch -q main
    git config filter.far.smudge false`);
  expect(await syncGitBranch(root, 'pull')).toMatchObject({ ok: true });
});

test('a commit of everything takes what was listed, and leaves what has come since as it is', async () => {
  const { root, sh } = await repositoryWith({ a: '1\n', b: '1\n', gone: 'all of it\n' });
  sh(`
    git config --global protocol.file.allow always
    git init -q ../part; git -C ../part commit -q --allow-empty -m one
    git submodule --quiet add ../part part; git commit -qm part; git config submodule.part.ignore all
    git -C part commit -q --allow-empty -m two
    echo 2 > a; echo new > moved; git add -N moved; git init -q nested; git -C nested commit -q --allow-empty -m x`);
  const listedPaths = (await getGitChanges(root)).entries.map(entry => entry.relativePath);
  expect(listedPaths).toEqual(['a', 'moved', 'nested/']);
  sh('echo 2 > b; rm gone; echo secret > late; echo 1 > intended; git add -N intended');
  const late = ' M b\n D gone\n A intended\n';

  await hook(root, 'pre-commit', 'exit 1');
  expect(await commitGitChanges(root, { message: 'x', stageAll: true, listedPaths })).toMatchObject({
    ok: false,
  });
  expect(sh('git status --short')).toBe(` M a\n${late} A moved\n?? late\n?? nested/\n`);
  // What the hook changes in the first file comes too late for the commit, and nobody can commit what is inside of the other
  // repository.
  await hook(root, 'pre-commit', 'echo 3 > a; touch nested/new');
  expect(await commitGitChanges(root, { message: 'x', stageAll: true, listedPaths })).toMatchObject({
    ok: true,
    changedSince: 5,
  });
  expect(sh('git show --format= --name-only')).toBe('a\nmoved\nnested\n');
  expect(sh('git status --short')).toBe(` M a\n${late} ? nested\n?? late\n`);
});

test('nothing is committed or sent once another branch is checked out than the one that was shown', async () => {
  const { root, sh } = await repositoryWith({ a: '1\n' });
  sh(`
    git init -q --bare ../remote; git remote add origin ../remote; git push -qu origin main
    git switch -qc draft; git commit -q --allow-empty -m Draft; git config push.default current; echo 2 > a`);
  const state = () => sh('git for-each-ref; git status --short');
  const before = state();
  const actions = {
    commit: (branch: string) => commitGitChanges(root, { message: 'x', branch, stageAll: true }),
    push: (branch: string) => syncGitBranch(root, 'push', undefined, branch),
    publish: (branch: string) => syncGitBranch(root, 'publish', undefined, branch),
    pull: (branch: string) => syncGitBranch(root, 'pull', undefined, branch),
  };
  for (const act of Object.values(actions)) {
    expect(await act('main')).toMatchObject({
      error: 'Instead of “main”, “draft” is checked out now. Nothing was done.',
      changes: { currentBranch: 'draft' },
    });
  }
  sh('git switch -q --detach');
  expect((await actions.commit('draft')).error).toContain('no branch is checked out now');
  expect(state()).toBe(before);
  expect(await actions.commit('')).toMatchObject({ ok: true });
  expect(await syncGitBranch(root, 'fetch', undefined, 'main')).toMatchObject({ ok: true });
});

test.each([
  ['switches the branch', 'git switch -q draft', '“draft” is checked out now'],
  ['commits', 'echo 3 > b; git commit -qm Theirs b', 'Somebody else has just committed.'],
])('who %s while all is staged for a commit loses nothing by it', async (_what, script, reason) => {
  const { home, root, sh } = await repositoryWith({ a: '1\n', b: '1\n' });
  sh('git switch -qc draft; echo 2 > b; git commit -qam Draft; git switch -q main; echo 2 > a');
  await comeBetween(home, 'add --all', script);
  const commit = { message: 'x', branch: 'main', stageAll: true, listedPaths: ['a'] };
  expect((await commitGitChanges(root, commit)).error).toContain(reason);
  expect(sh('git status --short')).toBe(' M a\n');
});

test('a commit of everything leaves nothing staged when somebody else commits during its hook', async () => {
  const { root, sh } = await repositoryWith({ a: '1\n', b: '1\n' });
  sh('echo 2 > a');
  await hook(root, 'pre-commit', 'echo 3 > b; git commit -nqm Theirs b');
  expect(await commitGitChanges(root, { message: 'x', stageAll: true })).toMatchObject({ ok: false });
  expect(sh('git log --format=%s; git status --short')).toBe('Theirs\nStart\n M a\n');
});

test('a commit of everything takes nothing that was staged without having been listed, and leaves it staged', async () => {
  const { root, sh } = await repositoryWith({ a: '1\n', b: '1\n' });
  sh('echo 2 > a; git mv b c; echo 2 > c');
  const commit = { message: 'x', branch: 'main', stageAll: true, listedPaths: ['a'] };
  expect((await commitGitChanges(root, commit)).error).toMatch(/^“[bc]” has just been staged/);
  expect(sh('git status --short')).toBe(' M a\nRM b -> c\n');
});

test.each([
  ['switches the branch during a hook', 'pre-commit', 'git switch -q draft', 'main'],
  ['switches right after it', 'post-commit', 'git switch -q draft', undefined],
  [
    'commits right after it',
    'post-commit',
    'git commit-tree HEAD: -p HEAD -m x | xargs git reset -q',
    undefined,
  ],
])('a commit tells of itself when somebody %s', async (_what, name, script, missingOn) => {
  const { root, sh } = await repositoryWith({ a: '1\n' });
  sh('git branch draft; echo 2 > a');
  await hook(root, name, script);
  const result = await commitGitChanges(root, { message: 'Mine', branch: 'main', stageAll: true });
  const hash = sh('git log --all --grep Mine --format=%h').trim();
  expect(result).toMatchObject({ ok: true, hash, subject: 'Mine' });
  expect(result.missingOn).toBe(missingOn);
});

test('publishes the branch that was shown, also when another is checked out right then', async () => {
  const { home, root, sh } = await repositoryWith({ a: '1\n' });
  sh('git init -q --bare ../remote; git remote add origin ../remote; git branch draft');
  await comeBetween(home, 'branch --show-current', 'git switch -q draft');
  expect(await syncGitBranch(root, 'publish', undefined, 'main')).toMatchObject({ ok: true });
  expect(sh('git -C ../remote branch --format="%(refname:short)"')).toBe('main\n');
});

test.each([
  ['', 'main', 'draft Start\nmain Main\n'],
  ['push.default current', 'main', 'draft Start\nmain Main\n'],
  ['push.default upstream', 'main:trunk', 'draft Start\nmain Start\ntrunk Main\n'],
  ['remote.pushDefault fork', 'main', 'draft Start\nmain Main\n'],
])('with “%s”, pushes the branch that was shown to where git does', async (setting, ref, sent) => {
  const { home, root, sh } = await repositoryWith({ a: '1\n' });
  const to = setting.includes('fork') ? 'fork' : 'origin';
  sh(`for name in origin fork; do
      git init -q --bare ../$name; git remote add $name ../$name; git push -q $name main main:draft; done
    git push -qu origin ${ref}; git switch -qc draft origin/draft; git commit -q --allow-empty -m Draft
    git switch -q main; git commit -q --allow-empty -m Main; ${setting && `git config ${setting}`}`);
  await comeBetween(home, 'branch --show-current', 'git switch -q draft');
  expect(await syncGitBranch(root, 'push', undefined, 'main')).toMatchObject({ ok: true });
  expect(sh(`git -C ../${to} for-each-ref --format="%(refname:short) %(subject)"`)).toBe(sent);
});

test('a push sends all branches that the settings name', async () => {
  const { root, sh } = await repositoryWith({ a: '1\n' });
  sh(`git init -q --bare ../remote; git remote add origin ../remote; git branch draft
    git push -qu origin main draft; git commit -q --allow-empty -m Main; git branch -f draft
    git config push.default matching`);
  expect(await syncGitBranch(root, 'push', undefined, 'main')).toMatchObject({ ok: true });
  expect(sh('git -C ../remote for-each-ref --format="%(subject)"')).toBe('Main\nMain\n');
});

test('pulls nothing into a branch that is checked out while it looks for files in the way', async () => {
  const { home, root, sh } = await repositoryWith({ a: '1\n' });
  sh(`git switch -qc newer; git commit -q --allow-empty -m New; git switch -q main
    git branch -qu newer; git switch -qc draft; git commit -q --allow-empty -m Draft
    git branch -qu newer; git switch -q main`);
  await comeBetween(home, 'merge-base', 'git switch -q draft');
  expect((await syncGitBranch(root, 'pull', undefined, 'main')).error).toContain(
    '“draft” is checked out now',
  );
  expect(sh('git log --format=%s draft')).toBe('Draft\nStart\n');
});

test.each(['--merge', '--apply'])(
  'in a rebase with %s, a commit keeps the author of the one it stands for, and another is the user’s',
  async backend => {
    const { root, sh } = await repositoryWith({ a: '1\n' });
    sh(`
      git switch -qc theirs; echo 2 > a; git commit -qam Theirs --author "Zoë O’Hara <z@example.com>" --date '1500000000 +0300'
      git switch -q main; echo 3 > a; git commit -qam Ours; git switch -q theirs
      git rebase -q ${backend} main || echo 4 > a; git add a`);
    const commit = async (message: string) => {
      expect(await commitGitChanges(root, { message, stageAll: false })).toMatchObject({ ok: true });
      return sh('git log -1 --date=raw --format="%an <%ae> %ad, %cn"');
    };
    expect(await commit('Theirs')).toBe('Zoë O’Hara <z@example.com> 1500000000 +0300, Ada\n');
    sh('echo > own; git add own');
    expect(await commit('Own')).toMatch(/^Ada /);
  },
);
