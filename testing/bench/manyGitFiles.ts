/*
 * Compares staging, unstaging and discarding 30,000 files by their names with git commands that
 * name just the folder. Both sides work in one repository, which the first round creates. Each
 * round changes all the files before the clock starts and counts on the measured work to bring
 * them back to the commit, which is checked afterwards.
 */
import { execFileSync } from 'node:child_process';
import { appendFileSync } from 'node:fs';
import { mkdir, mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { discardGitChanges } from '../../src/core/workspace/git/discardGitChanges.ts';
import { updateGitIndex } from '../../src/core/workspace/git/gitActions.ts';
import { compare } from '../bench.ts';

const FILE_COUNT = 30_000;
const FILES_PER_FOLDER = 50;

interface ManyFiles {
  root: string;
  paths: string[];
}

let created: Promise<ManyFiles> | undefined;

compare({
  name: 'stage, unstage and discard 30,000 files',
  yardstickName: 'git with a folder instead of their names',
  aim: 2,
  rounds: 3,
  ours: () =>
    measureOnChangedFiles(async ({ root, paths }) => {
      await updateGitIndex(root, 'stage', paths);
      await updateGitIndex(root, 'unstage', paths);
      await discardGitChanges(root, paths);
    }),
  yardstick: () =>
    measureOnChangedFiles(({ root }) => {
      // Splits at spaces, so no argument may contain one.
      const git = (command: string) =>
        execFileSync('git', command.split(' '), { cwd: root, maxBuffer: 2 ** 30 });
      // The order matters: restore takes the files from the index, so the index has to be reset to
      // the commit before it.
      for (const command of ['add .', 'reset --quiet', 'restore .']) {
        git(command);
        // What the user sees afterwards.
        for (const listing of ['status --porcelain', 'diff --cached --numstat', 'diff --numstat'])
          git(listing);
      }
    }),
});

async function measureOnChangedFiles(work: (files: ManyFiles) => Promise<void> | void) {
  const files = await (created ??= createFiles());
  // Adds a line to each file, so that git sees 30,000 changes.
  for (const path of files.paths) appendFileSync(join(files.root, path), 'change();\n');
  const start = performance.now();
  await work(files);
  const duration = performance.now() - start;
  // Prints nothing when files and index equal the commit. Changes left over would also distort the
  // next round.
  const left = execFileSync('git', ['status', '--porcelain'], { cwd: files.root, encoding: 'utf8' });
  if (left) throw new Error(`Not everything was discarded: ${left.slice(0, 200)}`);
  return duration;
}

async function createFiles(): Promise<ManyFiles> {
  const root = await mkdtemp(join(tmpdir(), 'many-files-'));
  const paths: string[] = [];
  // 30,000 files at 50 each give folder0 to folder599.
  for (let folder = 0; folder < FILE_COUNT / FILES_PER_FOLDER; folder++) {
    await mkdir(join(root, `folder${folder}`));
    const inFolder = Array.from({ length: FILES_PER_FOLDER }, (_, file) => `folder${folder}/file${file}.ts`);
    // Only the files of one folder are written at the same time, so at most 50 are open at once.
    await Promise.all(inFolder.map(path => writeFile(join(root, path), `open('${path}');\n`)));
    paths.push(...inFolder);
  }
  const git = (...args: string[]) => execFileSync('git', args, { cwd: root });
  git('init', '--quiet');
  git('add', '.');
  // The commit brings its own name and address, because git refuses to commit where none is
  // configured or can be derived.
  git('-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', 'commit', '--quiet', '--message', 'Start');
  return { root, paths };
}
