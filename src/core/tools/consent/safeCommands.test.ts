import { mkdir, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { scratchHome } from '../../../../testing/scratchHome.ts';
import { safeReadOnlyWords } from './safeCommands.ts';

test.each([
  'git status',
  '  ls -la  ',
  '"ls" $HOME/src *.ts',
  "'g'it log --oneline",
  'rg foo src',
  "rg 'a{2} $x *' src",
  'rg "^end$" src',
  "rg '\\bend\\s' src\\ dir",
  'find . -name "*.ts"',
  "find . -name '-delete me'",
  'git branch --list -vv',
  'git diff HEAD~1 -- "my file.txt"',
  'git log -n5 -p --no-merges --format="%h %s" --since yesterday',
  'git diff --no-index /dev/null package.json',
  'tail\t-n 5 src/*.log ~/notes.txt',
  'pwd',
  'which node',
  'wc -l "$PWD"/src/{a,b}.ts',
  'rg foo src/*.ts',
  'rg -nC3 -tts --glob "!*.min.js" foo src',
  "rg -n -e '--pre' -- '--pre'",
  'rg -nj4 --threads 16 --threads=2 -j 0 foo',
  'find . -mtime -7 -not -perm -u+x -newermt yesterday -printf "%p "',
  'find . -newerct yesterday -path "/dev/*"',
  'file -bi --mime-type package.json',
  // A pattern is no path.
  'rg "/dev/" src',
  'rg "//" src',
  'rg --no-follow --passthrough -ne /dev/zero -- src',
  ...(process.platform === 'linux' ? ['rg x /dev/shm'] : []),
  'git log --no-diff-merges',
  'git log -5 --pretty=oneline --diff-merges=first-parent',
  "git show HEAD@{1} # what wasn't changed",
])('nobody is asked for what only looks: %s', command => {
  expect(safeReadOnlyWords(command, '/nowhere', 'linux')).not.toBeNull();
});

test.each([
  '',
  'rm x',
  './ls',
  'constructor',
  'git',
  'git push',
  // More than one command.
  'git status; rm x',
  'ls\nrm x',
  'ls > x',
  'ls $(rm x)',
  'ls `rm x`',
  // Only blanks and tabs part words: the program is another one here.
  'ls\u00a0/../../usr/bin/env sh -c "touch x"',
  '\u00a0ls',
  'ls\f/x',
  'ls \u202egpj.sh',
  // What has no end.
  'tail -c +1 /dev/zero',
  ...(process.platform === 'linux' ? ['tail -c +1 /proc/kmsg'] : []),
  'find -files0-from /dev/zero',
  'tail -c +1 /d?v/zero',
  'wc --files0-from=/dev/zero',
  'head -c 9999999999999 $X',
  'rg -nf/dev/zero x',
  'rg x /dev/zero',
  'rg --files /dev/fd',
  'rg -ne x /dev/zero',
  'rg --ignore-file /dev/zero x',
  'rg -f=/dev/zero x',
  'find -newer /proc/self/environ',
  'rg -- x /dev/zero',
  'file -f /dev/zero',
  // Links may lead there, too.
  'ls -LaR',
  'ls -R --dereference',
  // Options that change files or start programs, in every spelling that a shell undoes.
  'find . -delete',
  "find . '-delete'",
  'find . "-del"ete',
  'find . -del\\ete',
  'find . \\x2ddelete',
  'find .${IFS}-delete',
  'find . $X',
  'find . -{delete,print}',
  'rg --pre ./x y',
  "rg '--pre=./x' y",
  'rg --hostname-bin=./x y',
  'git diff --output=README.md',
  'git log --ext-diff',
  'git log --help',
  'git log --alternate-refs',
  'git log --alt',
  'git log -S -- --output=x',
  'git branch new',
  'git branch -D old',
  'file -bC -m x',
  'file -p x',
  'rg -ne -- --pre=./x',
  'find -- . -delete',
  'git log --diff-merges=remerge',
  'git log --diff-merges remerge',
  // What a file lists may be anything.
  'file -bf names.txt',
  'wc --files0-from=names.txt',
  // Programs for signatures ask servers that a commit names.
  'git log --format=%G?',
  'git show --pretty="format:%h %+GG"',
  'git log --format=mine',
  // Quotes that stay open, or that some shells close elsewhere.
  "ls 'x",
  'ls x\\',
  "ls 'a\\' '(rm x)'",
  // Secrets, which the command would tell of.
  'ls $ORVANTEEL_AUTH_TOKEN',
  'ls "x${ORVANTEEL_AUTH_TOKEN}"',
  'ls ~+ ~root',
  'rg . /',
  'rg -nL . src',
  'find -L . -name x',
  // It would start as many threads.
  'rg -j99999 x',
  'rg -nj 100 x',
  'rg --threads=99999 x',
  'rg x -j',
  // Shells split these into words of their own.
  'find . $=ZSH_EXECUTION_STRING -name " -o -delete -o -name "',
  'git diff --no-index "$=X" "$~X" "$^X" "$+X"',
  // Shells run what stands in these.
  "ls *(e:'rm x':)",
  'ls ${x:=y} ${x@P}',
  'ls $a[b]',
])('the user is asked before anything else runs: %j', command => {
  expect(safeReadOnlyWords(command, '/nowhere', 'linux')).toBeNull();
});

test.runIf(process.platform === 'linux')(
  'no path leads to the files of the system, wherever it begins and whatever links it takes',
  async () => {
    const root = await scratchHome();
    await mkdir(join(root, 'docs/deep'), { recursive: true });
    await writeFile(join(root, 'a.txt'), '');
    await symlink('/proc/self/environ', join(root, 'env'));
    await symlink('docs/deep', join(root, 'deep'));
    await symlink('../env', join(root, 'docs/x'));
    await symlink('/proc/self/cwd/a.txt', join(root, 'own'));
    const isSafe = (command: string) => safeReadOnlyWords(command, root, 'linux') !== null;
    for (const path of [
      'env',
      'deep/../x',
      '/dev/fd/../environ',
      '/dev/fd/../../1/environ',
      'own',
      '/dev/stdout',
    ])
      expect([path, isSafe(`head -c 900 ${path}`)]).toEqual([path, false]);
    for (const command of [
      'rg -nfenv -e "(" .',
      'rg --file=env x',
      'git diff -Oenv',
      'git diff -O deep/../x',
    ])
      expect([command, isSafe(command)]).toEqual([command, false]);
    expect(isSafe('head deep/../../a.txt docs/../a.txt /dev/null missing/../env')).toBe(true);
  },
);

test.runIf(process.platform !== 'win32')(
  'a pattern is no way to a device that the project links to',
  async () => {
    const root = await scratchHome();
    await mkdir(join(root, 'src/logs'), { recursive: true });
    await writeFile(join(root, 'src/logs/a.log'), '');
    const isSafe = (command: string) => safeReadOnlyWords(command, root, 'linux') !== null;
    expect(isSafe('tail -c +1 src/*/*.log')).toBe(true);
    await symlink('/dev/zero', join(root, 'src/logs/b.log'));
    expect(isSafe('tail -c +1 src/*/*.log')).toBe(false);
    expect(isSafe('tail -c +1 src/logs/[b].log')).toBe(false);
    expect(isSafe('tail -c +1 src/*')).toBe(true);
  },
);

test('what was checked is what runs, whatever a shell would make of it', async () => {
  const root = await scratchHome();
  vi.stubEnv('USER', 'a *');
  for (const name of ['a.ts', 'b c.ts', '.d.ts', '*']) await writeFile(join(root, name), '');
  const wordsOf = (command: string) => safeReadOnlyWords(command, root, 'linux');
  expect(wordsOf(`ls *.ts '*'.ts "*" \\* ~/"$USER" $USER~ {a,{b}}`)).toBeNull();
  expect(wordsOf(`ls *.ts '*'.ts "*" \\* ~/"$USER" $USER~`)).toEqual([
    ...['ls', 'a.ts', 'b c.ts', '*.ts', '*', '*', `${root}/a *`, 'a *~'],
  ]);
  expect(wordsOf(`ls .*.ts [!a]*.ts ?.ts {a,"b,*"}.ts {x} ./[b-z]*[!s] no*`)).toEqual([
    ...['ls', '.d.ts', 'b c.ts', 'a.ts', 'a.ts', 'b,*.ts', '{x}', './[b-z]*[!s]', 'no*'],
  ]);
  expect(wordsOf('ls -d*')).toEqual(['ls', '-d*']);
  await writeFile(join(root, '-delete'), '');
  expect(wordsOf('ls -d*')).toEqual(['ls', '-delete']);
});

test('a shell with a language of its own is not trusted to read a command as others do', () => {
  vi.stubEnv('SHELL', '/usr/bin/pwsh');
  expect(safeReadOnlyWords('ls', '/nowhere', 'linux')).toBeNull();
});

test('on Windows, a program of the project or quotes of another kind are no way past the question', async () => {
  const root = await scratchHome();
  const isSafe = (command: string) => safeReadOnlyWords(command, root, 'win32') !== null;
  expect(isSafe('git diff "my file.txt"')).toBe(true);
  expect(isSafe("git diff 'a --output=x'")).toBe(false);
  expect(isSafe('git diff a\\ --output=x')).toBe(false);
  expect(isSafe('git diff --out^put=x')).toBe(false);
  expect(isSafe('find . %X%')).toBe(false);
  await writeFile(join(root, 'git.cmd'), '');
  expect(isSafe('git status')).toBe(false);
  expect(isSafe('ls')).toBe(true);
});
