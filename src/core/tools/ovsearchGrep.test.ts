/*
 * Runs `tryDesktopOvsearchGrep` against a small Node script that OVSEARCH_PATH names as the search
 * program. Each test gets its own temporary workspace from `workspace`, whose answers.json tells
 * the script what to print and how to exit. The script logs its options before it answers, so
 * tests check both the result of `grep` and, through `lastSearch`, what was asked for. Changes to
 * files reach the code by `rememberDesktopDirty`, by a requested rebuild or by git, and show up as
 * "--dirty" or "--rebuild".
 */
import { execFileSync } from 'node:child_process';
import { chmod, mkdir, mkdtemp, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { rememberDesktopDirty, requestDesktopOvsearchRebuild } from './dirtyPaths.ts';
import type { GrepToolArgs } from './grepOutput.ts';
import { tryDesktopOvsearchGrep } from './ovsearchGrep.ts';

interface Answers {
  /**
   * `until` is a path: the search gives no answer before a file exists there, which lets a test
   * act while it runs.
   */
  search?: { output?: string; code?: number; errors?: string; until?: string };
  /** The path commands answer only paths that hold one of these; without them they answer all they were asked. */
  only?: Record<string, string>;
  /** Text that a path command adds to its answer. */
  extra?: Record<string, string>;
}

/** Stands in for the search program: answers what it is told and notes how it was called. */
const standIn = `#!${process.execPath}
const { appendFileSync, existsSync, readFileSync, writeSync } = require('node:fs');
const { join } = require('node:path');
const [command, , , ...options] = process.argv.slice(2);
const { search = {}, only = {}, extra = {} } = JSON.parse(readFileSync(join(__dirname, 'answers.json'), 'utf8'));
appendFileSync(join(__dirname, 'calls'), JSON.stringify([command, ...options]) + '\\n');
if (command === 'search') {
  while (search.until && !existsSync(search.until)) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 20);
  writeSync(1, search.output ?? '');
  writeSync(2, search.errors ?? '');
  process.exitCode = search.code ?? 0;
} else {
  const paths = readFileSync(0, 'utf8').split('\\0').filter(path => path.includes(only[command] ?? ''));
  writeSync(1, paths.join('\\0') + (extra[command] ?? ''));
}
`;

test('answers with the rows of the search program, limited like those of ripgrep', async () => {
  // Three rows against a limit of 2 make the answer truncated; the "\r" and the empty line must
  // not reach it.
  const { grep, lastSearch } = await workspace({ search: { output: 'a.c:1:x\r\n\nb.c:2:x\nc.c:3:x\n' } });
  const args = {
    pattern: '-x',
    '-i': true,
    '-C': 0,
    '-A': 2,
    glob: ' *.c *.h ',
    type: 'c',
    path: 'src',
    head_limit: 2,
  };
  expect(await grep(args)).toEqual({
    output: 'a.c:1:x\nb.c:2:x',
    pattern: '-x',
    path: 'src',
    engine: 'ovsearch',
    applied_limit: 2,
    truncated: true,
  });
  // "-e" keeps the pattern "-x" from being read as an option. The "-C" of 0 and the type beside a
  // glob aren't passed on.
  expect(await lastSearch()).toEqual(['-e', '-x', '-i', '-A', '2', '--glob', '*.c *.h', '--path', 'src']);
  await grep({ pattern: 'x', paths: ['src', '.'] });
  // Among the paths "." covers the whole workspace, so no "--path" is left.
  expect(await lastSearch()).toEqual(['-e', 'x']);
  expect(await grep({ pattern: '' })).toEqual({ output: '', pattern: '', path: '.', engine: 'ovsearch' });
});

test.each<[string, Answers, GrepToolArgs]>([
  ['the program fails', { search: { code: 2, output: 'a.c:1:x' } }, {}],
  ['the program asks for it', { search: { code: 10 } }, {}],
  ['a path does not exist', {}, { path: 'gone' }],
  ['a path leads out', {}, { path: '..' }],
  ['the paths make no sense', {}, { paths: [] }],
])('leaves the search to ripgrep when %s', async (_, answers, args) => {
  const { grep } = await workspace(answers);
  // Null tells the caller to use ripgrep. A failed program's rows are dropped too, as they may be
  // incomplete.
  expect(await grep({ pattern: 'x', ...args })).toBeNull();
});

test('hands over changed files that the program would search, and forgets the others', async () => {
  // The two steps drop different paths: "x.h" holds no "c" and goes at the first, "c.bin" holds no
  // ".c" and goes at the second. The last three of the list below are refused when they are
  // remembered.
  const only = { 'snapshot-changed-paths': 'c', 'filter-paths': '.c' };
  const { root, grep, lastSearch, answer } = await workspace({ only });
  for (const path of ['b.c', join(root, 'a.c'), 'x.h', 'c.bin', '../c.c', 'src/coverage/c.c', '.git/c.c']) {
    rememberDesktopDirty(root, path);
  }
  await grep({ pattern: 'x' });
  expect(await lastSearch()).toEqual(['-e', 'x', '--dirty', 'a.c', '--dirty', 'b.c']);
  // Nothing has changed since the first search, so the stored overlay still holds, and looser
  // answers don't bring "x.h" or "c.bin" back.
  await answer({});
  await grep({ pattern: 'x' });
  expect(await lastSearch()).toEqual(['-e', 'x', '--dirty', 'a.c', '--dirty', 'b.c']);
});

test('an answer about unknown paths leaves nothing out', async () => {
  // Both commands answer just "b", which nobody asked about. Such an answer is distrusted as a
  // whole, so "a.c" stays instead of counting as unchanged.
  const { root, grep, lastSearch } = await workspace({
    only: { 'snapshot-changed-paths': 'none', 'filter-paths': 'none' },
    extra: { 'snapshot-changed-paths': 'b', 'filter-paths': 'b' },
  });
  rememberDesktopDirty(root, 'a.c');
  await grep({ pattern: 'x' });
  expect(await lastSearch()).toEqual(['-e', 'x', '--dirty', 'a.c']);
});

test('rebuilds after too many changes or new ignore rules, until a search has done it', async () => {
  const { root, grep, lastSearch, answer } = await workspace({});
  const rebuilds = async () => {
    await grep({ pattern: 'x' });
    return (await lastSearch()).includes('--rebuild');
  };
  // Paths "0.c" to "198.c" are 199, one short of the number that asks for a rebuild.
  for (let i = 0; i < 199; i++) rememberDesktopDirty(root, `${i}.c`);
  expect(await rebuilds()).toBe(false);
  rememberDesktopDirty(root, '199.c');
  await answer({ search: { code: 2 } });
  expect(await rebuilds()).toBe(true);
  // The search that failed with 2 left the rebuild pending. Code 10 also leaves the rows to
  // ripgrep, but counts as a finished rebuild: the next search has neither "--rebuild" nor
  // "--dirty".
  await answer({ search: { code: 10 } });
  expect(await rebuilds()).toBe(true);
  expect(await rebuilds()).toBe(false);
  expect(await lastSearch()).toEqual(['-e', 'x']);

  rememberDesktopDirty(root, 'src/.gitignore');
  const until = join(root, 'changed');
  await answer({ search: { until } });
  const searching = grep({ pattern: 'x' });
  // The request below must come while the search runs. The call is logged before the script starts
  // to wait, and the search before it had no "--rebuild", so this can't pass too early.
  await vi.waitFor(async () => expect(await lastSearch()).toContain('--rebuild'));
  requestDesktopOvsearchRebuild(root);
  await writeFile(until, '');
  await searching;
  // The request made meanwhile moved the version, so the end of the first rebuild doesn't settle
  // it and one more follows.
  expect(await rebuilds()).toBe(true);
  expect(await rebuilds()).toBe(false);
});

test('starts with what git reports, below the workspace only', async () => {
  const { root, grep, lastSearch } = await workspace({}, 'repo/sub');
  const repository = join(root, '..');
  // Name and address are given here so that the commit doesn't depend on the git settings of the
  // machine.
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@example.com', ...args], {
      cwd: repository,
    });
  git('init', '-q');
  await writeFile(join(root, 'old.c'), 'a long enough text to be known again\n');
  git('add', '.');
  git('commit', '-qm', 'One');
  // A move must yield both names, since the index still knows the old one. The space and the "ü"
  // would come quoted from git without "-z".
  git('mv', 'sub/old.c', 'sub/new ü.c');
  await writeFile(join(repository, 'outside.c'), '');
  await writeFile(join(root, 'src/untracked.c'), '');
  await grep({ pattern: 'x' });
  // The prefix "sub/" is cut off and "outside.c" is missing, as it lies above the workspace.
  expect(await lastSearch()).toEqual([
    '-e',
    'x',
    '--dirty',
    'new ü.c',
    '--dirty',
    'old.c',
    '--dirty',
    'src/untracked.c',
  ]);
});

/**
 * A nested `folder` such as "repo/sub" leaves room for a repository above the root. The script and
 * its files lie in `base`, outside both.
 */
async function workspace(answers: Answers, folder = 'workspace') {
  // The temporary folder may be reached through a link, as on macOS; its real path keeps the root
  // equal to resolved paths.
  const base = await realpath(await mkdtemp(join(tmpdir(), 'ovsearch-')));
  onTestFinished(() => rm(base, { recursive: true }));
  const root = join(base, folder);
  await mkdir(join(root, 'src'), { recursive: true });
  const program = join(base, 'program.cjs');
  await writeFile(program, standIn);
  await chmod(program, 0o755);
  vi.stubEnv('OVSEARCH_PATH', program);
  onTestFinished(() => void vi.unstubAllEnvs());
  // The script reads this file at every start, so new answers count from the next call on.
  const answer = (next: Answers) => writeFile(join(base, 'answers.json'), JSON.stringify(next));
  await answer(answers);
  return {
    root,
    answer,
    grep: (args: GrepToolArgs) => tryDesktopOvsearchGrep(args, root),
    lastSearch: async (): Promise<string[]> => {
      const calls = (await readFile(join(base, 'calls'), 'utf8')).trimEnd().split('\n');
      // Path commands are logged as well, so the last line needn't be a search. Before any search
      // this throws, which `vi.waitFor` takes as a reason to try again.
      return calls
        .map(call => JSON.parse(call))
        .findLast(([command]) => command === 'search')
        .slice(1);
    },
  };
}
