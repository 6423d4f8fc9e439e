/*
 * Compares the listing of changes in a large repository with running git commands directly. Both
 * sides use one repository, made on first use in the uncounted first round and left unchanged by
 * the measurements. The listing must find the exact number of changes, or the case fails. The rest
 * is the making of that repository: commit many files, then alter some and add others.
 */
import { execFile, execFileSync } from 'node:child_process';
import { appendFile, mkdir, mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { getGitChanges } from '../../src/core/workspace/git/gitChanges.ts';
import { compare } from '../bench.ts';

const FOLDER_COUNT = 1000;
const FILES_PER_FOLDER = 100;
const CHANGED = 400;
const NEW = 100;

let repository: Promise<string> | undefined;

compare({
  name: 'list 500 changes among 100,000 files',
  yardstickName: 'the git commands alone',
  aim: 1.2,
  rounds: 21,
  ours: async () => {
    const { entries } = await getGitChanges(await createdRepository());
    if (entries.length !== CHANGED + NEW) throw new Error(`There are ${entries.length} changes.`);
  },
  yardstick: async () => {
    const root = await createdRepository();
    // Runs git without a shell and splits the command at spaces, so no argument may contain one;
    // the tab in the format is therefore written `%09`. The promise resolves on failure as well.
    const git = (command: string) =>
      new Promise<void>(resolve => {
        // Stops `git status` from taking the index lock merely to store refreshed file times,
        // which could get in the way of the commands beside it.
        const env = { ...process.env, GIT_OPTIONAL_LOCKS: '0' };
        // Some of them fail, since there is no other repository.
        execFile('git', command.split(' '), { cwd: root, env }, () => resolve());
      });
    // Two rounds of commands: these two must end before the seven below start together.
    await Promise.all(['rev-parse --show-toplevel', 'rev-parse --show-prefix'].map(git));
    await Promise.all(
      [
        'status --porcelain=v1 -z --untracked-files=all -- .',
        'diff --cached --numstat --no-renames -z -- .',
        'diff --numstat --no-renames -z -- .',
        'branch --show-current',
        'for-each-ref --sort=-committerdate --format=%(refname:short)%09%(committerdate:unix) refs/heads',
        'symbolic-ref --quiet --short refs/remotes/origin/HEAD',
        'rev-parse --abbrev-ref --symbolic-full-name @{upstream}',
      ].map(git),
    );
  },
});

function createdRepository() {
  return (repository ??= createRepository());
}

async function createRepository() {
  const root = await mkdtemp(join(tmpdir(), 'repository-'));
  const paths: string[] = [];
  for (let folder = 0; folder < FOLDER_COUNT; folder++) {
    // Spreads the folders over 20 parents, 50 in each. The folder's own number keeps the paths
    // apart.
    const path = join(root, `part${folder % 20}`, `folder${folder}`);
    await mkdir(path, { recursive: true });
    const files = Array.from({ length: FILES_PER_FOLDER }, (_, file) => join(path, `file${file}.ts`));
    // Writes the 100 files of a folder at once but the folders in turn, which bounds how many
    // files are open.
    await Promise.all(files.map(file => writeFile(file, `export const path = '${file}';\n`.repeat(10))));
    paths.push(...files);
  }
  const git = (...args: string[]) => execFileSync('git', args, { cwd: root });
  git('init', '--quiet');
  git('add', '.');
  // A commit needs a name and an address; given here, they make it independent of the computer's
  // git settings.
  git('-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', 'commit', '--quiet', '--message', 'Start');
  // 100,000 paths by 400 changes give a step of 250, so the changes are spread evenly: the second
  // one hits `file50.ts` in `folder2`. The step must be whole, or the index below would find no
  // path.
  const step = paths.length / CHANGED;
  for (let index = 0; index < CHANGED; index++) await appendFile(paths[index * step]!, 'change();\n');
  for (let index = 0; index < NEW; index++)
    await writeFile(join(root, `new${index}.ts`), 'add();\n'.repeat(100));
  return root;
}
