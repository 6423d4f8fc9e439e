/*
 * Runs grepHandler on scratch folders and compares its rows, notes and errors. Many cases run
 * twice: once with ripgrep, and once with a findRipgrep that finds nothing, which reaches the
 * JavaScript engine only after allowFallback has set the environment variable. Other tests hand in
 * a shell script in place of ripgrep to control its exit code, its error text or whether it starts
 * at all. Failures mostly come back in the error field next to an empty output, so tests check
 * that field instead of waiting for an exception.
 */
import { execFileSync } from 'node:child_process';
import { chmod, mkdir, rename, symlink, truncate, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { folderForTest } from '../../../../testing/folderForTest.ts';
import { scratchHome } from '../../../../testing/scratchHome.ts';
import { makeUnreadableFolder } from '../../../../testing/unreadableFolder.ts';
import { inspectRipgrepBinary } from '../../ripgrep.ts';
import { buildTerminalToolResult } from '../../storage/conversations/toolOutputs.ts';
import { grepHandler } from './grepHandler.ts';
import type { GrepToolArgs } from './grepOutput.ts';

/**
 * The count is part of each line, so a row shows which line it came from: numbered(2) gives "hit
 * 1" and "hit 2".
 */
const numbered = (count: number, text = 'hit') =>
  Array.from({ length: count }, (_, i) => `${text} ${i + 1}\n`).join('');

test('rows are limited, and the answer says how', async () => {
  const root = await folderForTest({ 'a.txt': numbered(260) });
  const grep = (args: object) => grepHandler({ pattern: 'hit', ...args }, root);
  const first = await grep({});
  expect(first.output.split('\n')).toHaveLength(250);
  expect(first).toMatchObject({
    applied_limit: 250,
    truncated: true,
    engine: 'ripgrep',
    rg_source: 'bundled',
  });
  // Past the last of the 260 rows the answer is empty but neither an error nor truncated, and it
  // names no limit since none was reached.
  expect(await grep({ offset: 300 })).toEqual({
    output: '',
    pattern: 'hit',
    path: '.',
    applied_offset: 300,
    engine: 'ripgrep',
    rg_source: 'bundled',
  });
  // A head_limit of 0 means no limit on rows, not zero rows.
  const all = await grep({ head_limit: 0 });
  expect(all.output.split('\n')).toHaveLength(260);
  expect(all).not.toHaveProperty('truncated');
  expect((await grep({ head_limit: 2, offset: 1 })).output).toBe('a.txt:2:hit 2\na.txt:3:hit 3');
});

test('one page of rows goes on where the page before it ended', async () => {
  const names = Array.from({ length: 60 }, (_, index) => `${index}/a.txt`);
  const root = await folderForTest(Object.fromEntries(names.map(name => [name, numbered(10)])));
  const pages = await Promise.all(
    [0, 250, 500].map(async offset =>
      (await grepHandler({ pattern: 'hit', offset }, root)).output.split('\n'),
    ),
  );
  // The pages hold 250, 250 and 100 rows. Were the order to differ between the three separate
  // searches, some rows would come twice and others be lost, and the set would be smaller than
  // 600.
  expect(new Set(pages.flat()).size).toBe(600);
});

test('a long output can be searched, also after its project was moved with a link left in its place', async () => {
  const home = await scratchHome();
  const [root, disk] = [join(home, 'project'), join(home, 'disk')];
  await mkdir(root);
  const command = { toolId: 'call', command: 'seq', sessionId: 'c', workspaceRoot: root, exitCode: 0 };
  const { full_output_path } = await buildTerminalToolResult({
    ...command,
    stdout: numbered(5000),
    stderr: '',
  });
  // The path of the stored output stays the same throughout, while the workspace folder is given
  // once by its link and once by its real place.
  const search = (folder: string) =>
    grepHandler({ pattern: 'hit 4321', path: full_output_path }, folder, { sessionId: 'c' });
  expect((await search(root)).output).toContain('hit 4321');
  // The output was stored while root was a real folder. From here on root is a link to disk, and
  // both names have to lead to it.
  await rename(root, disk);
  await symlink(disk, root);
  expect((await search(root)).output).toContain('hit 4321');
  expect((await search(disk)).output).toContain('hit 4321');
});

test('a project whose name ends in a blank is searched by its whole path', async () => {
  // Trimming this path would make it "notes", which doesn't exist, though blanks around other
  // paths are dropped, as " gone " shows further down.
  const root = join(await folderForTest({ 'notes /a.txt': 'hit\n' }), 'notes ');
  expect((await grepHandler({ pattern: 'hit', path: root }, root)).output).toBe('a.txt:1:hit');
});

test('long lines and long answers are cut', async () => {
  const root = await folderForTest({ 'a.txt': `hit${'x'.repeat(600)}\n`, 'b.txt': numbered(3000, 'many') });
  const row = await grepHandler({ pattern: 'hit' }, root);
  // 479 characters and the 21 of the ending make 500 for the whole row, with the file name and
  // line number counted in.
  expect(row).toMatchObject({
    truncated: true,
    output: expect.stringMatching(/^.{479} \.\.\. \[line truncated\]$/),
  });
  // Without a limit on rows, the one on characters still holds: 3000 rows come to more than
  // 50,000. The closing notice counts towards the 20,000, and applied_limit is absent because no
  // row limit did the cutting.
  const many = await grepHandler({ pattern: 'many', head_limit: 0 }, root);
  expect(many.output.length).toBeLessThanOrEqual(20_000);
  expect(many.output).toMatch(/many 1\n[^]*\n\.\.\. \[grep output truncated to 20000 chars\]$/);
  expect(many).not.toHaveProperty('applied_limit');
});

/**
 * "foo" also stands in places that a plain search must pass over: out by .gitignore, and .env and
 * node_modules without any rule here. The folder ..cache starts with two dots but lies inside the
 * workspace, so it is searched.
 */
const project = {
  '.gitignore': 'out/\n',
  'src/a.c': 'one\ntwo foo foo\nthree\n',
  'src/b.h': 'Foo\n',
  'out/x.c': 'foo\n',
  '.env': 'foo\n',
  '..cache/x.c': 'foo\n',
  'node_modules/m/x.c': 'foo\n',
  'app/(auth)/[id]/x.md': 'bar\n',
};

// The count is of matches, not lines: "two foo foo" gives 2. A file named as the path is searched
// even if the glob doesn't fit it, and a file reached through two of the paths gives its rows
// once.
test.each<[GrepToolArgs, string[]]>([
  [{}, ['..cache/x.c:1:foo', 'src/a.c:2:two foo foo']],
  [{ '-i': true, path: 'src' }, ['src/a.c:2:two foo foo', 'src/b.h:1:Foo']],
  [{ '-C': 1, path: 'src' }, ['src/a.c-1-one', 'src/a.c:2:two foo foo', 'src/a.c-3-three']],
  [{ '-B': 1, path: 'src/a.c', glob: '*.h' }, ['src/a.c-1-one', 'src/a.c:2:two foo foo']],
  [{ paths: ['src', 'src/a.c'] }, ['src/a.c:2:two foo foo']],
  [{ output_mode: 'count', path: 'src' }, ['src/a.c:2']],
  [{ output_mode: 'files_with_matches', paths: ['src', 'src/a.c'] }, ['src/a.c']],
  [{ pattern: 'one.two', multiline: true, path: 'src' }, ['src/a.c:1:one', 'src/a.c:2:two foo foo']],
  [{ '-i': true, glob: '*.{h,x}' }, ['src/b.h:1:Foo']],
  [{ pattern: 'bar', glob: '**/(auth)/[id]/*.md' }, ['app/(auth)/[id]/x.md:1:bar']],
  [{ pattern: 'bar', path: 'app/(auth)/[id]' }, ['app/(auth)/[id]/x.md:1:bar']],
  [{ '-i': true, path: 'src', glob: '*.{h,y}, *.x' }, ['src/b.h:1:Foo']],
])('%j finds %j with and without ripgrep', async (args, rows) => {
  const root = await folderForTest(project);
  const result = await grepHandler({ pattern: 'foo', ...args }, root);
  expect(result).not.toHaveProperty('error');
  // Both sides are sorted because the table fixes which rows come, not their order.
  expect(result.output.split('\n').filter(Boolean).sort()).toEqual([...rows].sort());

  // Without ripgrep a multi-line match is known by its first line, and commas between patterns are not understood.
  if (args.multiline || String(args.glob).includes(', ')) return;
  // A missing ripgrep alone would give an error; the variable must be set before the search.
  allowFallback();
  const slow = await grepHandler({ pattern: 'foo', ...args }, root, { findRipgrep: async () => null });
  expect(slow.engine).toBe('legacy_js');
  expect(slow.output.split('\n').filter(Boolean).sort()).toEqual([...rows].sort());
});

// "gone/../src" and "src/a.c/.." would become existing paths if merely shortened as text; they
// fail because each step has to exist as a folder. For the open bracket each engine has its own
// message, hence the two alternatives.
test.each([
  [{ paths: [], path: 'src' }, 'paths must contain at least one search path'],
  [{ paths: ['src', ' '] }, 'paths must contain only non-empty strings'],
  [{ path: '..' }, 'Search path must be inside workspace'],
  [{ path: ' gone ' }, 'Search path does not exist: gone'],
  [{ path: 'gone/../src' }, 'Search path does not exist: gone/../src'],
  [{ path: 'src/a.c/..' }, 'Search path does not exist: src/a.c/..'],
  [{ pattern: 'spawn(' }, expect.stringMatching(/unclosed group|Invalid regular expression/)],
])('%j fails with and without ripgrep', async (args, error) => {
  const root = await folderForTest(project);
  const search = (findRipgrep?: () => Promise<null>) =>
    grepHandler({ pattern: 'foo', ...args }, root, { findRipgrep });
  expect(await search()).toMatchObject({ output: '', error, engine: 'ripgrep' });
  allowFallback();
  expect(await search(async () => null)).toMatchObject({ output: '', error, engine: 'legacy_js' });
});

test.runIf(process.platform === 'linux')(
  'no link of a project leads to what the system tells of running programs',
  async () => {
    const root = await folderForTest(project);
    // The environment of a process contains PATH, so a link that was followed would give a match.
    // "own/environ" tests a link in the middle of a path.
    for (const [name, target] of [
      ['env', '/proc/self/environ'],
      ['own', `/proc/${process.pid}`],
    ])
      await symlink(target!, join(root, name!));
    for (const path of ['env', 'own', 'own/environ']) {
      const found = await grepHandler({ pattern: 'PATH', path }, root);
      expect(found, path).toMatchObject({
        output: '',
        error: expect.stringContaining('files of the system'),
      });
    }
    allowFallback();
    const slow = await grepHandler({ pattern: 'PATH', path: 'env' }, root, { findRipgrep: async () => null });
    expect(slow).toMatchObject({ output: '', engine: 'legacy_js' });
  },
);

test.runIf(process.platform === 'linux')(
  'a search does not fill the memory, whatever endless file a project has it read',
  async () => {
    // The script stands in for ripgrep and reports the limit on data memory it was started with.
    // Its error text becomes the error of the answer.
    const root = await folderForTest({ rg: '#!/bin/sh\necho "at most $(ulimit -d)" >&2; exit 2' });
    const path = join(root, 'rg');
    await chmod(path, 0o755);
    const found = await grepHandler({ pattern: 'x' }, root, {
      findRipgrep: async () => ({ path, source: 'path' }),
    });
    // Without a limit the shell would print "unlimited", which has no digits to match.
    expect(found.error).toMatch(/^at most \d+$/);
  },
);

test.runIf(process.platform === 'linux')('ends with its stop where a pipe keeps it waiting', async () => {
  const root = await folderForTest({ 'docs/a.txt': 'One' });
  // ripgrep reads a .ignore file in each folder it enters, and opening a pipe that nobody writes
  // to blocks. The search could not end by itself, so only the stop after 300 ms brings the
  // answer.
  execFileSync('mkfifo', [join(root, 'docs/.ignore')]);
  const stopSignal = AbortSignal.timeout(300);
  const found = await grepHandler({ pattern: 'One' }, root, { stopSignal });
  expect(found).toMatchObject({ output: '', error: expect.any(String) });
});

test('finds lines that are not valid UTF-8', async () => {
  // In Latin-1 "é" is the single byte e9, which in UTF-8 must be followed by further bytes of the
  // same character. The row shows the replacement character for it and is found nevertheless.
  const root = await folderForTest({ 'a.txt': Buffer.from('caf\xe9 foo\nb\u2028foo', 'latin1') });
  expect((await grepHandler({ pattern: 'foo' }, root)).output).toContain('a.txt:1:caf\ufffd foo');
});

test('common words give the same rows again, page by page', async () => {
  // Rows are ordered by the parts of a path: the folder "a" precedes "a-b" and "a.txt", whereas
  // comparing whole strings would put "a/x.txt" last of the three. Numbers from 100 on have equal
  // length, so their order as text is also their order as numbers.
  const names = [
    'a/x.txt',
    'a-b/x.txt',
    'a.txt',
    ...Array.from({ length: 240 }, (_, i) => `b/${i + 100}.txt`),
  ];
  const root = await folderForTest(Object.fromEntries(names.map(name => [name, numbered(100)])));
  const rows = names.flatMap(name =>
    Array.from({ length: 100 }, (_, line) => `${name}:${line + 1}:hit ${line + 1}`),
  );
  // There are 243 files with 100 rows each, 24,300 in all, so the last page holds just 100.
  for (const offset of [0, 250, 24_200]) {
    const { output } = await grepHandler({ pattern: 'hit', offset }, root);
    expect(output.split('\n')).toEqual(rows.slice(offset, offset + 250));
  }
});

test.skipIf(process.platform === 'win32')(
  'a folder that cannot be read is no error but named, unless it is ignored',
  async () => {
    const root = await folderForTest({ 'a.txt': 'foo\n' });
    makeUnreadableFolder(root, 'deep');
    // The note belongs to the answer whether or not the pattern was found elsewhere.
    const note = expect.stringMatching(/^Left out because it can't be read: deep\/x+\//);
    for (const [pattern, output] of [
      ['foo', 'a.txt:1:foo'],
      ['nothing', ''],
    ]) {
      const result = await grepHandler({ pattern }, root);
      expect(result).toMatchObject({ output, note });
      expect(result).not.toHaveProperty('error');
    }
    // Under the name node_modules the same unreadable folder is left out anyway, so nothing is
    // said of it.
    await rename(join(root, 'deep'), join(root, 'node_modules'));
    onTestFinished(() => rename(join(root, 'node_modules'), join(root, 'deep')));
    const ignored = await grepHandler({ pattern: 'nothing' }, root);
    expect(ignored).toMatchObject({ output: '' });
    expect(ignored).not.toHaveProperty('note');
    expect(ignored).not.toHaveProperty('error');
  },
);

test.skipIf(process.platform === 'win32')(
  'a file that cannot be read does not hide what others hold',
  async () => {
    const root = await folderForTest({ 'a.txt': 'foo\u2028bar\n', 'tools/rg': '' });
    const real = await inspectRipgrepBinary();
    const path = join(root, 'tools/rg');
    // Passes everything on to the real ripgrep but always ends with 2, the code ripgrep uses for
    // errors even when it found matches. Rows must survive that code; without any row it becomes
    // the error.
    await writeFile(path, `#!/bin/sh\n"${real!.path}" "$@"\nexit 2\n`);
    await chmod(path, 0o755);
    const grep = (pattern: string) =>
      grepHandler({ pattern }, root, { findRipgrep: async () => ({ path, source: 'path' }) });
    // The row keeps its U+2028, which JavaScript treats as a line end in patterns but ripgrep
    // doesn't.
    expect(await grep('fo[o]')).toMatchObject({ output: 'a.txt:1:foo\u2028bar', rg_source: 'path' });
    expect(await grep('no[t]hing')).toMatchObject({ output: '', error: 'ripgrep exited with code 2' });
  },
);

test('says that ripgrep is missing only when it is', async () => {
  const root = await folderForTest(project);
  const none = await grepHandler({ pattern: 'foo' }, root, { findRipgrep: async () => null });
  expect(none).toEqual({
    output: '',
    pattern: 'foo',
    path: '.',
    error: expect.stringMatching(/^ripgrep is required for grep\. .* legacy JavaScript fallback\.$/),
    engine: 'ripgrep',
  });
  // Nothing was written at this path, so starting it fails and the reason is appended to the same
  // message.
  const path = join(root, 'rg');
  const removed = await grepHandler({ pattern: 'foo' }, root, {
    findRipgrep: async () => ({ path, source: 'path' }),
  });
  expect(removed.error).toBe(`${none.error} Execution failed: spawn ${path} ENOENT`);
});

test.skipIf(process.platform === 'win32')(
  'a ripgrep that the system refuses to start is replaced',
  async () => {
    // Without the right to execute, the start fails with EACCES. Once it has that right, the
    // system looks for the interpreter in the first line and reports ENOENT, although the script
    // itself exists.
    const root = await folderForTest({ ...project, 'tools/rg': '#!/missing/loader\n' });
    const path = join(root, 'tools/rg');
    const search = () =>
      grepHandler({ pattern: 'foo', path: 'src' }, root, {
        findRipgrep: async () => ({ path, source: 'bundled' }),
      });
    expect((await search()).error).toContain(`Execution failed: spawn ${path} EACCES`);
    await chmod(path, 0o755);
    expect((await search()).error).toContain(`Execution failed: spawn ${path} ENOENT`);
    // Comes last, as the two searches above would otherwise fall back as well and show no error.
    allowFallback();
    expect(await search()).toMatchObject({ output: 'src/a.c:2:two foo foo', engine: 'legacy_js' });
  },
);

test('a pattern that takes for ever fails without ripgrep', async () => {
  // The nested repeats can split 50 letters in about 2 to the power of 49 ways, and the "b" makes
  // each of them fail. Here the handler rejects instead of filling the error field.
  const root = await folderForTest({ 'a.txt': `${'a'.repeat(50)}b` });
  allowFallback();
  await expect(grepHandler({ pattern: '(a+)+$' }, root, { findRipgrep: async () => null })).rejects.toThrow(
    'pattern exceeded its matching time budget',
  );
});

test("without ripgrep, too, what can't be read is named", async () => {
  const root = await folderForTest({ 'a.txt': 'foo', 'huge.log': '' });
  // More than Node.js reads at once; it takes no room on the disk.
  await truncate(join(root, 'huge.log'), 3_000_000_000);
  allowFallback();
  expect(await grepHandler({ pattern: 'foo' }, root, { findRipgrep: async () => null })).toMatchObject({
    output: 'a.txt:1:foo',
    note: "Left out because it can't be read: huge.log",
  });
});

function allowFallback() {
  // The blanks and capitals check that the value is read leniently. It is undone after each test,
  // since others expect the error that comes without it.
  vi.stubEnv('ORVANTEEL_ALLOW_LEGACY_GREP_FALLBACK', ' TRUE ');
  onTestFinished(() => void vi.unstubAllEnvs());
}
