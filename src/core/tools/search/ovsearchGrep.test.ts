/*
 * Runs the grep tool against a search program that lives inside the test, and checks both what the
 * tool returns and which options it passed on. Each test gets a workspace whose spy on
 * Ovsearch.find hands that program to every search; the options of each call are recorded, and
 * lastSearch() reads the newest. Tests remember dirty paths or swap the answers between searches,
 * so the order of these steps matters: one search can change what the next one sends.
 */
import { execFileSync } from 'node:child_process';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { folderForTest } from '../../../../testing/folderForTest.ts';
import { rememberDesktopDirty, requestDesktopOvsearchRebuild } from './dirtyPaths.ts';
import type { GrepToolArgs } from './grepOutput.ts';
import { tryDesktopOvsearchGrep } from './ovsearchGrep.ts';
import { Ovsearch, type OvsearchAnswer } from './ovsearchProgram.ts';

interface Answers {
  search?: OvsearchAnswer;
  /**
   * Runs once the options are recorded and before the answer is given.
   */
  whileSearching?: () => void;
  /** Of the paths that it is asked about it selects those that hold these texts; without them, all. */
  changed?: string;
  searchable?: string;
  /** A path that it adds to every selection. */
  extra?: string;
}

/**
 * With the index not ready, a requested rebuild stays open.
 */
const failed: OvsearchAnswer = { fallback: 'exit code 2', index: 'not ready' };
/**
 * Ripgrep answers here too, but a rebuild that was asked for counts as done.
 */
const indexReady: OvsearchAnswer = { fallback: 'exit code 10', index: 'ready' };

test('answers with the rows of the search program, limited like those of ripgrep', async () => {
  const { grep, lastSearch } = await workspace({ search: { rows: ['a.c:1:x', 'b.c:2:x', 'c.c:3:x'] } });
  // Zero is not a positive "-C", so "-A" is looked at instead. The glob is trimmed and displaces
  // the type, which is why no "--type" is expected below.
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
  expect(lastSearch()).toEqual(['-e', '-x', '-i', '-A', '2', '--glob', '*.c *.h', '--path', 'src']);
  // A "." among the paths means the whole workspace, so "src" is dropped along with it.
  await grep({ pattern: 'x', paths: ['src', '.'] });
  expect(lastSearch()).toEqual(['-e', 'x']);
  // The program would still give three rows, so the empty output shows that the tool replied
  // before searching.
  expect(await grep({ pattern: '' })).toMatchObject({
    output: '',
    pattern: '',
    path: '.',
    engine: 'ovsearch',
  });
});

// In the last three cases the program would succeed without rows, so null can only come from the
// scope.
test.each<[string, Answers, GrepToolArgs]>([
  ['the program fails', { search: failed }, {}],
  ['the program asks for it', { search: indexReady }, {}],
  ['a path does not exist', {}, { path: 'gone' }],
  ['a path leads out', {}, { path: '..' }],
  ['the paths make no sense', {}, { paths: [] }],
])('leaves the search to ripgrep when %s', async (_, answers, args) => {
  const { grep } = await workspace(answers);
  expect(await grep({ pattern: 'x', ...args })).toBeNull();
});

test('hands over changed files that the program would search, and forgets the others', async () => {
  const { root, grep, lastSearch, answer } = await workspace({ changed: 'c', searchable: '.c' });
  // "x.h" has no "c" and counts as unchanged; "c.bin" is changed but lacks ".c". The last three
  // would pass both selections, so they have to be dropped without the program's help. The
  // absolute path comes back relative, and the result is sorted.
  for (const path of ['b.c', join(root, 'a.c'), 'x.h', 'c.bin', '../c.c', 'src/coverage/c.c', '.git/c.c']) {
    rememberDesktopDirty(root, path);
  }
  await grep({ pattern: 'x' });
  expect(lastSearch()).toEqual(['-e', 'x', '--dirty', 'a.c', '--dirty', 'b.c']);
  // Now the program selects whatever it is asked about. The same two paths show that the others
  // were forgotten, not just filtered out for one search.
  answer({});
  await grep({ pattern: 'x' });
  expect(lastSearch()).toEqual(['-e', 'x', '--dirty', 'a.c', '--dirty', 'b.c']);
});

test('an answer about unknown paths leaves nothing out', async () => {
  // Both selections consist of "b" alone, which nobody asked about. Such an answer must neither
  // remove "a.c" nor add "b".
  const { root, grep, lastSearch } = await workspace({ changed: 'none', searchable: 'none', extra: 'b' });
  rememberDesktopDirty(root, 'a.c');
  await grep({ pattern: 'x' });
  expect(lastSearch()).toEqual(['-e', 'x', '--dirty', 'a.c']);
});

test('rebuilds after too many changes or new ignore rules, until a search has done it', async () => {
  const { root, grep, lastSearch, answer } = await workspace({});
  // Each call is a search of its own and may settle a rebuild, so the calls below can't be
  // reordered.
  const rebuilds = async () => {
    await grep({ pattern: 'x' });
    return lastSearch().includes('--rebuild');
  };
  // The limit is 200: with 199 paths each is still handed over, and the next one turns them into a
  // rebuild.
  for (let i = 0; i < 199; i++) rememberDesktopDirty(root, `${i}.c`);
  expect(await rebuilds()).toBe(false);
  rememberDesktopDirty(root, '199.c');
  answer({ search: failed });
  expect(await rebuilds()).toBe(true);
  // The failed search left the request open, so this one rebuilds again, and its answer settles
  // it.
  answer({ search: indexReady });
  expect(await rebuilds()).toBe(true);
  expect(await rebuilds()).toBe(false);
  // The finished rebuild has also cleared the 200 dirty paths.
  expect(lastSearch()).toEqual(['-e', 'x']);

  rememberDesktopDirty(root, 'src/.gitignore');
  // Something changes while the program searches.
  answer({ whileSearching: () => requestDesktopOvsearchRebuild(root) });
  expect(await rebuilds()).toBe(true);
  answer({});
  // The request made during the search is newer than the one that search took up, so finishing the
  // older one leaves it open.
  expect(await rebuilds()).toBe(true);
  expect(await rebuilds()).toBe(false);
});

test('is not asked again for ten minutes about a workspace that needs no index, edits or not', async () => {
  // With the clock held at 0, the first answer sets the deadline to 600,000 ms.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(0);
  onTestFinished(() => clock.mockRestore());
  const { root, grep, lastSearch, answer } = await workspace({
    search: { fallback: 'There are few files.', index: 'none' },
  });
  const search = (pattern: string) => grep({ pattern });
  expect(await search('first')).toBeNull();
  // From here on the program has rows to give, so null below means that it was not asked.
  answer({ search: { rows: ['a.c:1:x'] } });
  rememberDesktopDirty(root, 'a.c');
  clock.mockReturnValue(599_000);
  expect(await search('second')).toBeNull();
  expect(lastSearch()).toEqual(['-e', 'first']);

  clock.mockReturnValue(600_000);
  // Nobody waits for the answer, but it counts from then on.
  expect(await search('third')).toBeNull();
  // Until the background search has removed the deadline, each try gives null and is repeated.
  await vi.waitFor(async () => expect(await search('fourth')).toMatchObject({ output: 'a.c:1:x' }));
});

test('starts with what git reports, below the workspace only', async () => {
  const { root, grep, lastSearch } = await workspace({}, 'repo/sub');
  const repository = join(root, '..');
  // The name and address come with the command, so the commit needs no git configuration on the
  // computer.
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@example.com', ...args], {
      cwd: repository,
    });
  git('init', '-q');
  await writeFile(join(root, 'old.c'), 'a long enough text to be known again\n');
  git('add', '.');
  git('commit', '-qm', 'One');
  // A rename has to report both names: the old one is gone from the disk but may still be in the
  // index. Git quotes names like the new one in its usual output, yet they must arrive unquoted.
  git('mv', 'sub/old.c', 'sub/new ü.c');
  await writeFile(join(repository, 'outside.c'), '');
  await writeFile(join(root, 'src/untracked.c'), '');
  await grep({ pattern: 'x' });
  expect(lastSearch()).toEqual([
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

/** The search program is one inside the test: starting a real one takes long on a busy computer. */
async function workspace(answers: Answers, folder = 'workspace') {
  const base = await folderForTest();
  const root = join(base, folder);
  await mkdir(join(root, 'src'), { recursive: true });
  const searches: string[][] = [];
  // Every path includes the empty text, so without a text all are selected.
  const select = (paths: string[], text = '') => [
    ...paths.filter(path => path.includes(text)),
    ...(answers.extra ? [answers.extra] : []),
  ];
  // Picking the public members leaves out the private fields, which an object literal can't have;
  // the cast below makes up for them.
  const program: Pick<Ovsearch, keyof Ovsearch> = {
    async search(options) {
      searches.push(options);
      answers.whileSearching?.();
      return answers.search ?? { rows: [] };
    },
    changedPaths: async paths => select(paths, answers.changed),
    searchablePaths: async paths => select(paths, answers.searchable),
    allChangedPaths: async () => [],
  };
  const find = vi.spyOn(Ovsearch, 'find').mockResolvedValue(program as Ovsearch);
  onTestFinished(() => find.mockRestore());
  return {
    root,
    // Replaces all answers at once: what is not given again returns to its default.
    answer: (next: Answers) => void (answers = next),
    grep: (args: GrepToolArgs) => tryDesktopOvsearchGrep(args, root),
    lastSearch: () => searches.at(-1)!,
  };
}
