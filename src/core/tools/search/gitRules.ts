import { spawn, type ChildProcessByStdio } from 'node:child_process';
import { existsSync } from 'node:fs';
import { access } from 'node:fs/promises';
import { dirname, join, posix, sep } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { endWithApplication, findProgram, readLooking } from '../../programs.ts';
import { findRealPath } from '../../storage/files/realPath.ts';
import { someAtOnce } from '../../storage/files/someAtOnce.ts';
import { lookingGit } from '../consent/lookingGit.ts';
import { toPosix } from '../toolPaths.ts';

/** Of each answer: the file with the pattern that decided, its line, the pattern, and the path that was asked about. */
const FIELDS = 4;
const PATTERN_FIELD = 2;
/** To find so few among all that is tracked is quicker than to hold all of that against the rules. */
const FEW_PATHS = 100;

/**
 * What git itself says about which files of a repository are ignored: it knows the .gitignore of each folder, the lists of
 * the repository and of the user, and what is tracked nevertheless. Stays open for further questions.
 */
export class GitRules {
  readonly #program: string;
  readonly #folder: string;
  readonly #child: ChildProcessByStdio<Writable, Readable, null>;
  readonly #questions: { count: number; answer: (verdicts: boolean[] | null) => void }[] = [];
  #hasEnded = false;
  #verdicts: boolean[] = [];
  #field = 0;
  #rest = '';
  #hasFound = false;
  #tracked: Promise<Set<string> | null> | undefined;

  /** Null where git has nothing to say: there is no repository, or all of the folder or of the workspace around it is ignored. */
  static async open(folder: string, workspaceRoot: string, signal?: AbortSignal): Promise<GitRules | null> {
    const program = await findProgram('git');
    if (!program) return null;
    if (!(await hasRepository(folder)) && (await isIgnoredFromAbove(workspaceRoot, signal))) return null;
    // Without "--no-index", git goes through all tracked files for each question.
    const options = ['--no-index', '--verbose', '--non-matching', '-z', '--stdin'];
    const { args, env } = await lookingGit(program, folder, ['check-ignore', ...options]);
    const child = endWithApplication(
      spawn(program, args, {
        ...{ cwd: folder, env, windowsHide: true, signal },
        stdio: ['pipe', 'pipe', 'ignore'],
      }),
    );
    const rules = new GitRules(program, folder, child);
    const [isIgnored = true] = (await rules.#ask(['.'])) ?? [];
    if (!isIgnored) return rules;
    rules.dispose();
    return null;
  }

  private constructor(program: string, folder: string, child: ChildProcessByStdio<Writable, Readable, null>) {
    this.#program = program;
    this.#folder = folder;
    this.#child = child;
    // It may have ended by itself.
    child.stdin.on('error', () => {});
    child.stdout.setEncoding('utf8').on('data', (text: string) => this.#read(text));
    child.once('error', () => this.#end()).once('close', () => this.#end());
  }

  dispose() {
    this.#child.stdin.end();
  }

  /** Those of the absolute paths, all below the folder, that are ignored. Null when git fails. */
  async ignoredOf(paths: string[]): Promise<Set<string> | null> {
    const fromFolder = (path: string) => toPosix(path.slice(join(this.#folder, sep).length));
    const verdicts = await this.#ask(paths.map(fromFolder));
    if (!verdicts) return null;
    const ignored = paths.filter((_, index) => verdicts[index]);
    if (ignored.length === 0) return new Set();
    const isFirst = !this.#hasFound;
    this.#hasFound = true;
    const tracked = await (isFirst && ignored.length <= FEW_PATHS
      ? this.#findTracked(ignored.map(fromFolder))
      : (this.#tracked ??= this.#findTracked()));
    return tracked && new Set(ignored.filter(path => !tracked.has(fromFolder(path))));
  }

  #ask(paths: string[]): Promise<boolean[] | null> {
    if (this.#hasEnded) return Promise.resolve(null);
    if (paths.length === 0) return Promise.resolve([]);
    return new Promise(answer => {
      this.#questions.push({ count: paths.length, answer });
      // A path may begin with signs that mean something to git.
      this.#child.stdin.write(paths.map(path => `./${path}\0`).join(''));
    });
  }

  #read(text: string) {
    // Of one that was stopped, the last answers may come later than its end.
    if (this.#hasEnded) return;
    const fields = (this.#rest + text).split('\0');
    this.#rest = fields.pop()!;
    for (const field of fields) {
      if (this.#field === PATTERN_FIELD) this.#verdicts.push(field !== '' && !field.startsWith('!'));
      this.#field = (this.#field + 1) % FIELDS;
      if (this.#field === 0 && this.#verdicts.length === this.#questions[0]!.count) {
        this.#questions.shift()!.answer(this.#verdicts);
        this.#verdicts = [];
      }
    }
  }

  #end() {
    this.#hasEnded = true;
    for (const { answer } of this.#questions.splice(0)) answer(null);
  }

  /** What is tracked although a pattern names it, and the folders that it lies in; all of it, or what belongs to the paths. */
  async #findTracked(paths: string[] = []): Promise<Set<string> | null> {
    // Those paths are known to be ignored.
    const options = paths.length > 0 ? ['--', ...paths] : ['--cached', '--ignored', '--exclude-standard'];
    const listing = ['--literal-pathspecs', 'ls-files', '-z', ...options];
    const { args, env } = await lookingGit(this.#program, this.#folder, listing);
    const run = { cwd: this.#folder, env, maxBuffer: Infinity };
    const listed = await readLooking(this.#program, args, run).catch(() => null);
    if (listed === null) return null;
    const tracked = new Set<string>();
    for (const file of listed.split('\0').slice(0, -1)) {
      for (let path = file; path !== '.' && !tracked.has(path); path = posix.dirname(path)) tracked.add(path);
    }
    return tracked;
  }
}

export async function liesInRepository(folder: string): Promise<boolean> {
  return (await hasRepository(folder)) || (dirname(folder) !== folder && liesInRepository(dirname(folder)));
}

/**
 * Whether the repository around a folder ignores all that is in it. Its rules aren't meant for the folder then: many people keep
 * a few files of their home folder in a repository, and let that ignore all the rest.
 */
export async function isIgnoredFromAbove(path: string, signal?: AbortSignal): Promise<boolean> {
  const folder = await findRealPath(path);
  if ((await hasRepository(folder)) || !(await liesInRepository(dirname(folder)))) return false;
  const program = await findProgram('git');
  if (!program) return false;
  // Rules that ignore all files often except the folders, so that git finds the few that it shall keep.
  const look = async (...question: string[]) => {
    const { args, env } = await lookingGit(program, folder, question);
    return readLooking(program, args, { cwd: folder, env, maxBuffer: Infinity, signal });
  };
  try {
    await look('check-ignore', '--no-index', '--quiet', 'some.file');
    // Rules that list what they allow ignore that name, too. What was added by force says nothing of them.
    const tracked = await look('ls-files', '-z');
    return tracked === (await look('ls-files', '-z', '--cached', '--ignored', '--exclude-standard'));
  } catch {
    return false;
  }
}

function hasRepository(folder: string): Promise<boolean> {
  return access(join(folder, '.git')).then(
    () => true,
    () => false,
  );
}

/**
 * Tells of each file below a folder, all as absolute paths, whether git ignores it; undefined where git can't tell. Nested
 * repositories have rules of their own, and are ignored as a whole where the one around them says so.
 */
export async function findIgnoredByGit(
  folder: string,
  files: string[],
  workspaceRoot: string,
  signal?: AbortSignal,
): Promise<(file: string) => boolean | undefined> {
  const pathsByRepository = new Map<string, string[]>([[folder, []]]);
  const repositoryByFolder = new Map<string, string>([[folder, folder]]);
  const repositoryOf = (path: string): string => {
    const parent = dirname(path);
    let repository = repositoryByFolder.get(parent);
    if (repository === undefined) {
      const outer = repositoryOf(parent);
      repository = existsSync(join(parent, '.git')) ? parent : outer;
      repositoryByFolder.set(parent, repository);
      if (repository === parent) {
        pathsByRepository.set(parent, []);
        pathsByRepository.get(outer)!.push(parent);
      }
    }
    return repository;
  };
  for (const file of files) pathsByRepository.get(repositoryOf(file))!.push(file);

  const verdictByPath = new Map<string, boolean>();
  await someAtOnce([...pathsByRepository], async ([repository, paths]) => {
    const rules = await GitRules.open(repository, workspaceRoot, signal);
    const ignored = await rules?.ignoredOf(paths);
    rules?.dispose();
    if (ignored) for (const path of paths) verdictByPath.set(path, ignored.has(path));
  });
  const verdictOn = (path: string): boolean | undefined => {
    const repository = repositoryOf(path);
    return (repository !== folder && verdictOn(repository)) || verdictByPath.get(path);
  };
  return verdictOn;
}
