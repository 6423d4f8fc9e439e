/*
 * Runs the program as its users do, against throwaway folders, and compares what it answers with
 * fixed results or with those of the ordinary search tool. The source is bundled once for all
 * tests, and each test gets a folder, a home and functions of its own from workspace(). There
 * run() starts the program anew, while search() asks the server through its socket and so sees
 * only what the index can answer. A test has to await isServing() before it relies on the index,
 * and has to let files settle first where their indexed content matters. One test goes without
 * processes and checks the trigrams required by a pattern directly.
 */
import { spawn, spawnSync, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import {
  appendFileSync,
  lstatSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { grepHandler } from '../core/tools/search/grepHandler.ts';
import type { GrepToolArgs } from '../core/tools/search/grepOutput.ts';
import { Ovsearch } from '../core/tools/search/ovsearchProgram.ts';
import { askServer, SOCKET } from './client.ts';
import { findIndexFolder } from './indexFolder.ts';
import { trigramsNeeded, type Needed } from './patternTrigrams.ts';

/**
 * It lies below node_modules because packages stay external and Node looks for them from where the
 * bundle is. The process id keeps test runs at the same time from overwriting each other's
 * program.
 */
const program = join(
  import.meta.dirname,
  '..',
  '..',
  'node_modules',
  '.cache',
  `ovsearch-${process.pid}.cjs`,
);

// Only the bundle gets the shifted clock. The times of files come from the system and the tests
// keep the true time, so a file looks eight seconds older to the program than it is.
beforeAll(async () => {
  await build({
    entryPoints: [join(import.meta.dirname, 'main.ts')],
    outfile: program,
    bundle: true,
    platform: 'node',
    format: 'cjs',
    packages: 'external',
    logLevel: 'error',
    // Eight seconds ahead, so that files count as settled two seconds after they were written.
    banner: { js: 'const { now } = Date; Date.now = () => now() + 8000;' },
  });
});
afterAll(() => rmSync(program, { force: true }));

/**
 * Nothing here builds it, so it has to be in place before the tests run. It has the true clock,
 * not the shifted one.
 */
const SHIPPED = join(
  import.meta.dirname,
  '../../resources',
  process.platform === 'win32' ? 'ovsearch.exe' : 'ovsearch',
);

/** With the clock that the program is given here. */
const SETTLED_MS = 2500;

/**
 * What run() answers on success: paths with a NUL between them but none at the end, so ok('a',
 * 'b') expects "a\0b" and ok() expects no output at all.
 */
const ok = (...paths: string[]) => ({ code: 0, output: paths.join('\0'), errors: '' });

test('leaves small folders to ripgrep, and answers about paths without an index', async () => {
  const { root, run, serves } = await workspace();
  mkdirSync(join(root, 'src'));
  // All four get the same content, but in .ignore it is a rule: it hides src/made.ts, which
  // filter-paths has to leave out below.
  for (const name of ['a.ts', 'made.ts', '.env', '.ignore'])
    writeFileSync(join(root, 'src', name), 'made.ts');
  expect(await run('search', ['-e', 'made'])).toMatchObject({
    code: 11,
    output: '',
    errors: 'OVSEARCH_FALLBACK: There are few files.\n',
  });
  const paths = ['src/a.ts', 'src/made.ts', 'src/.env', 'node_modules/a.ts', 'gone.ts', 'src'];
  // Without an index nothing is known to be unchanged, so every path comes back, even one that
  // doesn't exist.
  expect(await run('snapshot-changed-paths', [], paths.join('\0') + '\0')).toEqual(ok(...paths));
  if (process.platform !== 'win32') {
    expect(await run('filter-paths', [], paths.join('\0') + '\0')).toEqual(ok('src/a.ts', 'gone.ts', 'src'));
  }
  // This one would have to name the files by itself, which can't be done without an index to
  // compare with.
  expect(await run('snapshot-dirty-paths')).toMatchObject({ code: 2, output: '' });
  expect(await run('nonsense')).toMatchObject({ code: 2, errors: expect.stringContaining('nonsense') });
  expect(serves()).toBe(false);
});

test('tells which paths differ from the index, until it is brought up to date', async () => {
  const { root, run, isServing } = await workspace();
  const write = (path: string, content: string) => writeFileSync(join(root, path), content);
  for (const folder of ['old', 'kept']) mkdirSync(join(root, folder));
  for (const path of ['old/a.ts', 'kept/b.ts', 'c.ts', 'd.ts']) write(path, 'some text');
  await isServing();
  expect(await run('snapshot-dirty-paths')).toEqual(ok());

  renameSync(join(root, 'old'), join(root, 'new'));
  // As many bytes as "some text", nine, and written into the same file, so that neither size nor
  // inode gives the change away, only the time.
  write('c.ts', 'same size');
  write('.env', 'some text');
  const asked = ['old', 'new', 'kept', 'c.ts', 'd.ts', '.env', 'never.ts'].map(path => `${path}\0`).join('');
  // A renamed folder counts under both names. The path that never existed differs in nothing from
  // the index, and .env isn't reported although it is new.
  expect(await run('snapshot-changed-paths', [], asked)).toEqual(ok('old', 'new', 'c.ts'));
  const { output } = await run('snapshot-dirty-paths');
  expect(output.split('\0').sort()).toEqual(['c.ts', 'new/a.ts', 'old/a.ts']);

  await isServing();
  expect(await run('snapshot-changed-paths', [], asked)).toEqual(ok());
  expect(await run('search', ['-e', 'same'])).toEqual({ code: 0, output: 'c.ts:1:same size\n', errors: '' });
});

test('works as the one file that is shipped, whatever Node.js is told to load', async () => {
  const { root, isServing } = await workspace([SHIPPED]);
  writeFileSync(join(root, 'a.ts'), 'some text');
  await isServing();
  // Any ordinary Node process would fail at its start with this. It is set only now, when the
  // server already runs, and the cleanup of workspace() takes it back.
  vi.stubEnv('NODE_OPTIONS', '--require=/missing');
  expect(await new Ovsearch(SHIPPED, root).search(['-e', 'some'])).toEqual({ rows: ['a.ts:1:some text'] });
});

test('finds what was written by a name that lies elsewhere, or through mapped memory', async ({ skip }) => {
  const { root, search, isServing } = await workspace();
  const write = (name: string) => writeFileSync(join(root, name), 'nothing here\n');
  write('linked.ts');
  write('mapped.ts');
  write('other.ts');
  const outside = join(root, '..', 'outside.ts');
  linkSync(join(root, 'linked.ts'), outside);
  const writeMapped = await mapped(join(root, 'mapped.ts'));
  // From now on the system lets the program write without a look at the file's times.
  await writeMapped?.('Nothing');
  // Files that are still fresh are recorded as unsettled, without being read. The test would then
  // say nothing about files whose trigrams are in the index.
  await delay(SETTLED_MS);
  await isServing();
  const find = () => search({ pattern: 'needles', output_mode: 'files_with_matches' });
  expect(await find()).toEqual([]);

  // With r+ the file isn't emptied first: 12 bytes replace the first 12 of 13, so the size stays
  // the same. The folder of linked.ts doesn't change either, as the write goes through the other
  // name.
  writeFileSync(outside, 'two needles\n', { flag: 'r+' });
  expect(await find()).toEqual(['linked.ts']);
  if (!writeMapped) skip('Nothing here can write through mapped memory.');
  // Seven letters over seven, so the size stays as it was here too.
  await writeMapped!('needles');
  expect(await find()).toEqual(['linked.ts', 'mapped.ts']);
});

test.runIf(process.platform !== 'win32')(
  'a program that reads files for the index ends when it is told to, and not only once all are read',
  async () => {
    const { root } = await workspace();
    // Two million bytes, well below the size from which files are no longer read. The other names
    // are links to it, so the indexer has about 4 GB to read while the disk holds only 2 MB.
    writeFileSync(join(root, '0'), 'some text\n'.repeat(200_000));
    const names = Array.from({ length: 2000 }, (_, index) => String(index));
    for (const name of names.slice(1)) linkSync(join(root, '0'), join(root, name));
    // A minute ahead, since linking has just renewed the file's ctime: with the present time the
    // indexer would record the files as unsettled and read none.
    const settledAt = String(Date.now() + 60_000);
    const args = [program, 'index', '--root', root, join(root, 'segment'), settledAt];
    const indexer = spawn(process.execPath, args, { stdio: ['pipe', 'inherit', 'inherit'] });
    indexer.stdin.end(names.join('\0'));
    await delay(1000);
    indexer.kill();
    // No code but a signal means that the default action ended it. A handler that calls
    // process.exit(2) would give [2, null], and could run only once the synchronous reading is
    // over.
    expect(await once(indexer, 'exit')).toEqual([null, 'SIGTERM']);
  },
);

test('waits for a server that hangs for seconds only, and only once', async () => {
  const { root, run, isServing, signal } = await workspace();
  writeFileSync(join(root, 'a.ts'), 'some text');
  await isServing();
  signal('SIGSTOP');
  // Callbacks run in reverse order, so this one comes before the cleanup of workspace(). That
  // waits for the server to exit, which a stopped process doesn't do.
  onTestFinished(() => void signal('SIGCONT'));
  expect(await run('search', ['-e', 'some text'])).toMatchObject({ code: 2 });
  // No longer asks it.
  expect(await run('search', ['-e', 'some text'])).toMatchObject({ code: 11 });
});

// Each row has a pattern and a text that it matches although a careless reading would ask for
// more: in "ab?cde" the b may be missing, so "abc" must not be required.
test.each([
  ['ab?cde', 'acde'],
  ['abc{0,2}def', 'abdef'],
  ['(abc)?def', 'def'],
  ['(abc|d)ef', 'def'],
  ['[^a]bcd', 'xbcd'],
  ['ab+?cd', 'abbbcd'],
  ['a(?x) b c d', 'abcd'],
  ['\\x61bcd', 'abcd'],
  ['(?i:\u00fcber)\u00dc', '\u00dcBER\u00dc'],
  ['[[:alpha:]]]cd', 'x]cd'],
  ['a\\.bcd', 'a.bcd'],
  ['(?P<abc>d)efg', 'defg'],
])('requires of a file nothing that %s can match without', (pattern, match) => {
  // Prepared as the index does it: only ASCII letters become lower case, and each UTF-8 byte
  // becomes one character. "Ü" thus stays the two bytes c3 9c.
  const text = Buffer.from(match.replace(/[A-Z]/g, letter => letter.toLowerCase())).toString('latin1');
  // All trigrams have to occur, and of each choice at least one alternative, which may hold
  // choices itself. A trigram is three bytes in one number: 0x626364 is taken apart into 62, 63
  // and 64, "bcd".
  const isMet = ({ trigrams, choices }: Needed): boolean =>
    trigrams.every(value =>
      text.includes(String.fromCharCode(value >> 16, (value >> 8) & 255, value & 255)),
    ) && choices.every(alternatives => alternatives.some(isMet));
  const needed = trigramsNeeded(pattern, false);
  // This checks one direction only. Null or too few trigrams pass, as they merely cost time; a
  // trigram that the matching text lacks would hide a file.
  expect(needed === null || isMet(needed)).toBe(true);
});

test('finds what ripgrep finds, whatever happens to the files', async () => {
  const { root, search, isServing } = await workspace();
  // A fixed seed, so that a failure can be repeated with the same changes and searches.
  const random = randomNumbers(4);
  const pick = <T>(values: readonly T[]) => values[Math.floor(random() * values.length)];
  // Without it ripgrep ignores less.
  mkdirSync(join(root, '.git'));
  const randomWorkspace = new RandomWorkspace(root, pick, random);
  for (let i = 0; i < 150; i++) randomWorkspace.change();
  await delay(SETTLED_MS);
  await isServing();

  const SEARCHES = 60;
  let answered = 0;
  for (let i = 0; i < SEARCHES; i++) {
    // The search follows at once, so the index is mostly behind and the changed files are still
    // fresh. With 0 nothing is changed before it.
    for (let changes = pick([0, 1, 5, 10]); changes > 0; changes--) randomWorkspace.change();
    const args: GrepToolArgs = {
      pattern: pick(PATTERNS),
      output_mode: pick(['content', 'content', 'count', 'files_with_matches']),
      ...(random() < 0.3 && { '-i': true }),
      ...(random() < 0.2 && { multiline: true }),
      ...(random() < 0.2 && { '-C': 1 }),
      ...pick([{}, {}, {}, { glob: '*.ts' }, { glob: 'a*, *.{md,txt}' }, { glob: '!*.ts' }, { type: 'md' }]),
      ...(random() < 0.2 && { path: pick(randomWorkspace.folders()) || '.' }),
    };
    const answer = await search(args);
    // The server may decline, for instance when too much has changed. Then the index is renewed,
    // and the round doesn't count.
    if (!answer) {
      await isServing();
      continue;
    }
    answered++;
    const { output } = await grepHandler({ ...args, head_limit: 0 }, root);
    expect(answer, JSON.stringify(args)).toEqual(output.split('\n').filter(Boolean).sort());
  }
  // Otherwise a server that always declines would pass: at least 21 of the 60 searches must have
  // been compared.
  expect(answered).toBeGreaterThan(SEARCHES / 3);
});

/**
 * Among them are one that spans two lines, one with an alternative too short for a trigram ("xs"),
 * and one that isn't a valid expression.
 */
const PATTERNS = [
  'needle',
  'Needle\\d+',
  'nee(dle|dles) and',
  '(?i)NEEDLE',
  '[Nn]eedle',
  'ne+dle',
  'stra\u00dfe',
  'mask',
  'foo.*needle',
  'end\\nneedle',
  'nothing like this',
  '(needle|x)s',
  'bro(ken',
];

const LINES = [
  'needle',
  'Needle42 and more',
  'two needles and another needle',
  'foo and then needle',
  'the end',
  'STRASSE, Stra\u00dfe, STRA\u1e9eE, stra\u00dfe',
  'ma\u017fk and mas\u212a and MASK',
  'nothing',
  '',
  'x'.repeat(80),
];
const NAMES = [
  'a',
  'b',
  'c.ts',
  'd e.md',
  '-f.txt',
  '\u00fc.ts',
  'g.log',
  '.h',
  'i.min.ts',
  'node_modules',
  '.env',
];
/**
 * A rule file is written with one of these at a time, so "!g.log" can only take back what another
 * rule file says.
 */
const RULES = ['*.log', 'b', '!g.log', '*.min.*', '/a', 'c.ts'];

/** Does to a folder what people and programs do. */
class RandomWorkspace {
  readonly #root: string;
  readonly #pick: <T>(values: readonly T[]) => T;
  readonly #random: () => number;

  constructor(root: string, pick: <T>(values: readonly T[]) => T, random: () => number) {
    this.#root = root;
    this.#pick = pick;
    this.#random = random;
  }

  folders(): string[] {
    return ['', ...this.#paths().filter(path => lstatSync(join(this.#root, path)).isDirectory())];
  }

  change() {
    // The shares are 40% writes, 15% new folders, 15% appended lines, 10% moves, 8% removals and
    // 4% each for rules, symbolic and hard links. A case that doesn't fit falls through to a later
    // one: at 0.6 a file gets a line, but a folder is moved. In an empty workspace there is always
    // a write.
    const kind = this.#random();
    const paths = this.#paths();
    const some = paths.length > 0 ? join(this.#root, this.#pick(paths)) : null;
    const next = join(this.#root, this.#pick(this.folders()), this.#pick(NAMES));
    if (kind < 0.4 || !some) this.#write(next);
    else if (kind < 0.55) {
      if (!exists(next)) mkdirSync(next);
    } else if (kind < 0.7 && lstatSync(some).isFile()) appendFileSync(some, `${this.#pick(LINES)}\n`);
    else if (kind < 0.8) this.#move(some, next);
    else if (kind < 0.88) rmSync(some, { recursive: true });
    else if (kind < 0.92)
      this.#write(
        join(this.#pick([this.#root, dirname(next), dirname(next)]), this.#pick(['.gitignore', '.ignore'])),
        this.#pick(RULES),
      );
    else if (kind < 0.96 && !exists(next)) symlinkSync(some, next);
    else if (lstatSync(some).isFile()) {
      // At the top, whatever folder the file is in, so that one file can be changed by names in
      // different folders.
      const link = join(this.#root, this.#pick(NAMES));
      if (!exists(link)) linkSync(some, link);
    }
  }

  #write(path: string, line?: string) {
    if (exists(path) && !lstatSync(path).isFile()) return;
    // The length is cut to a whole number, which gives one to six lines.
    const lines = line ?? Array.from({ length: 1 + this.#random() * 6 }, () => this.#pick(LINES)).join('\n');
    const encoding = line
      ? 'utf8'
      : this.#random() < 0.1
        ? 'binary'
        : this.#pick(['utf8', 'utf8', 'latin1', 'utf16le'] as const);
    // The NUL comes at the start, after a line break, or after 80,007 bytes. The first makes the
    // file binary; the second doesn't, because of the break in the first three bytes, nor does the
    // third, which is beyond the 65,536 bytes that are checked.
    if (encoding === 'binary')
      writeFileSync(
        path,
        `${this.#pick(['', '', '', '\n', `needle\n${'nothing\n'.repeat(10_000)}`])}\0${lines}`,
      );
    else writeFileSync(path, encoding === 'utf16le' ? `\ufeff${lines}` : lines, encoding);
  }

  #move(from: string, to: string) {
    // A folder can't move into itself, and setting aside a folder that holds the source would take
    // the source along.
    if (to.startsWith(`${from}/`) || from.startsWith(`${to}/`) || from === to) return;
    // Folders trade places now and then, as when a build puts its new output where the old one was.
    const aside = join(this.#root, '..', 'aside');
    if (exists(to)) {
      // No search works with a folder in its place.
      if (basename(from) === '.gitignore') return;
      // Outside the root, so it is no part of the workspace. The last step moves it to where the
      // source was, which leaves the name free for the next trade.
      renameSync(to, aside);
    }
    renameSync(from, to);
    if (exists(aside)) renameSync(aside, from);
  }

  /** Without links, and what lies behind them. */
  #paths(): string[] {
    // Sorted, because the system may list entries in any order and the same random number has to
    // pick the same path.
    return readdirSync(this.#root, { recursive: true, withFileTypes: true })
      .filter(entry => entry.isFile() || entry.isDirectory())
      .map(entry => join(entry.parentPath, entry.name).slice(this.#root.length + 1))
      .sort();
  }
}

/** Links that lead nowhere are there as well. */
function exists(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
}

/**
 * A linear congruential generator with 32 bits of state. The result is below 1, so an index made
 * from it stays within its list.
 */
function randomNumbers(seed: number): () => number {
  return () => {
    seed = (Math.imul(seed, 1_664_525) + 1_013_904_223) >>> 0;
    return seed / 2 ** 32;
  };
}

/**
 * Maps a file into the memory of another program, and answers how to have that write to the file's beginning. Null
 * where it can't be done: only Perl, which every Debian has, can make such system calls without any module.
 */
async function mapped(path: string): Promise<((text: string) => Promise<void>) | null> {
  // The numbers of system calls depend on the processor. For one that isn't listed the answer is
  // null.
  const calls = { x64: { mmap: 9, read: 0 }, arm64: { mmap: 222, read: 63 } }[process.arch as string];
  if (process.platform !== 'linux' || !calls || spawnSync('perl', ['-v']).error) return null;
  // The read call puts the input straight into the mapped memory, so the file changes without
  // being written to by a call. Output isn't buffered, as the test waits for each line. The loop
  // ends when the input is closed.
  const script = `
    $| = 1;
    open(my $file, '+<', $ARGV[0]) or die;
    my $memory = syscall(${calls.mmap}, 0, 4096, 3, 1, fileno($file), 0);
    print "ready\\n";
    print "written\\n" while syscall(${calls.read}, 0, $memory, 4096) > 0;`;
  const perl = spawn('perl', ['-e', script, path], { stdio: ['pipe', 'pipe', 'inherit'] });
  onTestFinished(() => void perl.stdin.end());
  await once(perl.stdout, 'data');
  // Resolves once the program reports the text as written. Calls must not overlap, since any
  // output counts as the report.
  return async text => {
    perl.stdin.write(text);
    await once(perl.stdout, 'data');
  };
}

async function workspace([command, ...script]: string[] = [process.execPath, program]) {
  const base = realpathSync(mkdtempSync(join(tmpdir(), 'ovsearch-')));
  const home = join(base, 'home');
  const root = join(base, 'project');
  mkdirSync(home);
  mkdirSync(root);
  // Programs started later inherit it, so that the .gitconfig of whoever runs the tests plays no
  // part.
  vi.stubEnv('HOME', home);
  let server: ChildProcess | undefined;
  // Both are needed: a process ended by a signal has no exit code.
  const isRunning = () => server?.exitCode === null && server.signalCode === null;
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    // It notices by itself that nobody can find it any more.
    rmSync(home, { recursive: true });
    if (isRunning()) await once(server!, 'exit');
    rmSync(base, { recursive: true });
  });
  // A socket's path may not be long.
  const index = join(base, 'index');
  symlinkSync((await findIndexFolder(root)).indexFolder, index);
  const ask = (name: string, options: string[]) =>
    askServer({ command: name, options, input: '', caller: process.pid }, join(index, SOCKET));
  return {
    root,
    async run(name: string, options: string[] = [], input = '') {
      const child = spawn(command, [...script, name, '--root', root, ...options]);
      child.stdin.end(input);
      // Listened for before the output is read, or the event could pass unheard in the meantime.
      const ended = once(child, 'close');
      const [output, errors] = await Promise.all([text(child.stdout), text(child.stderr)]);
      const [code] = await ended;
      return { code, output, errors };
    },
    signal: (name: NodeJS.Signals) => server?.kill(name),
    serves: () => exists(join(index, SOCKET)),
    /** The sorted rows, or null when ripgrep has to answer. */
    async search(args: GrepToolArgs): Promise<string[] | null> {
      const answer = await ask('search', searchOptions(args));
      // Code 1 says that nothing was found, which is an answer too, an empty list. From 2 on there
      // is none.
      return answer && answer.code < 2 ? answer.output.split('\n').filter(Boolean).sort() : null;
    },
    /** Makes sure that there is an index, although the folder is small, and that it is up to date. */
    async isServing() {
      // Asks until the answer has another code than 2; finding nothing is good enough. A server is
      // started only if none of ours runs, so a slow start doesn't lead to a second one. Only the
      // time limit of the test ends a vain wait.
      for (;;) {
        // The server may be about to end.
        const answer = await ask('search', ['-e', 'some text', '--rebuild']).catch(() => null);
        if (answer && answer.code !== 2) return;
        if (!isRunning()) {
          server = spawn(command, [...script, 'serve', '--root', root, String(process.pid)], {
            stdio: 'inherit',
          });
        }
        await delay(20);
      }
    },
  };
}

/**
 * Pattern and output mode must be given, or the text "undefined" would be passed on. The other
 * options are left out when empty, as is the path of the root itself.
 */
function searchOptions(args: GrepToolArgs): string[] {
  const options = ['-e', String(args.pattern), '--output-mode', String(args.output_mode)];
  if (args['-i']) options.push('-i');
  if (args.multiline) options.push('--multiline');
  if (args['-C']) options.push('-C', String(args['-C']));
  if (args.glob) options.push('--glob', String(args.glob));
  if (args.type) options.push('--type', String(args.type));
  if (args.path && args.path !== '.') options.push('--path', String(args.path));
  return options;
}
