/*
 * Builds small git repositories on disk and checks that listing, glob search and grep agree on
 * which files git's rules hide. The rule files and the staged state come first, because they
 * decide what the handlers may return. The last test works on GitRules directly and stops its
 * process while answers may still be on their way.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { repositoryWith } from '../../../../testing/gitRepository.ts';
import { globFileSearchHandler } from './globHandler.ts';
import { grepHandler } from './grepHandler.ts';
import { listDirHandler } from '../files/listDir.ts';
import { GitRules } from './gitRules.ts';

test('the lists of files leave out what git ignores, wherever it is told to', async () => {
  const { home, root, sh } = await repositoryWith({
    '.gitignore': '*.log\n[Bb]in/\n/lib\n/out\n!node_modules/\n',
    'app/.gitignore': '!keep.log\nmade/\n',
    'app/a.ts': '',
  });
  const write = async (path: string, text = '') => {
    await mkdir(dirname(join(root, path)), { recursive: true });
    await writeFile(join(root, path), text);
  };
  const shown = [
    'app/keep.log',
    'app/:(x)/[id].ts',
    'lib/tracked.ts',
    // A repository within another has rules of its own.
    ...['other/a.log', 'other/.gitignore'],
  ];
  // The root rules take node_modules back in with "!node_modules/", so what hides it is the tools'
  // own list. out/clone is a repository without rules, yet the outer "/out" hides it as a whole.
  const hidden = [
    ...['a.log', 'app/Bin/a', 'app/made/a', 'lib/a', 'private/a', 'a.swp', 'node_modules/a'],
    ...['other/a.o', 'out/clone/a'],
  ];
  for (const path of [...shown, ...hidden]) await write(path);
  // The loop above has just written this file empty, so its rule has to come afterwards.
  await write('other/.gitignore', '*.o\n');
  await write('.git/info/exclude', 'private\n');
  await writeFile(join(home, '.gitconfig'), '[core]\nexcludesFile = ~/ignored\n');
  await writeFile(join(home, 'ignored'), '*.swp\n');
  await mkdir(join(root, 'empty'));
  // Without -f git refuses to add a file below the ignored lib. Being tracked is what keeps
  // lib/tracked.ts listed while lib/a drops out.
  sh('git add -f lib/tracked.ts; git init -q other; git init -q out/clone');

  const { files: listed } = await listDirHandler({ recursive: true }, root);
  const files = ['.gitignore', 'app/.gitignore', 'app/a.ts', ...shown].sort();
  expect(listed.filter(path => !path.endsWith('/')).sort()).toEqual(files);
  expect(listed).toContain('empty/');
  const { files: found } = await globFileSearchHandler({ glob_pattern: '*' }, root);
  expect(found.sort()).toEqual(files);

  // Whoever asks for an ignored folder itself wants to know what is in there.
  expect((await listDirHandler({ path: 'app/made' }, root)).files).toEqual(['a']);
});

test('tools find what lies below a home folder whose repository ignores nearly all of it', async () => {
  const { root, sh } = await repositoryWith({});
  sh('printf "*\\n!*/\\n" > .gitignore; mkdir project; echo text > project/a.txt');
  const project = join(root, 'project');
  expect((await grepHandler({ pattern: 'text' }, project)).output).toBe('a.txt:1:text');
  expect((await globFileSearchHandler({ glob_pattern: '*.txt' }, project)).files).toEqual(['a.txt']);
  expect((await listDirHandler({}, project)).files).toEqual(['a.txt']);
});

test('rules that list what they allow hold in a subfolder, too, but not for notes that were added by force', async () => {
  const { root, sh } = await repositoryWith({});
  sh(`
    printf '*\\n!*/\\n!*.c\\n' > .gitignore; mkdir src notes
    for file in src/a.c src/a.o notes/a.txt notes/b.txt; do echo text > $file; done
    git add src; git add -f notes/a.txt`);
  // In src the tracked a.c matches no ignoring rule, so the rules hold and a.o is hidden. In notes
  // all that is tracked, a.txt, is itself ignored: the rules count as not meant for that folder,
  // and b.txt shows too.
  for (const [name, files] of [
    ['src', ['a.c']],
    ['notes', ['a.txt', 'b.txt']],
  ] as const) {
    const folder = join(root, name);
    const { output } = await grepHandler({ pattern: 'text' }, folder);
    expect(output.split('\n').sort()).toEqual(files.map(file => `${file}:1:text`));
    expect((await globFileSearchHandler({ glob_pattern: '*' }, folder)).files.sort()).toEqual(files);
    expect((await listDirHandler({}, folder)).files.sort()).toEqual(files);
  }
});

test('what git still answers after it was stopped disturbs nobody', async () => {
  const { root } = await repositoryWith({ '.gitignore': '*.log\n' });
  const paths = Array.from({ length: 20_000 }, (_, index) => join(root, `${index}.log`));
  // The delays from 0 to 18 ms let the stop fall before, amid or after the answers.
  for (let delay = 0; delay < 20; delay += 2) {
    const stopping = new AbortController();
    const rules = (await GitRules.open(root, root, stopping.signal))!;
    const answer = rules.ignoredOf(paths);
    setTimeout(() => stopping.abort(), delay);
    // What is thrown in between fails the test.
    await answer;
  }
});
