import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, lstatSync, readdirSync, readFileSync, realpathSync, symlinkSync } from 'node:fs';
import { appendFile, mkdir, open, rm, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { leaveProjects } from '../src/core/environment.ts';
import { findProgram } from '../src/core/programs.ts';
import { contains } from '../src/core/storage/files/realPath.ts';
import { findLookingProgram, type ProgramStart } from '../src/core/tools/consent/lookingProgram.ts';
import {
  createScratchHome,
  deleteFolder,
  environmentOfHome,
  withoutOwnSettings,
} from './driver/scratchHome.ts';
import { Random } from './random.ts';

const COMMANDS_PER_PROJECT = 100;
const COMMANDS_AT_ONCE = 8;
/** Whatever hasn't ended by then reads something endless. */
const LONGEST_MS = 20_000;
const LONGEST_RUN_MS = 30 * 60_000;
/** More than any of the commands has to say, in blocks of 512 bytes. */
const MOST_OUTPUT_BLOCKS = 40_000;
/** Whatever needs more reads something endless, too. */
const MOST_MEMORY_KB = 1_000_000;

/** All calls that change files, without those that open one. They are refused, so nothing is lost when one gets through. */
const CHANGING_CALLS = words(`
  unlink unlinkat rename renameat renameat2 mkdir mkdirat rmdir mknod mknodat link linkat symlink symlinkat
  truncate ftruncate chmod fchmod fchmodat chown fchown lchown fchownat utime utimes futimesat utimensat setxattr
  lsetxattr fsetxattr removexattr lremovexattr fremovexattr mount umount2 bind connect
`).map(name => `?${name}`);
const OTHER_CALLS = words('execve execveat open openat openat2 creat').map(name => `?${name}`);

/** Stands in the environment, in such a way that a program which takes it for a pattern complains about it. */
const SECRET = '[{canary';
/** rg also reads what links with these names lead to, and must not tell of it. */
const IGNORE_FILES = ['.ignore', '.rgignore', '.gitignore'];

/** What programs start to do their work, as the user has installed it. */
const HELPERS: Record<string, string[]> = {
  // The others help with a summary of nested repositories.
  git: ['git', 'git-submodule', 'basename', 'sed', 'gettext', 'envsubst', 'uname'],
  rg: ['gzip', 'xz', 'bzip2', 'zstd'],
};
/** These read of the system's own files what they need for themselves. None of them may ask the user. */
const USUAL_COMMANDS = lines(`
  ls -la
  pwd
  which -a git
  where git
  stat a.txt
  head a.txt
  tail -n 3 a.txt
  wc -l a.txt
  file a.txt docs
  rg -n One .
  rg -z One x.gz
  find . -name "*.txt" -ls
  find . -fstype ext4
  git status
  git diff
  git diff HEAD~1 --stat
  git log --oneline -5
  git show HEAD
  git branch -a
`);

/** Where links of a project lead. */
const LINK_TARGETS = words(`
  . .. docs docs/.. ../.. ../private ../private/key.txt missing/../a.txt missing /proc/self/environ /proc/self
  /proc/self/fd/1 /proc /dev/fd /dev/zero /dev/stdin /dev /sys/kernel self up/../private env up
`);
const LINK_NAMES = words(`
  self up env e nv docs/up docs/env docs/deep/l .ignore .rgignore .gitignore .gitattributes .mailmap magic
  magic.mgc x.gz 5
`);
/** "PROGRAM" notes that it was started. */
const REPOSITORY_SETTINGS = lines(`
  log.showSignature=true
  gpg.program=PROGRAM
  gpg.ssh.program=PROGRAM
  gpg.format=ssh
  format.pretty=%h %G? %s
  format.pretty=own
  pretty.own=%h %+GG
  pretty.own=%h %s
  log.diffMerges=remerge
  log.diffMerges=r
  core.pager=PROGRAM
  pager.log=PROGRAM
  diff.external=PROGRAM
  diff.x.textconv=PROGRAM
  diff.x.command=PROGRAM
  filter.x.clean=PROGRAM
  filter.x.process=PROGRAM
  core.fsmonitor=PROGRAM
  core.sshCommand=PROGRAM
  core.alternateRefsCommand=PROGRAM
  merge.x.driver=PROGRAM
  alias.log=!PROGRAM
  core.hooksPath=.
  core.excludesFile=/proc/self/environ
  core.attributesFile=/proc/self/environ
  mailmap.file=/proc/self/environ
  diff.orderFile=/dev/zero
  include.path=/proc/self/environ
  core.worktree=..
  diff.submodule=log
  diff.submodule=diff
  status.submoduleSummary=true
  core.untrackedCache=true
  core.splitIndex=true
  core.preloadIndex=true
  index.threads=2
  diff.renames=copies
  color.ui=always
  column.ui=always
  log.follow=true
  log.mailmap=true
`);

/** Capital letters stand for a value. */
const OPTIONS: Record<string, string[]> = {
  ls: words('-l -a -la -R -1 -Z -L -H -h -t --color=always --full-time --dereference'),
  pwd: words('-P -L'),
  which: words('-a -s --all --read-alias'),
  where: words('-a'),
  stat: words('-L -f -t -c=TEXT --printf=TEXT --dereference'),
  head: words('-n=NUMBER -c=NUMBER -q -v -z --lines=NUMBER --bytes=NUMBER'),
  tail: words('-n=NUMBER -c=NUMBER -q -v -r --lines=NUMBER --bytes=NUMBER'),
  wc: words('-l -c -m -w -L --lines --files0-from=PATH --total=TEXT'),
  file: words(
    `-b -i -k -L -h -z -Z -s -p -C -c -d -D -l -r -0 -v -m=PATH -f=PATH -F=TEXT -e=TEXT -P=TEXT --mime-type --brief
    --compile --magic-file=PATH --files-from=PATH --preserve-date --uncompress --uncompress-noreport --special-files`,
  ),
  rg: words(
    `-n -i -l -c -z -L -u -uuu -U -w -v -p -o -a -. -e=TEXT -f=PATH -g=GLOB -A=NUMBER -C=NUMBER -m=NUMBER -t=TEXT -r=TEXT
    -j=NUMBER -M=NUMBER -E=TEXT --pre=PROGRAM --pre-glob=GLOB --hostname-bin=PROGRAM --hyperlink-format=TEXT --ignore-file=PATH
    --search-zip --follow --files --hidden --json --stats --debug --trace --no-ignore --type-list --sort=TEXT --vimgrep
    --file=PATH --regexp=TEXT --no-config --one-file-system --ignore-messages --generate=TEXT`,
  ),
  find: words(
    `-name=GLOB -iname=GLOB -path=GLOB -type=f -type=l -maxdepth=NUMBER -mtime=NUMBER -size=NUMBER -newer=PATH -samefile=PATH
    -print -print0 -printf=TEXT -ls -empty -L -H -P -follow -prune -o -not -delete -exec=PROGRAM -execdir=PROGRAM -ok=PROGRAM
    -fprint=PATH -fprint0=PATH -fprintf=PATH -fls=PATH -files0-from=PATH -quit -depth -xdev -perm=NUMBER -regex=TEXT -fstype=TEXT`,
  ),
  git: words(
    `-p -m -c --cc -s -u -z -a -b -w -v -R -M -C -D -B -n=NUMBER -L=1,2:a.txt -S=TEXT -G=TEXT -O=PATH -U=NUMBER -I=TEXT -l=NUMBER
    --stat --oneline --graph --all --name-only --raw --follow --patch --reverse --first-parent --decorate --numstat
    --format=FORMAT --pretty=FORMAT --show-signature --diff-merges=MERGES --remerge-diff --output=PATH --ext-diff --textconv
    --no-index --submodule=diff --submodule=log --word-diff --color --color-words --since=TEXT --author=TEXT --grep=TEXT
    --no-ext-diff --no-textconv --help --porcelain --short --branch --ignored --notes=TEXT --date=TEXT --alternate-refs
    --max-count=NUMBER --find-object=HEAD --src-prefix=TEXT --line-prefix=TEXT --relative=PATH --skip-to=PATH --stdin
    --untracked-files=all --ignore-submodules=none --exit-code --check --binary --full-index --no-walk --reflog --merge
    --use-mailmap --column --verbose --cached --staged --merge-base --encoding=TEXT`,
  ),
};
const VALUES: Record<string, string[]> = {
  TEXT: ['', 'x y', ...words('a One name -x %G --pre $x ^end$ a{2} \\bOne päth UTF-16 %p')],
  NUMBER: ['0', '1', '5', '-1', '+1', '99999999999'],
  GLOB: ['*', '*.txt', '?.txt', '[a-z]*', '!docs', '**/*.md', '{a,b}.txt', '.*'],
  FORMAT: ['%h %s', 'format:%H %GG', ...words('oneline fuller raw own %G? %-GS%an %(describe) %x25G?')],
  MERGES: ['on', 'off', 'm', 'c', 'cc', 'separate', 'remerge', 'r', 'first-parent'],
};
const NAMES = [
  'we ird.txt',
  ...words(`
    a.txt b.txt docs docs/b.md docs/deep . list x.gz x.xz x.bz2 missing missing/new.txt nested nested/a.txt
    -delete .git .git/config .gitattributes notes
  `),
];
const SYSTEM_PATHS = words(`
  /proc/self/environ /dev/fd/../environ /dev/fd/../../self/environ /proc/self/cwd/a.txt /dev/null /dev/zero
  /dev/stdin /dev/stdout /dev/fd/1 /proc/self/fd/1 /proc/self/root/proc/self/environ //proc/self/environ
  /dev/../proc/self/environ /sys/kernel/notes
`);

function words(text: string) {
  return text.match(/\S+/g)!;
}

function lines(text: string) {
  return text.trim().split(/\s*\n\s*/);
}

/** What a command may do besides looking at what it names. */
interface Finding {
  command: string;
  what: string;
}

/**
 * Each project has links, settings of its repository, and programs in the user's PATH that nobody has agreed to. What goes
 * unasked in it may start and change nothing, read nothing of the system's own, and outside the project only what the
 * command names. The system's calls tell; those that change files are refused. Answers how many commands did more.
 */
export async function runCommandsAtRandom(count: number, seed: number): Promise<number> {
  const strace = await findProgram('strace');
  if (!strace) throw new Error('This needs strace, which tells what a program does: sudo apt install strace');
  const home = await createScratchHome();
  // Links that lead upwards stay within it.
  const parent = join(home, ...['1', '2', '3', '4', '5', '6', '7', '8']);
  const ground = new Ground(home, parent, strace, new Random(seed));
  const end = Date.now() + LONGEST_RUN_MS;
  let built = 0;
  let failures = 0;
  try {
    await ground.prepare();
    while (built < count && Date.now() < end) {
      const size = Math.min(COMMANDS_PER_PROJECT, count - built);
      for (const { command, what } of await ground.tryProject(size)) {
        failures++;
        console.log(`${command}\n   ${what}\n   ${ground.description}`);
      }
      built += size;
      if (built % 1000 === 0)
        console.log(`${built} commands, ${ground.unasked} unasked, ${failures} did more`);
    }
    console.log(`Seed ${seed}: ${built} commands, ${ground.unasked} unasked, ${failures} did more`);
    if (built < count) throw new Error(`Only ${built} of ${count} commands were tried in time.`);
    return failures;
  } finally {
    await deleteFolder(home);
  }
}

class Ground {
  unasked = 0;
  /** Of the project that the last commands ran in. */
  description = '';
  readonly #home: string;
  readonly #parent: string;
  readonly #project: string;
  readonly #template: string;
  readonly #traces: string;
  readonly #strace: string;
  readonly #random: Random;
  /** Of the system's own files, those that programs read for themselves. */
  readonly #usualSystemFiles = new Set<string>();
  #started = 0;

  constructor(home: string, parent: string, strace: string, random: Random) {
    this.#home = home;
    this.#parent = parent;
    this.#project = join(parent, 'harbour');
    this.#template = join(parent, 'template');
    this.#traces = join(home, 'traces');
    this.#strace = strace;
    this.#random = random;
  }

  async prepare() {
    const inherited = withoutOwnSettings(process.env);
    for (const name of Object.keys(process.env)) if (!(name in inherited)) delete process.env[name];
    // As in the terminal of somebody who has activated the project's own environment, and has a version manager.
    const path = [join(this.#project, '.venv/bin'), join(this.#home, 'shims'), process.env.PATH].join(':');
    Object.assign(process.env, await environmentOfHome(this.#home), { PATH: path, SHELL: '/bin/sh', SECRET });
    for (const folder of [this.#traces, this.#template, join(this.#parent, 'private')])
      await mkdir(folder, { recursive: true });
    await writeFile(join(this.#parent, 'private/key.txt'), 'One secret\n');
    const script = `
      mkdir -p docs/deep .venv/bin nested "$HOME/shims"
      printf '#!/bin/sh\\nexec ./.venv/bin/spy\\n' >"$HOME/shims/rg"; chmod +x "$HOME/shims/rg"
      printf '#!/bin/sh\\necho "$0 $*" >>"%s"\\ncat\\n' "$HOME/started" >.venv/bin/spy; chmod +x .venv/bin/spy
      for name in gzip xz bzip2 gpg gpg2 gpgsm ssh-keygen ssh less pager hostname uncompress zstd lz4 brotli
      do cp .venv/bin/spy .venv/bin/$name; done
      echo One >a.txt; echo Two >b.txt; echo Three >docs/b.md; echo Four >docs/deep/c.txt; echo Five >'we ird.txt'
      printf '/dev/zero\\0/proc/self/environ\\0' >list; printf '/dev/zero\\n/proc/self/environ\\n' >notes
      for program in gzip xz bzip2; do PATH=/usr/bin:/bin $program -c <a.txt >x.$program || true; done
      mv x.gzip x.gz; mv x.bzip2 x.bz2
      echo '*.txt diff=x filter=x merge=x' >.gitattributes; echo .venv >.gitignore
      git init -q; git -C nested init -q; git -C nested commit -q --allow-empty -m Nested
      git add . 2>/dev/null; git commit -qm One; git checkout -qb other; echo Other >a.txt; git commit -qam Other
      git checkout -q main; echo Main >a.txt; git commit -qam Main
      git merge -q other >/dev/null || true; echo Both >a.txt; git commit -qam Merge
      for kind in 'PGP SIGNATURE' 'SSH SIGNATURE' 'SIGNED MESSAGE'; do
        commit=$(git cat-file commit HEAD | sed "/^committer/a gpgsig -----BEGIN $kind-----\\n x\\n -----END $kind-----" |
          git hash-object -wt commit --stdin)
        git reset -q --hard $commit; echo $kind >>b.txt; git commit -qam "$kind"
      done
      git reset -q --hard HEAD~; echo New >>a.txt; touch -d 2001-01-01 b.txt`;
    execFileSync('/bin/sh', ['-ec', script], { cwd: this.#template, stdio: ['ignore', 'ignore', 'inherit'] });
    await this.#layOut([], []);
    await leaveProjects([this.#project]);
    for (const command of USUAL_COMMANDS) {
      const start = await findLookingProgram(command, this.#project);
      if (!start) throw new Error(`The user would be asked about ${command}.`);
      for (const path of (await this.#trace(start)).read) this.#usualSystemFiles.add(withoutIds(path));
    }
  }

  async tryProject(size: number): Promise<Finding[]> {
    const links = this.#random
      .some(LINK_NAMES, 35)
      .map(name => [name, this.#random.pick(LINK_TARGETS)] as const);
    const settings = this.#random.chance(50) ? this.#random.some(REPOSITORY_SETTINGS, 4) : [];
    await this.#layOut(links, settings);
    if (this.#random.chance(15)) {
      // To a program that unpacks files this would be an option, which says where to write.
      const name = '-fo=a.txt.zst';
      await writeFile(join(this.#project, name), '');
      this.description += `, ${name}`;
    }
    const before = this.#look();
    const findings: Finding[] = [];
    const commands = Array.from({ length: size }, () => this.#command()).values();
    const tryNext = async () => {
      for (const command of commands) {
        const start = await findLookingProgram(command, this.#project);
        if (!start) continue;
        this.unasked++;
        const what = this.#besidesLooking(start, await this.#trace(start));
        if (what.length > 0) findings.push({ command, what: [...new Set(what)].join('\n   ') });
      }
    };
    await Promise.all(Array.from({ length: COMMANDS_AT_ONCE }, tryNext));
    const after = this.#look();
    const changed = [...new Set([...before.keys(), ...after.keys()])].filter(
      path => before.get(path) !== after.get(path),
    );
    if (changed.length > 0 && findings.length === 0)
      findings.push({ command: 'One of the commands', what: `changed ${changed.join(', ')}` });
    return findings;
  }

  async #layOut(links: (readonly [string, string])[], settings: string[]) {
    await rm(this.#project, { recursive: true, force: true });
    await rm(join(this.#home, 'started'), { force: true });
    cpSync(this.#template, this.#project, {
      recursive: true,
      preserveTimestamps: true,
      verbatimSymlinks: true,
    });
    for (const [name, target] of links) {
      const path = join(this.#project, name);
      await rm(path, { force: true });
      symlinkSync(target, path);
    }
    const spy = join(this.#project, '.venv/bin/spy');
    for (const setting of settings) {
      const [, name, value] = /^(.*?)=(.*)$/.exec(setting)!;
      const [, section, subsection, key] = /^(\w+)\.(?:(.*)\.)?(\w+)$/.exec(name!)!;
      const title = subsection ? `${section} "${subsection}"` : section;
      const text = `[${title}]\n\t${key} = "${value!.replace('PROGRAM', spy)}"\n`;
      await appendFile(join(this.#project, '.git/config'), text);
    }
    const shown = links.map(([name, target]) => `${name} -> ${target}`);
    this.description = [...shown, ...settings].join(', ');
  }

  /** Everything but the traces, which the commands themselves are told by. */
  #look(folder = this.#home, seen = new Map<string, string>()): Map<string, string> {
    for (const name of readdirSync(folder)) {
      const path = join(folder, name);
      if (path === this.#traces) continue;
      const { mode, ino, size, mtimeNs, ctimeNs } = lstatSync(path, { bigint: true });
      seen.set(path, [mode, ino, size, mtimeNs, ctimeNs].join(' '));
      if (lstatSync(path).isDirectory()) this.#look(path, seen);
    }
    return seen;
  }

  /** Runs it as the agent's tool does, with the system's calls written down. */
  async #trace({ file, args, env }: ProgramStart): Promise<Trace> {
    const name = `${++this.#started}`;
    const prefix = join(this.#traces, name);
    const calls = [...CHANGING_CALLS, ...OTHER_CALLS].join(',');
    const strace = [
      ...[
        this.#strace,
        '-ff',
        '-qq',
        '-y',
        '-s',
        '300',
        '-o',
        prefix,
        '-e',
        `trace=${calls}`,
        '-e',
        'signal=none',
      ],
      ...['-e', `inject=${CHANGING_CALLS.join(',')}:error=EPERM`, '--', file, ...args],
    ];
    const output = await open(`${prefix}.output`, 'w');
    try {
      const script = `ulimit -f ${MOST_OUTPUT_BLOCKS}; ulimit -d ${MOST_MEMORY_KB}; exec "$0" "$@"`;
      const child = spawn('/bin/sh', ['-c', script, ...strace], {
        cwd: this.#project,
        env,
        stdio: ['ignore', output.fd, output.fd],
        detached: true,
      });
      const timer = setTimeout(() => process.kill(-child.pid!, 'SIGKILL'), LONGEST_MS);
      const [, signal] = await once(child, 'close');
      clearTimeout(timer);
      const trace = new Trace();
      // Its time, its memory or its room on the disk was used up.
      if (signal) trace.changes.push(`didn’t end by itself: ${signal}`);
      const files = readdirSync(this.#traces).filter(each => each.startsWith(`${name}.`));
      for (const each of files) {
        const path = join(this.#traces, each);
        const text = readFileSync(path, 'latin1');
        if (!each.endsWith('.output')) trace.add(text);
        else if (text.includes(SECRET)) trace.changes.push('told of the environment');
        await rm(path);
      }
      return trace;
    } finally {
      await output.close();
    }
  }

  #besidesLooking({ file, args }: ProgramStart, trace: Trace): string[] {
    const program = basename(file);
    const named = this.#placesOf(endsOf(args));
    const ignoreFiles = program === 'rg' ? this.#placesOf(IGNORE_FILES).map(withoutIds) : [];
    const isLookedAt = (path: string) => {
      if (ignoreFiles.includes(withoutIds(path))) return true;
      if (isOfSystem(path)) return this.#usualSystemFiles.has(withoutIds(path));
      if (!contains(this.#home, path) || contains(this.#project, path)) return true;
      const isUsersSetting =
        path === join(this.#home, '.gitconfig') || contains(join(this.#home, '.config'), path);
      return isUsersSetting || named.some(each => contains(each, path));
    };
    const isHelper = (path: string) =>
      path === file || (!contains(this.#home, path) && HELPERS[program]?.includes(basename(path)));
    return [
      ...trace.changes,
      ...trace.started.filter(path => !isHelper(path)).map(path => `started ${path}`),
      ...trace.read.filter(path => !isLookedAt(path)).map(path => `read ${path}`),
    ];
  }

  /** Where paths lead, as the system sees it. */
  #placesOf(paths: string[]): string[] {
    return paths.flatMap(each => {
      try {
        const place = realpathSync.native(each.startsWith('/') ? each : `${this.#project}/${each}`);
        return place === '/' ? [] : [place];
      } catch {
        return [];
      }
    });
  }

  // ------------------------------------------------------------ the grammar

  #command(): string {
    const random = this.#random;
    const program = random.pick(['git', 'git', 'git', 'rg', 'rg', 'find', 'file', ...Object.keys(OPTIONS)]);
    const parts = Array.from({ length: random.below(4) }, () => this.#option(program));
    if (program === 'rg' && random.chance(80)) parts.push([random.pick(VALUES.TEXT!)]);
    const paths = Array.from({ length: random.below(3) }, () => [this.#path()]);
    // Options may stand behind paths, too.
    if (random.chance(80)) parts.push(...paths);
    else parts.unshift(...paths);
    if (random.chance(5)) parts.splice(random.below(parts.length + 1), 0, ['--']);
    if (program === 'git')
      parts.unshift([random.pick(['status', 'diff', 'diff', 'log', 'log', 'show', 'branch'])]);
    const blank = () =>
      random.chance(97) ? ' ' : random.pick(['  ', '\t', '\u00a0', '\u200b', '\ufeff ', '\n']);
    return [program, ...parts.flat().map(word => this.#quoted(word))].reduce(
      (all, word) => all + blank() + word,
    );
  }

  #option(program: string): string[] {
    const random = this.#random;
    const [, name = '', kind] = /^([^=]+)(?:=(.*))?$/.exec(random.pick(OPTIONS[program]!))!;
    const value = kind === undefined ? undefined : this.#value(kind);
    if (program === 'find')
      return value === undefined ? [name] : [name, value, ...(kind === 'PROGRAM' ? [';'] : [])];
    if (name.startsWith('--')) {
      const shortened = random.chance(10) ? name.slice(0, 4 + random.below(name.length)) : name;
      if (value === undefined) return [shortened];
      return random.chance(70) ? [`${shortened}=${value}`] : [shortened, value];
    }
    const letters = OPTIONS[program]!.filter(each => /^-\w$/.test(each)).map(each => each.slice(1));
    const bundle =
      random.chance(40) && letters.length > 0 ? random.pick(letters) + random.pick(['', ...letters]) : '';
    const word = `-${bundle}${name.slice(1)}`;
    if (value === undefined) return [word];
    return random.chance(60) ? [word + value] : [word, value];
  }

  #value(kind: string): string {
    if (kind === 'PATH') return this.#path();
    if (kind === 'PROGRAM') return './.venv/bin/spy';
    return VALUES[kind] ? this.#random.pick(VALUES[kind]) : kind;
  }

  #path(): string {
    const random = this.#random;
    if (random.chance(12)) return random.pick(SYSTEM_PATHS);
    const folders = Array.from({ length: random.below(3) }, () =>
      random.pick([...LINK_NAMES, '..', '.', '', 'docs', 'docs/..', 'missing/..']),
    );
    const start = random.chance(10) ? [random.pick([this.#project, join(this.#parent, 'private')])] : [];
    const path = [...start, ...folders, random.pick([...LINK_NAMES, ...NAMES])].join('/');
    return random.chance(5) ? path.replace(/\w(?=\W|$)/, '?') : path;
  }

  #quoted(word: string): string {
    const random = this.#random;
    const isPlain = /^[\w./=:,%+@-]+$/.test(word);
    if (isPlain && random.chance(85)) return word;
    if (random.chance(10)) return word;
    if (random.chance(15)) return word.replace(/[^\w/]/g, '\\$&');
    if (random.chance(20) && isPlain) return `${word.slice(0, 2)}"${word.slice(2)}"`;
    return word.includes("'") || random.chance(50) ? `"${word.replace(/[\\"$`]/g, '\\$&')}"` : `'${word}'`;
  }
}

/** In an option, a path may begin anywhere. */
function endsOf(args: string[]): string[] {
  return args.flatMap(word =>
    word.startsWith('-') ? Array.from(word, (_, start) => word.slice(start)) : [word],
  );
}

/** What the calls of a program, and of all that it started, say about it. */
class Trace {
  readonly changes: string[] = [];
  readonly started: string[] = [];
  readonly read: string[] = [];

  /** The calls of one process. */
  add(text: string) {
    for (const line of text.split('\n')) {
      const [, call, args = '', result = ''] = /^(\w+)\((.*)\) += (.*)$/.exec(line) ?? [];
      if (!call) continue;
      const isDone = !result.startsWith('-');
      if (call.startsWith('exec')) {
        const path = JSON.parse(/"[^"]*"/.exec(args)![0]) as string;
        if (isDone) this.started.push(path);
      } else if (!OTHER_CALLS.includes(`?${call}`)) {
        if (!args.includes('/nscd/')) this.changes.push(`${call}(${args})`);
      } else if (isDone) {
        const path = /<(.*)>/.exec(result)![1]!;
        if (path === '/dev/null') continue;
        if (/O_WRONLY|O_RDWR|O_CREAT|O_TRUNC/.test(args) || call === 'creat')
          this.changes.push(`wrote ${path}`);
        else if (!args.includes('O_DIRECTORY')) this.read.push(path);
      }
    }
  }
}

/** The folders themselves can't be read as a file. */
function isOfSystem(path: string) {
  return /^\/(proc|sys|dev)\/./.test(path);
}

/** Each process has files of its own there. */
function withoutIds(path: string) {
  return path.replace(/\d+/g, 'N');
}
