import { chmod, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { repositoryWith } from '../../../../testing/gitRepository.ts';
import { findReasonToKeep } from './worktreeContent.ts';

/** A project with a submodule, and a clone at a tag as Python's tools leave it, which has a submodule, too. */
async function projectWithClone() {
  const { home, root, sh } = await repositoryWith({ 'sub/a.txt': '1\n' });
  const clone = '.venv/src/api';
  sh(`
    git config --global protocol.file.allow always
    git init -q ../part; cd ../part; touch b; git add .; git commit -qm one
    git init -q ../api; cd ../api; printf '.env\n*.egg-info/\n' >.gitignore; touch c
    git submodule --quiet add ${home}/part lib; git add .; git commit -qm one; git tag v1
    git commit -qm two --allow-empty; git tag v2; git reset -q --hard v1
    cd ${root}; git submodule --quiet add ${home}/part lib; git commit -qm part; echo .venv >.git/info/exclude
    git clone -q --recurse-submodules ${home}/api ${clone}; cd ${clone}; git checkout -q v2
    mkdir api.egg-info; touch api.egg-info/PKG-INFO`);
  return { home, root, sh, clone, findReason: () => findReasonToKeep(root, join(root, '.git')) };
}

test('names what somebody has left in a repository inside a worktree, and nothing of what tools have cloned', async () => {
  const { home, sh, clone, findReason } = await projectWithClone();
  expect(await findReason()).toBeUndefined();
  const commit = 'git commit -q --allow-empty -m mine';
  for (const [folder, work, named] of [
    [clone, 'touch .env', `${clone}/.env`],
    [clone, 'echo mine >c; git update-index --assume-unchanged c', `${clone}/c`],
    [clone, 'echo mine >c; git update-index --skip-worktree c', `${clone}/c`],
    [clone, 'git notes add -m mine', clone],
    [clone, `${commit}; git tag mine; git checkout -q v1`, clone],
    [clone, `git switch -q main; ${commit}; git tag mine; git reset -q --hard v1`, clone],
    [clone, 'echo mine >c; git stash -q', clone],
    [clone, `git worktree add -q --detach ${home}/linked`, clone],
    [clone, 'rm .git/logs/HEAD', clone],
    [clone, 'git reflog expire --expire=all --all', clone],
    [clone, `cd lib; ${commit}; git checkout -q HEAD^; cd ..; rm -r lib; mkdir lib`, `${clone}/lib`],
    [clone, 'rm .git/modules/lib/HEAD; rm -r lib; mkdir lib', `${clone}/lib`],
    ['lib', 'touch mine', 'lib/mine'],
    ['lib', `${commit}; git checkout -q HEAD^`, 'lib'],
    ['lib', 'rm -r .git b; touch mine', 'lib'],
    ['sub', 'git init -q', 'sub'],
    ['sub', `git init -q; git add .; ${commit}`, 'sub'],
  ] as const) {
    sh(`cp -a . ${home}/saved; cd ${folder}; ${work}`);
    expect(await findReason(), work).toContain(`“${named}” in it`);
    sh(`find . -mindepth 1 -maxdepth 1 -exec rm -r {} +; cp -a ${home}/saved/. .; rm -r ${home}/saved`);
  }
  expect(await findReason()).toBeUndefined();
});

test.skipIf(process.platform === 'win32')(
  'asking a repository inside a worktree runs nothing that its settings name, and misses nothing that its filter hides',
  async () => {
    const { home, sh, clone, findReason } = await projectWithClone();
    const spy = join(home, 'spy');
    await writeFile(spy, `#!/bin/sh\necho "$1" >>'${spy}.notes'\ncat\n`);
    await chmod(spy, 0o755);
    const started = () => readFile(`${spy}.notes`, 'utf8').catch(() => '');
    for (const folder of [clone, `${clone}/lib`, 'lib']) {
      sh(`cd ${folder}
        for name in core.fsmonitor diff.external filter.x.clean filter.x.smudge core.sshCommand core.pager
        do git config $name '${spy} '$name; done
        echo '* filter=x' >>"$(git rev-parse --git-path info/attributes)"
        hooks="$(git rev-parse --git-path hooks)"; mkdir -p "$hooks"; cp ${spy} "$hooks/post-index-change"
        touch -d '1 hour ago' *`);
    }
    expect(await findReason()).toBeUndefined();
    expect(await started()).toBe('');

    sh(
      `cd ${clone}; git config filter.x.clean 'sed /output/d'; echo output >c; touch -d '1 hour ago' c; git add c`,
    );
    expect(await findReason()).toContain(`“${clone}/c” in it holds more than Git has of it.`);
    expect(await started()).not.toContain('smudge');
  },
);
